/** The changes an author makes to the book's structure, each an edit of the outline's blocks. */
import { joinLines } from "../../text/one-line.ts";
import { cutToLength } from "../../text/word-count.ts";
import { joinChapterBodies } from "./chapter-header.ts";
import { isChapterId, newChapterId } from "./chapter-id.ts";
import { inheritIds } from "./chapter-identity.ts";
import {
  type ChapterBlock,
  type ChapterListEntry,
  chapterIdsInOrder,
  chapterNotFound,
  locateChapterBlock,
  newChapterBlock,
  type OutlineBlocks,
  type VolumeBlock,
  volumeBlockAt,
} from "./outline-blocks.ts";
import { chapterTitleOf } from "./outline-headings.ts";
import { outlineChapters, type VolumeNote } from "./outline-model.ts";
import { formatVolumeNote, isEmptyVolumeNote, mergeVolumeNote, parseVolumeNote } from "./volume-note.ts";

/** `beforeId` null means the volume's end. */
export type StructureOp =
  | { kind: "insert"; volumeIndex: number; beforeId: string | null; title: string; summary?: string }
  | { kind: "move"; id: string; volumeIndex: number; beforeId: string | null }
  | { kind: "remove"; id: string }
  | { kind: "rename"; id: string; title: string }
  | { kind: "split"; id: string; title: string }
  | { kind: "merge"; id: string }
  | { kind: "addVolume"; title: string }
  | { kind: "renameVolume"; volumeIndex: number; title: string }
  | { kind: "removeVolume"; volumeIndex: number }
  | { kind: "ensureIds" };

export interface StructureOpResult {
  insertedId?: string;
  removedId?: string;
  survivorId?: string;
}

export const STRUCTURE_TITLE_MAX = 80;

export const FLAT_OUTLINE_MESSAGE =
  "大纲缺少三级章节结构（只有卷级 ## 标题），请先在源文件里补成「## 卷 / ### 章」或让 AI 重新生成大纲。";
export const LAST_CHAPTER_MESSAGE = "这已经是最后一章，没有下一章可合并。";

/** Gives an id that is not among the used ones. */
export type ChapterIdSource = (used: Iterable<string>) => string;

const drawId: ChapterIdSource = (used) => newChapterId(used);

/** Edits the blocks in place. An operation that fails leaves them as they were. */
export function applyOutlineOp(
  blocks: OutlineBlocks,
  op: StructureOp,
  newId: ChapterIdSource = drawId,
): StructureOpResult {
  if (blocks.degraded) {
    throw new Error(
      "大纲缺少三级章节结构（只有卷级 ## 标题），请先用 AI 重新生成或在源文件里补成「## 卷 / ### 章」后再做结构调整。",
    );
  }
  switch (op.kind) {
    case "insert": {
      const { chapters } = volumeBlockAt(blocks, op.volumeIndex);
      const at = insertionPoint(chapters, op.beforeId);
      const insertedId = newId(chapterIdsInOrder(blocks));
      chapters.splice(at, 0, newChapterBlock(op.title, insertedId, op.summary));
      return { insertedId };
    }
    case "move": {
      const { block, volume, indexInVolume } = locateChapterBlock(blocks, op.id);
      const target = volumeBlockAt(blocks, op.volumeIndex);
      volume.chapters.splice(indexInVolume, 1);
      try {
        target.chapters.splice(insertionPoint(target.chapters, op.beforeId), 0, block);
      } catch (error) {
        volume.chapters.splice(indexInVolume, 0, block);
        throw error;
      }
      return {};
    }
    case "remove": {
      const { volume, indexInVolume } = locateChapterBlock(blocks, op.id);
      // Without any chapter heading left, the volumes themselves would be read as chapters.
      if (chapterIdsInOrder(blocks).length === 1) {
        throw new Error("这是全书唯一的一章，删掉后大纲就只剩卷标题了；请先新增一章，再删除它。");
      }
      volume.chapters.splice(indexInVolume, 1);
      return { removedId: op.id };
    }
    case "rename": {
      const { block } = locateChapterBlock(blocks, op.id);
      block.title = op.title;
      block.heading = "";
      return {};
    }
    case "split": {
      const { volume, indexInVolume } = locateChapterBlock(blocks, op.id);
      const insertedId = newId(chapterIdsInOrder(blocks));
      volume.chapters.splice(indexInVolume + 1, 0, newChapterBlock(op.title, insertedId));
      return { insertedId };
    }
    case "merge": {
      const [survivor, next] = mergePair(blocks, op.id);
      survivor.body = joinChapterBodies(survivor.body, next.body);
      const { volume, indexInVolume } = locateChapterBlock(blocks, next.id);
      volume.chapters.splice(indexInVolume, 1);
      return { survivorId: op.id, removedId: next.id };
    }
    case "addVolume":
      blocks.volumes.push({ heading: `## ${op.title}`, intro: [], chapters: [] });
      return {};
    case "renameVolume":
      volumeBlockAt(blocks, op.volumeIndex).heading = `## ${op.title}`;
      return {};
    case "removeVolume":
      if (volumeBlockAt(blocks, op.volumeIndex).chapters.length) {
        throw new Error("卷里还有章节，不能删除；请先把章节移走或删除。");
      }
      blocks.volumes.splice(op.volumeIndex, 1);
      return {};
    case "ensureIds":
      return {};
  }
}

