/** "inbox.md": ideas that the author jots down at any time, one per line with a box to tick. All other lines are his own. */
import { normalizeNewlines, splitLines } from "../../text/lines.ts";
import { joinLines } from "../../text/one-line.ts";

export interface InboxItem {
  /** Counts from 0. The file may change behind a view that shows it, so compare the text, too, before a change. */
  line: number;
  done: boolean;
  /** YYYY-MM-DD; "" when the line has none. */
  date: string;
  text: string;
}

/** Characters kept of one idea. */
export const INBOX_ITEM_MAX = 500;

const ITEM_RE = /^- \[([ xX])\] (?:(\d{4}-\d{2}-\d{2}) )?(.*)$/s;

export function parseInbox(text: string): InboxItem[] {
  return splitLines(text).flatMap((line, number) => parseItem(line, number) ?? []);
}

function parseItem(line: string | undefined, number: number): InboxItem | undefined {
  const [, mark, date = "", rest = ""] = ITEM_RE.exec(line ?? "") ?? [];
  const text = rest.trim();
  return mark && text ? { line: number, done: mark !== " ", date, text } : undefined;
}

export function pendingInboxItems(items: readonly InboxItem[]): InboxItem[] {
  return items.filter(({ done }) => !done);
}

export function appendInboxLine(text: string, date: string, idea: string): string {
  const line = ["- [ ]", date.trim(), joinLines(idea)].filter((part) => part !== "").join(" ");
  const current = normalizeNewlines(text);
  if (current.trim() === "") return `# 灵感速记\n\n${line}\n`;
  return `${current}${current.endsWith("\n") ? "" : "\n"}${line}\n`;
}

/** Undefined when the line is no item (any more); the very same text when the box is already as wanted. */
export function setInboxItemDone(text: string, line: number, done: boolean): string | undefined {
  const lines = splitLines(text);
  const item = lines[line];
  if (item === undefined || !parseItem(item, line)) return undefined;
  const mark = done ? "x" : " ";
  if (item.charAt(3) === mark) return text;
  lines[line] = `- [${mark}]${item.slice(5)}`;
  return lines.join("\n");
}

/** Undefined when the line is no item (any more). */
export function removeInboxItem(text: string, line: number): string | undefined {
  const lines = splitLines(text);
  if (!parseItem(lines[line], line)) return undefined;
  lines.splice(line, 1);
  return lines.join("\n");
}

/** What goes into the prompt of the chapter that the ideas were chosen for. */
export function inboxInjectionText(items: readonly InboxItem[]): string {
  return items.map(({ text }) => `· ${text}`).join("\n");
}
