/**
 * What a model writes indented below a line belongs to that line: the value below its label, the parts of an entry below its
 * name. Readers look for all of it in one line. Without its indentation each of these lines would pass for an entry.
 */
import { trimEndOf } from "./trim-end.ts";

export interface Folding {
  /**
   * What stands between an entry and the further parts that come below it, or how one is added. Without it only labels without
   * a value take the lines below them.
   */
  between?: "；" | "｜" | ((line: string, part: string) => string);
  /** For a line that stays one however deep it stands, as an entry or a field. `above` is the line that it stands below. */
  standsAlone?(line: string, above: string): boolean;
  /** For a name whose lines below are its own, though they have labels. `below` holds them all, a line each. */
  isField?(name: string, below: string): boolean;
  /** For the name of a group that is left out: where each list line is an entry, it would be one, too. */
  isGroup?(name: string): boolean;
}

interface WrittenLine {
  line: string;
  /** Blanks before it. */
  depth: number;
  /** "" for a line that is none of a list. */
  mark: string;
  text: string;
  /** How deep it stands in the list, from 1. */
  level: number;
  below: WrittenLine[];
  isGone?: boolean;
}

/** A list that goes deeper is no list of values. */
const LEVELS = 4;
const LIST_LINE_RE = /^([ \t\u3000]*)((?:-|\d{1,3}(?:\.(?!\d)|[)）]))[ \t]*)(.*)$/s;

/** Each of several lines below such a label is one with this label. */
const SHARED_LABELS: readonly string[] = ["已知", "知道", "未知", "不知道", "节拍"];
const SHORT_VALUE_RE = /^[^\s，。；：:！？]{1,10}$/;

export function foldedLines(lines: readonly string[], folding: Folding = {}): string[] {
  const written = nestedLines(lines, folding);
  // From the last to the first: what stands below a line is whole by then.
  for (const line of [...written].reverse()) if (line.below.length > 0 && line.level < LEVELS) fold(line, folding);
  return written.filter(({ isGone }) => !isGone).map(({ line }) => line);
}

function nestedLines(lines: readonly string[], { standsAlone }: Folding): WrittenLine[] {
  const written = lines.map(readLine);
  restoreFirstIndent(written, standsAlone);
  const open: WrittenLine[] = [];
  let isParted = false;
  for (const line of written) {
    const isBlank = !line.line.trim();
    // Behind a blank line a paragraph begins, which may well be indented.
    const depth = line.mark || !isParted ? line.depth : 0;
    isParted = isBlank;
    if (isBlank) continue;
    while ((open.at(-1)?.depth ?? -1) >= depth) open.pop();
    open.at(-1)?.below.push(line);
    line.level = open.length + 1;
    if (line.mark || standsAlone?.(line.text, "")) open.push(line);
  }
  return written;
}

