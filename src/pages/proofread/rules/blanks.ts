/** Blanks where Chinese has none. Those around a line belong to its layout, and are no matter for proofreading. */
import { NUMERAL_PATTERN } from "../../../../core/text/chinese-number.ts";
import { hasHan, isAsciiWord, isChinese, type ProofFinding } from "./finding.ts";

export function findStrayBlanks(text: string): ProofFinding[] {
  const findings: ProofFinding[] = [];
  let line: { end: number; kind: LineKind } = { end: -1, kind: "prose" };
  let clause: { end: number; gaps: GapMeaning } = { end: -1, gaps: "stray" };
  for (const { 0: run, index: start } of text.matchAll(/[ \t　]+/g)) {
    const end = start + run.length;
    const [before, after] = [text.charAt(start - 1), text.charAt(end)];
    if (before === "" || before === "\n" || after === "" || after === "\n") continue;
    const isWide = run.includes("　");
    if (!isWide && !(isChinese(before) && isChinese(after))) continue;
    if (start > line.end) line = lineAround(text, start);
    const isBetweenWords = hasHan(before) && hasHan(after);
    if (line.kind === "layout" || (line.kind === "bare" && !isBetweenWords)) continue;
    // 力量 12　敏捷 8: without the blank, a number or a foreign word runs into the next one.
    let gaps: GapMeaning = isAsciiWord(before) || isAsciiWord(after) ? "unsure" : "stray";
    if (isBetweenWords) {
      if (start > clause.end) clause = clauseAround(text, start, line.kind === "bare");
      gaps = clause.gaps;
    }
    if (gaps === "meant") continue;

    const finding = { rule: "cjkSpace", severity: "info", ...(gaps === "stray" && { replacement: "" }) } as const;
    const advice = gaps === "stray" ? "建议删掉" : "请人工确认";
    if (!isWide) {
      findings.push({ ...finding, message: `中文之间多了空格，${advice}`, start, end });
      continue;
    }
    for (let at = start; at < end; at++) {
      if (text[at] !== "　") continue;
      findings.push({ ...finding, message: `正文里有全角空格，${advice}`, start: at, end: at + 1 });
    }
  }
  return findings;
}

/** What the blanks between words are: a slip, the author's way to part verses and names, or either. */
type GapMeaning = "stray" | "meant" | "unsure";

/** "bare" has no sentence mark: a verse, names, the day and the weather of a diary, or half a sentence. */
type LineKind = "prose" | "bare" | "layout";

const SENTENCE_MARK_RE = /[，。！？；…]/;
const VERSE_MIN = 4;
const HEADING_RE = new RegExp(
  `^[#\\s]*(?:第${NUMERAL_PATTERN}[章节回卷部集幕]|楔子|引子|序[章幕]?|番外(?:${NUMERAL_PATTERN})?|尾声|后记)[ \\t　]`,
);

/** "姓名：林舟  种族：人族" keeps its fields apart with blanks, and 第三章 雨夜 its number and its title. */
function lineAround(text: string, at: number): { end: number; kind: LineKind } {
  const next = text.indexOf("\n", at);
  const end = next < 0 ? text.length : next;
  const line = text.slice(text.lastIndexOf("\n", at) + 1, end);
  if (/[：:][^：:]*[：:]/.test(line)) return { end, kind: "layout" };
  if (SENTENCE_MARK_RE.test(line)) return { end, kind: "prose" };
  return { end, kind: HEADING_RE.test(line) ? "layout" : "bare" };
}

/** 第一条 晚上十点之后不要出门, 三月五日 晴, @许愿姐姐 您好. */
const LABELLED_RE = /[0-9０-９〇零一二两三四五六七八九十百千万@＠]/;

/** What stands before a telegram or a message, 母病危 速归. Nobody speaks a blank: 他说：“ is none of these. */
const WRITTEN_RE = /[：:]$|(?:写道|[^说道问答喊叫喝笑骂])[：:][“「『"]$/;

/** 天王盖地虎 宝塔镇河妖 is a couplet; in 来的有张三 李四 王五 the blanks stand for marks. */
function clauseAround(text: string, at: number, isBare: boolean): { end: number; gaps: GapMeaning } {
  const isWithin = (place: number) =>
    place >= 0 && place < text.length && !/[\n，。！？；：:、…“”‘’（）《》「」『』"]/.test(text.charAt(place));
  let [start, end] = [at, at];
  while (isWithin(start - 1)) start--;
  while (isWithin(end)) end++;
  const clause = text.slice(start, end).trim();
  const words = clause.split(/[ \t　]+/);
  const [first = ""] = words;
  if (first.length >= VERSE_MIN && words.every(({ length }) => length === first.length)) return { end, gaps: "meant" };
  const isWritten = WRITTEN_RE.test(text.slice(Math.max(0, start - 4), start));
  // “闲人免进 后果自负” is cited as it stands there: speech would end in a mark.
  const isCited = /[“「『"]/.test(text.charAt(start - 1)) && /[”」』"]/.test(text.charAt(end));
  const isSlip = isBare || isCited ? words.every(({ length }) => length === 1) : words.length <= 2;
  return { end, gaps: isSlip && !isWritten && !LABELLED_RE.test(clause) ? "stray" : "unsure" };
}
