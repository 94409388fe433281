/**
 * Which ledger entries a prompt or report gets, and how each is worded. Every kind of prompt has its own selection within
 * a token budget.
 */
import { collapseBlanks } from "../../text/one-line.ts";
import { estimateTokens, takeWithinBudget } from "../../text/token-budget.ts";
import { cutToLength } from "../../text/word-count.ts";
import { collectOutlineForeshadow, type OutlineClue } from "./foreshadow-edits.ts";
import {
  type ForeshadowEntry,
  foreshadowSleep,
  isForeshadowOpen,
  OVERDUE_AFTER_CHAPTERS,
} from "./foreshadow-ledger.ts";
import { titleKey } from "./name-keys.ts";

const FORESHADOW_EXCERPT_CHARS = 40;
/** Token budget of the open entries that a volume's outline prompt lists. */
export const OUTLINE_FORESHADOW_BUDGET = 600;

function foreshadowExcerpt(content: string): string {
  return cutToLength(collapseBlanks(content), FORESHADOW_EXCERPT_CHARS);
}

/** The open entries that the chapter is meant to plant, or that its plan mentions by title once they are planted. */
export function foreshadowNamedInPlan(
  entries: readonly ForeshadowEntry[],
  chapter: number,
  plan: string,
): ForeshadowEntry[] {
  const isNamed = (title: string) => title.length >= 2 && plan.includes(title);
  return entries.filter((entry) => {
    const planted = entry.plantedAt ?? 0;
    return isForeshadowOpen(entry) && (planted === chapter || (planted < chapter && isNamed(entry.title.trim())));
  });
}

/** `summary` is the chapter's in the outline: what it has the chapter plant or pay off is no matter of a good moment. */
export function foreshadowPlanLines(entries: readonly ForeshadowEntry[], chapter: number, summary = ""): string {
  const { plants, resolves } = collectOutlineForeshadow([{ index: chapter, summary }]);
  const isAmong = (clues: readonly OutlineClue[], title: string) =>
    clues.some((clue) => titleKey(clue.title) === titleKey(title));
  return entries
    .map((entry) => {
      const { kind, title, plantedAt, status } = entry;
      const tail = contentTail(entry);
      const isPlanted = plantedAt === chapter || (plantedAt === null && isAmong(plants, title));
      if (isPlanted) return `- 本章计划埋设${kind}「${title}」${tail}`;
      const state = plantedAt === null ? "（尚未埋设）" : `（第${plantedAt}章${status}）`;
      if (isAmong(resolves, title)) return `- 本章计划回收${kind}「${title}」${plantedAt === null ? "" : state}${tail}`;
      const action = status === "铺垫" ? "推进或回收" : "铺垫、推进或回收";
      return `- 本章大纲点名了${kind}「${title}」${state}，如有恰当时机请${action}${tail}`;
    })
    .join("\n");
}

/**
 * The planted open entries, most urgent first: those that slept too long, the longest sleeper in front, then the others
 * from the latest touched on. What a budget cuts off is therefore neither urgent nor fresh.
 */
export function orderForeshadowForWriting(
  entries: readonly ForeshadowEntry[],
  chapter: number,
  excluded: readonly ForeshadowEntry[] = [],
): ForeshadowEntry[] {
  const left = new Set(excluded);
  return entries
    .filter((entry) => isForeshadowOpen(entry) && !left.has(entry))
    .filter(({ plantedAt }) => plantedAt !== null && plantedAt < chapter)
    .sort((a, b) => overdueSleep(b, chapter) - overdueSleep(a, chapter) || lastTouch(b) - lastTouch(a));
}

export function pickForeshadowForWriting(
  entries: readonly ForeshadowEntry[],
  chapter: number,
  tokenBudget: number,
  excluded: readonly ForeshadowEntry[] = [],
): ForeshadowEntry[] {
  const ordered = orderForeshadowForWriting(entries, chapter, excluded);
  const tokensOf = (entry: ForeshadowEntry) => estimateTokens(formatForeshadowForWriting([entry], chapter));
  return takeWithinBudget(ordered, tokenBudget, tokensOf).sort((a, b) => lastTouch(a) - lastTouch(b));
}

export function formatForeshadowForWriting(entries: readonly ForeshadowEntry[], chapter: number): string {
  return entries
    .map((entry) => {
      const related = entry.related && `（关联：${entry.related}）`;
      const sleep = overdueSleep(entry, chapter);
      const plan = isPayoffAhead(entry, chapter) ? `（计划第${entry.resolvedAt}章回收）` : "";
      const reminder = sleep > 0 ? `（已沉睡 ${sleep} 章，请优先考虑回收）` : plan;
      return `- ${plantedText(entry)}${entry.kind}「${entry.title}」${contentTail(entry)}${related}${reminder}`;
    })
    .join("\n");
}

