/** Replies that hold volumes or chapters: models set labels in bold, number beats, leave bullets out and put titles in 《》. */
import { type Folding, foldedLines } from "../../text/folded-lines.ts";
import { tidyReply, withoutBold } from "../../text/generated-document.ts";
import { splitLines } from "../../text/lines.ts";
import { withPlainMark } from "../../text/list-marks.ts";
import { withoutChangeNotes } from "../../text/reply-frame.ts";
import { readHeadingChapterId } from "./chapter-id.ts";
import { withTabledOutline } from "./outline-tables.ts";

const BULLET = "(?:-|\\d+\\.|#{3,6})\\s*";
const BEAT = "[【「]?节拍(?:\\s*[0-9一二三四五六七八九十]+)?(?:[】」]\\s*[:：]?|\\s*(?:[:：]|(?:—{1,2}|[–-])\\s?))\\s*";
/** Without a bullet it takes the bar between two parts of a beat: the line may be prose. */
const BEAT_START_RE = new RegExp(`^\\s*(?:${BULLET}${BEAT}|${BEAT}(?=.*[｜|]))`);
const CLUE_START_RE = new RegExp(`^\\s*(?:${BULLET})?伏笔\\s*[:：]\\s*(?=[埋收])`);

/** Their values may have a bar, and the parts may stand below them. */
const FIELD_RE = /^(?:细度|目的|钩子|伏笔|建议章数|节奏相位|原作进度)$/;
const FOLDING: Folding = {
  between: "｜",
  standsAlone: (line) => /^(?:节拍|钩子)\s?[：:]\s?\S/.test(line),
  isField: (name) => FIELD_RE.test(name),
};

const SUMMARY_LABEL_RE = /^(?:[-*]\s+)?(?:\*\*)?[^\s，。：:*]{0,6}梗概(?:\*\*)?[：:](?:\*\*)?\s*(?=\S)/;

const BEAT_PART_RE =
  /^\s*-\s+(?:字数\s?[:：]\s?)?((?:目标|冲突|结果|反应|两难|决定)\s?[:：].+|约?\s?[0-9]{2,5}\s?字|爽点|低谷)$/s;

/** "- **卷走向**：入城" */
const NOTE_LABEL_RE = /^\s*(?:-\s*)?\*\*(卷走向|节奏相位|原作进度|卷灵感)(?:\*\*\s?[：:]|[：:]\s?\*\*)\s*/;

/** Without a planning header above it, the line stays in the plan: there it is to look like all others. */
const HOOK_LABEL_RE = /^(\s*)(?:-\s*)?(?:\*\*)?(?:章末|章尾|结尾)?钩子(?:\*\*)?\s?[：:](?:\*\*)?\s*/;
const NOTHING_RE = /^\s*(?:-\s*)?(?:\*\*)?(?:伏笔|钩子)(?:\*\*)?\s?[：:](?:\*\*)?\s?(?:暂?无|没有|[—–-]+)。?$/;

/** Stands above the chapters, and is none of them. */
const LIST_TITLE_RE = /^#+ (?:本卷)?章节(?:列表|目录|安排)$/;

const COUNT = "[0-9一二三四五六七八九十]{1,4}\\s?章";
/** Said of the whole list: 以上共 8 章，节奏逐步收紧。 （本卷共8章） 总计：12 章。 But 以上三章的线索在此合拢 is a plan's. */
const SUM_RE = new RegExp(
  `^(?:以上(?:\\s?[0-9]{1,4}\\s?章|[^，。]{0,3}[共计为是][^，。]{0,10}${COUNT})|(?:[本全各两0-9一二三四五六七八九十]{1,3}\\s?卷|全书)?(?:一?共|[总合共]计|总章数)\\s?[：:]?\\s?约?\\s?${COUNT}(?!\\p{L}))`,
  "u",
);

export const VOLUME_NUMBER_RE = /第\s?[0-9０-９一二三四五六七八九十百千]+\s?卷/;

