/** Reads what is said of chapters that a reply does not hold: that they stay as they are, or that they are to go. */

import { NUMERAL_PATTERN, parseChineseNumber } from "../../text/chinese-number.ts";
import { withoutBold } from "../../text/generated-document.ts";
import { areOthersLeftAsIs, isLeftAsIs, withoutLeftNote } from "../../text/left-as-is.ts";
import { splitLines } from "../../text/lines.ts";
import { withoutChangeNotes } from "../../text/reply-frame.ts";

const REMARK_MAX_LENGTH = 60;
const ELLIPSIS_RE = /^\s*(?:…+|\.{3,})\s*$/;
const REMOVAL = "删除|删去|删掉|移除|去掉|去除|已删";
const LOSS = `${REMOVAL}|砍掉|不要了|合并`;
const NUMBERS_ONLY_RE = /^[第章0-9两〇零一二三四五六七八九十百千\s~～—–至到、-]+$/;
const NUMBERS_RE = new RegExp(
  `(${NUMERAL_PATTERN})(?:\\s?章?\\s?[~～—–至到-]{1,2}\\s?第?\\s?(${NUMERAL_PATTERN}))?`,
  "g",
);
const TITLE_RE = /《[^《》\n]+》|「[^「」\n]+」|“[^“”\n]+”/g;
/** What became a part of another chapter, or other ones, is gone, too. */
const MERGED_RE = /(?:并入|合并[到进至入成为]|合成|拆成).*/s;
/** 第3、4两章, 第5章「断桥」一章 */
const COUNT_RE = /两|(?<=章)[一二三四五六七八九十]+章/g;
/** 第6章已删除, 已删去第3、4章, 第2~4章已按要求删除. 第6章删去了打斗 takes no chapter away. */
const REMOVED_RE = new RegExp(
  `^(?=.*(?:${LOSS}))(?=.*章)(?:${LOSS}|注[：:]|(?:按|按照|根据)?[你您]?的?要求|[这那第章节原整体将把：:0-9两〇零一二三四五六七八九十百千已经被均都了\\s~～—–至到、和与及-])+$`,
);

export interface Omissions {
  /** The reply without the lines that stand for chapters. */
  text: string;
  /**
   * Numbers of the chapters that the reply says stay, or which of them: 前三章 are those that are written. "noted" are all that it
   * lacks, if it gives only a few old ones: among the notes on its changes 其余章节未动 is also said of what it does give.
   */
  kept: (number | "written" | "all" | "noted")[];
  /** Numbers and titles of the chapters that the reply says are gone. */
  removed: (number | string)[];
}

/** 卷走向：（不变） What a volume's note leaves out stays as it is. */
const NOTE_RE = /^\s*(?:卷走向|节奏相位|原作进度|卷灵感)\s?[：:]/;
const REST_RE = /[其剩]余|其[他它]|别的|余下|剩下|[后以][续面下]|之后|未[列提涉]|…|\.{3}/;

export function readOmissions(reply: string): Omissions {
  const lines = splitLines(reply)
    .filter((line) => !(NOTE_RE.test(line) && isLeftAsIs(line.replace(NOTE_RE, ""))))
    .map((line) => (line.startsWith("#") ? withoutBold(line) : line));
  const notesStart = withoutChangeNotes(lines).length;
  const removedTitles: string[] = [];
  const kept: Omissions["kept"] = [];
  const written: string[] = [];
  let above = "";
  for (const [at, line] of lines.entries()) {
    const below = lines.slice(at + 1).find((other) => other.trim()) ?? "";
    const title = removedTitle(line, below);
    if (title) removedTitles.push(title);
    const isRemark = isOmission(line) || isOmittedHeading(line, below);
    // 同原文 below a chapter's heading is about that one.
    if (isRemark && (line.includes("章") || !above.startsWith("###")))
      kept.push(...keptChapters(line, at >= notesStart));
    if (line.trim()) above = line;
    if (isRemark || title !== undefined || GONE_RE.test(line)) continue;
    const titled = line.replace(RENAMED_TITLE_RE, "$1");
    const noted = titled.replace(MARKED_TITLE_RE, "$1$3（$2）");
    const heading = withoutHeadingRemark(noted);
    written.push(heading === noted ? titled : heading);
  }
  return {
    text: written.join("\n"),
    kept,
    removed: [...removedChapters(lines.filter(isOmission).join("\n")), ...removedTitles],
  };
}

function keptChapters(remark: string, isNote: boolean): Omissions["kept"] {
  const isRest = REST_RE.test(remark);
  const numbers = chapterNumbersIn(remark);
  if (!isRest && numbers.size > 0) return [...numbers];
  if (isNote) return ["noted"];
  return !isRest && /前|写|正文/.test(remark) ? ["written"] : ["all"];
}

