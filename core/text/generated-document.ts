/**
 * What a model's reply holds. Models open with a polite line and close with an offer, put a fence around the whole, and set
 * headings and labels in bold: the author would find all that in his files, and no reader of ours knows a label with stars.
 */

import { NUMERAL_PATTERN, parseChineseNumber } from "./chinese-number.ts";
import { escapeRegExp } from "./escape-regexp.ts";
import { fieldLine } from "./field-lines.ts";
import { type Folding, foldedLines } from "./folded-lines.ts";
import { splitLines } from "./lines.ts";
import { withPlainMarks, withPlainOuterMarks } from "./list-marks.ts";
import { sectionTitles } from "./markdown-sections.ts";
import { RULE_LINE_RE, withoutRemarks } from "./reply-frame.ts";
import { headingLevel, titleOf, withKnownTitles, withPlainHeadings } from "./reply-headings.ts";
import { withListedRows, withTabledEntries, withTabledFields } from "./reply-tables.ts";
import { trimEndOf } from "./trim-end.ts";

// Documents

/** With the titles that its sections must have, where they are known. */
export function generatedDocument(reply: string, titles: readonly string[] = []): string {
  const lines = splitLines(withKnownTitles(tidyReply(reply), titles));
  const first = lines.findIndex((line) => /^##?\s/.test(line));
  return lines.slice(Math.max(0, first)).join("\n").trim();
}

/** The same for a reply that holds the sections alone: the document keeps the title that it has. */
export function generatedSections(reply: string, current: string): string {
  const text = generatedDocument(withListedRows(reply, current), sectionTitles(current) ?? []);
  const title = /^#\s[^\r\n]*/.exec(current.trimStart())?.[0].trimEnd();
  return title && !/^#\s/.test(text) ? `${title}\n\n${text}` : text;
}

/**
 * The same for a document made of entries with these fields; `choices` are the words that some of them take. Stars within a
 * value are somebody's, and stay.
 */
export function generatedLedger(
  reply: string,
  labels: readonly string[],
  choices: Readonly<Record<string, readonly string[]>> = {},
): string {
  const isField = (line: string) => labels.includes(fieldLine(line)?.label ?? "");
  const listed = withTabledEntries(reply, ["伏笔", "悬念"]);
  const written = withListedEntries(splitLines(generatedDocument(listed)), 2, (line) => isField(withoutBold(line)));
  const folded = foldedLines(written, { isField: (name) => labels.includes(name) });
  const lines = withLedgerFields(plainLines(folded.join("\n")), labels, choices);
  return withGroupFields(withEntryHeadings(lines, 2, isField), labels, choices).join("\n");
}

/** "# 地点" or "# 第3章" above some of the entries is a field of each that doesn't have it itself. */
function withGroupFields(
  lines: readonly string[],
  labels: readonly string[],
  choices: Readonly<Record<string, readonly string[]>>,
): string[] {
  const isValue = (title: string, label: string) =>
    label === "章" ? CHAPTER_RE.test(title) : choices[label]?.includes(plainChoice(title, choices[label]));
  let shared = "";
  const starts = lines.flatMap((line, at) => (/^##? /.test(line) ? at : []));
  return [0, ...starts].flatMap((start, i) => {
    const written = lines.slice(start, starts[i]);
    const [heading = "", ...fields] = written;
    if (heading.startsWith("# ")) {
      const title = titleOf(heading);
      const label = labels.find((name) => isValue(title, name));
      shared = label ? `- ${label}：${title}` : "";
      return start === 0 && !label ? written : fields;
    }
    const hasOwn = fields.some((line) => line.startsWith(shared.slice(0, shared.indexOf("：") + 1)));
    if (!shared || !heading.startsWith("## ") || hasOwn) return written;
    return [heading, ...withLedgerFields([shared], labels, choices), ...fields];
  });
}

/** The lines with the fields of a ledger as it keeps them: of 第3章 the number, of a choice the word alone. */
export function withLedgerFields(
  lines: readonly string[],
  labels: readonly string[],
  choices: Readonly<Record<string, readonly string[]>> = {},
): string[] {
  const isField = (line: string) => labels.includes(fieldLine(withoutBold(line))?.label ?? "");
  const uncounted = lines.map((line) => (isField(withoutCount(line)) ? withoutCount(line) : line));
  return withFieldLines(uncounted, labels).map((line) => {
    const { label = "", value = "" } = fieldLine(line) ?? {};
    if (!labels.includes(label)) return line;
    // Else 无 would be somebody's other name.
    if (saysNothing(value)) return `- ${label}：`;
    const number = label.endsWith("章") ? PLANNED_RE.exec(value)?.[1] : undefined;
    const chapter = parseChineseNumber(number ?? CHAPTER_RE.exec(value)?.[1] ?? "");
    return `- ${label}：${chapter ?? plainChoice(value, choices[label])}`;
  });
}

/** Models are told to leave a field empty, and say that they did. */
export function saysNothing(value: string): boolean {
  return /^[（(]?\s?(?:暂?无|没有|留?空|未(?:写明|提及|提到|说明|交代)|N\/A|[—–-]+)\s?[）)]?$/.test(value);
}

/** 12（暂定）, 约28, 28-30 */
const PLANNED_RE = /^约?\s?(\d+)(?=$|\s?[（(~～–章-])/;
/** 第3章《夜闯》 */
const CHAPTER_RE = new RegExp(`^约?\\s?第\\s?(${NUMERAL_PATTERN})\\s?章(?![^\\s《（(左前])`);

// Replies that are read line by line

/** Without marks that would become part of a name or a value, each entry in one line, and with a dash before each label. */
export function replyLines(reply: string, folding?: Folding): string[] {
  const written = splitLines(tidyReply(withPlainMarks(withTabledFields(reply)))).map((line) =>
    line.replace(QUOTED_LABEL_RE, "$1$2"),
  );
  const lines = foldedLines(withColons(written), folding).map((line) =>
    withoutBold(withoutCount(line).replace(BOLD_LABEL_RE, "- $1："))
      .replaceAll("`", "")
      .replace(/^\s+(?=[-*]\s)/, ""),
  );
  let section = { isBulleted: false };
  const sections = lines.map((line) => {
    if (line.startsWith("#")) section = { isBulleted: false };
    section.isBulleted ||= /^(?:-|\d{1,2}\.)/.test(line);
    return section;
  });
  // Where one line of a section has a dash, the others have none on purpose.
  return lines.map((line, at) => (sections[at]?.isBulleted ? line : line.replace(BARE_LABEL_RE, "- $1：")));
}

/**
 * "- 位置——祠堂" and "- **位置** 祠堂", where no line of the list has a colon. What stands indented may be the value of the label
 * above it: 断了左臂——不能握剑 is a sentence, unless all lines have this form and no label a colon.
 */
function withColons(lines: readonly string[]): readonly string[] {
  const isIndented = (line: string) => /^\s/.test(line);
  const isField = (line: string) => DASHED_FIELD_RE.test(line) || BOLD_FIELD_RE.test(line);
  const listed = lines.filter((line) => /^\s*(?:-|\d{1,2}\.)/.test(line));
  const isColoned = (line: string) => /^[^：:]+[：:]\s*\S/.test(line);
  const [top, inner] = [listed.filter((line) => !isIndented(line)), listed.filter(isIndented)];
  const isRead = { top: !top.some(isColoned), inner: inner.every(isField) && !listed.some(isColoned) };
  return lines.map((line) =>
    isRead[isIndented(line) ? "inner" : "top"]
      ? line.replace(DASHED_FIELD_RE, "$1：").replace(BOLD_FIELD_RE, "$1：")
      : line,
  );
}

const DASHED_FIELD_RE =
  /^(\s*(?:-|\d{1,2}\.)\s*[^\s：:｜|，。！？—–][^：:｜|，。！？—–]{0,11}?)(?:\s?(?:—{1,2}|–)\s?|\s-\s)(?=\S)/;

const BOLD_FIELD_RE = /^(\s*(?:-|\d{1,2}\.)\s*\*\*[^*：:]{1,24}\*\*)[ \u3000]{1,4}(?=[^\s（(｜|])/;

/** "1. 位置：祠堂" is a field, however the model counts its lines. */
export function withoutCount(line: string): string {
  return line.replace(COUNTED_LABEL_RE, "- ");
}

const COUNTED_LABEL_RE = /^\s*\d{1,2}[.)）]\s*(?=[^\s0-9：:｜|，。！？][^：:｜|，。！？]{0,23}[：:])/;
const BOLD_LABEL_RE = /^\s*(?:[-*]\s*)?\*\*([^*：:]{1,24})(?:\*\*\s*[：:]|[：:]\s*\*\*)\s*/;
const BARE_LABEL_RE = /^\s*([^#\s|＝=【][^：:｜|，。！？]{0,11})[：:]\s*(?=\S)/;

/** The whole reply, in the marks that our documents have. */
export function tidyReply(reply: string): string {
  const lines = splitLines(withoutRemarks(unquoted(reply))).filter((line) => !RULE_LINE_RE.test(line));
  return splitLines(withPlainOuterMarks(withPlainHeadings(lines).join("\n")))
    .map((line) =>
      line
        .replace(BRACKETED_LABEL_RE, "$1$2：")
        .replace(DASHED_LABEL_RE, "$1：")
        .replace(/^(\s*- [^：:\n]{1,24}?)[ \u3000]{1,4}(?=[：:])/, "$1"),
    )
    .join("\n");
}

/** Some set their whole answer as a quotation, with a word to the author before and behind it. */
function unquoted(reply: string): string {
  const lines = splitLines(reply);
  const written = lines.filter((line) => line.trim());
  const isList = written.some((line) => /^>\s?(?:#|[-*]\s|[0-9]{1,2}[.、．)])/.test(line));
  const isQuoted = isList && written.length > 3 && written.slice(1, -1).every((line) => line.startsWith(">"));
  return isQuoted ? lines.map((line) => line.replace(/^> ?/, "")).join("\n") : reply;
}

/** "- 「目标」：拿到药方", as the request has them. 「用不了这么多。」 is somebody's sentence. */
const QUOTED_LABEL_RE =
  /^(\s*(?:-|\d{1,2}\.)\s*(?:\*\*)?)[「“"]([^「」“”"：:\n]{0,23}[^「」“”"：:。\n])[」”"](?=(?:\*\*)?\s?[：:])/;
/** "- **目标** — 拿到药方", "- **沈白**（药师）——守着药市" */
const DASHED_LABEL_RE =
  /^(\s*(?:-|\d{1,2}\.)\s+\*\*[^*：:\n]{1,24}\*\*(?:[（(][^（()）\n]{1,24}[）)])?)(?:\s?(?:—{1,2}|–)\s?|\s-{1,2}\s)(?=\S)/;
/** "- 【目标】拿到药方". 【注意】 is a mark of its own, and 【3】 a source. */
const BRACKETED_LABEL_RE =
  /^(\s*(?:-|\d{1,2}\.)\s*)(?:\*\*)?【(?!注意】)([^【】：:\s0-9][^【】：:]{0,11})】(?![、，。；）)的])(?:\*\*)?\s*[：:]?(?:\*\*)?/;
// Lines

/** The lines of a reply or a report for whoever looks for headings and labels in them: neither has stars. */
export function plainLines(text: string): string[] {
  return splitLines(text).map((line) => (/^#{1,6}\s/.test(line) ? withoutBold(line) : withPlainLabel(line)));
}

function withPlainLabel(line: string): string {
  const [, bullet, label, value] = /^([-*]\s*)\*\*([^*：:]+)(?:\*\*[：:]|[：:]\*\*)(.*)$/s.exec(line) ?? [];
  return label === undefined ? line : `${bullet}${label}：${value}`;
}

/** Lines that begin with one of these labels, whatever marks they have, as "- 状态：埋设". */
export function withFieldLines(lines: readonly string[], labels: readonly string[]): string[] {
  const names = labels.map(escapeRegExp).join("|");
  const field = new RegExp(
    `^\\s*(?:[-*+]\\s*)?(?:\\*\\*|[\`【「“])?(${names})(?:】\\s*[：:]?|[」”]\\s*[：:]|(?:\\*\\*|\`)?\\s*(?:[：:]|—{1,2}|–))(.*)$`,
    "s",
  );
  return lines.map((line) => {
    const [, label, value = ""] = field.exec(line) ?? [];
    if (label === undefined) return line;
    // **判定：**可行 and **判定：可行**
    const isHalfBold = value.split("**").length % 2 === 0;
    return `- ${label}：${(isHalfBold ? value.replace("**", "") : value).trim()}`;
  });
}

/** The one word of a list that a value gives, without marks around it and remarks behind it; else the value as it is. */
export function plainChoice(value: string, choices: readonly string[] = []): string {
  const bare = value.replace(/^[^\p{L}\p{N}]+/u, "");
  // 可借鉴(局部可取) and 可借鉴 alone are 可借鉴（局部可取）.
  const wordOf = (choice: string) => choice.replace(/（.*$/, "");
  const isWhole = (word: string) => !/[\p{L}\p{N}]/u.test(bare.charAt(word.length));
  return choices.find((choice) => bare.startsWith(wordOf(choice)) && isWhole(wordOf(choice))) ?? value;
}

/**
 * What stands right above the fields of an entry is its heading, on whatever level, or in bold alone. Where one entry has
 * its heading as it should be, the others are something else.
 */
export function withEntryHeadings(
  lines: readonly string[],
  level: 2 | 3,
  isField: (line: string) => boolean,
): string[] {
  const isAboveField: boolean[] = [];
  let next = "";
  for (const [at, line] of [...lines.entries()].reverse()) {
    isAboveField[at] = isField(next);
    if (line.trim()) next = line;
  }
  const levels = lines.flatMap((line, at) => (isAboveField[at] && headingLevel(line)) || []);
  const isAsked = levels.includes(level);
  const raise = isAsked ? 0 : Math.max(0, Math.min(...levels, 6) - level);
  return lines.map((line, at) => {
    const title = isAboveField[at] && (!isAsked || headingLevel(line) === level) ? titleOf(line) : "";
    if (title) return `${"#".repeat(level)} ${title}`;
    // The title of the whole came down along with the entries.
    const own = headingLevel(line);
    return levels.length > 0 && own > raise ? line.slice(raise) : line;
  });
}

/**
 * A list line above its indented fields is the heading of an entry, where headings were asked for. Below such a heading it is
 * the name of a group.
 */
export function withListedEntries(
  lines: readonly string[],
  level: 2 | 3,
  isField: (line: string) => boolean,
): string[] {
  let isInEntry = false;
  return lines.map((line, at) => {
    const own = headingLevel(line);
    if (own > 0) isInEntry = own >= level;
    const [, indent = "", title = ""] = /^(\s*)(?:-|\d{1,2}\.)\s*(\S.*)$/s.exec(line) ?? [];
    const next = lines.slice(at + 1, at + 3).find((other) => other.trim()) ?? "";
    const isAbove = title !== "" && next.search(/\S/) > indent.length && isField(next.trimStart());
    if (isInEntry || !isAbove || isField(line.trimStart())) return line;
    return `${"#".repeat(level)} ${trimEndOf(withoutBold(title).trim(), "：: ")}`;
  });
}

export function withoutBold(text: string): string {
  return text.replaceAll("**", "");
}
