/**
 * Chapter numbers move when the outline does; ids do not. From the old chapter list and the new outline this works out,
 * touching nothing, which files have to move, which ledger entries follow, and what the author should know of it.
 */
import type { ProjectMeta } from "../../../src/platform/book/project-meta.ts";
import {
  chapterFileName,
  chapterIndexFromFileName,
  pathKey,
  plainChapterFileName,
} from "../../../src/platform/store-paths.ts";
import { splitLines } from "../../text/lines.ts";
import { parseRecap } from "../ledgers/recap.ts";
import { isChapterId, withChapterIdMarker } from "../outline/chapter-id.ts";
import type { ChapterListEntry } from "../outline/outline-blocks.ts";
import { parseOutline } from "../outline/outline-document.ts";
import { trimBlankLines } from "../outline/outline-headings.ts";
import { type OutlineChapter, outlineChapters } from "../outline/outline-model.ts";
import {
  type ChapterFileInfo,
  type ChapterFileMatch,
  type MatchedFile,
  mapChapterFilesToIds,
} from "./chapter-file-match.ts";
import { freeTrashName, temporaryChapterName } from "./chapter-file-names.ts";
import {
  type ChapterMove,
  type ChapterMoves,
  type FieldRemap,
  newNumber,
  type RecapRemap,
  type RecapSection,
  remapEntityChapters,
  remapForeshadowChapters,
  remapRecap,
  remapTimelineChapters,
} from "./ledger-remap.ts";

export interface ChapterMerge {
  survivorId: string;
  /** Its text joins the survivor's. */
  removedId: string;
}

export interface RestructureInput {
  before: readonly ChapterListEntry[];
  afterOutlineRaw: string;
  /** Every chapter file, but those in the trash. */
  chapters: readonly ChapterFileInfo[];
  trashFiles: readonly string[];
  recapRaw: string;
  foreshadowRaw: string;
  entitiesRaw: string;
  timelineRaw?: string;
  meta: Pick<ProjectMeta, "canonSyncedThrough" | "driftCheckedThrough" | "canonPatchThrough">;
  merges?: readonly ChapterMerge[];
  /** For a whole new outline: files of chapters that it no longer has stay where they are. */
  keepDroppedFiles?: boolean;
}

/** Names in "chapters/". */
export interface FileRename {
  from: string;
  to: string;
  /** Only when another chapter file still has the new name. */
  tmp?: string;
}

export interface TrashMove {
  /** Name in "chapters/". */
  from: string;
  /** Name in "chapters/trash/". */
  to: string;
  id: string;
  reason: "merge" | "delete";
}

export interface PlannedWrite {
  /** Name in "chapters/" after the renames. */
  fileName: string;
  content: string;
}

export interface CursorMove {
  from: number;
  to: number;
}

export interface RestructurePlan {
  outlineRaw: string;
  renames: FileRename[];
  trash: TrashMove[];
  writes: PlannedWrite[];
  /** The ledgers as they have to read; absent for an empty one. */
  recapRaw?: string;
  foreshadowRaw?: string;
  entitiesRaw?: string;
  timelineRaw?: string;
  /** What will happen, line by line. */
  impact: string[];
  /** What the author should look at. */
  warnings: string[];
  recapStray: RecapSection[];
  /** Chapter files that are left alone. */
  orphanFiles: string[];
  positionMap: { id: string; oldIndex: number; newIndex: number }[];
  inserted: { id: string; index: number }[];
  droppedIds: string[];
  cursor: CursorMove;
  driftCursor: CursorMove;
  patchCursor: CursorMove;
  /** New numbers of old chapters, null for those that are gone: for ledgers kept chapter by chapter. */
  renumbering: ReadonlyMap<number, number | null>;
}

