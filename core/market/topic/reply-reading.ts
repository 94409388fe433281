/**
 * How the replies of topic development are read: headings, labelled lines, labelled pieces of a line. Models write labels
 * in bold and leave blanks out or put them in, so neither counts.
 */

import { saysNothing } from "../../text/generated-document.ts";
import { splitLines } from "../../text/lines.ts";
import { listItem, withoutMark } from "../../text/list-marks.ts";
import { trimEndOf } from "../../text/trim-end.ts";

/** Shorter than any sentence that happens to hold a colon. */
const LABEL_MAX_LENGTH = 12;

export interface LabelledValue {
  /** Without the remarks in brackets; "" for a piece without a label. */
  label: string;
  value: string;
}

// The whole reply

const FENCE = "```";

/** One that broke off has the opening fence only. */
export function stripReplyFence(reply: string): string {
  const text = reply.trim().replace(/^```(?:markdown|md|text)?\s*/i, "");
  return (text.endsWith(FENCE) ? text.slice(0, -FENCE.length) : text).trim();
}

export function linesWithoutBold(reply: string): string[] {
  return splitLines(reply.replaceAll("**", ""));
}

/** The same digits, but for the width that the author's keyboard gave them. */
export function narrowDigits(text: string): string {
  return text.replace(/[０-９]/g, (digit) => String.fromCharCode(digit.charCodeAt(0) - 0xfee0));
}

// Sections

interface ReplyHeading {
  rank: number;
  title: string;
}

function replyHeading(line: string): ReplyHeading | undefined {
  const [, marks = "", text = ""] = /^(#{1,4})(.*)$/s.exec(line) ?? [];
  const title = text.trim().replace(/^[0-9一二三四五六七八九十]+[、.．]/, "");
  return title ? { rank: marks.length, title: withoutBlanks(title) } : undefined;
}

export function withoutBlanks(text: string): string {
  return text.replace(/\s+/g, "");
}

/** Below the first heading with these words, up to a heading without them. */
export function replySection(lines: readonly string[], words: string): string {
  const body = bodyBelow(lines, words, ({ title }) => !title.includes(withoutBlanks(words)));
  return textOf(body.filter((line) => !replyHeading(line)));
}

/** The same with the headings below it. */
export function nestedReplySection(lines: readonly string[], words: string): string {
  return textOf(bodyBelow(lines, words, ({ rank }, opening) => rank <= opening.rank));
}

function bodyBelow(
  lines: readonly string[],
  words: string,
  ends: (heading: ReplyHeading, opening: ReplyHeading) => boolean,
): readonly string[] {
  const start = headingIndex(lines, [words]);
  const opening = replyHeading(lines[start] ?? "");
  if (!opening) return [];
  const end = lines.findIndex((line, at) => {
    const heading = at > start ? replyHeading(line) : undefined;
    return heading && ends(heading, opening);
  });
  return lines.slice(start + 1, end < 0 ? undefined : end);
}

function textOf(lines: readonly string[]): string {
  return lines.join("\n").trim();
}

/** Where the first heading with one of these words stands, at or behind `from`; -1 without one. */
export function headingIndex(lines: readonly string[], words: readonly string[], from = 0): number {
  return lines.findIndex((line, at) => {
    const title = at >= from ? replyHeading(line)?.title : undefined;
    return title !== undefined && words.some((word) => title.includes(withoutBlanks(word)));
  });
}

export function firstReplyLine(text: string): string {
  return splitLines(text).map(withoutMark).find(Boolean) ?? "";
}

/**
 * A verdict that opens its line and is set off from the reason behind it. That reason may name the others: "黄灯：差一点到绿灯".
 */
export function leadingVerdict<Verdict extends string>(
  line: string,
  verdicts: readonly Verdict[],
): Verdict | undefined {
  const text = withoutPictures(line).toLowerCase();
  return verdicts.find(
    (verdict) => text.startsWith(verdict) && /^\s*(?:[：:，,。（(—–-]|$)/.test(text.slice(verdict.length)),
  );
}

/** "✅ 通过" is 通过. */
export function withoutPictures(text: string): string {
  return text.replace(/^(?:\s|\p{Extended_Pictographic}\uFE0F?)+/u, "").trim();
}

// Lists

/** The items of a list, numbered or not; the lines where none has a mark. */
export function replyListItems(text: string): string[] {
  const items = splitLines(text).flatMap((line) => listItem(line) || []);
  return items.length > 0 || saysNothing(text) ? items : splitLines(text).filter(Boolean);
}

/** For a labelled line: a list within its value would pass for lines of their own. */
export function oneLine(text: string): string {
  const lines = splitLines(text).flatMap((line) => line.trim().replace(/^[-*·•]\s*/, "") || []);
  return lines.map((line, at) => (at < lines.length - 1 ? trimEndOf(line, "；;。 ") : line)).join("；");
}

/** Every list line of the text. One without a colon is a value alone, or one of several below a label that has none. */
export function labelledListLines(lines: readonly string[]): LabelledValue[] {
  const pairs: LabelledValue[] = [];
  let open: LabelledValue | undefined;
  for (const line of lines) {
    const content = listItem(line);
    if (content === undefined) continue;
    const pair = labelledLine(content);
    if (!pair && open) {
      open.value = [open.value, content].filter(Boolean).join("；");
      continue;
    }
    pairs.push(pair ?? { label: "", value: content });
    open = pair?.value === "" ? pair : undefined;
  }
  return pairs;
}

/** The label goes up to the first colon. */
export function labelledLine(text: string): LabelledValue | undefined {
  const colon = text.search(/[：:]/);
  if (colon < 0) return undefined;
  return { label: withoutBrackets(text.slice(0, colon)), value: text.slice(colon + 1).trim() };
}

export function findLabelValue(pairs: readonly LabelledValue[], wanted: RegExp, unwanted?: RegExp): string {
  const found = pairs.find(({ label, value }) => value && wanted.test(label) && !unwanted?.test(label));
  return found?.value ?? "";
}

/**
 * The value of the list line with this very label. It may stand on the line below; a list line or a heading there shows
 * that the model left it out.
 */
export function labelledValue(text: string, label: string): string {
  const lines = splitLines(text).map((line) => line.trim());
  const pairs = lines.map((line) => labelledListLines([line])[0]);
  const at = pairs.findIndex((pair) => pair && withoutBlanks(pair.label) === withoutBlanks(label));
  if (at < 0) return "";
  const next = lines.slice(at + 1).find(Boolean) ?? "";
  return pairs[at]?.value || (next.startsWith("#") || listItem(next) !== undefined ? "" : next);
}

function withoutBrackets(label: string): string {
  return label.replace(/[（(][^）)]*[）)]/g, "").trim();
}

// Several pieces to a line

export function splitSemicolons(text: string): string[] {
  return text
    .split(/[；;]/)
    .map((piece) => piece.trim())
    .filter(Boolean);
}

/** "目标：进城；冲突：城门已落锁" as pairs. A piece without a label belongs to the one before it. */
export function inlineLabelPairs(text: string): LabelledValue[] {
  const pairs: LabelledValue[] = [];
  for (const piece of splitSemicolons(text)) {
    const [, written = "", value = ""] = /^([^：:—]+)(?:[：:]|—{1,2})(.*)$/s.exec(piece) ?? [];
    const label = written.trim().length <= LABEL_MAX_LENGTH ? withoutBrackets(written) : "";
    const open = pairs.at(-1);
    if (label) pairs.push({ label, value: value.trim() });
    else if (open) open.value = [open.value, piece].filter(Boolean).join("；");
  }
  return pairs.filter(({ value }) => value);
}

/** What is told behind a verdict or a score. */
export function afterMark(text: string): string {
  return text.replace(/^[\s：:，,。；;—–-]+/, "").trim();
}

/** "1同门；2长老；3宗主" as its steps. Without a mark only the step's own number is one: 十年前的师弟 has none. */
export function escalationSteps(text: string): string[] {
  return splitSemicolons(text).flatMap((piece, at) => {
    const ordinal =
      /^[0-9一二三四五六七八九十]+\s*[.、．)）:：]/.exec(piece) ?? new RegExp(`^${at + 1}(?![0-9])`).exec(piece);
    return piece.slice(ordinal?.[0].length ?? 0).trim() || [];
  });
}
