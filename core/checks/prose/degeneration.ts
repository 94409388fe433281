/**
 * Text that no reader may see: a model repeats itself, stops in the middle, speaks about itself, or leaks its
 * instructions. Whoever saves a generated chapter asks here first, so a false alarm costs the author a question.
 */
import type { DegenerationIssue } from "../../project/review/check-issue.ts";
import { type ChapterText, occurrenceAt } from "../../project/review/issue-occurrence.ts";
import { NUMERAL_PATTERN } from "../../text/chinese-number.ts";
import { isStoryLeftOut } from "../../text/left-as-is.ts";
import { lineSpans } from "../../text/lines.ts";
import { SENTENCE_CLOSERS, SENTENCE_END_MARKS, splitSentences } from "../../text/sentences.ts";
import { cutToLength } from "../../text/word-count.ts";
import { openIssues } from "./issue-order.ts";
import { normalizeForRepeat } from "./repetition.ts";
import { quotedSpans, spanTest } from "./speech-spans.ts";

const REPEAT_SENTENCE_MIN_CHARS = 12;
const REPEAT_SENTENCE_MIN_COUNT = 3;
const REPEAT_LINE_MIN_CHARS = 8;
const QUOTE_MAX_LENGTH = 120;

/** Many a chapter breaks off on purpose: “住手——” */
const CHAPTER_END_MARKS = `${SENTENCE_END_MARKS}.—～~`;
const CHAPTER_CLOSERS = `${SENTENCE_CLOSERS}"'`;
/** A last line or last words between marks of their own need no full stop: 【经验+100】, （全书完）, 他说：「走吧」 */
const CLOSED_ENDING_RE =
  /(?:^|[\s。！？!?…：:，])(?:“[^“”]{1,200}”|「[^「」]{1,200}」|『[^『』]{1,200}』|【[^【】]{1,200}】|（[^（）]{1,200}）)$/;
const CLOSED_ENDING_LENGTH = 300;
/** What a game or a system tells a character. It repeats itself, and it has tasks. */
const PANEL_RE = /【[^【】\r\n]{1,200}】/g;

interface TellingPattern {
  kind: "placeholder" | "refusal" | "meta";
  message: string;
  /** In speech a character may say it. */
  mayBeSpoken: boolean;
  pattern: RegExp;
}

const PLACEHOLDER: TellingPattern = {
  kind: "placeholder",
  message: "出现占位/未完成标记，这不是正文内容。",
  mayBeSpoken: false,
  // Behind an ellipsis, 略 is a mark only where no word begins with it: 略一思索.
  pattern:
    /（\s*此处省略[^）]{0,200}）|\(\s*此处省略[^)]{0,200}\)|\[此处省略[^\]]{0,200}\]|（\s*略\s*）|\(\s*略\s*\)|……\s*略(?![\u4e00-\u9fff])|未完待续|(?<![尚有亟还])待补充|TODO|TBD|\uFFFD/g,
};

const TELLING_PATTERNS: readonly TellingPattern[] = [
  PLACEHOLDER,
  {
    kind: "refusal",
    message: "出现模型自指/拒绝语，这不是正文内容。",
    mayBeSpoken: true,
    // 他作为助手 and 作为人工智能，它 are the story's own, and many a narrator says 我无法继续.
    pattern:
      /作为\s*(?:一个\s*)?(?:语言模型|(?:AI|人工智能|助手)(?=[^。！？!?\r\n]{0,12}(?:我|抱歉|语言模型)))|我(?:是|作为)(?:一个)?\s*(?:AI|人工智能)|我无法继续(?=$|[\s，。！,.!]|为|写|创作|生成|完成|提供|协助|回答)|无法继续生成|抱歉[，,]?\s*我(?:不能|无法)|sorry, but I (?:can['’]t|cannot)|I (?:can['’]t|cannot) (?:help|assist) with|As an AI(?![A-Za-z])/g,
  },
  {
    kind: "meta",
    message: "出现 AI 生成说明，这不是正文内容。",
    mayBeSpoken: true,
    pattern:
      /以下是(?:你|您|为你|为您|第[0-9一二三四五六七八九十百千]{1,6}章|(?:修改|改写|润色|扩写|续写|重写)后)|希望[你您]会?喜欢|如需(?:调整|修改)[，,]?\s*请告[知诉]|根据[你您]的要求|这是[为给][你您](?:写|生成)的/g,
  },
];

