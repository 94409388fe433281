/** "contract-review.md": the opening as a signing editor read it, and what each chapter is to change for him. */

import { locateQuote } from "./quote-search.ts";
import {
  dimensionProblems,
  emptySectionProblem,
  missingSectionProblems,
  numberedLines,
  type ReportEntry,
  type ReportSections,
  type ReportVerdict,
  readEntries,
  readList,
  readPriorities,
  readVerdict,
  remarkInstruction,
  reportSections,
  shownName,
  verdictInstruction,
  verdictProblems,
} from "./report-reader.ts";
import {
  CONTRACT_DIMENSION_FIELDS,
  CONTRACT_SECTIONS,
  CONTRACT_VERDICTS,
  VETO_FIELDS,
  VETO_HIT_LEVELS,
} from "./report-terms.ts";

/**
 * Holds the values as the report has them, even those that break the form. Parsing refuses nothing
 * but a text that is no report, so whoever uses `hit` has to compare it with the allowed levels.
 */
export interface ContractReview extends ReportVerdict {
  vetoes: ReportEntry<"hit" | "basis">[];
  dimensions: ReportEntry<"score" | "quote" | "problem" | "advice">[];
  priorities: string[];
}

/**
 * Relies on the order of VETO_HIT_LEVELS: the level for no hit has to stay first, or the wrong
 * vetoes are passed on to the chapters.
 */
const [NO_HIT] = VETO_HIT_LEVELS;

/**
 * Gives undefined if no report sections are found. Breaches of form don't show here, only in
 * validateContractReview.
 */
export function parseContractReview(text: string): ContractReview | undefined {
  const sections = reportSections(text);
  return sections && readContractReview(sections);
}

function readContractReview(sections: ReportSections): ContractReview {
  return {
    ...readVerdict(sections, CONTRACT_SECTIONS.verdict),
    vetoes: readEntries(sections, CONTRACT_SECTIONS.veto, VETO_FIELDS),
    dimensions: readEntries(sections, CONTRACT_SECTIONS.dimension, CONTRACT_DIMENSION_FIELDS),
    priorities: readPriorities(sections, CONTRACT_SECTIONS.priority),
  };
}

/** Where the report breaks its form; nothing for a text that is no report. */
export function validateContractReview(text: string): string[] {
  // The text is split once, and the entries are read by the same function as in parsing, so the
  // check judges just what the parser would return.
  const sections = reportSections(text);
  if (!sections) return [];
  const { vetoes, dimensions } = readContractReview(sections);
  // Missing headings come first, then the problems in the order of the sections. The last check
  // uses readList and not the parsed priorities: a section that says only 无 has no priorities, yet
  // it is not empty.
  return [
    ...missingSectionProblems(sections, Object.values(CONTRACT_SECTIONS)),
    ...verdictProblems(sections, CONTRACT_SECTIONS.verdict, CONTRACT_VERDICTS),
    ...emptySectionProblem(sections, CONTRACT_SECTIONS.veto, vetoes),
    ...vetoes.flatMap(vetoProblems),
    ...emptySectionProblem(sections, CONTRACT_SECTIONS.dimension, dimensions),
    ...dimensionProblems(dimensions, { field: "problem", word: "问题描述" }),
    ...emptySectionProblem(sections, CONTRACT_SECTIONS.priority, readList(sections, CONTRACT_SECTIONS.priority)),
  ];
}

function vetoProblems({ name, hit }: ContractReview["vetoes"][number]): string[] {
  const problems = name ? [] : ["否决项条目缺少小标题"];
  // An empty level is reported as missing and not as illegal too, so one gap gives one message.
  if (!hit) problems.push(`否决项「${shownName(name)}」缺少命中档`);
  else if (!VETO_HIT_LEVELS.includes(hit)) {
    problems.push(`否决项「${shownName(name)}」的命中档「${hit}」非法，只允许：${VETO_HIT_LEVELS.join(" / ")}`);
  }
  return problems;
}

/** What one chapter is to change: the faults of the whole book, and the remarks that quote this very chapter. */
export function contractReviewInstructions(review: ContractReview, chapterText: string, chapter: number): string {
  // Both conditions are needed: 疑似 passes, 无 is dropped by the first, and an empty level or an
  // unknown one such as 是 by the second.
  const vetoes = review.vetoes.filter(({ hit }) => hit !== NO_HIT && VETO_HIT_LEVELS.includes(hit));
  // A dimension without a quote can't be placed, so it reaches no chapter. The quote is tested
  // first to keep an empty one out of the search.
  const remarks = review.dimensions.filter(({ quote }) => quote && locateQuote(chapterText, quote));
  const lines = [
    "以下修改要求来自本书的番茄签约评估报告（资深编辑意见）。请只落实与本章相关的条目，无关条目不要硬改；保持本章篇幅量级与剧情走向不变，不增删情节事件。",
    "",
    "【编辑总评】",
    ...verdictInstruction(review),
  ];
  // Each heading is added only together with its entries, so the model never reads an empty
  // section.
  if (vetoes.length > 0) {
    lines.push("", "【否决项（全书级问题，务必消除本章中的对应表现）】");
    lines.push(...vetoes.map(({ name, hit, basis }) => `- ${name}（${hit}）：${basis || "（无依据说明）"}`));
  }
  if (remarks.length > 0) lines.push("", "【本章命中的问题】", ...remarks.map(remarkInstruction));
  if (review.priorities.length > 0) {
    lines.push("", "【全书修改优先级（只落实能在本章完成的）】", ...numberedLines(review.priorities));
  }
  // Priorities don't count here: they are the same for every chapter and say nothing about this
  // one. The note can therefore follow right after them.
  if (vetoes.length + remarks.length === 0) {
    lines.push("", `（报告没有定位到第${chapter}章的具体问题；若以上书级意见与本章无关，保持本章原样即可。）`);
  }
  return lines.join("\n");
}