function insertionPoint(chapters: readonly ChapterBlock[], beforeId: string | null): number {
  const at = beforeId === null ? chapters.length : chapters.findIndex((chapter) => chapter.id === beforeId);
  if (at < 0) throw new Error("目标位置不存在，请刷新后重试");
  return at;
}

/** The chapter that a merge keeps and the one after it, which may open the next volume. */
function mergePair(blocks: OutlineBlocks, id: string): [survivor: ChapterBlock, next: ChapterBlock] {
  const chapters = outlineChapters(blocks);
  const at = chapters.findIndex((chapter) => chapter.id === id);
  const survivor = chapters[at];
  const next = chapters[at + 1];
  if (!survivor) throw chapterNotFound(id);
  if (!next) throw new Error(LAST_CHAPTER_MESSAGE);
  return [survivor, next];
}

/** Merges the patch into the volume's note. Lines of the old note that stand under no label are kept. */
export function setVolumeNote(blocks: OutlineBlocks, volumeIndex: number, patch: Partial<VolumeNote>): void {
  if (blocks.degraded) throw new Error(FLAT_OUTLINE_MESSAGE);
  const volume: VolumeBlock = volumeBlockAt(blocks, volumeIndex);
  if (!volume.heading) {
    throw new Error("这个卷没有卷标题（章节直接写在书名之后），无法承载卷手记；请先给它补一个「## 卷名」标题。");
  }
  const note = mergeVolumeNote(parseVolumeNote(volume.intro), patch);
  volume.intro = isEmptyVolumeNote(note) ? [""] : ["", ...formatVolumeNote(note)];
}

export function normalizeStructureOpTitles(op: StructureOp): void {
  if (!("title" in op)) return;
  const isVolume = op.kind.endsWith("Volume");
  const typed = joinLines(op.title);
  const title = cutToLength(isVolume ? typed : chapterTitleOf(typed), STRUCTURE_TITLE_MAX);
  if (!title) throw new Error(isVolume ? "卷名不能为空。" : "章节标题不能为空。");
  op.title = title;
}

/** Gives an id to every chapter that has none or an invalid one; the result are the chapters changed. */
export function ensureChapterIds(blocks: OutlineBlocks, newId: ChapterIdSource = drawId): ChapterBlock[] {
  const chapters = outlineChapters(blocks);
  const used = new Set(chapters.map((chapter) => chapter.id));
  const changed = chapters.filter((chapter) => !isChapterId(chapter.id));
  for (const chapter of changed) {
    chapter.id = newId(used);
    used.add(chapter.id);
  }
  return changed;
}

/**
 * Afterwards every chapter has an id of its own. A block copied by hand brings the original's marker along: the first
 * in reading order keeps it, since the text belongs to one chapter only.
 */
export function settleChapterIds(blocks: OutlineBlocks, newId: ChapterIdSource = drawId): void {
  const seen = new Set<string>();
  for (const chapter of outlineChapters(blocks)) {
    if (seen.has(chapter.id)) chapter.id = "";
    else seen.add(chapter.id);
  }
  ensureChapterIds(blocks, newId);
}

/** Ids for the chapters of a rebuilt outline of which nothing but the titles is known. */
export function reuseChapterIds(
  titles: readonly string[],
  old: readonly Pick<ChapterListEntry, "title" | "id">[],
  used: Iterable<string>,
  newId: ChapterIdSource = drawId,
): string[] {
  const now = titles.map((title) => ({ title, id: "" }));
  inheritIds([{ old: old.map(({ title, id }) => ({ title, id })), now }], { byPlace: true, used, newId });
  return now.map(({ id }) => id);
}
