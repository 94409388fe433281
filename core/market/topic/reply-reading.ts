/**
 * How the replies of topic development are read: headings, labelled lines, labelled pieces of a line. Models write labels
 * in bold and leave blanks out or put them in, so neither counts.
 */

import { saysNothing } from "../../text/generated-document.ts";
import { splitLines } from "../../text/lines.ts";
import { listItem, withoutMark, withoutPictures } from "../../text/list-marks.ts";
import { titleOf } from "../../text/reply-headings.ts";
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

/** Where a revision begins to tell what it changed, on whatever level; -1 where it doesn't. It comes last. */
export function changeNotesAt(lines: readonly string[]): number {
  return lines.findIndex((line) => /^(?:修改|改动|修订)说明(?:[（(：:]|$)/.test(titleOf(line)));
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

/** The fields of an entry in one line, each with the labels that open it. The first needs none. */
export type InlineLabels<Field extends string> = readonly (readonly [Field, RegExp])[];

interface InlineField<Field extends string> {
  field: Field;
  value: string;
  isLabelled: boolean;
}

/**
 * "目标：进城；冲突：城门已落锁" as its fields. A piece that none of the labels opens belongs to the field before it, whatever
 * colons and dashes it holds: values have semicolons of their own.
 */
export function inlineLabelPairs<Field extends string>(
  text: string,
  labels: InlineLabels<Field>,
): InlineField<Field>[] {
  const [first = ""] = labels[0] ?? [];
  const found: InlineField<Field>[] = [];
  for (const piece of splitSemicolons(text).flatMap((written) => splitAtLabels(written, labels))) {
    // "阿穗：身份：女儿", "太散——为什么：线多"
    const [, name = "", rest = ""] = (found.length === 0 && /^([^：:—]*)(?:[：:]|—{1,2})(.*)$/s.exec(piece)) || [];
    const opened = openedField(piece, labels);
    const behindName = opened ? undefined : openedField(rest.trim(), labels);
    const open = found.at(-1);
    const unlabelled = { field: first as Field, isLabelled: false };
    if (behindName) found.push({ ...unlabelled, value: name.trim() }, behindName);
    else if (opened) found.push(opened);
    else if (open) open.value = [open.value, piece].filter(Boolean).join("；");
    else found.push({ ...unlabelled, value: piece });
  }
  return found.filter(({ value }) => value);
}

/** "见药知命。代价：折寿" and "目标：进城｜冲突：守军" */
function splitAtLabels<Field extends string>(piece: string, labels: InlineLabels<Field>): string[] {
  const pieces: string[] = [];
  for (const part of piece.split(/(?<=[。！？｜|])/)) {
    const isNew = pieces.length === 0 || openedField(part.trim(), labels) !== undefined;
    if (isNew) pieces.push(part.trim());
    else pieces.push(pieces.pop() + part);
  }
  return pieces.map((part, at) => (at < pieces.length - 1 ? trimEndOf(part, "。｜| ") : part));
}

function openedField<Field extends string>(piece: string, labels: InlineLabels<Field>): InlineField<Field> | undefined {
  for (const mark of [/[：:]/, /—{1,2}/]) {
    const { 0: written = "", index = -1 } = mark.exec(piece) ?? {};
    const label = index < 0 ? "" : withoutBrackets(piece.slice(0, index));
    const isLabel = label.length <= LABEL_MAX_LENGTH && !/[。！？，｜|—]/.test(label);
    const [field] = (isLabel && labels.find(([, words]) => words.test(label))) || [];
    if (field) return { field, isLabelled: true, value: piece.slice(index + written.length).trim() };
  }
  return undefined;
}

/** The fields with the pieces of each together. */
export function joinedFields<Field extends string>(fields: readonly InlineField<Field>[]): Map<Field, string> {
  const joined = new Map<Field, string>();
  for (const { field, value } of fields) joined.set(field, [joined.get(field), value].filter(Boolean).join("；"));
  return joined;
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