/** Fails, before anything is touched, when the chapter files can't be told apart safely. */
export function planRestructure(input: RestructureInput): RestructurePlan {
  const { before, meta, merges = [], keepDroppedFiles = false } = input;
  const after = outlineChapters(parseOutline(input.afterOutlineRaw));
  const oldById = new Map(before.filter(({ id }) => id).map((chapter) => [chapter.id, chapter]));
  const newById = new Map(after.flatMap((chapter) => (chapter.id ? [[chapter.id, chapter]] : [])));
  const files = mapChapterFilesToIds(before, input.chapters);
  const droppedIds = [...oldById.keys()].filter((id) => !newById.has(id));
  const mergedInto = new Map(merges.map(({ survivorId, removedId }) => [removedId, survivorId]));

  const mergedBodies = joinMergedBodies(merges, files.byId);
  const written = new Set([...files.byId.values()].filter(({ body }) => body.trim()).map(({ id }) => id));
  for (const id of mergedBodies.keys()) written.add(id);

  const droppedFiles = droppedIds.flatMap((id) => files.byId.get(id) ?? []);
  const kept = keepDroppedFiles ? droppedFiles.map(({ fileName }) => fileName) : [];
  const trash = keepDroppedFiles ? [] : planTrash(droppedFiles, mergedInto, input.trashFiles);
  // A file without an id would pass for that of the next chapter with its number.
  const marked = new Map(
    droppedFiles.flatMap(({ id, fileName, markerless }) => (keepDroppedFiles && markerless ? [[fileName, id]] : [])),
  );
  const chapterFiles = input.chapters.map((file) => ({
    ...file,
    markerId: marked.get(file.fileName) ?? file.markerId,
  }));
  const { renames, writes } = planChapterFiles(after, chapterFiles, files.byId, mergedBodies, [
    ...files.orphans,
    ...kept,
  ]);
  for (const { fileName, markerId, body } of chapterFiles) {
    if (marked.has(fileName)) writes.push({ fileName, content: withChapterIdMarker(markerId, body) });
  }

  const numbered = withLedgerNumbers(before, input.chapters, files, input.recapRaw);
  const numberedById = new Map(numbered.map((chapter) => [chapter.id, chapter]));
  const moves = chapterMoves(numbered, newById, mergedInto, keepDroppedFiles);
  const recap = remapRecap(input.recapRaw, moves);
  const foreshadow = remapForeshadowChapters(input.foreshadowRaw, moves);
  const entities = remapEntityChapters(input.entitiesRaw, moves);
  const timeline = remapTimelineChapters(input.timelineRaw ?? "", moves);

  const moveCursor = (from: number): CursorMove => ({
    from,
    to: writtenPrefixCursor(after, numberedById, written, from),
  });
  const cursor = moveCursor(meta.canonSyncedThrough);
  const driftCursor = moveCursor(meta.driftCheckedThrough);
  return {
    outlineRaw: input.afterOutlineRaw,
    renames,
    trash,
    writes,
    ...(recap.text !== undefined && { recapRaw: recap.text }),
    ...(foreshadow.text !== undefined && { foreshadowRaw: foreshadow.text }),
    ...(entities.text !== undefined && { entitiesRaw: entities.text }),
    ...(timeline.text !== undefined && { timelineRaw: timeline.text }),
    impact: [
      ...(renames.length ? [`重命名 ${renames.length} 个章节文件（按新序位与标题对齐）。`] : []),
      ...trash.map((move) => trashImpact(move, oldById.get(move.id))),
      ...recapImpact(recap),
      ...fieldImpact("伏笔台账", foreshadow),
      ...cursorImpact("设定回流游标", cursor),
      ...cursorImpact("漂移检测游标", driftCursor),
      ...(kept.length ? [`新大纲未纳管的既有章节文件保留原位（不改名、不删除）：${kept.join("、")}。`] : []),
      ...fieldImpact("实体词表", entities),
      ...fieldImpact("时间线", timeline),
    ],
    warnings: [...files.warnings, ...ledgerWarnings(recap, foreshadow, entities)],
    recapStray: recap.straySections,
    orphanFiles: [...files.orphans, ...kept],
    positionMap: [...newById].flatMap(([id, { index }]) => {
      const old = oldById.get(id);
      return old ? [{ id, oldIndex: old.index, newIndex: index }] : [];
    }),
    inserted: [...newById].flatMap(([id, { index }]) => (oldById.has(id) ? [] : [{ id, index }])),
    droppedIds,
    cursor,
    driftCursor,
    patchCursor: moveCursor(meta.canonPatchThrough),
    renumbering: newNumbers(moves, after),
  };
}

/** The texts of survivors that take another chapter's text in. A survivor that gains nothing keeps its file as it is. */
function joinMergedBodies(
  merges: readonly ChapterMerge[],
  files: ReadonlyMap<string, MatchedFile>,
): Map<string, string> {
  // Blank lines go, the indentation of a first paragraph stays.
  const textOf = (id: string) => trimBlankLines(splitLines(files.get(id)?.body ?? "")).join("\n");
  const bodies = new Map<string, string>();
  for (const { survivorId, removedId } of merges) {
    const gained = textOf(removedId);
    if (gained) bodies.set(survivorId, [textOf(survivorId), gained].filter(Boolean).join("\n\n"));
  }
  return bodies;
}

