/** What the page asks to see: texts of chapters and materials, what went into a prompt, the craft tips. */

import { benchmarkDir } from "../../src/platform/book/benchmark-books.ts";
import { type ChapterFile, readChapterByIndex } from "../../src/platform/book/chapter-store.ts";
import { normalizeMaterialScope } from "../../src/platform/book/materials.ts";
import { isMissingFileError } from "../../src/platform/file-store.ts";
import { forThisBuild } from "../../src/platform/native-build.ts";
import {
  BENCHMARK_REPORT_FILES,
  isDocKind,
  TEARDOWN_REPORT_FILE,
  TEMPLATES_DIR,
} from "../../src/platform/project-layout.ts";
import { baseName, childPath, joinPath } from "../../src/platform/store-paths.ts";
import { type ChapterReference, findOutlineChapter, findOwnFile } from "../chapters/chapter-reference.ts";
import { chapterTraceKey, getGenerationTrace } from "../chapters/trace/generation-traces.ts";
import { loadCraftTips } from "../craft/tips/tip-library.ts";
import { sanitizeBenchmarkName } from "../project/review/teardown-text.ts";
import { failureText } from "../text/failure-text.ts";
import { isMaterialFileName, isPosition, isPositiveInteger } from "./message-checks.ts";
import type { BookDesk, Fields, StudioDesk } from "./studio-desk.ts";
import { materialPath } from "./writing/material-path.ts";

/** A chapter as a message names it. For reading only: what writes goes by a valid id alone. */
function referenceOf({ id, index }: Fields): ChapterReference {
  // A field of the wrong type is left out, not passed on as undefined, so `{ id: 5, index: 3 }`
  // becomes `{ index: 3 }`. A message that names no chapter gives `{}`.
  return { ...(typeof id === "string" && { id }), ...(typeof index === "number" && { index }) };
}

/** What the answer repeats, so that the page knows which chapter it is about. */
function askedChapter({ id, index }: Fields): { id: string; index?: number } {
  // Unlike in `referenceOf`, the id is there in every answer, as "" when the message has none;
  // only the index may be absent.
  return { id: typeof id === "string" ? id : "", ...(typeof index === "number" && { index }) };
}

/** Fails when the file can't be read: an author who is shown an empty chapter would begin to write it anew. */
async function chapterFile({ project }: BookDesk, message: Fields): Promise<ChapterFile | undefined> {
  const chapter = findOutlineChapter(project, referenceOf(message));
  return chapter && findOwnFile(project, chapter, { fresh: true });
}

/**
 * A failed read rejects before anything is posted, so the caller still owes the page an answer;
 * `reportUnreadChapter` posts the one for that case.
 */
export async function sendChapter(desk: BookDesk, message: Fields): Promise<void> {
  const text = (await chapterFile(desk, message))?.content ?? "";
  // A chapter without a file and one whose text is blank both count as not found, but the blank
  // text itself is still sent as it stands.
  desk.post({ type: "chapter", ...askedChapter(message), found: text.trim() !== "", text });
}

/** Or the page would go on loading for good. */
export function reportUnreadChapter(desk: StudioDesk, message: Fields, error: unknown): void {
  desk.reportOperationError("操作失败", error);
  // `isUnread` alone tells this answer from that of `sendMissingChapter`: the other members are
  // the same, and without it the page would take the chapter for an unwritten one.
  desk.post({ type: "chapter", ...askedChapter(message), found: false, text: "", isUnread: true });
}

/**
 * Needs no book, so it can answer when there is none to look into.
 */
export function sendMissingChapter(desk: StudioDesk, message: Fields): void {
  desk.post({ type: "chapter", ...askedChapter(message), found: false, text: "" });
}

/**
 * A message asks either by trace key or by chapter. A key that is not empty wins, and id and index
 * are then ignored.
 */
export function sendContextSnapshot(desk: BookDesk, message: Fields): void {
  const { root } = desk.project;
  const { key } = message;
  if (typeof key === "string" && key) {
    // Only "outline" and keys such as "volume:2" are looked up. Any other key, "volume:" or
    // "idx-4" for example, is answered as not found: the trace of a chapter has to be asked for by
    // id or index.
    const snapshot = /^(?:outline|volume:\d+)$/.test(key) ? getGenerationTrace(root, key) : undefined;
    desk.post({ type: "contextSnapshot", key, found: snapshot !== undefined, ...(snapshot && { snapshot }) });
    return;
  }
  const chapter = findOutlineChapter(desk.project, referenceOf(message));
  // The trace key is made from the chapter in the outline, not from the message, so an index alone
  // is enough to find it. Without such a chapter the snapshot stays undefined and the answer says
  // not found.
  const snapshot = chapter && getGenerationTrace(root, chapterTraceKey(chapter));
  const answer = { ...askedChapter(message), found: snapshot !== undefined, ...(snapshot && { snapshot }) };
  desk.post({ type: "contextSnapshot", ...answer });
}

export function sendMissingSnapshot(desk: StudioDesk, message: Fields): void {
  const { key } = message;
  // Repeats the question by the same precedence as `sendContextSnapshot`, key first.
  const asked = typeof key === "string" && key ? { key } : askedChapter(message);
  desk.post({ type: "contextSnapshot", ...asked, found: false });
}

