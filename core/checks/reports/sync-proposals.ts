/**
 * What the reports on the written book suggest to change in the outline. The author dismisses a proposal by its id, and so
 * does the write-back once it has been carried out.
 */
import type { OutlineSyncSource } from "../../../src/platform/book/project-meta.ts";
import { parseChapterList } from "../../project/review/chapter-mentions.ts";
import { deviationProposalId, driftProposalId } from "../../project/review/issue-numbers.ts";
import { collapseBlanks } from "../../text/one-line.ts";
import { truncateWithEllipsis } from "../../text/word-count.ts";
import { type DeviationIssue, deviationSeverity, parseDeviationReport } from "./deviation-report.ts";
import { type DriftItem, parseDriftReport } from "./drift-report.ts";

export interface OutlineSyncProposal {
  id: string;
  source: OutlineSyncSource;
  severity: "high" | "medium" | "info";
  /** The first of `chapters`. */
  chapter?: number | undefined;
  chapters: number[];
  kind: string;
  title: string;
  detail: string;
  suggestion: string;
}

export const SYNC_PROPOSAL_PREFIX = "sync:";

const SEVERITY_ORDER = { high: 0, medium: 1, info: 2 } as const;
const INSTRUCTION_LENGTH = 4000;
const LABEL_LENGTH = 60;

/** The proposals of both reports, the most urgent first. */
export function readSyncProposals(driftReport: string, deviationReport: string): OutlineSyncProposal[] {
  return sortProposals([
    ...parseDriftReport(driftReport).items.map(driftProposal),
    ...parseDeviationReport(deviationReport).issues.flatMap((issue) => deviationProposal(issue) ?? []),
  ]);
}

function driftProposal({ chapterIndex, kind, detail, suggestion }: DriftItem): OutlineSyncProposal {
  return {
    id: driftProposalId(chapterIndex, kind),
    source: "drift",
    severity: kind === "微调" ? "info" : "high",
    chapter: chapterIndex,
    chapters: [chapterIndex],
    kind,
    title: `第${chapterIndex}章`,
    detail,
    suggestion,
  };
}

/** Nothing for an event that the book has dealt with. */
function deviationProposal(issue: DeviationIssue): OutlineSyncProposal | undefined {
  const severity = deviationSeverity(issue.verdict);
  if (!severity) return undefined;
  const [event, kind] = [issue.event.trim(), issue.verdict.trim()];
  const chapters = parseChapterList(issue.chaptersText);
  return {
    id: deviationProposalId(event, kind, chapters),
    source: "deviation",
    severity,
    chapter: chapters[0],
    chapters,
    kind,
    title: event || "未命名事件",
    detail: issue.evidence.trim(),
    suggestion: issue.advice.trim(),
  };
}

/** By urgency, then by chapter, those without one last. Of two with one id the first stays. */
export function sortProposals(proposals: readonly OutlineSyncProposal[]): OutlineSyncProposal[] {
  const place = ({ chapter }: OutlineSyncProposal) => chapter ?? Number.MAX_SAFE_INTEGER;
  const sorted = [...proposals].sort(
    (a, b) => SEVERITY_ORDER[a.severity] - SEVERITY_ORDER[b.severity] || place(a) - place(b),
  );
  const seen = new Set<string>();
  return sorted.filter(({ id }) => !seen.has(id) && seen.add(id));
}

/** One line for the log of write-backs. */
export function syncProposalLabel({ source, chapter, title, kind, detail }: OutlineSyncProposal): string {
  const subject = source === "drift" ? `第${chapter}章` : `「${title}」`;
  return truncateWithEllipsis(collapseBlanks(`${subject}·${kind}：${detail}`), LABEL_LENGTH);
}

const INSTRUCTION_HEAD = [
  "以下修改要求来自已写正文与大纲的对照结果（漂移检测 / 主线偏差体检）。请逐项落实；与要求无关的卷与章保持原样，不要借机重写未提及的内容。",
  "",
  "两类条目的纪律：",
  "- 漂移类：已写剧情已作废或矛盾了后续梗概，按改法更新对应章的梗概（必要时连带调整所在卷的卷走向）；只改大纲，不涉及已写正文。",
  "- 体检类：正文已按新走向写、大纲还没跟上——把缺失/矛盾的因果补进后续章节的梗概（含必要的卷走向调整），不要改动已写章节的既有安排，更不要建议「改回原著」。",
  "- 同一章命中多条提案时逐项都要落实；若多条改法相互矛盾，以失效/冲突类条目为准、微调类让位，不要把互相矛盾的改法同时写进大纲。",
  "",
].join("\n");

/** The request for a revision by as many proposals as it can hold. The first that doesn't fit ends it. */
export function outlineSyncInstruction(proposals: readonly OutlineSyncProposal[]): {
  text: string;
  kept: number;
  dropped: number;
} {
  const sorted = sortProposals(proposals);
  const mentions = new Map<number, number>();
  for (const chapter of sorted.flatMap(({ chapters }) => chapters)) {
    mentions.set(chapter, (mentions.get(chapter) ?? 0) + 1);
  }
  const lines: string[] = [];
  let length = INSTRUCTION_HEAD.length;
  const take = (line: string) => {
    if (length + line.length + 1 > INSTRUCTION_LENGTH) return false;
    lines.push(line);
    length += line.length + 1;
    return true;
  };
  const kept = sorted.findIndex((proposal, at) => {
    const isShared = proposal.chapters.some((chapter) => (mentions.get(chapter) ?? 0) > 1);
    return !take(`${at + 1}. ${proposalLine(proposal)}${isShared ? SHARED_CHAPTER_NOTE : ""}`);
  });
  const dropped = kept < 0 ? 0 : sorted.length - kept;
  if (dropped > 0) take(`（另有 ${dropped} 条低优先级提案未纳入本次修改要求，可稍后再次回写。）`);
  return { text: [INSTRUCTION_HEAD, ...lines].join("\n").trim(), kept: sorted.length - dropped, dropped };
}

const SHARED_CHAPTER_NOTE = "（该章另有多条提案，改法冲突时以失效/冲突类为准）";

function proposalLine({ source, chapter, chapters, kind, title, detail, suggestion }: OutlineSyncProposal): string {
  if (source === "drift") return `第${chapter}章（漂移·${kind}）：已写剧情——${detail}。梗概改法——${suggestion}`;
  const where = chapters.length > 0 ? `，涉及第${chapters.join("、")}章` : "";
  return `事件「${title}」（体检·${kind}${where}）：依据——${detail}。建议——${suggestion}`;
}
