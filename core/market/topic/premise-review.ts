/** A red team scores the creative brief that came of a story engine, and an editor revises the brief by its points. */

import { sanitizePremiseDraft } from "../../planning/premise/premise-draft.ts";
import {
  isPremiseFieldFilled,
  PREMISE_SECTION_KEYS,
  type PremiseField,
  parsePremise,
  premiseFieldOf,
} from "../../project/bible/premise.ts";
import { withoutBold } from "../../text/generated-document.ts";
import { splitLines } from "../../text/lines.ts";
import { withoutRemarks } from "../../text/reply-frame.ts";
import { RED_TEAM_VERDICTS, type RedTeamIssue, type RedTeamVerdict, readRedTeamIssues } from "./red-team-issues.ts";
import {
  afterMark,
  changeNotesAt,
  firstReplyLine,
  labelledLine,
  labelledListLines,
  leadingVerdict,
  linesWithoutBold,
  nestedReplySection,
  replyListItems,
  replySection,
  stripReplyFence,
} from "./reply-reading.ts";

/** What a brief is scored by, from 0 to 2 each. */
const PREMISE_RUBRIC = [
  { key: "logline", label: "一句话故事" },
  { key: "agency", label: "主角主动" },
  { key: "escalation", label: "对手/阻力升级" },
  { key: "mechanism", label: "核心机制" },
  { key: "world", label: "世界规则" },
  { key: "differentiation", label: "差异化" },
  { key: "promise", label: "承诺一致" },
  { key: "sustainability", label: "可持续性" },
  { key: "specificity", label: "具体度" },
  { key: "originality", label: "原创性" },
] as const;

type RubricKey = (typeof PREMISE_RUBRIC)[number]["key"];

/** A brief that gets nothing for one of these can't carry a book. */
const CRITICAL_RUBRIC_KEYS: readonly RubricKey[] = [
  "agency",
  "escalation",
  "mechanism",
  "differentiation",
  "originality",
];

const BEST_SCORE = 2;
const BEST_TOTAL = BEST_SCORE * PREMISE_RUBRIC.length;
const PASS_TOTAL = 14;
const SCORES_MIN = 6;

interface RubricScore {
  key: RubricKey;
  label: string;
  score: number;
  reason: string;
}

export interface PremiseRedTeam {
  conclusion: RedTeamVerdict | "unknown";
  /** In the order of the reply. */
  scores: RubricScore[];
  total: number;
  issues: RedTeamIssue[];
  blockers: string[];
  /** How near it comes to the reference books. */
  overlap: { points: string; verdict: "clean" | "borrowed-mechanism" | "too-close" | "unknown" };
  raw: string;
  parsed: boolean;
}

export function parsePremiseRedTeam(reply: string): PremiseRedTeam {
  const raw = stripReplyFence(reply);
  const lines = linesWithoutBold(raw);
  const scores = rubricScores(replySection(lines, "评分"));
  const conclusion = premiseVerdict(firstReplyLine(replySection(lines, "结论")));
  const issues = readRedTeamIssues(nestedReplySection(lines, "问题与改法")).map(({ issue }) => issue);
  const overlap = overlapOf(replySection(lines, "与参考书的重合"));
  const total = scores.reduce((sum, { score }) => sum + score, 0);

  const blockers = scores.flatMap(({ key, label, score }) =>
    score === 0 && CRITICAL_RUBRIC_KEYS.includes(key) ? `${label} 0 分` : [],
  );
  if (scores.length > 0 && total < PASS_TOTAL) blockers.push(`总分 ${total}/${BEST_TOTAL} 低于 ${PASS_TOTAL}`);
  if (overlap.verdict === "too-close") blockers.push("与参考书过度重合");
  if (conclusion === "rethink") blockers.push("红队结论：回炉");

  const parsed = scores.length >= SCORES_MIN && conclusion !== "unknown" && issues.length > 0;
  return { conclusion, scores, total, issues, blockers, overlap, raw, parsed };
}

