/** The idea inbox of a book: ideas are added, offered before a chapter, and ticked off when one takes them. */

import type { BookFolder } from "../../../src/platform/book/project.ts";
import { readProjectFile, updateTextFile } from "../../../src/platform/book/text-files.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { INBOX_FILE } from "../../../src/platform/project-layout.ts";
import { joinPath } from "../../../src/platform/store-paths.ts";
import { localDayKey } from "../../text/dates.ts";
import { failureText } from "../../text/failure-text.ts";
import { cutToLength, truncateWithEllipsis } from "../../text/word-count.ts";
import {
  appendInboxLine,
  INBOX_ITEM_MAX,
  type InboxItem,
  inboxInjectionText,
  parseInbox,
  pendingInboxItems,
  removeInboxItem,
  setInboxItemDone,
} from "./inbox.ts";

const OPTION_LENGTH = 60;

/** An item as a view showed it. Lines move, so only line and text together tell which one is meant. */
type ShownItem = Pick<InboxItem, "line" | "text">;

export async function appendInboxItem(book: BookFolder, idea: string): Promise<void> {
  const text = cutToLength(idea.trim(), INBOX_ITEM_MAX);
  if (text) await changeInbox(book, (inbox) => appendInboxLine(inbox, localDayKey(Date.now()), text));
}

/** Leaves out items that are no longer where they were shown; false when there was one. */
export async function tickInboxItems(book: BookFolder, items: readonly ShownItem[], done: boolean): Promise<boolean> {
  let found = 0;
  await changeInbox(book, (inbox) => {
    const current = items.filter((item) => isStillThere(inbox, item));
    found = current.length;
    return current.reduce((text, { line }) => setInboxItemDone(text, line, done) ?? text, inbox);
  });
  return found === items.length;
}

/** False, and nothing removed, when the item is no longer where it was shown. */
export async function deleteInboxItem(book: BookFolder, item: ShownItem): Promise<boolean> {
  let found = false;
  await changeInbox(book, (inbox) => {
    found = isStillThere(inbox, item);
    return found ? (removeInboxItem(inbox, item.line) ?? inbox) : inbox;
  });
  return found;
}

function isStillThere(inbox: string, shown: ShownItem): boolean {
  return parseInbox(inbox).some(({ line, text }) => line === shown.line && text === shown.text);
}

async function changeInbox({ fs, root }: BookFolder, change: (text: string) => string): Promise<void> {
  await updateTextFile(fs, joinPath(root, INBOX_FILE), change);
  notifyProjectChanged();
}

/** Offers the open ideas for the chapter to come; those chosen are ticked off and returned as text for its prompt. */
export async function pickInboxIdeas(ctx: ProjectContext, book: BookFolder): Promise<string | undefined> {
  const { interaction, notify } = ctx.adapter;
  const pending = pendingInboxItems(parseInbox(await readProjectFile(book, INBOX_FILE)));
  if (pending.length === 0) return undefined;
  const options = await interaction.pickMany(
    pending.map(optionLabel),
    `inbox.md 有 ${pending.length} 条待办灵感（选中即勾销，注入本次生成）；直接跳过也可`,
  );
  const chosen = pending.filter((item) => options?.includes(optionLabel(item)));
  if (chosen.length === 0) return undefined;
  try {
    await tickInboxItems(book, chosen, true);
  } catch (error) {
    notify.warn(`选中的灵感会用在本次生成里，但没能在 inbox.md 中勾销：${failureText(error, "请到文件里手动勾掉。")}`);
  }
  return inboxInjectionText(chosen);
}

function optionLabel({ text, date }: InboxItem): string {
  return truncateWithEllipsis(text, OPTION_LENGTH) + (date && `（${date}）`);
}
