/** Cleans up a chapter's layout for platforms and phones. Lines are never joined, and no paragraph is added. */
import { normalizeNewlines } from "../../../core/text/lines.ts";
import { trimEndOf } from "../../../core/text/trim-end.ts";
import { proofreadText } from "./proofread-text.ts";
import { stripMarkdown } from "./rules/markdown-marks.ts";

export interface TypesetOptions {
  stripTrailingSpaces: boolean;
  stripIndent: boolean;
  collapseBlankLines: boolean;
  normalizePunctuation: boolean;
  stripMarkdown: boolean;
}

/**
 * Readonly binds the type alone, and the card writes into the options it is given, so hand it a
 * copy of this object.
 */
export const DEFAULT_TYPESET_OPTIONS: Readonly<TypesetOptions> = {
  stripTrailingSpaces: true,
  stripIndent: true,
  collapseBlankLines: true,
  normalizePunctuation: true,
  stripMarkdown: true,
};

export const TYPESET_OPTIONS: readonly { key: keyof TypesetOptions; label: string; hint: string }[] = [
  { key: "stripTrailingSpaces", label: "去行尾空白", hint: "手机阅读器里行尾空格可能变成奇怪的折行。" },
  {
    key: "stripIndent",
    label: "去行首缩进",
    hint: "去掉行首的全角空格 / 两个以上半角空格 / 制表符；单个半角空格保留。",
  },
  { key: "collapseBlankLines", label: "合并连续空行", hint: "多段空行合成一段；不会新增或删除段落。" },
  {
    key: "normalizePunctuation",
    label: "顺手修标点与错别字",
    hint: "与「正文校对」同一套本地规则；关闭则只排版式。",
  },
  {
    key: "stripMarkdown",
    label: "清 Markdown 残留",
    hint: "去掉 **、#、>、列表符号、链接语法等后台会原样显示的标记。",
  },
];

/**
 * Not one kind for each switch: "eol" has none, and "blankLines" can be counted with its switch
 * off, for blank lines at either end of the text.
 */
type TypesetChangeKind = "punctuation" | "trailingSpace" | "indent" | "blankLines" | "eol" | "markdown";

export const TYPESET_CHANGE_LABELS: Readonly<Record<TypesetChangeKind, string>> = {
  punctuation: "标点/错别字",
  trailingSpace: "行尾空白",
  indent: "行首缩进",
  blankLines: "多余空行",
  eol: "换行符",
  markdown: "Markdown 标记",
};

export interface TypesetResult {
  text: string;
  /** The most frequent first. */
  changes: { kind: TypesetChangeKind; count: number }[];
  changed: boolean;
}

/**
 * The order of steps matters. Line breaks are unified first because the text is later split at LF;
 * Markdown marks go before proofreading; the layout of lines comes last, so it also tidies blanks
 * and empty lines that the earlier steps leave behind.
 */
export function typesetText(input: string, options: TypesetOptions): TypesetResult {
  const counts = new Map<TypesetChangeKind, number>();
  const count = (kind: TypesetChangeKind, times = 1) => {
    if (times > 0) counts.set(kind, (counts.get(kind) ?? 0) + times);
  };
  const source = input.replace(/^\uFEFF/, "");
  let text = normalizeNewlines(source);
  if (options.stripMarkdown) {
    const stripped = stripMarkdown(text);
    // Counts once for the chapter, however many marks were removed.
    if (stripped !== text) count("markdown");
    text = stripped;
  }
  if (options.normalizePunctuation) {
    // If the Markdown marks are to stay, proofreading is told to skip them.
    const { fixed, fixCount } = proofreadText(text, { skipMarkdown: !options.stripMarkdown });
    count("punctuation", fixCount);
    text = fixed;
  }

  const written: string[] = [];
  const lines = text ? text.split("\n") : [];
  // Splitting "甲\n" gives "甲" and an empty string that is no line of its own. It is taken off
  // here, so it does not count as a blank line, and the break is put back at the end.
  const endsWithBreak = lines.length > 1 && lines.at(-1) === "";
  if (endsWithBreak) lines.pop();
  for (const line of lines) {
    // Runs before the indent step, so a line of nothing but blanks counts as trailing space and
    // not as indentation too.
    const ended = options.stripTrailingSpaces ? trimEndOf(line, " \t　") : line;
    if (ended !== line) count("trailingSpace");
    const begun = options.stripIndent ? ended.replace(/^(?:[ \t]*　+| {2,}|\t+)/, "") : ended;
    if (begun !== ended) count("indent");
    if (begun.trim() !== "") written.push(begun);
    else if (options.collapseBlankLines && written.at(-1) === "") count("blankLines");
    else written.push("");
  }
  // Finds -1 if no line has text; the body is then empty, and no final break is added to it.
  const first = written.findIndex((line) => line !== "");
  const last = written.findLastIndex((line) => line !== "");
  const body = first < 0 ? [] : written.slice(first, last + 1);
  count("blankLines", written.length - body.length);
  text = body.join("\n");
  if (endsWithBreak && text !== "") text += "\n";
  if (source.includes("\r")) count("eol");
  // The comparison is with the text after its byte-order mark was removed, so the mark alone does
  // not make a chapter count as changed.
  return {
    text,
    changes: [...counts]
      .map(([kind, times]) => ({ kind, count: times }))
      .sort((a, b) => b.count - a.count || (a.kind < b.kind ? -1 : 1)),
    changed: text !== source,
  };
}
