/** Applies a new or edited outline to the book: prepared first, so that the author sees the text before it counts. */
import type { Project } from "../../../src/platform/book/project.ts";
import { docPath } from "../../../src/platform/book/project-docs.ts";
import { readTextForUpdate } from "../../../src/platform/file-store.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { inheritIds } from "../outline/chapter-identity.ts";
import {
  type ChapterListEntry,
  chapterIndexList,
  type OutlineBlocks,
  parseOutlineBlocks,
  plannedChapters,
  serializeOutlineBlocks,
  volumeBlockTitle,
} from "../outline/outline-blocks.ts";
import { carryVolumeInspirations } from "../outline/outline-merge.ts";
import { type Outline, type OutlineChapter, outlineChapters } from "../outline/outline-model.ts";
import { reviseOutline } from "../outline/outline-revision.ts";
import { FLAT_OUTLINE_MESSAGE } from "../outline/structure-ops.ts";
import { parseVolumeNote } from "../outline/volume-note.ts";
import { refuseWhileBatchRuns } from "./batch-probe.ts";
import { settleIdsByFiles } from "./chapter-file-match.ts";
import { commitRestructure } from "./restructure-commit.ts";
import { planRestructure } from "./restructure-plan.ts";
import { readStructureSnapshot, type StructureSnapshot } from "./structure-snapshot.ts";
import { type StructureSummary, summarizeRestructure } from "./structure-summary.ts";

export interface PreparedOutline {
  /** The outline text as read. */
  baselineRaw: string;
  /** The outline text that the commit will write. */
  finalRaw: string;
  /** Old volumes whose inspiration found no place in the new ones. */
  unmatchedVolumeNotes: string[];
  /** Gives nothing when the author declines the confirmation: then nothing was written. */
  commit(): Promise<StructureSummary | undefined>;
}

type PresentChapter = OutlineChapter & ChapterListEntry;

interface NewOutlineOptions {
  /** For whoever knows which volume is which old one: sets the ids himself. Gets the present chapters, each with its id. */
  settleIds?: ((old: readonly ChapterListEntry[]) => void) | undefined;
  /** Volume inspirations that the new outline is to do without. */
  droppedInspirations?: ReadonlySet<string>;
}

/** For a newly generated outline. Sets ids and volume inspirations on it. */
export async function prepareApplyOutline(
  ctx: ProjectContext,
  project: Project,
  outline: Outline,
  { settleIds, droppedInspirations }: NewOutlineOptions = {},
): Promise<PreparedOutline> {
  const snapshot = await readStructureSnapshot(project);
  const current = parseOutlineBlocks(snapshot.outlineRaw);
  let before: PresentChapter[] = [];
  let unmatched: string[] = [];
  if (!current.degraded) {
    settleIdsByFiles(current, snapshot.chapters);
    before = plannedChapters(current);
    const oldVolumes = current.volumes.map((volume) => ({
      title: volumeBlockTitle(volume),
      note: parseVolumeNote(volume.intro),
    }));
    unmatched = carryVolumeInspirations(outline.volumes, oldVolumes, droppedInspirations).unmatched;
  }
  settleIds?.(before);
  lendChapterIds(outlineChapters(outline), before);
  const finalRaw = serializeOutlineBlocks(reviseOutline(current, outline));
  return prepare(ctx, project, snapshot, before, finalRaw, unmatched, "应用新大纲");
}

/** The outline as it stands now, to be edited and given to `prepareSaveOutline`. */
export async function readOutlineBlocks(project: Project): Promise<OutlineBlocks> {
  return parseOutlineBlocks(await readTextForUpdate(project.fs, docPath(project, "outline")));
}

/** For edited blocks. `expected` is the chapter list that the caller worked from, where that is some time ago. */
export async function prepareSaveOutline(
  ctx: ProjectContext,
  project: Project,
  blocks: OutlineBlocks,
  expected?: readonly ChapterListEntry[],
): Promise<PreparedOutline> {
  const snapshot = await readStructureSnapshot(project);
  const current = parseOutlineBlocks(snapshot.outlineRaw);
  if (current.degraded) throw new Error(FLAT_OUTLINE_MESSAGE);
  if (expected) {
    const titles = chapterIndexList(current).map(({ title }) => title);
    if (titles.length !== expected.length || titles.some((title, at) => title !== expected[at]?.title)) {
      throw new Error("大纲在本次操作期间被外部修改，请重新执行。");
    }
  }
  settleIdsByFiles(current, snapshot.chapters);
  const settled = plannedChapters(current);
  const before = expected ? withExpectedIds(settled, expected) : settled;
  const chapters = plannedChapters(blocks);
  lendChapterIds(chapters, before);
  for (const [at, block] of outlineChapters(blocks).entries()) block.id = chapters[at]?.id ?? "";
  return prepare(ctx, project, snapshot, before, serializeOutlineBlocks(blocks), [], "保存大纲");
}

/** Where a chapter had no id, the caller may have drawn one, by which his blocks know it. */
function withExpectedIds(
  settled: readonly PresentChapter[],
  expected: readonly ChapterListEntry[],
): readonly PresentChapter[] {
  const chapters = settled.map((chapter, at) => ({ ...chapter, id: expected[at]?.id ?? "" }));
  // The titles are the same, so each chapter is the one in its place.
  const places = chapters.map((chapter, at) => ({ old: settled.slice(at, at + 1), now: [chapter] }));
  inheritIds(places, { byPlace: true });
  return chapters;
}

/** Gives an id of its own to every chapter that has none or another one's. One that its caller has just drawn stays. */
function lendChapterIds(chapters: readonly OutlineChapter[], old: readonly PresentChapter[]): void {
  inheritIds([{ old, now: chapters }], { byPlace: true });
}

/**
 * The old chapter list is settled here once: chapters of old books get random ids, and a commit that drew others would
 * part every text from its chapter.
 */
function prepare(
  ctx: ProjectContext,
  project: Project,
  snapshot: StructureSnapshot,
  before: readonly ChapterListEntry[],
  finalRaw: string,
  unmatchedVolumeNotes: string[],
  action: string,
): PreparedOutline {
  const planOn = (current: StructureSnapshot) =>
    planRestructure({ ...current, before, afterOutlineRaw: finalRaw, meta: project.meta, keepDroppedFiles: true });
  // A plan that can't be made fails here, before the author looks at a comparison for nothing.
  planOn(snapshot);
  return {
    baselineRaw: snapshot.outlineRaw,
    finalRaw,
    unmatchedVolumeNotes,
    commit: async () => {
      refuseWhileBatchRuns(action);
      const current = await readStructureSnapshot(project);
      if (current.outlineRaw !== snapshot.outlineRaw) throw new Error("大纲在确认期间被外部修改，请重新执行。");
      const plan = planOn(current);
      return (await commitRestructure(ctx, project, current, plan)) ? summarizeRestructure(plan) : undefined;
    },
  };
}