export async function sendMaterial(desk: BookDesk, message: Fields): Promise<void> {
  const { name, benchmarkName, benchmarkDoc: asked } = message;
  const { project } = desk;
  if (typeof benchmarkName === "string") {
    // The asked name is only compared with the known report files, and the path is built from the
    // entry that matched. An absent or empty name stands for the teardown report.
    const benchmarkDoc = BENCHMARK_REPORT_FILES.find((file) => file === (asked || TEARDOWN_REPORT_FILE));
    // The benchmark's name becomes part of a path, so one that sanitizing would alter is refused.
    // `name` plays no part in the path and is merely repeated. Nothing is posted on refusal.
    if (typeof name !== "string" || !benchmarkDoc || sanitizeBenchmarkName(benchmarkName) !== benchmarkName) return;
    const read = await readIfThere(desk, joinPath(benchmarkDir(project, benchmarkName), benchmarkDoc));
    desk.post({ type: "material", name, benchmarkName, benchmarkDoc, ...read, readOnly: true });
    return;
  }
  const scope = normalizeMaterialScope(message.scope);
  if (!scope || !isMaterialFileName(name)) return;
  const read = await readIfThere(desk, materialPath(project, name, scope));
  // The scope is sent only when it is global; an answer without one concerns the book's own
  // material.
  desk.post({ type: "material", name, ...(scope === "global" && { scope }), ...read });
}

export function sendMissingMaterial(desk: StudioDesk, { name, scope }: Fields): void {
  // Nothing is read here, so any string will do as a name: it is only sent back.
  if (typeof name !== "string") return;
  desk.post({ type: "material", name, ...(scope === "global" && { scope }), found: false, text: "" });
}

/**
 * Absence is an ordinary result here, while every other failure is thrown with its cause. So
 * `found: false` never hides a file that exists but couldn't be read.
 */
async function readIfThere({ project }: BookDesk, path: string): Promise<{ found: boolean; text: string }> {
  try {
    return { found: true, text: await project.fs.readFile(path) };
  } catch (error) {
    if (isMissingFileError(error)) return { found: false, text: "" };
    throw new Error(failureText(error, `「${baseName(path)}」这份文件读不出来，请稍后重试。`), { cause: error });
  }
}

export async function openTemplate(desk: BookDesk, { name }: Fields): Promise<void> {
  if (!isMaterialFileName(name)) return;
  // Only whether the file exists matters; its text is dropped.
  const { found } = await readIfThere(desk, childPath(joinPath(desk.project.root, TEMPLATES_DIR), name));
  if (found) desk.notice("info", "开局模板在「生成大纲」时勾选使用；原文在项目的 materials/templates/ 里。");
  else desk.notice("error", `模板「${name}」不存在（可能已被外部删除）。`);
}

/** Leads to a place that a finding names. */
export async function revealPlace(desk: BookDesk, message: Fields): Promise<void> {
  const { index } = message;
  if (!isPositiveInteger(index)) return;
  // A clue may be planned for a chapter that isn't written yet: its page says so, and shows its card.
  const chapter = (await readChapterByIndex(desk.project, index)) ?? findOutlineChapter(desk.project, { index });
  if (!chapter) return desk.ctx.adapter.notify.warn(`找不到第 ${index} 章的文件。`);
  // Fractions are rounded down first, and what is no number or no valid position becomes 0, so
  // "12" gives 0. A bad position thus still leads to the chapter. The cast is needed because `map`
  // forgets that there are three values.
  const [line, character, length] = [message.line, message.character, message.length].map((value) =>
    typeof value === "number" && isPosition(Math.floor(value)) ? Math.floor(value) : 0,
  ) as [number, number, number];
  desk.post({ type: "revealLocation", id: chapter.id ?? "", index, line, character, length });
}

export function sendCraftTips(desk: StudioDesk): void {
  // Picks the members by name, so that whatever else a loaded tip carries stays out of the
  // message.
  const tips = loadCraftTips().map(({ id, title, tag, triggers, body }) => ({ id, title, tag, triggers, body }));
  desk.post({ type: "craftTips", tips });
}

/** Where the file of a text is edited: the page itself, or the view that holds the document. */
export async function openSource(desk: BookDesk, message: Fields): Promise<void> {
  // Materials and chapters are edited in the page itself, so for them the author only gets a
  // notice, worded by whether the file exists. Documents are opened, and an unknown kind is
  // ignored.
  const { notify } = desk.ctx.adapter;
  const { kind, name } = message;
  if (kind === "material") {
    const scope = normalizeMaterialScope(message.scope);
    if (!scope || !isMaterialFileName(name)) return;
    const { found } = await readIfThere(desk, materialPath(desk.project, name, scope));
    notify.info(
      found ? forThisBuild("手机版素材在工作台素材箱就地编辑。") : `素材「${name}」不存在（可能已被外部删除）。`,
    );
  } else if (kind === "chapter") {
    const file = await chapterFile(desk, message);
    notify.info(file ? forThisBuild("手机版章节在工作台阅读器就地编辑。") : "这一章还没有正文文件。");
  } else if (isDocKind(kind)) desk.openDoc(kind);
}