function rubricScores(section: string): RubricScore[] {
  const scores = new Map<RubricKey, RubricScore>();
  for (const { label: written, value } of labelledListLines(splitLines(section))) {
    const [, digits, rest = ""] = /^(-?[0-9])(?:\s*(?:分|[/／]\s*2))*(.*)$/s.exec(value) ?? [];
    const name = written.replace(/[*_`#\s]/g, "");
    const item = name && PREMISE_RUBRIC.find(({ label }) => label.startsWith(name) || name.startsWith(label));
    if (!item || digits === undefined || scores.has(item.key)) continue;
    const score = Math.min(BEST_SCORE, Math.max(0, Number(digits)));
    scores.set(item.key, { ...item, score, reason: afterMark(rest) });
  }
  return [...scores.values()];
}

/** The words are looked for in this order, so that a choice left as the request prints it counts as the worst. */
function premiseVerdict(line: string): PremiseRedTeam["conclusion"] {
  const opening = leadingVerdict(line, RED_TEAM_VERDICTS);
  if (opening) return opening;
  if (/rethink|重想|回炉/i.test(line)) return "rethink";
  if (/revise|修改|重写/i.test(line)) return "revise";
  return /pass|通过|可定稿/i.test(line) ? "pass" : "unknown";
}

function overlapOf(section: string): PremiseRedTeam["overlap"] {
  const textOf = (name: string) => {
    const line = splitLines(section).find((candidate) => labelledLine(candidate)?.label.includes(name));
    return (line && labelledLine(line)?.value) || "";
  };
  const judgement = textOf("判断").toLowerCase();
  return { points: textOf("重合点"), verdict: overlapVerdict(judgement) };
}

/** Of several without one that decides, the worst counts. */
function overlapVerdict(judgement: string): PremiseRedTeam["overlap"]["verdict"] {
  const opening = leadingVerdict(judgement, ["too-close", "borrowed-mechanism", "clean"]);
  if (opening) return opening;
  if (/too-close|太像|过度重合/.test(judgement)) return "too-close";
  if (/borrowed-mechanism|借机制/.test(judgement)) return "borrowed-mechanism";
  return /clean|干净|无重合/.test(judgement) ? "clean" : "unknown";
}

export function validatePremiseRedTeam({ parsed, scores, total, overlap }: PremiseRedTeam): string[] {
  const warnings: string[] = [];
  if (!parsed) warnings.push("红队输出解析不完整：已保留原文，建议按原文手动修订。");
  const missing = PREMISE_RUBRIC.filter(({ key }) => !scores.some((score) => score.key === key));
  if (missing.length) {
    warnings.push(`红队缺少 ${missing.length} 项评分：${missing.map(({ label }) => label).join("、")}。`);
  }
  if (total < PASS_TOTAL) warnings.push(`红队总分 ${total}/${BEST_TOTAL}：建议修订后再定稿。`);
  if (overlap.verdict === "too-close") warnings.push("红队判断与参考书过度重合：必须换掉重合桥段。");
  return warnings;
}

// The revision

export interface PremiseRevision {
  /** The brief alone. */
  text: string;
  changes: string[];
  /** The reply says what it changed, which comes last. */
  hasExplanation: boolean;
  filledFields: number;
}

/** As many fields a brief has, the author's directives included. */
const PREMISE_FIELDS = PREMISE_SECTION_KEYS.size;
export const FILLED_FIELDS_MIN = 7;

/** What the reply calls unchanged comes from the `current` brief. */
export function parsePremiseRevision(reply: string, current = parsePremise("")): PremiseRevision {
  const lines = splitLines(stripReplyFence(reply));
  const notesAt = changeNotesAt(lines);
  const hasExplanation = notesAt >= 0;
  const brief = sanitizePremiseDraft(lines.slice(0, hasExplanation ? notesAt : undefined).join("\n"), current);
  const text = keepPremiseSections(splitLines(withoutBold(brief)));
  const notes = hasExplanation ? withoutRemarks(withoutBold(lines.slice(notesAt + 1).join("\n"))) : "";
  return { text, changes: replyListItems(notes), hasExplanation, filledFields: countFilledFields(text) };
}

export function countFilledFields(text: string): number {
  const premise = parsePremise(text);
  const fields: PremiseField[] = [...PREMISE_SECTION_KEYS.values()];
  return fields.filter((field) => isPremiseFieldFilled(premise[field])).length;
}

/** A model may add sections of its own, or head the brief as it was headed in the request: 创作要求 v1. */
function keepPremiseSections(lines: readonly string[]): string {
  const kept: string[] = [];
  let isKept = false;
  for (const line of lines) {
    const [, title] = /^#{1,4}(?!#)(.*)$/s.exec(line) ?? [];
    const name = title?.replaceAll("**", "").trim();
    if (name === undefined) {
      if (isKept) kept.push(line);
      continue;
    }
    const isTitle = name.startsWith("创作要求");
    isKept = isTitle || name.startsWith("计划章数") || premiseFieldOf(name) !== null;
    if (isKept) kept.push(isTitle ? "# 创作要求" : `## ${name}`);
  }
  return kept
    .join("\n")
    .replace(/\n{3,}/g, "\n\n")
    .trim();
}

/** `before` is the brief that was revised. */
export function validatePremiseRevision(before: string, revision: PremiseRevision, redteam: PremiseRedTeam): string[] {
  const { text, changes, hasExplanation, filledFields } = revision;
  const warnings: string[] = [];
  if (before.trim() === text.trim()) warnings.push("修订稿与 v1 完全相同：可能没有真正修改。");
  const problems = redteam.issues.length;
  if (!hasExplanation || changes.length === 0) {
    warnings.push("修订稿缺少「修改说明」：无法核对是否逐条回应红队问题。");
  } else if (changes.length < Math.min(3, problems)) {
    warnings.push(`修改说明只有 ${changes.length} 条，红队提出 ${problems} 条问题：可能未逐条回应。`);
  }
  if (filledFields < FILLED_FIELDS_MIN) {
    warnings.push(`修订稿只填充了 ${filledFields}/${PREMISE_FIELDS} 个创作要求字段。`);
  }
  return warnings;
}