/** Words of the writing instructions, but for 详细纲要 and 剧情节点. Those of the second list may well be the story's own. */
const ENGINEERING_WORDS = [
  /(?<!详)细纲/g,
  /(?<!剧)情节点/g,
  /任务描述/g,
  /字数目标/g,
  /本章任务/g,
  /下一章任务/g,
  /本节任务/g,
  /写作要求/g,
  /提示词/g,
];
const DOUBTFUL_WORDS = [/本章/g, /下一章/g, /上一章/g, /本节/g, /章节/g];
const PANEL_WORD = "任务描述";

export function scanDegeneration(chapter: ChapterText): DegenerationIssue[] {
  const { index, content } = chapter;
  if (!content.trim()) return [];
  const issues: DegenerationIssue[] = [];
  const ids = new Set<string>();
  const inSpeech = spanTest(quotedSpans(content));
  const inPanel = spanTest(
    [...content.matchAll(PANEL_RE)].map(({ 0: panel, index: start }) => ({ start, end: start + panel.length })),
  );
  const mayRepeat = (offset: number) => inSpeech(offset) || inPanel(offset);
  const report = (
    kind: DegenerationIssue["kind"],
    severity: DegenerationIssue["severity"],
    message: string,
    start: number,
    end: number,
  ) => {
    const place = occurrenceAt(chapter, start, Math.max(1, end - start));
    const quote = cutToLength(content.slice(start, end).trim(), QUOTE_MAX_LENGTH);
    const id = `degeneration:${kind}:${index}:${place.line}:${place.character}`;
    // 本章任务 holds 本章: whoever dismisses the one still has to see the other.
    const ownId = ids.has(id) ? `${id}:${quote}` : id;
    ids.add(ownId);
    issues.push({ id: ownId, kind, severity, message, quote, occurrences: [place] });
  };

  for (const { start, end, count } of repeatedSentences(content)) {
    if (mayRepeat(start)) continue;
    const message = `同一句在本文重复 ${count} 次（≥3 次即视为复读），请删到一次或改写。`;
    report("repeatSentence", "blocking", message, start, end);
  }
  for (const { start, end } of repeatedLines(content, mayRepeat)) {
    report("repeatLine", "blocking", "相邻两行完全重复（≥2 行逐字相同），疑似复读，请删掉重复的一行。", start, end);
  }
  const leftOut = linesLeftOut(content);
  for (const { start, end } of leftOut) report(PLACEHOLDER.kind, "blocking", PLACEHOLDER.message, start, end);
  const isWhole = leftOut.length === 0 && content.search(PLACEHOLDER.pattern) < 0;
  const cut = isWhole ? cutOffEnding(content) : undefined;
  if (cut) {
    const message = "正文结尾没有句末标点（。！？…），疑似写到一半被截断。";
    report("truncated", "blocking", message, cut.start, cut.end);
  }
  for (const { kind, message, mayBeSpoken, pattern } of TELLING_PATTERNS) {
    for (const { 0: found, index: at } of content.matchAll(pattern)) {
      report(kind, mayBeSpoken && inSpeech(at) ? "advisory" : "blocking", message, at, at + found.length);
    }
  }
  const reportWord = (pattern: RegExp, isDoubtful: boolean) => {
    for (const { 0: word, index: at } of content.matchAll(pattern)) {
      const isAdvisory = isDoubtful || inSpeech(at) || (word === PANEL_WORD && inPanel(at));
      const message = isAdvisory
        ? `疑似工程词「${word}」漏进正文；确认是正文用词可忽略。`
        : `工程词「${word}」漏进正文——写作指令不应出现在成稿里。`;
      report("engineering", isAdvisory ? "advisory" : "blocking", message, at, at + word.length);
    }
  };
  for (const pattern of ENGINEERING_WORDS) reportWord(pattern, false);
  for (const pattern of DOUBTFUL_WORDS) reportWord(pattern, true);
  return issues;
}

