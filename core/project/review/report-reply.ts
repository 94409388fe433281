/**
 * Models write **打磨后再提交**, 「对白」, 高（会弃书） or 6/10 分 where one word of a list was asked for, forget the dash before a label, and
 * set a heading on another level. Whoever reads a review looks for the word alone, below its "## " and "### ": without this a
 * paid report would be refused for a star.
 */
import {
  generatedText,
  plainChoice,
  tidyReply,
  withEntryHeadings,
  withFieldLines,
  withoutBold,
} from "../../text/generated-document.ts";
import { splitLines } from "../../text/lines.ts";
import { titleOf, withKnownTitles, withPlainHeadings } from "../../text/reply-headings.ts";
import { withoutTables } from "../../text/reply-tables.ts";
import {
  CONTRACT_DIMENSION_FIELDS,
  CONTRACT_SECTIONS,
  CONTRACT_VERDICTS,
  DEVIATION_CONCLUSION_FIELDS,
  DEVIATION_ISSUE_FIELDS,
  DEVIATION_SECTIONS,
  DEVIATION_VERDICTS,
  OUTLINE_REVIEW_SECTIONS,
  OUTLINE_REVIEW_VERDICTS,
  PREVIEW_DIMENSION_FIELDS,
  SYNOPSIS_REVIEW_VERDICTS,
  TEARDOWN_DIMENSION_FIELDS,
  TEARDOWN_NOTE_FIELDS,
  TEARDOWN_PREVIEW_SECTIONS,
  TEARDOWN_REVIEW_SECTIONS,
  TEARDOWN_REVIEW_VERDICTS,
  VERDICT_FIELDS,
  VETO_FIELDS,
  VETO_HIT_LEVELS,
} from "./report-terms.ts";
import { REVIEW_FIELD_LABELS } from "./review-document.ts";
import { CONSISTENCY_DIMENSIONS, FANDOM_DIMENSIONS, PACING_DIMENSIONS, saysNoIssue } from "./review-issues.ts";
import { withPlainTeardownLists } from "./teardown-reply.ts";

const LABELS = [
  ...new Set(
    [
      VERDICT_FIELDS,
      VETO_FIELDS,
      CONTRACT_DIMENSION_FIELDS,
      TEARDOWN_DIMENSION_FIELDS,
      TEARDOWN_NOTE_FIELDS,
      PREVIEW_DIMENSION_FIELDS,
      DEVIATION_CONCLUSION_FIELDS,
      DEVIATION_ISSUE_FIELDS,
      REVIEW_FIELD_LABELS,
    ].flatMap((fields) => Object.keys(fields)),
  ),
];

/** Or a chapter's first plot point. */
const FIELD_RE = new RegExp(`^- (?:${LABELS.join("|")})：|^(?:- )?1[.、．] ?〔`);

const SECTION_TITLES: readonly string[] = [
  CONTRACT_SECTIONS,
  OUTLINE_REVIEW_SECTIONS,
  TEARDOWN_REVIEW_SECTIONS,
  TEARDOWN_PREVIEW_SECTIONS,
  DEVIATION_SECTIONS,
].flatMap((sections) => Object.values(sections));

const CHOICES: ReadonlyMap<string, readonly string[]> = new Map([
  [
    "判定",
    [
      ...[...CONTRACT_VERDICTS, ...OUTLINE_REVIEW_VERDICTS, ...SYNOPSIS_REVIEW_VERDICTS],
      ...[...DEVIATION_VERDICTS, ...TEARDOWN_REVIEW_VERDICTS],
    ],
  ],
  ["命中", VETO_HIT_LEVELS],
  ["维度", [...PACING_DIMENSIONS, ...CONSISTENCY_DIMENSIONS, ...FANDOM_DIMENSIONS]],
  ["严重度", ["高", "中", "低"]],
]);

/** The reply with its headings and field lines as they were asked for. A value that is none of its list stays as it is. */
export function withPlainFields(reply: string): string {
  const listed = withoutTables(reply, (row) => {
    const [name, ...fields] = row;
    return fields.some(({ label }) => LABELS.includes(label))
      ? [`### ${name?.value}`, ...fields.map(({ label, value }) => `- ${label}：${value}`)]
      : [`- ${row.map(({ value }) => value).join("：")}`];
  });
  const written = splitLines(listed).map((line) => line.replace(/^(\s*-\s+)\*\*([^*]+)\*\*$/, "$1$2"));
  const titled = splitLines(withKnownTitles(withPlainHeadings(written).join("\n"), SECTION_TITLES));
  const isPreview = titled.includes(`## ${TEARDOWN_PREVIEW_SECTIONS.dimension}`);
  const lines = withFieldLines(titled, LABELS).map((line) => {
    const [, label = "", value = ""] = /^- ([^：]+)：(.*)$/s.exec(line) ?? [];
    if (label === "评分") return `- 评分：${plainScore(value, isPreview ? 5 : 10)}`;
    return CHOICES.has(label) ? `- ${label}：${plainChoice(value, CHOICES.get(label))}` : line;
  });
  const entries = withEntryHeadings(lines, 3, (line) => FIELD_RE.test(line));
  // Some sections have fields of their own.
  const sections = entries.map((line, at) => (SECTION_TITLES.includes(titleOf(line)) ? (lines[at] ?? line) : line));
  return withPlainTeardownLists(sections);
}

/** A review of a chapter that found no fault, whatever stands around these words. */
export function findsNoFault(reply: string): boolean {
  const text = tidyReply(withoutBold(reply));
  return saysNoIssue(/^#/m.test(text) ? text : generatedText(text));
}

/** Neither a half point nor a missing "/10" is a reason to refuse the whole report. */
function plainScore(value: string, best: number): string {
  const [, score, outOf] = /^[\s*`]*(\d{1,2})(?:\.\d+)?\s?(?:分|[/／]\s?(5|10)(?!\d)|[*`\s]*$)/.exec(value) ?? [];
  return score ? `${score}/${outOf ?? best}` : value;
}