function readLine(line: string): WrittenLine {
  const [, indent = "", mark = "", text = ""] = LIST_LINE_RE.exec(line) ?? [];
  if (mark) return { line, depth: widthOf(indent), mark, text, level: 1, below: [] };
  const plain = line.trimStart();
  const depth = /^[#|]/.test(plain) ? 0 : widthOf(line.slice(0, line.length - plain.length).replaceAll("\u3000", ""));
  return { line, depth, mark, text: plain, level: 1, below: [] };
}

function widthOf(indent: string): number {
  return indent.replaceAll("\t", "    ").length;
}

/** Replies are trimmed: in a list that is indented as a whole, the first line would stand above all the others. */
function restoreFirstIndent(written: readonly WrittenLine[], standsAlone: Folding["standsAlone"]): void {
  const [first, ...others] = written.filter(({ mark }) => mark);
  if (!first || first.depth > 0 || !hasValue(first.text) || first !== written.find(({ line }) => line.trim())) return;
  const depth = others.reduce((least, other) => Math.min(least, other.depth), Number.POSITIVE_INFINITY);
  // What is told of a single entry looks different from it.
  const isAlone = ({ text }: WrittenLine) => standsAlone?.(text, "") ?? false;
  const next = others.filter((other) => other.depth === depth);
  if (next.length > 0 && depth > 0 && next.every((other) => isAlone(other) === isAlone(first))) first.depth = depth;
}

function fold(line: WrittenLine, { between, standsAlone, isField, isGroup }: Folding): void {
  const below = line.below.filter(({ isGone }) => !isGone);
  if (below.length === 0) return;
  const text = plainText(line.text);
  const name = nameOf(text);
  const isOpen = name !== text || (/^\*\*[^*]+\*\*$/.test(line.text.trim()) && !hasValue(text));
  const isEmpty = isOpen || !hasValue(text);
  if (isOpen && SHARED_LABELS.includes(name) && below.every(name === "节拍" ? hasBar : isNamed)) {
    for (const part of below) rewrite(part, `${name}：${part.text}`);
    line.isGone = true;
    return;
  }
  const isOwner = isEmpty && (isField?.(name, below.map((part) => plainText(part.text)).join("\n")) ?? false);
  const isEntry = standsAlone?.(text, "") ?? false;
  const inside = below.filter((part) => !standsAlone?.(plainText(part.text), text));
  const hasFields = inside.some((part) => isNamed(part) && isField?.(labelOf(part.text), ""));
  if (isEmpty && !isOwner && !isEntry && (hasFields || below.every(isNamed))) {
    // "1. 案子雷同" is none, unless it stands above entries.
    if (isGroup?.(name) && (isOpen || inside.length === 0)) line.isGone = true;
    else if (isGroup && isOpen) rewrite(line, `${name}：`);
    return;
  }
  // Bars part the fields of an entry; elsewhere a line may be a sentence.
  const takesParts = between !== undefined && (isEntry || (!isEmpty && between !== "｜"));
  if (!isOpen && !isOwner && !takesParts) return;
  const parts = inside.map(takeWhole);
  if (parts.length === 0) return;
  if (typeof between === "function") rewrite(line, parts.reduce(between, isEmpty ? `${name}：` : line.text));
  else if (isEntry && between === "｜") rewrite(line, [isEmpty ? name : line.text, ...parts].join("｜"));
  else rewrite(line, isEmpty ? `${name}：${joinValues(parts)}` : joinSentences([line.text, ...parts]));
}

function rewrite(written: WrittenLine, text: string): void {
  const indent = written.line.slice(0, written.line.length - written.line.trimStart().length);
  written.text = text;
  written.line = indent + written.mark + text;
}

/** The text of a line with all that is left below it, which goes where the text goes. */
function takeWhole(line: WrittenLine): string {
  line.isGone = true;
  const below = line.level < LEVELS ? line.below.filter(({ isGone }) => !isGone).map(takeWhole) : [];
  if (below.length === 0) return line.text.trim();
  const text = plainText(line.text);
  return text === nameOf(text) ? joinSentences([text, ...below]) : text + joinValues(below);
}

function joinValues(values: readonly string[]): string {
  return values.every((value) => SHORT_VALUE_RE.test(value)) ? values.join("、") : joinSentences(values);
}

function joinSentences(texts: readonly string[]): string {
  return texts.map((text, at) => (at < texts.length - 1 ? trimEndOf(text, "；;。 ") : text)).join("；");
}

function plainText(text: string): string {
  return text.replaceAll("**", "").trim();
}

/** "别名：" is a label without a value. */
function nameOf(text: string): string {
  return trimEndOf(text, "：: ");
}

function hasBar({ text }: WrittenLine): boolean {
  return /[｜|]/.test(text);
}

function labelOf(text: string): string {
  return plainText(text).split(/[：:]/, 1)[0]?.trim() ?? "";
}

function hasValue(text: string): boolean {
  const plain = plainText(text);
  const mark = plain.search(/[：:｜|]/);
  return mark > 0 && plain.slice(mark + 1).trim() !== "";
}

/** An entry or a field of its own. 12:30 and https: are no labels. */
function isNamed({ mark, text }: WrittenLine): boolean {
  const plain = plainText(text);
  return mark !== "" && (/^《|[｜|]/.test(plain) || /^(?!\d+[：:]|https?:)[^：:，。！？；]{1,24}[：:]/.test(plain));
}
