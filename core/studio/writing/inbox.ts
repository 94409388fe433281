/** The ideas of "inbox.md", as the page shows them. */
import { readProjectFile } from "../../../src/platform/book/text-files.ts";
import { INBOX_FILE } from "../../../src/platform/project-layout.ts";
import { appendInspirationHint, hasRoomForHint } from "../../chapters/pending-inspiration.ts";
import { type InboxItem, parseInbox, pendingInboxItems } from "../../project/notes/inbox.ts";
import { appendInboxItem, deleteInboxItem, tickInboxItems } from "../../project/notes/inbox-file.ts";
import { isPosition } from "../message-checks.ts";
import type { BookDesk, Fields } from "../studio-desk.ts";

type ShownItem = Pick<InboxItem, "line" | "text">;

/**
 * Line and text together identify an idea. When either is malformed the result is undefined, and
 * the callers then do nothing, without a notice.
 */
function shownItem({ line, text }: Fields): ShownItem | undefined {
  return isPosition(line) && typeof text === "string" ? { line, text } : undefined;
}

/** Lines move: what the author meant may be gone, or stand elsewhere by now. */
async function tellMoved(desk: BookDesk): Promise<void> {
  desk.notice("error", "条目已变化，已刷新。");
  await desk.pushState();
}

export async function appendIdea({ project }: BookDesk, { text }: Fields): Promise<void> {
  if (typeof text === "string") await appendInboxItem(project, text);
}

/**
 * Only a `done` of exactly true ticks the idea; any other value unticks it. A false result from
 * the file update means that the idea was not found as the page showed it.
 */
export async function toggleIdea(desk: BookDesk, message: Fields): Promise<void> {
  const item = shownItem(message);
  if (item && !(await tickInboxItems(desk.project, [item], message.done === true))) await tellMoved(desk);
}

export async function removeIdea(desk: BookDesk, message: Fields): Promise<void> {
  const item = shownItem(message);
  if (item && !(await deleteInboxItem(desk.project, item))) await tellMoved(desk);
}

/** Sets an idea aside for the next chapter. One that is ticked already has been. */
export async function injectIdea(desk: BookDesk, message: Fields): Promise<void> {
  const item = shownItem(message);
  if (!item) return;
  // The file is read again here, so an idea counts as pending only if the same text still stands
  // on the same line.
  const pending = pendingInboxItems(parseInbox(await readProjectFile(desk.project, INBOX_FILE)));
  const isPending = pending.some(({ line, text }) => line === item.line && text === item.text);
  // Room is checked before the tick: with no room left, the idea stays unticked in the inbox and
  // can be set aside later.
  if (isPending && !hasRoomForHint(desk.project.root, item.text)) {
    return desk.notice("error", "下次成章灵感已经挂满，这一条还在待办里：先生成一章，再来挂它。");
  }
  // The tick comes before the hint. If it fails, the hint is not added, so an idea that has moved
  // is never set aside.
  if (!isPending || !(await tickInboxItems(desk.project, [item], true))) return tellMoved(desk);
  appendInspirationHint(desk.project.root, item.text);
  desk.notice("info", "已挂为下次成章灵感：「生成本章」的灵感弹窗会预填，可改。");
}