/** （已删除） alone */
const GONE_RE = new RegExp(`^\\s*[（(【[]?(?:本章|该章|此章)?(?:已|已经)?(?:按要求)?(?:${REMOVAL})[）)】\\]]?。?\\s*$`);

/** "### 第7章 老艄公（已删除）", "### ~~老艄公~~", or the remark stands below the heading. */
function removedTitle(line: string, below: string): string | undefined {
  const [, title = ""] = /^###+\s*(\S.*)$/s.exec(line) ?? [];
  const [, struck] = /^~~(.+)~~/.exec(title) ?? [];
  const [, noted = "", note = ""] = /^([^（(]*)([（(][^（()）]*[）)])\s*$/.exec(title) ?? [];
  if (struck) return struck;
  if (GONE_RE.test(note)) return noted.trim();
  return title && GONE_RE.test(below) ? title : undefined;
}

/** "### 第6~8章" above nothing but 保持不变 */
function isOmittedHeading(line: string, below: string): boolean {
  const title = /^#+\s*(第.*章)\s*$/.exec(line)?.[1];
  return title !== undefined && NUMBERS_ONLY_RE.test(title) && !below.startsWith("#") && isLeftAsIs(below);
}

const OLD_NAME = `原第\\s?[0-9一二三四五六七八九十]{1,4}\\s?章|原[^（()）]{0,4}[「《“][^（()）]+[」》”]`;
/** What a model notes behind a title about its own work. */
const STATUS_RE = new RegExp(`[（(【[](?:新增|新章|保留|已?修?改|有改动|微调|${OLD_NAME})[）)】\\]]\\s*$`);
/** "### 渡口 → 夜渡" */
const RENAMED_TITLE_RE = /^(#+ )[^→]*→\s*(?=\S)/;
/** "### 【修改】渡口" */
const MARKED_TITLE_RE = /^(#+ [^【】]*)【([^【】]+)】\s*(\S.*)$/s;

/** "### 渡口（不变）" */
function withoutHeadingRemark(line: string): string {
  if (!line.startsWith("#")) return line;
  return STATUS_RE.test(line) ? line.replace(STATUS_RE, "").trimEnd() : withoutLeftNote(line);
}

function partsOf(line: string): string[] {
  return line.split(/[，,；;。（()）【】[\]\n]/).map((part) => part.replace(/\*|~~/g, "").replace(MERGED_RE, "删除"));
}

const withoutTitles = (part: string) => part.replace(TITLE_RE, "章");

function removedChapters(remark: string): Omissions["removed"] {
  return partsOf(remark).flatMap((part): Omissions["removed"] => {
    const told = withoutTitles(part);
    if (!REMOVED_RE.test(told)) return [];
    // 已删除一章 tells how many, not which.
    const numbers = [...(/第.*/s.exec(told)?.[0] ?? "").replace(COUNT_RE, "").matchAll(NUMBERS_RE)];
    return numbers.length > 0
      ? numbers.flatMap(numbersOf)
      : Array.from(part.matchAll(TITLE_RE), ([title]) => title.slice(1, -1));
  });
}

/** 第12章, 第2章和第3章, 第7、8两章 */
const NAMED_RE = new RegExp(
  `第\\s?${NUMERAL_PATTERN}(?:\\s?章?\\s?[、和与及~～—–至到-]{1,2}\\s?第?\\s?${NUMERAL_PATTERN})*\\s?章`,
  "g",
);

/** The numbers of the chapters that an instruction speaks of, whatever it wants of them. */
export function chapterNumbersIn(instruction: string): ReadonlySet<number> {
  const named = instruction.replace(COUNT_RE, "").match(NAMED_RE) ?? [];
  return new Set(named.flatMap((part) => [...part.matchAll(NUMBERS_RE)].flatMap(numbersOf)));
}

function numbersOf([, first = "", last = first]: RegExpMatchArray): number[] {
  const from = parseChineseNumber(first) ?? 0;
  const count = Math.min(1000, (parseChineseNumber(last) ?? 0) - from + 1);
  return Array.from({ length: Math.max(0, count) }, (_, at) => from + at);
}

function isOmission(line: string): boolean {
  if (ELLIPSIS_RE.test(line)) return true;
  // In a heading 略 and 同原文 are a chapter's title.
  if (line.startsWith("#") ? areOthersLeftAsIs(line) : isLeftAsIs(line)) return true;
  if (line.length > REMARK_MAX_LENGTH) return false;
  // 第6章已删除，其余章节保持不变
  const parts = partsOf(line).map(withoutTitles);
  const told = parts.filter((part) => !REMOVED_RE.test(part));
  // 注：已删除第7章，后续章节序号顺延。
  if (told.length < parts.length && told.every((part) => !part.trim() || isLeftAsIs(`${part}不变`))) return true;
  const isAside = /^[\s>*]*[（(【[]/.test(line);
  return [told.join("，"), ...told].some((part) => areOthersLeftAsIs(part) && (isAside || part.includes("章")));
}