/** （其余段落保持不变） */
function linesLeftOut(content: string): { start: number; end: number }[] {
  return lineSpans(content).filter(({ start, end }) => {
    const line = content.slice(start, end);
    return isStoryLeftOut(line) && line.search(PLACEHOLDER.pattern) < 0;
  });
}

/** Where each of them stands first. */
function repeatedSentences(content: string): { start: number; end: number; count: number }[] {
  const seen = new Map<string, { start: number; end: number; count: number }>();
  for (const { start, end } of splitSentences(content)) {
    if (end - start < REPEAT_SENTENCE_MIN_CHARS) continue;
    const sentence = normalizeForRepeat(content.slice(start, end));
    if (sentence.length < REPEAT_SENTENCE_MIN_CHARS) continue;
    const first = seen.get(sentence);
    if (first) first.count++;
    else seen.set(sentence, { start, end, count: 1 });
  }
  return [...seen.values()].filter(({ count }) => count >= REPEAT_SENTENCE_MIN_COUNT);
}

function repeatedLines(content: string, mayRepeat: (offset: number) => boolean): { start: number; end: number }[] {
  let before = { text: "", isSpared: false };
  return lineSpans(content).filter(({ start, end }) => {
    const written = end - start < REPEAT_LINE_MIN_CHARS ? "" : content.slice(start, end);
    const indent = written.length - written.trimStart().length;
    const line = { text: normalizeForRepeat(written), isSpared: mayRepeat(start + indent) };
    const isRepeated = line.text.length >= REPEAT_LINE_MIN_CHARS && line.text === before.text;
    const isSpared = line.isSpared || before.isSpared;
    before = line;
    return isRepeated && !isSpared;
  });
}

/** An imported chapter may have the heading of the next volume behind it: 第二卷 沪滨. */
const NEXT_VOLUME_RE = new RegExp(
  `[\\r\\n][ \\t\\u3000#]{0,20}第\\s?${NUMERAL_PATTERN}\\s?卷(?:[\\s:：·][^，。\\r\\n]{0,30})?$`,
);
const HEADING_LENGTH = 100;

function endOfStory(content: string): number {
  const end = content.trimEnd().length;
  const from = Math.max(0, end - HEADING_LENGTH);
  const heading = NEXT_VOLUME_RE.exec(content.slice(from, end));
  return heading ? content.slice(0, from + heading.index).trimEnd().length : end;
}

/** The last line, when the text stops in the middle of a sentence. */
export function cutOffEnding(content: string): { start: number; end: number } | undefined {
  const end = endOfStory(content);
  let last = end - 1;
  while (last >= 0 && CHAPTER_CLOSERS.includes(content.charAt(last))) last--;
  if (last < 0 || CHAPTER_END_MARKS.includes(content.charAt(last))) return undefined;
  const line = Math.max(content.lastIndexOf("\n", last), content.lastIndexOf("\r", last));
  if (CLOSED_ENDING_RE.test(content.slice(Math.max(line + 1, end - CLOSED_ENDING_LENGTH), end))) return undefined;
  return { start: line + 1, end };
}

export function filterDegenerationIssues(
  issues: readonly DegenerationIssue[],
  ignored: readonly string[] = [],
): DegenerationIssue[] {
  return openIssues(issues, ignored, ({ kind }) => kind);
}
