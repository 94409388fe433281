/** The full teardown of a published book, and what the author takes from it: notes on each chapter, opening templates. */

import { type ExtraField, parseLabeledFields } from "../../text/field-lines.ts";
import type { Subsection } from "../../text/markdown-sections.ts";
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
  readVerdict,
  reportSections,
  shownName,
  subsectionsOf,
  verdictProblems,
} from "./report-reader.ts";
import {
  TEARDOWN_DIMENSION_FIELDS,
  TEARDOWN_NOTE_FIELDS,
  TEARDOWN_NOTE_POINTS_MAX,
  TEARDOWN_NOTE_POINTS_MIN,
  TEARDOWN_NOTE_WORDS_PER_POINT,
  TEARDOWN_REVIEW_REQUIRED_SECTIONS,
  TEARDOWN_REVIEW_SECTIONS,
  TEARDOWN_REVIEW_VERDICTS,
} from "./report-terms.ts";
import { chapterNumberIn, parseTaggedPoints, type TaggedPoint } from "./teardown-text.ts";

export interface TeardownChapterNote {
  title: string;
  /** The whole chapter in a sentence, as older reports have it instead of points. */
  plot: string;
  hook: string;
  tone: string;
  points: TaggedPoint[];
  extra: ExtraField[];
}

export interface TeardownReport extends ReportVerdict {
  dimensions: ReportEntry<"score" | "analysis" | "quote" | "borrow">[];
  chapterNotes: TeardownChapterNote[];
  structures: string[];
  dontImitate: string[];
  uncertain: string[];
}

export interface BorrowableStructure {
  raw: string;
  name: string;
  /** The chapters in which it works. */
  position: string;
  desire: string;
  payoff: string;
  replace: string;
  /** False for a line without the four parts; all of it is then the name. */
  structured: boolean;
}

const SECTIONS = TEARDOWN_REVIEW_SECTIONS;
const STRUCTURE_NAME_MAX_LENGTH = 30;

export function parseTeardownReport(text: string): TeardownReport | undefined {
  const sections = reportSections(text);
  return sections && readTeardownReport(sections);
}

function readTeardownReport(sections: ReportSections): TeardownReport {
  return {
    ...readVerdict(sections, SECTIONS.verdict),
    dimensions: readEntries(sections, SECTIONS.dimension, TEARDOWN_DIMENSION_FIELDS),
    chapterNotes: subsectionsOf(sections, SECTIONS.notes).map(readChapterNote),
    structures: readList(sections, SECTIONS.structures),
    dontImitate: readList(sections, SECTIONS.dontImitate),
    uncertain: readList(sections, SECTIONS.uncertain),
  };
}

function readChapterNote({ title, lines }: Subsection): TeardownChapterNote {
  const { points, rest } = parseTaggedPoints(lines);
  const { fields, extra } = parseLabeledFields(rest, TEARDOWN_NOTE_FIELDS);
  return { title, ...fields, points, extra };
}

/**
 * Where the report breaks its form; nothing for a text that is no report. With the words of the chapters that were read,
 * by their numbers, a long chapter needs more points than a short one.
 */
export function validateTeardownReport(
  text: string,
  { chapterWords = new Map() }: { chapterWords?: ReadonlyMap<number, number> } = {},
): string[] {
  const sections = reportSections(text);
  if (!sections) return [];
  const { dimensions, chapterNotes, structures } = readTeardownReport(sections);
  const hasPoints = chapterNotes.some(({ points }) => points.length > 0);
  return [
    ...missingSectionProblems(sections, TEARDOWN_REVIEW_REQUIRED_SECTIONS),
    ...verdictProblems(sections, SECTIONS.verdict, TEARDOWN_REVIEW_VERDICTS),
    ...emptySectionProblem(sections, SECTIONS.dimension, dimensions),
    ...dimensionProblems(dimensions, { field: "analysis", word: "分析内容" }),
    ...emptySectionProblem(sections, SECTIONS.notes, chapterNotes),
    ...chapterNotes.flatMap(noteProblems),
    ...(hasPoints ? chapterNotes.flatMap((note) => pointProblems(note, chapterWords)) : []),
    ...emptySectionProblem(sections, SECTIONS.structures, structures),
  ];
}