function planTrash(
  files: readonly MatchedFile[],
  mergedInto: ReadonlyMap<string, string>,
  trashFiles: readonly string[],
): TrashMove[] {
  const taken = new Set(trashFiles.map(pathKey));
  return files.map(({ id, fileName }) => ({
    from: fileName,
    to: freeTrashName(taken, fileName, id),
    id,
    reason: mergedInto.has(id) ? "merge" : "delete",
  }));
}

/**
 * Every chapter's file gets the name of its new number and title, and its id marker when it has none. Where the file of a
 * chapter that is gone has this name, the id goes into the new one, until the next change finds the name free.
 */
function planChapterFiles(
  after: readonly OutlineChapter[],
  chapterFiles: readonly ChapterFileInfo[],
  files: ReadonlyMap<string, MatchedFile>,
  mergedBodies: ReadonlyMap<string, string>,
  leftAlone: readonly string[],
): Pick<RestructurePlan, "renames" | "writes"> {
  const renames: FileRename[] = [];
  const writes: PlannedWrite[] = [];
  const present = new Set(chapterFiles.map(({ fileName }) => pathKey(fileName)));
  const isLeftAlone = new Set(leftAlone);
  const holders = new Map(
    chapterFiles.flatMap((file) => (isLeftAlone.has(file.fileName) ? [[pathKey(file.fileName), file]] : [])),
  );
  for (const { id = "", index, title } of after) {
    const file = files.get(id);
    const mergedBody = mergedBodies.get(id);
    if (!file && mergedBody === undefined) continue;
    let fileName = chapterFileName(index, title);
    if (isChapterId(holders.get(pathKey(fileName))?.markerId)) fileName = chapterFileName(index, title, id);
    if (file && pathKey(file.fileName) === pathKey(fileName)) {
      fileName = file.fileName;
    } else {
      const holder = holders.get(pathKey(fileName));
      if (holder !== undefined) {
        throw new Error(
          `目标文件名「${fileName}」被未纳管文件「${holder.fileName}」占用。请先在 chapters/ 目录里人工处理该文件后重试。`,
        );
      }
      const tmp = present.has(pathKey(fileName)) ? { tmp: temporaryChapterName(renames.length + 1) } : {};
      if (file) renames.push({ from: file.fileName, to: fileName, ...tmp });
    }
    const body = mergedBody ?? (file?.markerless ? file.body : undefined);
    if (body !== undefined) writes.push({ fileName, content: withChapterIdMarker(id, body) });
  }
  return { renames, writes };
}

/**
 * The chapters under the numbers by which the ledgers know them: those of their files. The author may have added or deleted
 * chapters in the outline's text, and neither followed. A chapter that he added there has none, unless it was written
 * since: then two files may share a number, and it means the chapter that the newest recap tells of. Of two with one title that
 * is the one without an id in its file's name, since the other was written beside it. It may also be a chapter which is gone
 * from the outline, while its file is still there and no other chapter's has this number and title.
 */
function withLedgerNumbers(
  before: readonly ChapterListEntry[],
  chapterFiles: readonly ChapterFileInfo[],
  { byId, orphans }: ChapterFileMatch,
  recapRaw: string,
): ChapterListEntry[] {
  const numberOf = ({ id }: ChapterListEntry) => chapterIndexFromFileName(byId.get(id)?.fileName ?? "") || undefined;
  /** The name of a file as it would be if no other had it. */
  const plainName = (fileName: string, id: string) => pathKey(plainChapterFileName(fileName, id));
  const ownName = ({ id }: ChapterListEntry) => plainName(byId.get(id)?.fileName ?? "", id);
  const isOrphan = new Set(orphans);
  const left = new Set(
    chapterFiles.flatMap(({ fileName, markerId }) => (isOrphan.has(fileName) ? plainName(fileName, markerId) : [])),
  );
  const told = new Map(
    parseRecap(recapRaw).map(({ index, title }) => [index, { title, name: pathKey(chapterFileName(index, title)) }]),
  );
  /** A chapter that has another title since still has the one that was told in its file's name. */
  const isTold = (chapter: ChapterListEntry, number: number) =>
    chapter.title === told.get(number)?.title || ownName(chapter) === told.get(number)?.name;
  const isBeside = ({ id }: ChapterListEntry) => byId.get(id)?.fileName.endsWith(`-${id}.md`) === true;
  const owners = new Map<number, ChapterListEntry>();
  for (const chapter of before) {
    const number = numberOf(chapter);
    if (number === undefined) continue;
    const owner = owners.get(number);
    const isOwner = !owner || (ownName(owner) === ownName(chapter) ? isBeside(owner) : !isTold(owner, number));
    if (isOwner) owners.set(number, chapter);
  }
  let highest = 0;
  return before.flatMap((chapter) => {
    const number = numberOf(chapter);
    const index = number ?? highest + 1;
    highest = Math.max(highest, index);
    const owner = owners.get(index);
    const isOthers = owner !== undefined && owner !== chapter;
    const isLeftOvers = left.has(told.get(index)?.name ?? "") && ownName(chapter) !== told.get(index)?.name;
    return isOthers || isLeftOvers ? [] : [{ ...chapter, index }];
  });
}

