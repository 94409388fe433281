/**
 * Reads what is said of chapters that a reply does not hold: that they stay as they are, or that they are to go. What it notes
 * in the headings of the others, it takes out of them.
 */

import { NUMERAL_PATTERN, parseChineseNumber } from "../../text/chinese-number.ts";
import { withoutBold } from "../../text/generated-document.ts";
import { areOthersLeftAsIs, isLeftAsIs, speaksOfOld, withoutLeftNote } from "../../text/left-as-is.ts";
import { splitLines, writtenBelow } from "../../text/lines.ts";
import { withoutChangeNotes } from "../../text/reply-frame.ts";
import { readHeadingChapterId } from "./chapter-id.ts";
import { chapterTitleOf, readHeading, splitNumberedTitle } from "./outline-headings.ts";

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
  /** Chapters with new titles of which the reply names the old one. */
  renamed: RenamedChapter[];
  /** Titles of the chapters that the reply calls new. */
  added: string[];
  /** What stands above its first chapter: （第1~5章不变） tells where that belongs. */
  lead: string;
}

interface RenamedChapter {
  title: string;
  /** Of the old chapter; 0 and "" where the reply has only the other one. */
  number: number;
  name: string;
}

/** 卷走向：（不变）, "- 钩子：不变". What a volume's note or a chapter leaves out stays as it is. */
const FIELD_RE = /^[\s*+-]*(?:卷走向|节奏相位|原作进度|卷灵感|细度|目的|钩子|伏笔)\**\s?[：:]\**/;
const DEPTH_RE = /^[\s*+-]*细度\**\s?[：:]/;
const OWN_RE = /[本该此]章/;
const REST_RE = /[其剩]余|其[他它]|别的|余下|剩下|[后以][续面下]|之后|未[列提涉]|…|\.{3}/;