/**
 * The checklist for the bookkeeping after a chapter. The clues that the chapter itself names get their place first, or
 * their resolution would never be noted in a book with many; then the longest sleepers.
 */
export function pickForeshadowForReview(
  entries: readonly ForeshadowEntry[],
  chapter: number,
  tokenBudget: number,
  named: readonly ForeshadowEntry[] = [],
): ForeshadowEntry[] {
  const isNamed = new Set(named);
  const rank = (entry: ForeshadowEntry) =>
    isNamed.has(entry) ? Number.POSITIVE_INFINITY : (foreshadowSleep(entry, chapter) ?? 0);
  const ranked = entries
    .filter((entry) => isForeshadowOpen(entry) && (entry.plantedAt === null || entry.plantedAt <= chapter))
    .map((entry) => ({ entry, rank: rank(entry) }))
    .sort((a, b) => (a.rank === b.rank ? 0 : b.rank - a.rank))
    .map(({ entry }) => entry);
  const tokensOf = (entry: ForeshadowEntry) => estimateTokens(formatForeshadowForReview([entry], chapter));
  const taken = new Set(takeWithinBudget(ranked, tokenBudget, tokensOf));
  return entries.filter((entry) => taken.has(entry));
}

export function formatForeshadowForReview(entries: readonly ForeshadowEntry[], chapter: number): string {
  return entries
    .map((entry) => {
      const sleep = foreshadowSleep(entry, chapter) ?? 0;
      const reminder = sleep >= OVERDUE_AFTER_CHAPTERS ? `（已沉睡 ${sleep} 章）` : "";
      return `- 「${entry.title}」（${entry.kind}，${plantedText(entry)}，当前状态：${entry.status}）${reminder}${contentTail(entry)}`;
    })
    .join("\n");
}

export function pickForeshadowForOutline(entries: readonly ForeshadowEntry[], tokenBudget: number): ForeshadowEntry[] {
  return takeWithinBudget(entries.filter(isForeshadowOpen), tokenBudget, (entry) =>
    estimateTokens(formatForeshadowForOutline([entry])),
  );
}

export function formatForeshadowForOutline(entries: readonly ForeshadowEntry[]): string {
  return entries
    .map((entry) => {
      const plan = entry.resolvedAt === null ? "" : `，计划第${entry.resolvedAt}章回收`;
      return `- 「${entry.title}」（${entry.kind}，${plantedText(entry)}${plan}）${contentTail(entry)}`;
    })
    .join("\n");
}

export function describeLedgerEntry(entry: ForeshadowEntry, chapter: number): string {
  const parts = [plantedText(entry), ...describeFate(entry, chapter)].join("，");
  return `- 「${entry.title}」（${entry.kind}，${entry.status}）：${parts}${contentTail(entry)}`;
}

export function describeLedgerEntries(entries: readonly ForeshadowEntry[], chapter: number): string {
  return entries.map((entry) => describeLedgerEntry(entry, chapter)).join("\n");
}

function describeFate(entry: ForeshadowEntry, chapter: number): string[] {
  const { status, plantedAt, lastMentionAt, resolvedAt } = entry;
  if (status === "回收") return [resolvedAt === null ? "已回收（回收章未填）" : `第${resolvedAt}章回收`];
  if (status === "废弃") return ["已废弃"];
  const sleep = overdueSleep(entry, chapter);
  return [
    ...(lastMentionAt !== null && lastMentionAt !== plantedAt ? [`最近提及第${lastMentionAt}章`] : []),
    "尚未回收",
    ...(resolvedAt === null ? [] : [`计划第${resolvedAt}章回收`]),
    ...(sleep > 0 ? [`已沉睡${sleep}章`] : []),
  ];
}

function isPayoffAhead({ resolvedAt }: ForeshadowEntry, chapter: number): boolean {
  return resolvedAt !== null && chapter < resolvedAt;
}

/** The entry's sleep when it has reached the limit, else 0. One whose payoff is planned for later waits, and doesn't sleep. */
function overdueSleep(entry: ForeshadowEntry, chapter: number): number {
  if (isPayoffAhead(entry, chapter)) return 0;
  const sleep = foreshadowSleep(entry, chapter) ?? 0;
  return sleep >= OVERDUE_AFTER_CHAPTERS ? sleep : 0;
}

function lastTouch({ lastMentionAt, plantedAt }: ForeshadowEntry): number {
  return lastMentionAt ?? plantedAt ?? 0;
}

function plantedText({ plantedAt }: ForeshadowEntry): string {
  return plantedAt === null ? "埋设章未定" : `第${plantedAt}章埋设`;
}

function contentTail({ content }: ForeshadowEntry): string {
  return content && `：${foreshadowExcerpt(content)}`;
}