function chapterMoves(
  before: readonly ChapterListEntry[],
  newById: ReadonlyMap<string, OutlineChapter>,
  mergedInto: ReadonlyMap<string, string>,
  keepDroppedFiles: boolean,
): ChapterMoves {
  const moves = new Map<number, ChapterMove>();
  for (const { id, index } of before) {
    if (!id) continue;
    const survivorId = mergedInto.get(id);
    const chapter = newById.get(id) ?? newById.get(survivorId ?? "");
    if (chapter) moves.set(index, { kind: newById.has(id) ? "kept" : "merged", chapter });
    else if (survivorId === undefined) moves.set(index, { kind: keepDroppedFiles ? "left" : "removed" });
  }
  return moves;
}

/** A number that only a chapter had which was cut out of the outline's text means nobody once another chapter has it. */
function newNumbers(moves: ChapterMoves, after: readonly OutlineChapter[]): Map<number, number | null> {
  const numbers = new Map([...moves].map(([old, move]) => [old, newNumber(move)]));
  // Without an old outline nobody was cut out, and the numbers are all that leads to the chapters.
  if (numbers.size > 0) for (const { index } of after) if (!numbers.has(index)) numbers.set(index, null);
  return numbers;
}

/** A cursor says "done through chapter N": it goes back to the last chapter before which all are still done. */
function writtenPrefixCursor(
  after: readonly Pick<OutlineChapter, "id" | "index">[],
  oldById: ReadonlyMap<string, Pick<ChapterListEntry, "index">>,
  written: ReadonlySet<string>,
  oldCursor: number,
): number {
  let cursor = 0;
  for (const { id = "", index } of after) {
    const old = oldById.get(id);
    if (!old || old.index > oldCursor || !written.has(id)) break;
    cursor = index;
  }
  return cursor;
}

function trashImpact({ reason, to }: TrashMove, old: ChapterListEntry | undefined): string {
  const chapter = `第${old?.index}章《${old?.title}》`;
  return reason === "merge"
    ? `${chapter}被合并：正文已拼入幸存章，旧文件移入 chapters/trash/${to}（可恢复）。`
    : `删除${chapter}：文件移入 chapters/trash/${to}（可恢复，不会直接删除）。`;
}

function recapImpact({ renumbered, merged, removed }: RecapRemap): string[] {
  if (!renumbered && !merged && !removed) return [];
  const parts = [`前情提要：${renumbered} 条重编号`];
  if (merged) parts.push(`${merged} 条并入幸存章`);
  if (removed) parts.push(`${removed} 条移除`);
  return [`${parts.join("，")}。`];
}

function fieldImpact(ledger: string, { redirected, blanked }: FieldRemap): string[] {
  if (!redirected && !blanked) return [];
  return [`${ledger}：${redirected} 处章号重定向${blanked ? `，${blanked} 处因章节删除置空` : ""}。`];
}

function cursorImpact(name: string, { from, to }: CursorMove): string[] {
  return from === to ? [] : [`${name}：${from} → ${to}（新序位下连续已写章节的最长前缀）。`];
}

function ledgerWarnings(recap: RecapRemap, foreshadow: FieldRemap, entities: FieldRemap): string[] {
  const warnings: string[] = [];
  const quoted = (titles: readonly string[]) => titles.map((title) => `「${title}」`).join("、");
  if (foreshadow.blankedTitles.length) {
    warnings.push(`伏笔 ${quoted(foreshadow.blankedTitles)} 的章号引用已置空，将退出自动注入，请人工确认台账。`);
  }
  if (entities.blankedTitles.length) {
    warnings.push(`实体 ${quoted(entities.blankedTitles)} 的章号引用已置空，请人工确认词表。`);
  }
  const stray = recap.straySections.length;
  if (stray) {
    const headings = recap.straySections.slice(0, 3).map(({ heading }) => heading);
    const more = stray > headings.length ? ` 等 ${stray} 个` : "";
    warnings.push(
      `recap.md 有 ${stray} 个小节无法对应新结构（${headings.join("、")}${more}），已原样保留在文件末尾，请人工核对。`,
    );
  }
  return warnings;
}