function noteProblems({ title, plot, points }: TeardownChapterNote): string[] {
  const problems = title ? [] : ["速记条目缺少小标题"];
  if (!plot && points.length === 0) problems.push(`速记「${shownName(title)}」缺少一句话剧情`);
  return problems;
}

/** How many points the notes on a chapter of so many words must have. */
export function fewestPoints(words = 0): number {
  return Math.max(TEARDOWN_NOTE_POINTS_MIN, Math.floor(words / TEARDOWN_NOTE_WORDS_PER_POINT));
}

function pointProblems({ title, points }: TeardownChapterNote, chapterWords: ReadonlyMap<number, number>): string[] {
  const name = `速记「${shownName(title)}」`;
  const words = chapterWords.get(chapterNumberIn(title) ?? 0);
  const fewest = fewestPoints(words);
  const count = points.length;
  if (count === 0) return [`${name}没有情节点（新格式每章至少 ${fewest} 条）`];
  const problems: string[] = [];
  if (count > TEARDOWN_NOTE_POINTS_MAX) {
    problems.push(`${name}情节点有 ${count} 条，超过上限 ${TEARDOWN_NOTE_POINTS_MAX} 条`);
  }
  if (count < fewest) {
    const length = words === undefined ? "" : `（该章约 ${words} 字）`;
    problems.push(`${name}情节点只有 ${count} 条，少于下限 ${fewest} 条${length}`);
  }
  const gap = points.findIndex(({ no }, i) => no !== i + 1);
  if (gap >= 0) {
    const position = gap + 1;
    problems.push(`${name}的情节点编号不连续：第 ${position} 条应为 ${position}，实际写的 ${points[gap]?.no}`);
  }
  return problems;
}

/** "逐章速记.md". */
export function renderChapterNotes({ chapterNotes }: TeardownReport, bookTitle: string): string {
  const notes = chapterNotes.flatMap(({ title, tone, plot, hook, points }) => [
    "",
    `### ${title}`,
    ...(tone ? [`- 基调：${tone}`] : []),
    ...(plot && points.length === 0 ? [`- 剧情：${plot}`] : []),
    ...points.map(({ tag, text }, i) => `- ${i + 1}. 〔${tag}〕${text}`),
    `- 钩子：${hook || "无"}`,
  ]);
  return `${[`# 逐章速记：《${bookTitle}》`, ...notes].join("\n")}\n`;
}

/** Of a report or of an opening template: either keeps them under the same heading. */
export function borrowableStructures(text: string): string[] {
  return parseTeardownReport(text)?.structures ?? [];
}

function parseBorrowableStructure(line: string): BorrowableStructure {
  const raw = line.trim();
  const parts = raw.split(/[｜|]/).map((part) => part.trim());
  const [first = "", desire = ""] = parts;
  if (parts.length < 4) {
    return { raw, name: raw, position: "", desire: "", payoff: "", replace: "", structured: false };
  }
  const colon = first.search(/[：:]/);
  const hasPosition = colon > 0 && colon <= STRUCTURE_NAME_MAX_LENGTH;
  return {
    raw,
    name: hasPosition ? first.slice(0, colon).trim() : first,
    position: hasPosition ? first.slice(colon + 1).trim() : "",
    desire,
    payoff: parts.slice(2, -1).join("｜"),
    replace: parts.at(-1) ?? "",
    structured: true,
  };
}

/** What an outline can use of a structure: its name, where it works and how it pays off. */
export function formatBorrowableStructure(line: string): string {
  const { raw, name, position, payoff, structured } = parseBorrowableStructure(line);
  if (!structured) return raw;
  const place = /^[（(](.*)[）)]$/s.exec(position)?.[1]?.trim() ?? position;
  return name + (place && `（${place}）`) + (payoff && `：${payoff}`);
}

export interface OpeningTemplate {
  templateName: string;
  bookTitle: string;
  reportPath: string;
  structures: readonly string[];
}

export function renderOpeningTemplate({ templateName, bookTitle, reportPath, structures }: OpeningTemplate): string {
  const lines = [
    `# 开局模板：${templateName}`,
    "",
    `> 来源：拆书报告《${bookTitle}》（${reportPath}）`,
    "",
    `## ${SECTIONS.structures}`,
    ...numberedLines(structures.map(formatBorrowableStructure)),
  ];
  return `${lines.join("\n")}\n`;
}
