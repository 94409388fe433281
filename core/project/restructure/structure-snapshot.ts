/** Everything a change of structure rests on, read right before it is planned. A file that can't be read ends it here. */
import { clearChapterCache } from "../../../src/platform/book/chapter-cache.ts";
import { listChapters } from "../../../src/platform/book/chapter-store.ts";
import { inStructureTurn } from "../../../src/platform/book/chapter-turns.ts";
import type { BookFolder, Project } from "../../../src/platform/book/project.ts";
import { readTextForUpdate } from "../../../src/platform/file-store.ts";
import {
  CANON_PATCH_FILE,
  CHAPTERS_DIR,
  ENTITIES_FILE,
  EXPECTATIONS_FILE,
  FORESHADOWING_FILE,
  OUTLINE_FILE,
  RECAP_FILE,
  REVIEW_FILE,
  TIMELINE_FILE,
  TRASH_DIR,
  VOLUME_SUMMARIES_FILE,
} from "../../../src/platform/project-layout.ts";
import { baseName, joinPath } from "../../../src/platform/store-paths.ts";
import { knowledgeLedgerPath } from "../knowledge/ledger-file.ts";
import type { ChapterFileInfo } from "./chapter-file-match.ts";
import { undoInterruptedRestructure } from "./interrupted-restructure.ts";

export interface StructureSnapshot {
  outlineRaw: string;
  chapters: ChapterFileInfo[];
  /** From file name to store path. */
  chapterPaths: Map<string, string>;
  /** Names in "chapters/trash/". */
  trashFiles: string[];
  recapRaw: string;
  foreshadowRaw: string;
  entitiesRaw: string;
  timelineRaw: string;
  reviewRaw: string;
  volumeSummariesRaw: string;
  expectationsRaw: string;
  knowledgeRaw: string;
  /** Setting changes that chapters brought along and nobody has merged yet. */
  stagedPatchesRaw: string;
}

export async function readStructureSnapshot(project: Project): Promise<StructureSnapshot> {
  await inStructureTurn(project, async () => {
    if (await undoInterruptedRestructure(project)) clearChapterCache(project);
  });
  return readSettledStructure(project);
}

/** The same for whoever has the turn, and an outline that nothing has cut off since. */
export async function readSettledStructure(project: Project): Promise<StructureSnapshot> {
  const { fs, root } = project;
  const read = (name: string) => readTextForUpdate(fs, joinPath(root, name));
  const [chapters, trashFiles, outlineRaw, recapRaw, foreshadowRaw, entitiesRaw, ...others] = await Promise.all([
    listChapters(project, { strict: true }),
    listTrash(project),
    read(OUTLINE_FILE),
    read(RECAP_FILE),
    read(FORESHADOWING_FILE),
    read(ENTITIES_FILE),
    read(TIMELINE_FILE),
    read(REVIEW_FILE),
    read(VOLUME_SUMMARIES_FILE),
    read(EXPECTATIONS_FILE),
    readTextForUpdate(fs, knowledgeLedgerPath(root)),
    read(CANON_PATCH_FILE),
  ]);
  const [timelineRaw, reviewRaw, volumeSummariesRaw, expectationsRaw, knowledgeRaw, stagedPatchesRaw] = others;
  return {
    outlineRaw,
    chapters: chapters.map(({ path, id, content }) => ({ fileName: baseName(path), markerId: id, body: content })),
    chapterPaths: new Map(chapters.map(({ path }) => [baseName(path), path])),
    trashFiles,
    recapRaw,
    foreshadowRaw,
    entitiesRaw,
    timelineRaw,
    reviewRaw,
    volumeSummariesRaw,
    expectationsRaw,
    knowledgeRaw,
    stagedPatchesRaw,
  };
}

/** Knowledge boundaries and staged patches are not among them: others add to these, so they are changed in their turn. */
const DOCUMENT_TEXTS = [
  "outlineRaw",
  "recapRaw",
  "foreshadowRaw",
  "entitiesRaw",
  "timelineRaw",
  "reviewRaw",
  "volumeSummariesRaw",
  "expectationsRaw",
] as const;

/** Whether a plan made on the one still fits the other. A chapter text may change meanwhile if it is only moved. */
export function isSameStructure(a: StructureSnapshot, b: StructureSnapshot, options: { bodies: boolean }): boolean {
  const isSameFile = (file: ChapterFileInfo, other: ChapterFileInfo | undefined) =>
    file.fileName === other?.fileName &&
    file.markerId === other.markerId &&
    (!options.bodies || file.body === other.body);
  return (
    DOCUMENT_TEXTS.every((name) => a[name] === b[name]) &&
    a.chapters.length === b.chapters.length &&
    a.chapters.every((file, at) => isSameFile(file, b.chapters[at]))
  );
}

/** A folder that can't be listed counts as empty: no move ever replaces a file. */
async function listTrash({ fs, root }: BookFolder): Promise<string[]> {
  try {
    const entries = await fs.readDir(joinPath(root, CHAPTERS_DIR, TRASH_DIR));
    return entries.filter(({ isDirectory }) => !isDirectory).map(({ name }) => name);
  } catch {
    return [];
  }
}
