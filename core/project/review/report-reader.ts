/**
 * Reads the reports in which a model judges a book or a plan, and says where one breaks its form. A report is its "## "
 * sections by their exact titles; each kind of report has its own words in `report-terms.ts`.
 */

import { type ExtraField, LIST_MARKER_RE, parseLabeledFields } from "../../text/field-lines.ts";
import { plainLines, withoutBold } from "../../text/generated-document.ts";
import { headingSpans, type Subsection, splitSubsections } from "../../text/markdown-sections.ts";
import { VERDICT_FIELDS } from "./report-terms.ts";

export type ReportSections = readonly { title: string; lines: readonly string[] }[];

export interface ReportVerdict {
  verdict: string;
  summary: string;
  verdictExtra: ExtraField[];
}

/** What stands under a "### " heading: the fields that the report knows, and those that a model or an author added. */
export type ReportEntry<Field extends string> = { name: string; extra: ExtraField[] } & Record<Field, string>;

/** Nothing for a text without a single "## " heading: that is no report. */
export function reportSections(text: string): ReportSections | undefined {
  const spans = headingSpans(text);
  if (spans.length === 0) return undefined;
  return spans.map(({ heading, headingEnd, end }) => ({
    title: withoutBold(heading).trim(),
    lines: plainLines(text.slice(headingEnd, end)),
  }));
}

function linesOf(sections: ReportSections, title: string): (readonly string[])[] {
  return sections.filter((section) => section.title === title).map(({ lines }) => lines);
}

/** Of two verdicts the later counts. */
export function readVerdict(sections: ReportSections, title: string): ReportVerdict {
  const { fields, extra } = parseLabeledFields(linesOf(sections, title).at(-1) ?? [], VERDICT_FIELDS);
  return { ...fields, verdictExtra: extra };
}

export function readEntries<Field extends string>(
  sections: ReportSections,
  title: string,
  labels: Readonly<Record<string, Field>>,
): ReportEntry<Field>[] {
  return subsectionsOf(sections, title).map((entry) => {
    const { fields, extra } = parseLabeledFields(entry.lines, labels);
    return { name: entry.title, extra, ...fields };
  });
}

/** The "### " entries of all sections of this title. */
export function subsectionsOf(sections: ReportSections, title: string): Subsection[] {
  return linesOf(sections, title).flatMap(splitSubsections);
}

export function readList(sections: ReportSections, title: string): string[] {
  return linesOf(sections, title).flat().map(withoutListMarker).filter(Boolean);
}

/** A good report says there that nothing has to change: valid, but nothing to do. */
export function readPriorities(sections: ReportSections, title: string): string[] {
  return readList(sections, title).filter((line) => !/^无。?$/.test(line));
}

function withoutListMarker(line: string): string {
  return line.trim().replace(LIST_MARKER_RE, "");
}

/** N of a score "N/10" with N from 1 to 10, else 0. */
export function scoreOutOfTen(text: string): number {
  return scoreOutOf(text, 10);
}

export function scoreOutOf(text: string, best: number): number {
  const [, score, outOf] = /^(\d{1,2})\s*\/\s*(\d{1,2})$/.exec(text.trim()) ?? [];
  return outOf === String(best) && Number(score) <= best ? Number(score) : 0;
}

/** Names an entry in a message to the author. */
export function shownName(name: string): string {
  return name || "（无标题）";
}

export function missingSectionProblems(sections: ReportSections, titles: readonly string[]): string[] {
  const present = new Set(sections.map(({ title }) => title));
  return titles.filter((title) => !present.has(title)).map((title) => `缺少「## ${title}」小节`);
}

export function emptySectionProblem(sections: ReportSections, title: string, entries: readonly unknown[]): string[] {
  const isEmpty = entries.length === 0 && linesOf(sections, title).length > 0;
  return isEmpty ? [`「${title}」小节没有任何条目`] : [];
}

export function verdictProblems(sections: ReportSections, title: string, verdicts: readonly string[]): string[] {
  if (linesOf(sections, title).length === 0) return [];
  const { verdict, summary, verdictExtra } = readVerdict(sections, title);
  if (verdict) {
    return verdicts.includes(verdict) ? [] : [`判定「${verdict}」非法，只允许：${verdicts.join(" / ")}`];
  }
  const isEmpty = !summary && verdictExtra.length === 0;
  return [...(isEmpty ? [`「${title}」小节没有内容`] : []), `「${title}」缺少判定值`];
}

/** `finding` is the field that every dimension must have, with the word that a message has for it. */
export function dimensionProblems<Field extends string>(
  dimensions: readonly ReportEntry<Field | "score">[],
  finding: { field: Field; word: string },
): string[] {
  return dimensions.flatMap((dimension) => {
    const name = shownName(dimension.name);
    const problems = dimension.name ? [] : ["维度条目缺少小标题"];
    if (scoreOutOfTen(dimension.score) === 0) {
      problems.push(`维度「${name}」的评分「${dimension.score || "（空）"}」非法，只接受 1~10 的 \`N/10\``);
    }
    if (!dimension[finding.field]) problems.push(`维度「${name}」缺少${finding.word}`);
    return problems;
  });
}

/** Opens an instruction to revise with what the editor thinks of the whole. */
export function verdictInstruction({ verdict, summary }: ReportVerdict): string[] {
  return [verdict && `判定：${verdict}`, summary].filter(Boolean);
}

/** One remark of an instruction to revise. */
export function remarkInstruction(entry: { name: string; score?: string; problem: string; advice: string }): string {
  const score = entry.score ? `（${entry.score}）` : "";
  return `- ${entry.name}${score}：${entry.problem || "（无问题描述）"} 改法：${entry.advice || "（无建议）"}`;
}

export function numberedLines(items: readonly string[]): string[] {
  return items.map((item, i) => `${i + 1}. ${item}`);
}
