/**
 * What the teardown reports of successful books lend to a new one, within the little room that a request has. Every
 * borrowed idea says whether one book bears it out or several.
 */

import { payoffUnitName } from "../../craft/genre/genre-terms.ts";
import { cutToLength } from "../../text/word-count.ts";
import { plainIdea } from "../web-teardown/report-sections.ts";
import type { TeardownInsight } from "../web-teardown/teardown-insight.ts";
import { oneLine } from "./reply-reading.ts";
import { clipText, compareKey } from "./text-likeness.ts";

interface InspirationEntry {
  text: string;
  /** The books whose reports have it, in their order. */
  books: string[];
  /** More than one. */
  crossBook: boolean;
}

/** The same idea from several reports is one entry. */
function mergeInspirations(insights: readonly TeardownInsight[]): InspirationEntry[] {
  return [...inspirationIndex(insights).values()];
}

function inspirationIndex(insights: readonly TeardownInsight[]): Map<string, InspirationEntry> {
  const entries = new Map<string, InspirationEntry>();
  for (const { title, inspirations } of insights) {
    for (const line of inspirations) {
      const key = compareKey(line);
      if (!key) continue;
      const known = entries.get(key);
      const books = [...new Set([...(known?.books ?? []), title])];
      entries.set(key, { text: known?.text ?? line.trim(), books, crossBook: books.length > 1 });
    }
  }
  return entries;
}

const evidenceMark = ({ crossBook }: InspirationEntry) => (crossBook ? "〔跨书重复验证〕" : "〔单书假设〕");

// For the story engines

export interface MarketIntelPack {
  text: string;
  /** Something was left out for want of room. */
  truncated: boolean;
  /** Ideas in it that several books bear out, or one. */
  crossBookCount: number;
  singleBookCount: number;
}

interface MarketIntelInput {
  insights: readonly TeardownInsight[];
  primaryTitle: string;
  constraints?: string;
  /** Of the book, or what is known of it so far. */
  genre: string;
}

const MARKET_INTEL_BUDGET = 1800;
const PRIMARY_BLOCK_MAX = 800;
const SECONDARY_BLOCK_MAX = 450;
const BLOCK_MIN = 80;
const INSPIRATION_LINE_MAX = 120;
const CONSTRAINTS_MAX = 200;
const CONSTRAINTS_HEADING_ROOM = 40;
const MAX_REFERENCE_REPORTS = 3;
const MAX_SINGLE_BOOK_LINES = 3;

const INTEL_HEAD = [
  "## 市场情报（拆书灵感，只借机制不抄桥段）",
  "> 以下只参考机制、情绪与结构；不得复用参考书的书名、角色名和具体桥段。",
  "> 每条灵感前的〔单书假设〕/〔跨书重复验证〕是证据强度：前者只有一本书这么说，后者至少两本书独立出现。",
];

export function buildMarketIntelPack(input: MarketIntelInput): MarketIntelPack {
  const usable = input.insights.filter(({ title }) => title.trim());
  const primary = usable.find(({ title }) => title === input.primaryTitle) ?? usable[0];
  const pack: MarketIntelPack = { text: "", truncated: false, crossBookCount: 0, singleBookCount: 0 };
  if (!primary) return pack;

  const constraints = cutToLength((input.constraints ?? "").trim(), CONSTRAINTS_MAX);
  let room = MARKET_INTEL_BUDGET - (constraints ? CONSTRAINTS_MAX + CONSTRAINTS_HEADING_ROOM : 0);
  const entries = inspirationIndex(usable);
  const payoffLabel = payoffUnitName(input.genre);
  const blocks: string[] = [];
  const chosen = [primary, ...usable.filter((insight) => insight !== primary)].slice(0, MAX_REFERENCE_REPORTS);
  for (const insight of chosen) {
    const isPrimary = insight === primary;
    const limit = Math.min(isPrimary ? PRIMARY_BLOCK_MAX : SECONDARY_BLOCK_MAX, room);
    if (limit <= BLOCK_MIN) {
      pack.truncated = true;
      break;
    }
    const ideas = renderIdeas(insight, entries, pack);
    const facts = [`### ${isPrimary ? "主" : "辅"}参考《${insight.title}》`, ...factLines(insight, payoffLabel)];
    if (facts.length === 1 && !ideas) facts.push("- 资料不足：这份报告没有可提取的定位/机制/灵感。");
    const { text, truncated } = fitBlock(facts.join("\n"), ideas, limit);
    pack.truncated ||= truncated;
    blocks.push(text);
    room -= text.length;
  }

  // The author's own words stand last, and are never what is cut.
  const wishes = constraints && `\n\n## 作者补充约束\n${constraints}`;
  const reports = clipText([...INTEL_HEAD, "", blocks.join("\n\n")].join("\n"), MARKET_INTEL_BUDGET - wishes.length);
  return { ...pack, text: reports.text + wishes, truncated: pack.truncated || reports.truncated };
}