/** `titles` are those that stand in the outline now: what one of them says is the author's own, whatever it sounds like. */
export function readOmissions(reply: string, titles: readonly string[] = []): Omissions {
  const own = new Set(titles);
  const told = splitLines(reply).filter((line) => !(FIELD_RE.test(line) && isLeftAsIs(line.replace(FIELD_RE, ""))));
  const lines = withoutBareDepths(
    told.map((line) => {
      if (line.startsWith("#")) return withoutBold(line);
      return FIELD_RE.test(line) ? withoutLeftNote(line) : line;
    }),
  );
  const linesBelow = writtenBelow(lines);
  const notesStart = withoutChangeNotes(lines).length;
  const removedTitles: string[] = [];
  const kept: Omissions["kept"] = [];
  const renamed: RenamedChapter[] = [];
  const added: string[] = [];
  const written: string[] = [];
  const firstChapter = lines.findIndex((line) => /^###+\s/.test(line) && !isOmittedHeading(line, ""));
  let above = "";
  for (const [at, line] of lines.entries()) {
    const below = linesBelow[at] ?? "";
    const title = removedTitle(line, below);
    if (title) removedTitles.push(title);
    const isBelowHeading = above.startsWith("###") && !line.startsWith("#");
    const isRemark = isOmission(line) || isOmittedHeading(line, below) || (isBelowHeading && speaksOfOld(line));
    // 同原文 below a chapter's heading is about that one.
    const isOnOthers = (!OWN_RE.test(line) && (line.includes("章") || !isBelowHeading)) || speaksOfRest(line);
    if (isRemark && isOnOthers) kept.push(...keptChapters(line, at >= notesStart));
    if (line.trim()) above = line;
    if (isRemark || title !== undefined || GONE_RE.test(line)) continue;
    const heading = line.startsWith("#") ? readNotedHeading(line, own) : { text: line };
    const newTitle = titleIn(heading.text);
    // What comes from another volume is new in this one alone.
    const isOld = own.has(newTitle) && splitNumberedTitle(newTitle).name !== "";
    if (heading.before) renamed.push({ title: newTitle, ...heading.before });
    else if (!isOld && ADDED_RE.test(line) && !ADDED_RE.test(heading.text)) added.push(newTitle);
    written.push(heading.text);
  }
  return {
    text: written.join("\n"),
    kept,
    removed: [...removedChapters(lines.filter(isOmission).join("\n")), ...removedTitles],
    renamed,
    added,
    lead: lines.slice(0, Math.max(0, firstChapter)).join("\n"),
  };
}

/** （本章插在「焚信」之后，其余章节不变） */
function speaksOfRest(line: string): boolean {
  return line.split(/[，,；;。]/).some((part) => part.includes("章") && REST_RE.test(part) && !OWN_RE.test(part));
}

/** Every chapter that a model lists has such a line, also one of which it says no more than 内容不变. */
function withoutBareDepths(lines: readonly string[]): string[] {
  const linesBelow = writtenBelow(lines);
  const isBare = (below = "") => /^(?:#|$)/.test(below) || speaksOfOld(below) || GONE_RE.test(below);
  return lines.filter((line, at) => !(DEPTH_RE.test(line) && isBare(linesBelow[at])));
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

/** "### 第6~8章" above nothing but 保持不变, or "### 第6~8章（保持不变）" */
function isOmittedHeading(line: string, below: string): boolean {
  const [, title = "", note = ""] = /^#+\s*(第[^（(：:]*章)([^章]*)$/.exec(line) ?? [];
  if (!NUMBERS_ONLY_RE.test(title)) return false;
  // "### 第6章（不变）" is an entry of the list.
  const said = note.split(/[\s（()）：:]+/).findLast(Boolean);
  if (said) return chapterNumbersIn(title).size > 1 && isLeftAsIs(said);
  return !below.startsWith("#") && isLeftAsIs(below);
}

/** What a model notes in a heading about its own work: （修改版）, （新增）, 【改】 */
const STATUS =
  "(?:本章|此章|本次)?(?:已|有|略有|略作)?(?:新[增加写]?|保留|修改|修订|精修|改动|改写|重写|调整|微调|润色|优化|更新|扩写|精简|改)(?:过|后|版|稿|章节?|一章)?";
const STATUS_RE = new RegExp(`^${STATUS}$`);
/** 略有新增 is said of an old one. */
const ADDED_RE = /(?<!有)新[增加]/;
/** "### 新增：沉船", "### 第8章 新增：沉船", "### 新增第8章 沉船" */
const LABEL_RE = new RegExp(
  `^(#+ (?:第[^《》：:]{1,12}章\\s*)?)(?:${STATUS}(?:\\s?[：:]\\s*(?=\\S)|\\s?(?=第\\s?${NUMERAL_PATTERN}\\s?章))|新增\\s+(?=\\S))`,
);
/** "### 渡口 → 夜渡" */
const RENAMED_TITLE_RE = /^(#+ )([^→]*)→\s*(?=\S)/;
/** "### 【修改】渡口", "### 第8章（新增）：沉船" */
const MARKED_TITLE_RE = /^(#+ [^【】（()）]*)[【（(]([^【】（()）]+)[】）)][\s：:]*(\S.*)$/s;
/** "### 凿船（修改，原第7章 夜渡）" */
const NOTED_TITLE_RE = /^(#.*\S)\s?[（(【[]([^（()）【】[\]]+)[）)】\]]\s*$/s;

/** "### 渡口（已写成）": whoever plans a volume anew is shown what is written in it, and copies that into the list. */
const WRITTEN_RE = /^(?:本章|此章|正文)?(?:已经?|既|原)(?:写|有|定|完|成).{0,4}$/;

type OldChapter = Omit<RenamedChapter, "title">;

/** A heading without such notes, and the old chapter that they name. */
function readNotedHeading(line: string, own: ReadonlySet<string>): { text: string; before?: OldChapter | undefined } {
  if (own.has(titleIn(line))) return { text: line };
  const [, , oldTitle = ""] = RENAMED_TITLE_RE.exec(line) ?? [];
  const before = oldTitle ? splitNumberedTitle(oldTitle.trim()) : undefined;
  const titled = line.replace(RENAMED_TITLE_RE, "$1").replace(LABEL_RE, "$1");
  const noted = titled.replace(MARKED_TITLE_RE, "$1$3（$2）");
  const text = withoutLeftNote(noted);
  if (text !== noted) return { text, before };
  const [, heading = "", note = ""] = NOTED_TITLE_RE.exec(noted) ?? [];
  const parts = note.split(/[，,；;]/).map((part) => part.trim());
  const old = parts.map((part) => oldChapterIn(part, own));
  const isOwn = own.has(titleIn(heading));
  const isNote = parts.every(
    (part, at) => old[at] || STATUS_RE.test(part) || isLeftAsIs(part) || (isOwn && WRITTEN_RE.test(part)),
  );
  if (!heading || !isNote) return { text: titled, before };
  // 夜渡（修改）（原第6章）
  const inner = readNotedHeading(heading, own);
  return { text: inner.text, before: before ?? old.find(Boolean) ?? inner.before };
}

/** 原第7章 夜渡, 原标题「夜渡」, 原第3、4章合并. 原第3章后半 is another chapter. */
const OLD_NAME_RE = /^(?:原|旧|由|改[名写编]?自)(?:来的?)?(?:章?名|标题|章节)?\s?[：:]?\s*(\S.*)$/s;

function oldChapterIn(note: string, own: ReadonlySet<string>): OldChapter | undefined {
  const told = (OLD_NAME_RE.exec(note)?.[1] ?? "").replace(/(?:改[名写编]?|合并)(?:而[来成])?$/, "");
  const [number = 0] = chapterNumbersIn(told);
  const rest = told.replace(NAMED_RE, "").trim();
  const name = /^[《「“"](.+)[》」”"]$/.exec(rest)?.[1] ?? rest;
  return (name ? name !== rest || own.has(name) : number > 0) ? { number, name } : undefined;
}

/** A chapter's title as it stands in its heading, without number and 《》. */
function titleIn(line: string): string {
  const title = chapterTitleOf(readHeadingChapterId(readHeading(line)?.text ?? "").text);
  return title.replace(/^《([^《》]+)》$/, "$1");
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
