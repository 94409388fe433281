/**
 * Which chapters of a published book are read in full when it is taken apart: a request can't hold them all. The plan is
 * kept beside the book, so that the full teardown reads what its preview was made for.
 */

import { isRecord, parseJsonRecord } from "../../text/json-record.ts";
import { estimateTokens, takeWithinBudget } from "../../text/token-budget.ts";

export type PickReason = "opening" | "volumeHead" | "volumeTail" | "final" | "sample";

interface SamplePick {
  /** The chapter's place in the book, from 0. */
  index: number;
  title: string;
  reason: PickReason;
  words: number;
  tokens: number;
  /** False when the chapter was left out to fit the context. */
  kept: boolean;
}

/** "选章.json". */
export interface SamplePicks {
  version: 1;
  bookTitle: string;
  createdAt: string;
  totalChapters: number;
  stage: "preview" | "full";
  picks: SamplePick[];
}

export interface ListedChapter {
  title: string;
  /** The folder that holds the chapter; another folder is another volume. */
  volume: string;
}

export const PICK_REASON_LABELS: Readonly<Record<PickReason, string>> = {
  opening: "黄金三章",
  volumeHead: "卷首",
  volumeTail: "卷尾",
  final: "末章",
  sample: "抽样",
};

const SAMPLE_CHAPTER_LIMIT = 15;
const CHAPTER_LIST_BUDGET = 6000;
const OPENING_CHAPTERS = 3;

/** What goes first when not everything fits. The opening always stays. */
const DROP_ORDER: readonly PickReason[] = ["sample", "volumeTail", "volumeHead", "final"];

export function samplePickReason(chapters: readonly ListedChapter[], index: number): PickReason {
  if (index < OPENING_CHAPTERS) return "opening";
  if (index === chapters.length - 1) return "final";
  const volume = chapters[index]?.volume;
  if (volume !== chapters[index - 1]?.volume) return "volumeHead";
  return volume === chapters[index + 1]?.volume ? "sample" : "volumeTail";
}

/** The opening, the end and the turns from volume to volume, then an even spread of the rest; in the order of the book. */
export function pickSampleChapters(chapters: readonly ListedChapter[]): { index: number; reason: PickReason }[] {
  const places = chapters.map((_, index) => index);
  const isAll = places.length <= SAMPLE_CHAPTER_LIMIT;
  const chosen = new Set(isAll ? places : keyChapters(chapters).slice(0, SAMPLE_CHAPTER_LIMIT));
  const others = places.filter((index) => !chosen.has(index));
  const free = Math.min(SAMPLE_CHAPTER_LIMIT - chosen.size, others.length);
  for (let i = 0; i < free; i++) chosen.add(others[Math.floor((i * others.length) / free)] ?? 0);
  return places
    .filter((index) => chosen.has(index))
    .map((index) => ({ index, reason: samplePickReason(chapters, index) }));
}

/** By their weight: the opening, the last chapter, then both sides of each turn from volume to volume. */
function keyChapters(chapters: readonly ListedChapter[]): number[] {
  const last = chapters.length - 1;
  const keys = new Set([0, 1, 2, last].filter((index) => index >= 0 && index <= last));
  for (let index = 1; index <= last; index++) {
    if (chapters[index]?.volume !== chapters[index - 1]?.volume) keys.add(index).add(index - 1);
  }
  return [...keys];
}

export function fitSamplePicks<Pick extends { reason: PickReason; tokens: number }>(
  picks: readonly Pick[],
  budget: number,
): { kept: Pick[]; dropped: Pick[] } {
  let total = picks.reduce((sum, { tokens }) => sum + tokens, 0);
  const dropped: Pick[] = [];
  for (const reason of DROP_ORDER) {
    for (const pick of picks.filter((candidate) => candidate.reason === reason).reverse()) {
      if (total <= budget) break;
      dropped.push(pick);
      total -= pick.tokens;
    }
  }
  return { kept: picks.filter((pick) => !dropped.includes(pick)), dropped };
}

/** The titles of the whole book; of a long one the key chapters and as many others as fit, the gaps named. */
export function compactChapterList(chapters: readonly ListedChapter[]): string {
  const lines = chapters.map(({ title }, index) => ({ index, text: `- 第${index + 1}章 ${title}` }));
  const whole = lines.map(({ text }) => text).join("\n");
  if (estimateTokens(whole) <= CHAPTER_LIST_BUDGET) return whole;
  const shown = new Set(keyChapters(chapters));
  const tokensOf = ({ text }: { text: string }) => estimateTokens(text);
  const taken = lines.filter(({ index }) => shown.has(index)).reduce((sum, line) => sum + tokensOf(line), 0);
  const others = lines.filter(({ index }) => !shown.has(index));
  for (const { index } of takeWithinBudget(others, CHAPTER_LIST_BUDGET - taken, tokensOf)) shown.add(index);

  const list: string[] = [];
  let gapStart = 0;
  for (const { index, text } of [...lines, { index: lines.length, text: "" }]) {
    if (index < lines.length && !shown.has(index)) continue;
    if (index > gapStart) list.push(`（第${gapStart + 1}~${index}章从略）`);
    if (text) list.push(text);
    gapStart = index + 1;
  }
  return list.join("\n");
}

export function serializeSamplePicks(plan: SamplePicks): string {
  return `${JSON.stringify(plan, null, 2)}\n`;
}

export function parseSamplePicks(text: string): SamplePicks | undefined {
  const plan = parseJsonRecord(text);
  if (plan?.version !== 1 || !Array.isArray(plan.picks)) return undefined;
  return {
    version: 1,
    bookTitle: textOf(plan.bookTitle),
    createdAt: textOf(plan.createdAt),
    totalChapters: countOf(plan.totalChapters),
    stage: plan.stage === "full" ? "full" : "preview",
    picks: plan.picks.flatMap(readPick),
  };
}

function readPick(value: unknown): SamplePick[] {
  if (!isRecord(value)) return [];
  const { index, title, reason, words, tokens, kept } = value;
  if (typeof index !== "number" || !Number.isInteger(index) || index < 0) return [];
  return [
    {
      index,
      title: textOf(title),
      reason: isPickReason(reason) ? reason : "sample",
      words: countOf(words),
      tokens: countOf(tokens),
      kept: kept !== false,
    },
  ];
}

function isPickReason(value: unknown): value is PickReason {
  return typeof value === "string" && Object.hasOwn(PICK_REASON_LABELS, value);
}

function textOf(value: unknown): string {
  return typeof value === "string" ? value : "";
}

function countOf(value: unknown): number {
  return typeof value === "number" && value >= 0 ? value : 0;
}