/** The ideas stand last, and are what the author has taken the book apart for: long facts make room for them. */
function fitBlock(facts: string, ideas: string, limit: number): ReturnType<typeof clipText> {
  const roomForFacts = limit - ideas.length;
  if (!ideas || facts.length <= roomForFacts || roomForFacts < BLOCK_MIN) return clipText(facts + ideas, limit);
  return { text: clipText(facts, roomForFacts).text + ideas, truncated: true };
}

function factLines(insight: TeardownInsight, payoffLabel: string): string[] {
  const facts = [
    ["定位", insight.positioning],
    ["核心机制", insight.mechanism],
    [payoffLabel, insight.payoff],
    ["题材耦合", insight.coupling],
    ["黄金三章", insight.opening],
  ];
  return facts.flatMap(([label, value]) => (value ? [`- ${label}：${oneLine(value)}`] : []));
}

/** Takes the ideas that it writes out of `unused`, so that no later block repeats them, and counts them. */
function renderIdeas(
  insight: TeardownInsight,
  unused: Map<string, InspirationEntry>,
  counts: Pick<MarketIntelPack, "crossBookCount" | "singleBookCount">,
): string {
  const ideas = insight.inspirations.flatMap((line) => {
    const key = compareKey(line);
    const entry = unused.get(key);
    if (!entry || (!entry.crossBook && counts.singleBookCount >= MAX_SINGLE_BOOK_LINES)) return [];
    counts[entry.crossBook ? "crossBookCount" : "singleBookCount"]++;
    unused.delete(key);
    return `  - ${evidenceMark(entry)}${clipText(line, INSPIRATION_LINE_MAX).text}`;
  });
  return ideas.map((idea, at) => (at === 0 ? `\n- 可借鉴：\n${idea}` : `\n${idea}`)).join("");
}

// For the development pack

export interface DevPackInspiration {
  text: string;
  /** Its ideas. */
  count: number;
}

const DEV_PACK_INSPIRATION_LINES = 4;
const DEV_PACK_INSPIRATION_BUDGET = 360;
const IDEA_MIN_LENGTH = 8;
/** Words of power fantasy, which other genres have no use for. */
const POWER_WORDS_RE = /金手指|打脸|爽点|升级/;

export function buildDevPackInspiration(input: Omit<MarketIntelInput, "constraints">): DevPackInspiration {
  const titles = input.insights.flatMap(({ title }) => title.trim() || []);
  const isPowerFantasy = payoffUnitName(input.genre) === "爽点";
  const entries = mergeInspirations(input.insights)
    .map((entry) => ({ ...entry, text: plainIdea(entry.text) }))
    .filter(
      ({ text }) =>
        text.length >= IDEA_MIN_LENGTH &&
        !/《|参考/.test(text) &&
        !titles.some((title) => text.includes(title)) &&
        (isPowerFantasy || !POWER_WORDS_RE.test(text)),
    );
  const rank = ({ crossBook, books }: InspirationEntry) =>
    (crossBook ? 2 : 0) + (books.includes(input.primaryTitle) ? 1 : 0);
  const lines: string[] = [];
  let room = DEV_PACK_INSPIRATION_BUDGET;
  for (const entry of entries.sort((a, b) => rank(b) - rank(a))) {
    if (lines.length >= DEV_PACK_INSPIRATION_LINES) break;
    const line = `- ${evidenceMark(entry)}${clipAtPunctuation(entry.text)}`;
    if (line.length > room) continue;
    lines.push(line);
    room -= line.length + 1;
  }
  if (!lines.length) return { text: "", count: 0 };
  const heading = "## 拆书借鉴（只借机制与结构；不是本书设定，与已选引擎或创作要求冲突时以引擎为准）";
  return { text: [heading, ...lines].join("\n"), count: lines.length };
}

const IDEA_MAX_LENGTH = 120;
const IDEA_CUT_MIN_LENGTH = 40;

/** Ends with a whole clause where that leaves enough. */
function clipAtPunctuation(text: string): string {
  if (text.length <= IDEA_MAX_LENGTH) return text;
  const start = cutToLength(text, IDEA_MAX_LENGTH);
  const clauseEnd = Math.max(...["。", "；", "，"].map((mark) => start.lastIndexOf(mark)));
  return `${(clauseEnd > IDEA_CUT_MIN_LENGTH ? start.slice(0, clauseEnd) : start).trimEnd()}…`;
}
