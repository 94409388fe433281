/** The documents of a book: their texts, what the loaded book holds of them, and writing both at once. */
import { parseEntities } from "../../../core/project/bible/entities.ts";
import type { PersonaDocs } from "../../../core/project/bible/persona-docs.ts";
import { parsePremise } from "../../../core/project/bible/premise.ts";
import { parseCharacterState } from "../../../core/project/ledgers/character-state.ts";
import { parseExpectations } from "../../../core/project/ledgers/expectations.ts";
import { parseForeshadowLedger } from "../../../core/project/ledgers/foreshadow-ledger.ts";
import { parseRecap, type RecapEntry, withRecapEntry } from "../../../core/project/ledgers/recap.ts";
import { parseTimeline } from "../../../core/project/ledgers/timeline.ts";
import {
  parseVolumeSummaries,
  type VolumeSummary,
  withVolumeSummary,
} from "../../../core/project/ledgers/volume-summaries.ts";
import { parseOutline } from "../../../core/project/outline/outline-document.ts";
import { parseReviewDoc } from "../../../core/project/review/review-document.ts";
import { splitLines } from "../../../core/text/lines.ts";
import { readTextForUpdate } from "../file-store.ts";
import {
  DOC_FILES,
  type DocKind,
  PROJECT_META_FILE,
  RECAP_FILE,
  STYLE_SAMPLE_PLACEHOLDER,
  VOLUME_SUMMARIES_FILE,
} from "../project-layout.ts";
import { joinPath } from "../store-paths.ts";
import type { BookFolder, Project, ProjectDocs } from "./project.ts";
import { rereadProjectMeta } from "./project-meta.ts";
import { updateTextFile, writeTextFile } from "./text-files.ts";

const asWritten = (text: string) => text;

/** Which document each member of a loaded book comes from, and how it is read. */
const DOC_READERS: { [Member in keyof ProjectDocs]: { kind: DocKind; read: (text: string) => ProjectDocs[Member] } } = {
  outline: { kind: "outline", read: parseOutline },
  premise: { kind: "premise", read: parsePremise },
  synopsis: { kind: "synopsis", read: asWritten },
  characters: { kind: "characters", read: asWritten },
  world: { kind: "world", read: asWritten },
  fandom: { kind: "fandom", read: asWritten },
  foreshadow: { kind: "foreshadowing", read: parseForeshadowLedger },
  entities: { kind: "entities", read: parseEntities },
  timeline: { kind: "timeline", read: parseTimeline },
  state: { kind: "state", read: parseCharacterState },
  review: { kind: "review", read: parseReviewDoc },
  expectations: { kind: "expectations", read: parseExpectations },
  style: { kind: "style", read: cleanStyleSample },
};

/**
 * The members, each read when it is first asked for after its text has changed: of a long book the reviews and the timeline
 * take longer to read than the page that opens takes to appear.
 */
export function docsOf(texts: Readonly<Record<DocKind, string>>): ProjectDocs {
  const docs = {};
  for (const [member, { kind, read }] of Object.entries(DOC_READERS)) {
    let known: { text: string; value: unknown } | undefined;
    const get = () => {
      const text = texts[kind];
      if (known?.text !== text) known = { text, value: read(text) };
      return known.value;
    };
    Object.defineProperty(docs, member, { enumerable: true, get });
  }
  return docs as ProjectDocs;
}

export function docPath(book: BookFolder, kind: DocKind): string {
  return joinPath(book.root, DOC_FILES[kind]);
}

/** "" for a document that isn't there. One that can't be read fails the call: the author would be told that he has none. */
export function readProjectDoc(book: BookFolder, kind: DocKind): Promise<string> {
  return readTextForUpdate(book.fs, docPath(book, kind));
}

/** Tells nobody: the caller, who may write more than one file, calls `notifyProjectChanged`. */
export async function writeProjectDoc(project: Project, kind: DocKind, text: string): Promise<void> {
  await writeTextFile(project.fs, docPath(project, kind), text);
  takeOver(project, kind, text);
}

/** The same for a small change to a document that a running task may be writing, too. */
export async function updateProjectDoc(
  project: Project,
  kind: DocKind,
  change: (text: string) => string,
): Promise<void> {
  takeOver(project, kind, await updateTextFile(project.fs, docPath(project, kind), change));
}

/** For a text that the document's file holds now. */
export function takeOver(project: Project, kind: DocKind, text: string): void {
  // Of two strings that are equal, every look at a member would compare all letters.
  if (project.rawDocs[kind] !== text) project.rawDocs[kind] = text;
}

/** For files, by their names in the book's folder, that were written past its record. */
export async function rereadProjectFiles(project: Project, names: ReadonlySet<string>): Promise<void> {
  const { fs, root } = project;
  const textOf = (name: string) => updateTextFile(fs, joinPath(root, name), (text) => text);
  for (const [kind, name] of Object.entries(DOC_FILES) as [DocKind, string][]) {
    if (names.has(name)) takeOver(project, kind, await textOf(name));
  }
  if (names.has(RECAP_FILE)) project.recap = parseRecap(await textOf(RECAP_FILE));
  if (names.has(VOLUME_SUMMARIES_FILE)) {
    project.volumeSummaries = parseVolumeSummaries(await textOf(VOLUME_SUMMARIES_FILE));
  }
  if (names.has(PROJECT_META_FILE)) await rereadProjectMeta(project);
}

export async function saveRecapEntry(project: Project, entry: RecapEntry): Promise<void> {
  const path = joinPath(project.root, RECAP_FILE);
  project.recap = parseRecap(await updateTextFile(project.fs, path, (text) => withRecapEntry(text, entry)));
}

export async function saveVolumeSummary(project: Project, summary: VolumeSummary): Promise<void> {
  const path = joinPath(project.root, VOLUME_SUMMARIES_FILE);
  const text = await updateTextFile(project.fs, path, (now) => withVolumeSummary(now, summary));
  project.volumeSummaries = parseVolumeSummaries(text);
}

/** The style sample as prompts use it: headings and notes alone are no sample. */
export function cleanStyleSample(text: string): string {
  const lines = splitLines(text).filter((line) => line.trim() !== STYLE_SAMPLE_PLACEHOLDER);
  const hasProse = lines.some((line) => /^\s*[^\s#>]/.test(line));
  return hasProse ? lines.join("\n").trim() : "";
}

export function collectPersonaDocs(project: ProjectDocs, { includeStyle = true } = {}): PersonaDocs {
  const { premise, characters, world, synopsis, fandom, style } = project;
  return { premise, characters, world, synopsis, fandom, style: includeStyle ? style : "" };
}
