/**
 * What recent successful books have in common, out of the author's teardown notes: openings, payoffs and endings that
 * everybody uses now. Only structure is borrowed: no title of theirs and no name reaches a request.
 */
import { chapterProfileOf } from "../../craft/genre/genre-matching.ts";
import { payoffUnitName } from "../../craft/genre/genre-terms.ts";
import { dominantOf } from "../../craft/plot/plot-diversity.ts";
import { extractTeardownInsight, parseTeardownPlot } from "../../market/web-teardown/teardown-insight.ts";
import { localDayKey } from "../../text/dates.ts";
import { collapseBlanks } from "../../text/one-line.ts";
import { trimEndOf } from "../../text/trim-end.ts";

export interface TeardownNote {
  title: string;
  /** YYYY-MM-DD; "" for a note without a date. */
  date: string;
  text: string;
}

interface MarketReference {
  /** The notes that went into it. */
  reportCount: number;
  text: string;
}

const MAX_NOTES = 6;
const MAX_LENGTH = 1200;
const MAX_TERMS = 4;
const TERM_MAX_LENGTH = 10;
const MIN_SATURATION = 3;
const MIN_TREND_NOTES = 4;
const MIN_TREND_CHANGE = 0.3;
const MAX_TRENDS = 3;
const CUT_NOTE = "（参考包已按预算截断）";

const NO_TERMS: ReadonlySet<string> = new Set([
  ...["爽点", "类型", "其一", "选一", "可组合"],
  ...["等", "无", "资料未提及", "未提及"],
]);

/** For each note the terms of one field, and what that field is called. */
interface Signal {
  label: string;
  terms: string[][];
}

export function buildMarketReference(
  notes: readonly TeardownNote[],
  genre: string,
  today = new Date(),
): MarketReference {
  const recent = recentNotes(notes, today);
  const titles = recent.map(({ title }) => title);
  const facts = recent.map(({ title, text, date }) => {
    const { payoff, plotStructure } = extractTeardownInsight(text, title);
    return { date, payoff, ...parseTeardownPlot(plotStructure) };
  });
  const termsIn = (fields: readonly string[]) =>
    fields.map((field) =>
      termsOf(withoutBookMarks(field)).filter((term) => !titles.some((title) => term.includes(title))),
    );
  const opening: Signal = { label: "开局", terms: termsIn(facts.map(({ openingHooks }) => openingHooks)) };
  const payoff: Signal = { label: "爽点", terms: termsIn(facts.map((fact) => fact.payoff)) };
  const climax: Signal = { label: "卷末高潮", terms: termsIn(facts.map(({ climaxTypes }) => climaxTypes)) };
  const signals = [opening, payoff, climax];

  const plain = (value: string) => withoutTitles(value, titles);
  const unit = payoffUnitName(genre);
  const quota = chapterProfileOf(genre) === "power" ? `若本书有${unit}配额，同类${unit}` : `同类${unit}`;
  const rules = [
    trimEndOf(plain(mostCommon(facts.map(({ payoffSpacing }) => collapseBlanks(payoffSpacing)))), "。；;"),
    mostCommon(facts.map(({ volumeTurns }) => volumeTurnRule(volumeTurns))),
    mostCommon(facts.map(({ conflictSequence }) => conflictRule(conflictSequence))),
  ].filter(Boolean);
  const saturated = signals
    .flatMap(({ terms }) => topTerms(terms))
    .filter(({ count }) => count >= MIN_SATURATION)
    .map(({ term }) => term);
  const formula = mostCommon(facts.map(({ formulas }) => formulas))
    .split(/[；;]/)
    .flatMap((part) => plain(part) || [])
    .slice(0, 2);

  const lines = [
    ...signalLine("高频开局", opening, "——若采用，必须换变体：换掉身份关系或第一次反击方式，不能照搬"),
    ...signalLine(`高频${unit}`, payoff, `——${quota}尽量不超过 1/3`),
    ...filledLine("结构共性", rules.join("；")),
    ...signalLine("卷末高潮", climax, "最常见——若本书有多卷，尽量让一半以上的卷末高潮换类型"),
    ...filledLine(
      "饱和度提醒",
      [...new Set(saturated)].slice(0, MAX_TERMS).join(" / "),
      "——若写，必须换规则或换代价，不能只是「换个场地再比一次」",
    ),
    ...filledLine("可迁移公式", formula.join("；"), "（只借节奏，不借事件）"),
    ...trends(signals, facts).map((trend) => `- 趋势：${trend}`),
  ];
  if (!lines.length) return { reportCount: 0, text: "" };
  const heading = `## 市场情节参考（来自最近 ${recent.length} 份拆书报告；只借结构，不借桥段与名词）`;
  return { reportCount: recent.length, text: withinBudget([heading, ...lines]) };
}

