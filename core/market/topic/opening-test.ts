/** Tries the opening of a new book before it is written: three chapters planned, and a reader who says what he thinks. */

import {
  afterMark,
  firstReplyLine,
  labelledValue,
  leadingVerdict,
  linesWithoutBold,
  replySection,
  stripReplyFence,
} from "./reply-reading.ts";

interface OpeningChapter {
  index: number;
  goal: string;
  conflict: string;
  turn: string;
  hook: string;
  /** What the chapter promises its reader. */
  promise: string;
}

export interface OpeningPlan {
  chapters: OpeningChapter[];
  /** Why a reader goes on after the first chapter. */
  whyStay: string;
  /** What the third chapter has paid. */
  promisePaid: string;
  risk: string;
  raw: string;
  /** All three chapters were found. */
  parsed: boolean;
}

const CHAPTERS = [1, 2, 3];
const PART_HEADING_RE = /^#{2,4}\s*(?:第\s*([123])\s*章|三章整体)$/;

export function parseOpeningPlan(reply: string): OpeningPlan {
  const raw = stripReplyFence(reply);
  const lines = linesWithoutBold(raw);
  const headings = lines.map((line) => PART_HEADING_RE.exec(line.trim()));
  const chapters = CHAPTERS.flatMap((index): OpeningChapter[] => {
    const start = headings.findIndex((heading) => heading?.[1] === String(index));
    if (start < 0) return [];
    const end = headings.findIndex((heading, at) => at > start && heading);
    const text = lines.slice(start + 1, end < 0 ? undefined : end).join("\n");
    return [
      {
        index,
        goal: labelledValue(text, "目标"),
        conflict: labelledValue(text, "冲突"),
        turn: labelledValue(text, "转折"),
        hook: labelledValue(text, "章末钩子") || labelledValue(text, "钩子"),
        promise: labelledValue(text, "对读者的承诺") || labelledValue(text, "承诺"),
      },
    ];
  });
  const whole = replySection(lines, "三章整体");
  return {
    chapters,
    whyStay: labelledValue(whole, "读者第 1 章为什么留下"),
    promisePaid: labelledValue(whole, "第 3 章兑现了什么承诺"),
    risk: labelledValue(whole, "最大的风险"),
    raw,
    parsed: chapters.length === CHAPTERS.length,
  };
}

const READER_CHOICES = ["yes", "maybe", "no"] as const;

export interface ReaderSimulation {
  willContinue: (typeof READER_CHOICES)[number] | "unknown";
  reason: string;
  curious: string;
  confused: string;
  cliche: string;
  /** What would make him stop. */
  quit: string;
  raw: string;
}

export function parseReaderSimulation(reply: string): ReaderSimulation {
  const raw = stripReplyFence(reply);
  const lines = linesWithoutBold(raw);
  // Five short answers may come as five labelled lines.
  const answer = (title: string) => {
    const section = replySection(lines, title);
    return labelledValue(section || lines.join("\n"), title) || section;
  };
  return {
    ...readerVerdict(firstReplyLine(answer("会不会追"))),
    curious: answer("最好奇"),
    confused: answer("最困惑"),
    cliche: answer("最俗套"),
    quit: answer("什么会让你弃书"),
    raw,
  };
}

function readerVerdict(line: string): Pick<ReaderSimulation, "willContinue" | "reason"> {
  const choice = /(?<![a-z])(yes|maybe|no)\s*[：:](.*)$/is.exec(line);
  const opening = leadingVerdict(line, READER_CHOICES);
  if (opening) return { willContinue: opening, reason: afterMark(line.slice(opening.length)) };
  const word = READER_CHOICES.find((known) => known === choice?.[1]?.toLowerCase());
  return word ? { willContinue: word, reason: choice?.[2]?.trim() ?? "" } : { willContinue: "unknown", reason: line };
}

export interface OpeningVerdict {
  ok: boolean;
  warnings: string[];
}

export function validateOpening(plan: OpeningPlan, reader: ReaderSimulation): OpeningVerdict {
  const { chapters, parsed } = plan;
  const warnings: string[] = [];
  if (!parsed) warnings.push("三章节拍不足 3 章，无法验证开篇。");
  for (const { index, goal, conflict, hook } of chapters) {
    if (!goal || !conflict) warnings.push(`第 ${index} 章缺少目标或冲突。`);
    if (!hook) warnings.push(`第 ${index} 章缺少章末钩子。`);
  }
  const [first, second] = chapters;
  if (first && second && first.conflict === second.conflict) warnings.push("第 2 章冲突与第 1 章相同，缺少升级。");
  if (!plan.whyStay) warnings.push("缺少「读者第 1 章为什么留下」。");
  const doubt = READER_DOUBTS[reader.willContinue];
  if (doubt) warnings.push(doubt);
  if (reader.quit) warnings.push(`读者可能弃书：${reader.quit}`);
  const isWhole = chapters.every(({ goal, conflict, hook }) => goal && conflict && hook);
  return { ok: parsed && isWhole && reader.willContinue === "yes", warnings: [...new Set(warnings)] };
}

const READER_DOUBTS: Readonly<Record<ReaderSimulation["willContinue"], string>> = {
  yes: "",
  maybe: "读者模拟判断「也许会追」：建议先改开篇再写正文。",
  no: "读者模拟判断不会追读。",
  unknown: "读者模拟没有给出明确的会不会追判断。",
};
