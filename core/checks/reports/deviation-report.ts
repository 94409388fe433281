/** "canon-deviation.md": which key events of the source work the book has dealt with, and which it has dropped unawares. */
import {
  DEVIATION_CONCLUSION_FIELDS,
  DEVIATION_ISSUE_FIELDS,
  DEVIATION_SECTIONS,
  DEVIATION_VERDICTS,
} from "../../project/review/report-terms.ts";
import { type ExtraField, fieldLine, parseLabeledFields } from "../../text/field-lines.ts";
import { withoutBold } from "../../text/generated-document.ts";
import { splitLines } from "../../text/lines.ts";
import { withoutMark } from "../../text/list-marks.ts";
import { headingSpans, splitSubsections, subsectionTitle } from "../../text/markdown-sections.ts";
import { shortHash36 } from "../../text/text-hash.ts";

export interface DeviationIssue {
  event: string;
  verdict: string;
  evidence: string;
  advice: string;
  chaptersText: string;
  extra: ExtraField[];
}

interface DeviationReport {
  summary: string;
  /** What the check covered. */
  scopeText: string;
  issues: DeviationIssue[];
  normal: { event: string; note: string }[];
}

const VERDICT_LABEL = "判定";
const NORMAL_EVENT_MAX = 40;

export function parseDeviationReport(text: string): DeviationReport {
  const report: DeviationReport = { summary: "", scopeText: "", issues: [], normal: [] };
  for (const { heading, headingEnd, end } of headingSpans(text)) {
    const lines = splitLines(text.slice(headingEnd, end));
    if (heading === DEVIATION_SECTIONS.conclusion) {
      const { fields } = parseLabeledFields(lines, DEVIATION_CONCLUSION_FIELDS);
      report.summary = firstLine(fields.summary) || report.summary || plainConclusion(lines);
      report.scopeText = firstLine(fields.scopeText) || report.scopeText;
    } else if (heading === DEVIATION_SECTIONS.pending) {
      const first = lines.findIndex((line) => subsectionTitle(line) !== null);
      const loose = lines.slice(0, first < 0 ? undefined : first);
      // An event whose name is missing: the report isn't whole.
      if (loose.some((line) => fieldLine(line)?.label === VERDICT_LABEL)) report.issues.push(readIssue("", loose));
      report.issues.push(...splitSubsections(lines).map(({ title, lines: block }) => readIssue(title, block)));
    } else if (heading === DEVIATION_SECTIONS.normal) {
      report.normal.push(...lines.flatMap((line) => readNormalEvent(line) ?? []));
    }
  }
  return report;
}

/** Without a label it is a sentence or two. */
function plainConclusion(lines: readonly string[]): string {
  const first = lines.findIndex((line) => fieldLine(line));
  const written = lines.slice(0, first < 0 ? undefined : first).map(withoutMark);
  return written.filter(Boolean).join("");
}

function readIssue(event: string, lines: readonly string[]): DeviationIssue {
  const { fields, extra } = parseLabeledFields(lines, DEVIATION_ISSUE_FIELDS);
  return {
    event,
    ...fields,
    verdict: withoutBold(firstLine(fields.verdict)),
    chaptersText: firstLine(fields.chaptersText),
    extra,
  };
}

/** What follows a verdict, or a list of chapters, is talk. */
function firstLine(value: string): string {
  return value.split("\n", 1)[0] ?? "";
}

function readNormalEvent(line: string): { event: string; note: string } | undefined {
  const text = withoutMark(withoutBold(line));
  const written = /[：:]/.test(text) ? text : text.replace("——", "：");
  const colon = written.search(/[：:]/);
  const event = written.slice(0, Math.max(0, colon)).trim();
  const note = written
    .slice(colon + 1)
    .trim()
    .replace(/^判定[：:]\s?/, "");
  return event && note && event.length <= NORMAL_EVENT_MAX ? { event, note } : undefined;
}

/** What is wrong with a report, the first problem first. */
export function validateDeviationReport({ issues, normal }: DeviationReport): string[] {
  if (issues.length + normal.length === 0) return ["没有解析出任何事件条目（待处理与已确认正常均为空）"];
  const verdicts: readonly string[] = DEVIATION_VERDICTS;
  return issues.flatMap(({ event, verdict, evidence }, at) => {
    const name = `「${event || `第 ${at + 1} 条`}」`;
    const problems: string[] = [];
    if (!event) problems.push(`${name}缺少事件名（### 小节标题）`);
    if (!verdict) problems.push(`${name}缺少判定`);
    else if (!verdicts.includes(verdict)) {
      problems.push(`${name}的判定「${verdict}」非法，只允许：${verdicts.join(" / ")}`);
    }
    if (!evidence) problems.push(`${name}缺少依据`);
    return problems;
  });
}

/** The text of the file. It reads back to the same report. */
export function renderDeviationReport({ summary, scopeText, issues, normal }: DeviationReport): string {
  const lines = ["# 主线偏差体检", "", `## ${DEVIATION_SECTIONS.conclusion}`, ""];
  if (summary) lines.push(`- 结论：${summary}`);
  if (scopeText) lines.push(`- 已核对：${scopeText}`);
  lines.push("", `## ${DEVIATION_SECTIONS.pending}`, "");
  for (const { event, verdict, evidence, advice, chaptersText, extra } of issues) {
    const fields = [
      { label: "判定", value: verdict },
      { label: "依据", value: evidence },
      { label: "建议", value: advice },
      { label: "涉及章节", value: chaptersText || "无" },
      ...extra,
    ];
    lines.push(`### ${event}`, ...fields.map(({ label, value }) => `- ${label}：${continued(value)}`), "");
  }
  lines.push(`## ${DEVIATION_SECTIONS.normal}`, "", ...normal.map(({ event, note }) => `- ${event}：${note}`), "");
  return `${lines.join("\n")}\n`;
}

/** A line of evidence that began with "-" would read back as a field of its own, one with "#" as a heading. */
function continued(value: string): string {
  return value.replace(/\n(?=[-*#])/g, "\n  ");
}

/** Undefined for an event that the book has dealt with. */
export function deviationSeverity(verdict: string): "high" | "medium" | undefined {
  const [, , missing, contradicted] = DEVIATION_VERDICTS;
  if (verdict.trim() === missing) return "high";
  return verdict.trim() === contradicted ? "medium" : undefined;
}

/** Made of the event alone: dismissed once, it stays so however the next report puts it. */
export function deviationIssueId({ event }: Pick<DeviationIssue, "event">): string {
  return `deviation:${shortHash36(event.trim())}`;
}
