/** Takes out of a teardown report what another book could use: short ideas, each in the category that it belongs to. */

import { collapseBlanks } from "../../text/one-line.ts";
import { replyListItems } from "../topic/reply-reading.ts";
import {
  mentionedText,
  plainIdea,
  reportLines,
  sectionText,
  TEARDOWN_SECTIONS,
} from "../web-teardown/report-sections.ts";
import { extractTeardownInsight, parseTeardownPlot } from "../web-teardown/teardown-insight.ts";
import type { ParadigmCategory } from "./paradigm-entries.ts";

export interface ParadigmCandidate {
  category: ParadigmCategory;
  text: string;
  /** "" for an idea that fits any. */
  genre: string;
  /** Title of the book that it was found in. */
  book: string;
}

const TEXT_MIN_LENGTH = 6;
const TEXT_MAX_LENGTH = 120;

/** The first whose words occur decides. */
const CATEGORY_WORDS: readonly (readonly [ParadigmCategory, RegExp])[] = [
  ["persona", /人设|配角|女主|男主|群像|视角|弧光|人物关系|关系网/],
  ["mechanism", /机制|金手指|系统|能力|设定|规则|先知|重生|穿越|马甲|身份差|专业能力/],
  ["payoff", /兑现|爽点|情绪|甜点|钩子|打脸|解气|虐点|反转|高光/],
  ["pacing", /节奏|频率|间距|曲线|密度|快慢|每[\s\d]*章/],
];

/** Everything of use in the report of one book. */
export function extractParadigmEntries(report: { title: string; genre: string; text: string }): ParadigmCandidate[] {
  const insight = extractTeardownInsight(report.text, report.title);
  const plot = parseTeardownPlot(insight.plotStructure);
  const avoid = sectionText(reportLines(report.text), TEARDOWN_SECTIONS.avoid);
  const all = (category: ParadigmCategory, texts: readonly string[]) => texts.map((text) => ({ category, text }));
  const found: { category?: ParadigmCategory; text: string }[] = [
    ...insight.inspirations.map((text) => ({ text })),
    ...all("plot", [...clauses(plot.formulas), plot.volumeTurns]),
    ...all("mechanism", [insight.mechanism]),
    ...all("payoff", [insight.payoff, plot.payoffSpacing]),
    ...all("pacing", [plot.emotionCurve]),
    ...all("avoid", replyListItems(avoid)),
  ];
  // Entries name their books in 《》, so a name can't hold these marks.
  const book = (report.title.split("》", 1)[0] ?? "").replaceAll("《", "").trim();
  return found.flatMap(({ category, text: rawText }) => {
    const text = cleanParadigmText(rawText);
    return text ? [{ category: category ?? classifyParadigmItem(text), text, genre: report.genre, book }] : [];
  });
}

/** "" for a text that is too short or too long to be an idea. */
export function cleanParadigmText(text: string): string {
  const plain = mentionedText(plainIdea(text))
    .replace(/《[^《》]{1,40}》/g, "")
    .replace(/[｜|]/g, "／");
  const cleaned = collapseBlanks(plain);
  return cleaned.length < TEXT_MIN_LENGTH || cleaned.length > TEXT_MAX_LENGTH ? "" : cleaned;
}

function classifyParadigmItem(text: string): ParadigmCategory {
  return CATEGORY_WORDS.find(([, words]) => words.test(text))?.[0] ?? "plot";
}

function clauses(text: string): string[] {
  const pieces = text.split(/[；;]/).map((piece) => piece.trim());
  const isCounted =
    pieces.length > 1 &&
    pieces.every((piece, at) => /^(\d+)(?!\d|\s*[章卷回节次个天年])/.exec(piece)?.[1] === `${at + 1}`);
  return isCounted ? pieces.map((piece) => piece.replace(/^\d+/, "")) : pieces;
}
