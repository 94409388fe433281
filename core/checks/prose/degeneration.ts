/**
 * Text that no reader may see: a model repeats itself, stops in the middle, speaks about itself, or leaks its
 * instructions. Whoever saves a generated chapter asks here first, so a false alarm costs the author a question.
 */
import type { DegenerationIssue } from "../../project/review/check-issue.ts";
import { type ChapterText, occurrenceAt } from "../../project/review/issue-occurrence.ts";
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

const CHAPTER_END_MARKS = `${SENTENCE_END_MARKS}.`;
const CHAPTER_CLOSERS = `${SENTENCE_CLOSERS}"'`;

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
    /（\s*此处省略[^）]{0,200}）|\(\s*此处省略[^)]{0,200}\)|\[此处省略[^\]]{0,200}\]|（\s*略\s*）|\(\s*略\s*\)|……\s*略(?![\u4e00-\u9fff])|未完待续|待补充|TODO|TBD|\uFFFD/g,
};

const TELLING_PATTERNS: readonly TellingPattern[] = [
  PLACEHOLDER,
  {
    kind: "refusal",
    message: "出现模型自指/拒绝语，这不是正文内容。",
    mayBeSpoken: true,
    pattern:
      /作为\s*(?:一个\s*)?(?:AI|人工智能|语言模型|助手)|我(?:是|作为)(?:一个)?\s*(?:AI|人工智能)|我无法继续|无法继续生成|抱歉[，,]?\s*我(?:不能|无法)/g,
  },
  {
    kind: "meta",
    message: "出现 AI 生成说明，这不是正文内容。",
    mayBeSpoken: true,
    pattern:
      /以下是(?:你|您|为你|为您)|希望[你您]会?喜欢|如需(?:调整|修改)[，,]?\s*请告[知诉]|根据[你您]的要求|这是[为给][你您](?:写|生成)的/g,
  },
];

/** Words of the writing instructions. Those of the second list may well be the story's own. */
const ENGINEERING_WORDS = [
  "细纲",
  "情节点",
  "任务描述",
  "字数目标",
  "本章任务",
  "下一章任务",
  "本节任务",
  "写作要求",
  "提示词",
];
const DOUBTFUL_WORDS = ["本章", "下一章", "上一章", "本节", "章节"];

export function scanDegeneration(chapter: ChapterText): DegenerationIssue[] {
  const { index, content } = chapter;
  if (!content.trim()) return [];
  const issues: DegenerationIssue[] = [];
  const ids = new Set<string>();
  const inSpeech = spanTest(quotedSpans(content));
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
    if (inSpeech(start)) continue;
    const message = `同一句在本文重复 ${count} 次（≥3 次即视为复读），请删到一次或改写。`;
    report("repeatSentence", "blocking", message, start, end);
  }
  for (const { start, end } of repeatedLines(content, inSpeech)) {
    report("repeatLine", "blocking", "相邻两行完全重复（≥2 行逐字相同），疑似复读，请删掉重复的一行。", start, end);
  }
  const cut = content.search(PLACEHOLDER.pattern) < 0 ? cutOffEnding(content) : undefined;
  if (cut) {
    const message = "正文结尾没有句末标点（。！？…），疑似写到一半被截断。";
    report("truncated", "blocking", message, cut.start, cut.end);
  }
  for (const { kind, message, mayBeSpoken, pattern } of TELLING_PATTERNS) {
    for (const { 0: found, index: at } of content.matchAll(pattern)) {
      report(kind, mayBeSpoken && inSpeech(at) ? "advisory" : "blocking", message, at, at + found.length);
    }
  }
  const reportWord = (word: string, isDoubtful: boolean) => {
    for (let at = content.indexOf(word); at >= 0; at = content.indexOf(word, at + word.length)) {
      const isAdvisory = isDoubtful || inSpeech(at);
      const message = isAdvisory
        ? `疑似工程词「${word}」漏进正文；确认是正文用词可忽略。`
        : `工程词「${word}」漏进正文——写作指令不应出现在成稿里。`;
      report("engineering", isAdvisory ? "advisory" : "blocking", message, at, at + word.length);
    }
  };
  for (const word of ENGINEERING_WORDS) reportWord(word, false);
  for (const word of DOUBTFUL_WORDS) reportWord(word, true);
  return issues;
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

function repeatedLines(content: string, inSpeech: (offset: number) => boolean): { start: number; end: number }[] {
  let before = { text: "", start: 0 };
  return lineSpans(content).filter(({ start, end }) => {
    const line = {
      text: end - start < REPEAT_LINE_MIN_CHARS ? "" : normalizeForRepeat(content.slice(start, end)),
      start,
    };
    const isRepeated = line.text.length >= REPEAT_LINE_MIN_CHARS && line.text === before.text;
    const isSpared = inSpeech(start) || inSpeech(before.start);
    before = line;
    return isRepeated && !isSpared;
  });
}

/** The last line, when the text stops in the middle of a sentence. */
function cutOffEnding(content: string): { start: number; end: number } | undefined {
  const end = content.trimEnd().length;
  let last = end - 1;
  while (last >= 0 && CHAPTER_CLOSERS.includes(content.charAt(last))) last--;
  if (last < 0 || CHAPTER_END_MARKS.includes(content.charAt(last))) return undefined;
  const line = Math.max(content.lastIndexOf("\n", last), content.lastIndexOf("\r", last));
  return { start: line + 1, end };
}

export function filterDegenerationIssues(
  issues: readonly DegenerationIssue[],
  ignored: readonly string[] = [],
): DegenerationIssue[] {
  return openIssues(issues, ignored, ({ kind }) => kind);
}
