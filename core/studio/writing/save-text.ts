/**
 * Saves what the author typed in the studio. His edit began with a text that may have changed since: then he is shown
 * what stands in the file now, and decides. Every save gets an answer, or its page would wait for it forever.
 */
import { askChapterIdConflict } from "../../../src/platform/book/chapter-store.ts";
import { normalizeMaterialScope } from "../../../src/platform/book/materials.ts";
import { updateProjectDoc } from "../../../src/platform/book/project-docs.ts";
import { saveChapter } from "../../../src/platform/book/save-chapter.ts";
import { updateTextFile } from "../../../src/platform/book/text-files.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import { type DocKind, isDocKind } from "../../../src/platform/project-layout.ts";
import { isTaskLockHeld } from "../../ai/task-lock.ts";
import { findOutlineChapter, findOwnFile } from "../../chapters/chapter-reference.ts";
import { isChapterId, withoutHeadingIds } from "../../project/outline/chapter-id.ts";
import { withKeptChapterIds, withMendedHeadings } from "../../project/outline/kept-chapter-ids.ts";
import { failureText } from "../../text/failure-text.ts";
import { normalizeNewlines } from "../../text/lines.ts";
import { isMaterialFileName } from "../message-checks.ts";
import type { BookDesk, Fields, StudioDesk } from "../studio-desk.ts";
import type { SavedMessage, SaveRefusal } from "../studio-protocol.ts";
import { modelWordsIn, settleModelWords } from "./drafts.ts";
import { materialPath } from "./material-path.ts";

/** How a save ended, without what it was about. */
type Outcome = { ok: true } | { ok: false; reason: SaveRefusal; serverText?: string };

const SAVED: Outcome = { ok: true };
const BAD_REQUEST: Outcome = { ok: false, reason: "badRequest" };
const CANCELLED: Outcome = { ok: false, reason: "cancelled" };

interface Edit {
  text: string;
  baseline: string;
  /** The author wants his text, whatever stands there. */
  force: boolean;
}

export async function saveText(desk: BookDesk, message: Fields): Promise<void> {
  const { kind, text, baseline } = message;
  if (typeof text !== "string") return answer(desk, message, BAD_REQUEST);
  const edit: Edit = { text, baseline: typeof baseline === "string" ? baseline : "", force: message.force === true };
  if (kind === "chapter") return answer(desk, message, ...(await saveChapterText(desk, message, edit)));
  if (kind === "material") return answer(desk, message, await saveMaterial(desk, message, edit));
  answer(desk, message, isDocKind(kind) ? await saveDocument(desk, kind, edit) : BAD_REQUEST);
}

export function refuseSave(desk: StudioDesk, message: Fields): void {
  answer(desk, message, { ok: false, reason: "noProject" });
}

/** The text stays in the page, unsaved. */
export function reportFailedSave(desk: StudioDesk, message: Fields, error: unknown): void {
  const otherwise = message.kind === "chapter" ? "章节保存失败，请重试。" : "保存失败，请重试。";
  desk.ctx.adapter.notify.error(failureText(error, otherwise));
  answer(desk, message, CANCELLED);
}

function answer(desk: StudioDesk, message: Fields, outcome: Outcome, index = message.index): void {
  const { kind, name, scope } = message;
  const material = kind === "material" && typeof name === "string" && { name, ...(scope === "global" && { scope }) };
  desk.post({
    type: "saved",
    kind: String(kind),
    ...(typeof index === "number" && { index }),
    ...material,
    ...outcome,
  } as SavedMessage);
}

/** Line endings are no difference to the author. */
const isSame = (a: string, b: string) => normalizeNewlines(a) === normalizeNewlines(b);

/** Of a save that comes twice, the second finds its own text: that is no conflict. */
const conflicts = (current: string, { text, baseline, force }: Edit) =>
  !force && !isSame(current, baseline) && !isSame(current, text);

/** The line that carries a chapter's id swallows the blank lines behind it. */
const withoutLeadingBlankLines = (text: string) => normalizeNewlines(text).replace(/^(?:[ \t]*\n)+/, "");

async function saveChapterText(
  desk: BookDesk,
  { id, index }: Fields,
  { text, baseline, force }: Edit,
): Promise<[Outcome, index?: number]> {
  const { ctx, project } = desk;
  // The number may have gone to another chapter while the author typed.
  const reference = isChapterId(id) ? { id } : typeof index === "number" ? { index: Math.floor(index) } : {};
  const chapter = findOutlineChapter(project, reference);
  if (!chapter) return [BAD_REQUEST];
  const existing = await findOwnFile(project, chapter, { fresh: true });
  const [current, next, before] = [existing?.content ?? "", text, baseline].map(withoutLeadingBlankLines);
  if (current !== next && current !== before && !force) {
    return [{ ok: false, reason: "conflict", serverText: existing?.content ?? "" }, chapter.index];
  }
  const isAnothers = existing?.id && chapter.id && existing.id !== chapter.id;
  if (current === next && !isAnothers) return [SAVED, chapter.index];
  await saveChapter(project, chapter, text, {
    reason: "manual",
    countAs: "manual",
    modelWords: modelWordsIn(desk, chapter),
    // Without an id the file is looked up by the number once more, and one that is another chapter's is refused there.
    ...(chapter.id && { id: chapter.id, existing }),
    onIdConflict: (conflict) => askChapterIdConflict(ctx, conflict),
  });
  await settleModelWords(desk, chapter);
  return [SAVED, chapter.index];
}

async function saveMaterial({ project }: BookDesk, { name, scope: asked }: Fields, edit: Edit): Promise<Outcome> {
  const scope = normalizeMaterialScope(asked);
  if (!scope || !isMaterialFileName(name)) return BAD_REQUEST;
  const path = materialPath(project, name, scope);
  return compareAndWrite(edit, (change) => updateTextFile(project.fs, path, change));
}

async function saveDocument(desk: BookDesk, kind: DocKind, edit: Edit): Promise<Outcome> {
  if (!(await mayWriteBesideTask(desk, "此刻保存"))) return CANCELLED;
  if (kind !== "outline") return compareAndWrite(edit, (change) => updateProjectDoc(desk.project, kind, change));
  return compareAndWrite(
    edit,
    (change) => updateProjectDoc(desk.project, kind, (current) => withKeptChapterIds(current, change(current))),
    (text) => withoutHeadingIds(withMendedHeadings(text)),
  );
}

/**
 * In one step: between a look and a write of its own, a task could put its text there. `authorsPart` leaves out what the
 * program writes into the text for itself.
 */
async function compareAndWrite(
  edit: Edit,
  update: (change: (current: string) => string) => Promise<unknown>,
  authorsPart: (text: string) => string = (text) => text,
): Promise<Outcome> {
  const compared = { ...edit, text: authorsPart(edit.text), baseline: authorsPart(edit.baseline) };
  let outcome = SAVED;
  await update((current) => {
    if (!conflicts(authorsPart(current), compared)) return edit.text;
    outcome = { ok: false, reason: "conflict", serverText: current };
    return current;
  });
  if (outcome.ok) notifyProjectChanged();
  return outcome;
}

/** A running task may be about to write the same file. `action` says what the author would do now. */
export async function mayWriteBesideTask({ ctx }: StudioDesk, action: string): Promise<boolean> {
  if (!isTaskLockHeld()) return true;
  const message = `有一个生成/结构任务正在进行中，${action}可能与任务写回的内容交错。仍要保存吗？`;
  const save = "仍要保存";
  return (await ctx.adapter.interaction.confirm(message, [save, "取消"], { modal: true, level: "warn" })) === save;
}