export function withPlainBeats(lines: readonly string[]): string[] {
  const plain: string[] = [];
  for (const line of lines) {
    const bare = withPlainMark(withoutBold(line));
    const [, part] = BEAT_PART_RE.exec(bare) ?? [];
    const last = plain.at(-1);
    // Some give each part of a beat a line of its own below it.
    if (part && last?.startsWith("- 节拍：")) plain[plain.length - 1] = `${last}｜${part}`;
    else if (BEAT_START_RE.test(bare)) plain.push(bare.replace(BEAT_START_RE, "- 节拍："));
    else plain.push(CLUE_START_RE.test(bare) ? bare.replace(CLUE_START_RE, "- 伏笔：") : line);
  }
  return plain;
}

/** 本章梗概： before the summary itself. */
export function withoutSummaryLabel(text: string): string {
  return text.replace(SUMMARY_LABEL_RE, "");
}

/** It stands below the last chapter, or the last volume. */
function withoutSum(lines: readonly string[]): readonly string[] {
  const last = lines.findLastIndex((line) => line.trim() !== "");
  const said = withoutBold(lines[last] ?? "").replace(/^[\s>（(]*(?:(?:备?注|说明)[：:]\s?)?/, "");
  return SUM_RE.test(said) ? lines.slice(0, last) : lines;
}

const BELOW_TITLE_RE = /^(\s{1,8})-\s+(?:\*\*)?(?:梗概|钩子)(?:\*\*)?\s?[：:]/;

/** As a request lists what is there. */
const PLAIN_TITLE_RE =
  /^第\s?[0-9〇零一二两三四五六七八九十百千]{1,9}\s?章[\s：:]{1,3}[^\s，。！？；：:][^，。！？；：:]{0,30}$/;

/** "1. **渡口**" above its indented plan is a chapter, too, and 第3章 渡口 above its plan, where no other has a heading. */
function withListedChapters(lines: readonly string[]): readonly string[] {
  if (lines.some((line) => line.startsWith("###"))) return lines;
  const isPlanned = (line: string, at: number) =>
    PLAIN_TITLE_RE.test(line) && Boolean(lines[at + 1]?.trim()) && !PLAIN_TITLE_RE.test(lines[at + 1] ?? "");
  if (lines.filter(isPlanned).length > 1) return lines.map((line, at) => (isPlanned(line, at) ? `### ${line}` : line));
  let indent = "";
  return lines.map((line, at) => {
    const title = /^(?:-|\d{1,3}\.)\s*([^\s：:][^：:]{0,40})$/.exec(withoutBold(line))?.[1];
    const below = (title && BELOW_TITLE_RE.exec(lines[at + 1] ?? "")?.[1]) || "";
    if (below) indent = below;
    else if (/^\S/.test(line)) indent = "";
    if (below) return `### ${title}`;
    return indent && line.startsWith(indent) ? line.slice(indent.length) : line;
  });
}

/**
 * Chapters stand under "### " here, on whatever level the model set them below their volume, and without ids: a model copies
 * them along with whatever it starts from.
 */
export function outlineReplyLines(reply: string): string[] {
  const written = splitLines(tidyReply(withTabledOutline(reply)))
    .filter((line) => !NOTHING_RE.test(line) && !LIST_TITLE_RE.test(line))
    .map((line) => line.replace(HOOK_LABEL_RE, "$1- 钩子：").replace(NOTE_LABEL_RE, "$1："));
  const told = withoutSum(withoutChangeNotes(written));
  const lines = withPlainBeats(foldedLines(withListedChapters(told), FOLDING)).map((line) =>
    withoutSummaryLabel(readHeadingChapterId(line).text)
      .replace(/^(#{2,4} 第[^《》：:]{1,12}章)\s*[：:]\s*/, "$1 ")
      .replace(/^(#{2,4} (?:第[^《》]{1,12}章\s*)?)《([^《》]+)》$/, "$1$2"),
  );
  const isChapter = (line: string) => line.startsWith("### ") && !VOLUME_NUMBER_RE.test(line);
  const isLowered = !lines.some(isChapter) && lines.some((line) => line.startsWith("#### "));
  return isLowered ? lines.map((line) => line.replace(/^#(?=###? )/, "")) : lines;
}
