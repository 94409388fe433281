/** Blanks where Chinese has none. Those around a line belong to its layout, and are no matter for proofreading. */
import { hasHan, isAsciiWord, isChinese, type ProofFinding } from "./finding.ts";

export function findStrayBlanks(text: string): ProofFinding[] {
  const findings: ProofFinding[] = [];
  let line: { end: number; isLayout: boolean } = { end: -1, isLayout: false };
  let clause: { end: number; gaps: GapMeaning } = { end: -1, gaps: "stray" };
  for (const { 0: run, index: start } of text.matchAll(/[ \t　]+/g)) {
    const end = start + run.length;
    const [before, after] = [text.charAt(start - 1), text.charAt(end)];
    if (before === "" || before === "\n" || after === "" || after === "\n") continue;
    const isWide = run.includes("　");
    if (!isWide && !(isChinese(before) && isChinese(after))) continue;
    if (start > line.end) line = lineAround(text, start);
    if (line.isLayout) continue;
    // 力量 12　敏捷 8: without the blank, a number or a foreign word runs into the next one.
    let gaps: GapMeaning = isAsciiWord(before) || isAsciiWord(after) ? "unsure" : "stray";
    if (hasHan(before) && hasHan(after)) {
      if (start > clause.end) clause = clauseAround(text, start);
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

const SENTENCE_MARK_RE = /[，。！？；…]/;
const VERSE_MIN = 4;

/**
 * "姓名：林舟  种族：人族" keeps its fields apart with blanks, and a line without any mark its words: verses, names, the day
 * and the weather of a diary.
 */
function lineAround(text: string, at: number): { end: number; isLayout: boolean } {
  const next = text.indexOf("\n", at);
  const end = next < 0 ? text.length : next;
  const line = text.slice(text.lastIndexOf("\n", at) + 1, end);
  return { end, isLayout: /[：:][^：:]*[：:]/.test(line) || !SENTENCE_MARK_RE.test(line) };
}

/** 天王盖地虎 宝塔镇河妖 is a couplet; in 来的有张三 李四 王五 the blanks stand for marks. */
function clauseAround(text: string, at: number): { end: number; gaps: GapMeaning } {
  const isWithin = (place: number) =>
    place >= 0 && place < text.length && !/[\n，。！？；：、…“”‘’（）《》「」『』"]/.test(text.charAt(place));
  let [start, end] = [at, at];
  while (isWithin(start - 1)) start--;
  while (isWithin(end)) end++;
  const words = text
    .slice(start, end)
    .trim()
    .split(/[ \t　]+/);
  const [first = ""] = words;
  if (first.length >= VERSE_MIN && words.every(({ length }) => length === first.length)) return { end, gaps: "meant" };
  return { end, gaps: words.length > 2 ? "unsure" : "stray" };
}