/** The newest of the last twelve months; undated ones are old friends and come last. */
function recentNotes(notes: readonly TeardownNote[], today: Date): TeardownNote[] {
  const oldest = localDayKey(new Date(today.getFullYear() - 1, today.getMonth(), today.getDate()));
  return notes
    .filter(({ date }) => !date || date >= oldest)
    .sort((a, b) => (a.date === b.date ? 0 : a.date < b.date ? 1 : -1))
    .slice(0, MAX_NOTES);
}

function termsOf(field: string): string[] {
  const pieces = field
    .replace(/[（(][^（()）]*[）)]/g, " ")
    .replace(/[「」『』“”"']/g, "")
    .split(/[/／、，,；;｜|\s]+/)
    .map((piece) =>
      piece
        .replace(/^[-*·]+/, "")
        .replace(/[。.]$/, "")
        .trim(),
    );
  return [...new Set(pieces)].filter(
    (term) => /[\p{L}\p{N}]/u.test(term) && term.length <= TERM_MAX_LENGTH && !NO_TERMS.has(term),
  );
}

/** By the number of notes that name a term; among equals the one met first. */
function topTerms(terms: readonly string[][]): { term: string; count: number }[] {
  const counts = new Map<string, number>();
  for (const term of terms.flat()) counts.set(term, (counts.get(term) ?? 0) + 1);
  return [...counts]
    .map(([term, count]) => ({ term, count }))
    .sort((a, b) => b.count - a.count)
    .slice(0, MAX_TERMS);
}

function signalLine(label: string, { terms }: Signal, advice: string): string[] {
  const top = topTerms(terms);
  if (!top[0]) return [];
  return [`- ${label}：${top.map(({ term }) => term).join(" / ")}（${top[0].count}/${terms.length}）${advice}`];
}

function filledLine(label: string, value: string, advice = ""): string[] {
  return value ? [`- ${label}：${value}${advice}`] : [];
}

/** "" when there is none. */
function mostCommon(values: readonly string[]): string {
  return dominantOf(values.filter(Boolean)) ?? "";
}

function volumeTurnRule(text: string): string {
  const count = /每卷[^0-9；;，,。]{0,6}([0-9]+)\s*次[^；;，,。]{0,20}转折/.exec(text)?.[1];
  return count ? `每卷 ${count} 次不可逆转折` : "";
}

function conflictRule(text: string): string {
  const count = /([0-9]+)\s*次[^；;，,。]{0,20}(?:对抗|升级)/.exec(text)?.[1];
  return count ? `前 10 章至少 ${count} 次冲突升级` : "";
}

/** What became more common, or less, from the older half of the dated notes to the newer one. */
function trends(signals: readonly Signal[], facts: readonly { date: string }[]): string[] {
  // Newest first, as the notes are.
  const dated = facts.flatMap(({ date }, at) => (date ? [at] : [])).reverse();
  if (dated.length < MIN_TREND_NOTES) return [];
  const half = Math.floor(dated.length / 2);
  const share = (terms: readonly string[][], notes: readonly number[], term: string) =>
    notes.filter((at) => terms[at]?.includes(term)).length / notes.length;
  return signals
    .flatMap(({ label, terms }) =>
      [...new Set(dated.flatMap((at) => terms[at] ?? []))].map((term) => {
        const earlier = share(terms, dated.slice(0, half), term);
        const later = share(terms, dated.slice(half), term);
        return { name: `${term}（${label}）`, earlier, later, change: Math.abs(later - earlier) };
      }),
    )
    .filter(({ change }) => change >= MIN_TREND_CHANGE)
    .sort((a, b) => b.change - a.change)
    .slice(0, MAX_TRENDS)
    .map(({ name, earlier, later }) => {
      const direction = later > earlier ? "上升" : "降温";
      return `${name}：前段 ${percent(earlier)} → 后段 ${percent(later)}，${direction}`;
    });
}

function percent(share: number): string {
  return `${Math.round(share * 100)}%`;
}

function withinBudget(lines: readonly string[]): string {
  const whole = lines.join("\n");
  if (whole.length <= MAX_LENGTH) return whole;
  let text = "";
  for (const line of lines) {
    const longer = text ? `${text}\n${line}` : line;
    if (longer.length + 1 + CUT_NOTE.length > MAX_LENGTH) break;
    text = longer;
  }
  return text && `${text}\n${CUT_NOTE}`;
}

/** A title of one character is part of too many words to be cut out of them. */
function withoutTitles(text: string, titles: readonly string[]): string {
  let plain = withoutBookMarks(text);
  for (const title of titles) if (title.length > 1) plain = plain.replaceAll(title, "");
  return plain
    .replace(/[ \t]{2,}/g, " ")
    .replace(/[ \t]?([，。；：、])[ \t]?/g, "$1")
    .trim();
}

/** Of 《赘婿》式打脸 only 打脸 is left. */
function withoutBookMarks(text: string): string {
  let plain = "";
  let from = 0;
  for (let open = text.indexOf("《"); open >= 0; open = text.indexOf("《", from)) {
    const close = text.indexOf("》", open);
    if (close < 0) break;
    plain += text.slice(from, open);
    from = close + (text[close + 1] === "式" ? 2 : 1);
  }
  return plain + text.slice(from);
}
