/** A red team reads the development pack of a new book, and an editor revises the pack by what it found. */

import { splitLines } from "../../text/lines.ts";
import { type CharacterBible, parseCharacterBible } from "./character-bible.ts";
import { RED_TEAM_VERDICTS, type RedTeamIssue, type RedTeamVerdict, readRedTeamIssues } from "./red-team-issues.ts";
import {
  changeNotesAt,
  firstReplyLine,
  headingIndex,
  linesWithoutBold,
  nestedReplySection,
  replyListItems,
  replySection,
  stripReplyFence,
} from "./reply-reading.ts";
import { parseWorldStructure, type WorldStructure } from "./world-structure.ts";

export interface PackIssue extends RedTeamIssue {
  /** How much it matters: with a blocker the book can't be written on. */
  severity: "blocker" | "major" | "minor";
}

export interface PackRedTeam {
  verdict: RedTeamVerdict;
  issues: PackIssue[];
  /** Where the book is most likely to break down. */
  crashPoints: string[];
  /** What a revision must not lose. */
  mustKeep: string[];
  raw: string;
  parsed: boolean;
}

export function parsePackRedTeam(reply: string): PackRedTeam {
  const raw = stripReplyFence(reply);
  const lines = linesWithoutBold(raw);
  const issues = readRedTeamIssues(nestedReplySection(lines, "问题")).map(({ note, issue }) => ({
    ...issue,
    severity: issueSeverity(note),
  }));
  return {
    verdict: packVerdict(firstReplyLine(replySection(lines, "结论"))),
    issues,
    crashPoints: replyListItems(replySection(lines, "写崩")),
    mustKeep: replyListItems(replySection(lines, "必须保留")),
    raw,
    parsed: issues.length > 0,
  };
}

function issueSeverity(note: string): PackIssue["severity"] {
  // The choice as the request prints it.
  if (/blocker\s*\/\s*major\s*\/\s*minor/i.test(note)) return "major";
  if (/blocker|阻断|致命/i.test(note)) return "blocker";
  return /minor|次要|轻微/i.test(note) ? "minor" : "major";
}

function packVerdict(line: string): RedTeamVerdict {
  const choice = line.replace(/[\s/、]+/g, "").toLowerCase();
  // The choice as the request prints it.
  if (!choice || choice.includes("passreviserethink") || choice.includes("rethinkrevisepass")) return "revise";
  const opening = /^(?:pass|revise|rethink)(?![a-z0-9_])/i.exec(line)?.[0].toLowerCase();
  const verdict = RED_TEAM_VERDICTS.find((known) => known === opening);
  if (verdict) return verdict;
  if (/rethink|重想|回炉/i.test(line)) return "rethink";
  return /pass|通过|可定稿/i.test(line) ? "pass" : "revise";
}

export function packBlockers({ issues }: PackRedTeam): PackIssue[] {
  return issues.filter(({ severity }) => severity === "blocker");
}

export function validatePackRedTeam(review: PackRedTeam): string[] {
  const { issues } = review;
  const warnings: string[] = [];
  if (!review.parsed) warnings.push("开发包红队解析不完整：已保留原文，建议按原文自检。");
  if (review.verdict === "rethink") warnings.push("开发包红队结论：回炉——先改开发包，再进入创作要求。");
  const blockers = packBlockers(review).length;
  if (blockers > 0) warnings.push(`开发包有 ${blockers} 条 blocker：解决前不建议进入创作要求。`);
  if (issues.length < 3) warnings.push(`红队只给出 ${issues.length} 条问题，至少 3 条。`);
  for (const { problem, fix } of issues) {
    if (!fix) warnings.push(`问题「${problem || "未命名"}」没有「怎么改」。`);
  }
  if (review.crashPoints.length < 3) warnings.push("缺少「三个最可能写崩的点」。");
  return [...new Set(warnings)];
}

// The revision

export interface PackRevision {
  bible: CharacterBible;
  world: WorldStructure;
  changes: string[];
  raw: string;
  /** Both halves were found, whole. */
  parsed: boolean;
}

/** Without the notes on its changes a reply may have broken off anywhere. */
export function hasChangeNotes(reply: string): boolean {
  return changeNotesAt(splitLines(reply)) >= 0;
}

export function parsePackRevision(reply: string): PackRevision {
  const raw = stripReplyFence(reply);
  const lines = linesWithoutBold(raw);
  const notesAt = changeNotesAt(lines);
  const packEnd = notesAt < 0 ? lines.length : notesAt;
  const bibleAt = headingIndex(lines, ["人物圣经"]);
  const worldAt = headingIndex(lines, ["世界与结构", "世界/结构", "世界·结构", "世界规则"], bibleAt + 1);
  // Without a border between them, each reader looks for its sections in the whole.
  const isSplit = worldAt >= 0 && worldAt < packEnd;
  const part = (start: number, end: number) => splitLines(raw).slice(Math.max(0, start), end).join("\n");
  const bible = parseCharacterBible(isSplit ? part(bibleAt, worldAt) : part(0, packEnd));
  const world = parseWorldStructure(isSplit ? part(worldAt, packEnd) : part(0, packEnd));
  const changes = notesAt < 0 ? [] : replyListItems(lines.slice(notesAt + 1).join("\n"));
  return { bible, world, changes, raw, parsed: bible.parsed && world.parsed };
}

/** The pack before its revision, as far as there was one. */
export interface PackBaseline {
  bible?: CharacterBible | undefined;
  world?: WorldStructure | undefined;
}

export function validatePackRevision({ bible, world, changes }: PackRevision, previous: PackBaseline): string[] {
  const warnings: string[] = [];
  if (!bible.parsed) warnings.push("修订稿的人物圣经解析不完整：已保留原文，请对照红队手工核对。");
  if (!world.parsed) warnings.push("修订稿的世界/结构解析不完整：已保留原文，请对照红队手工核对。");
  if (changes.length === 0) warnings.push("修订稿缺少「修改说明」：请对照红队逐条核对是否真的改了。");
  const renamed = (person: "protagonist" | "antagonist") => {
    const [before, after] = [previous.bible?.[person].name.trim(), bible[person].name.trim()];
    return before && after && before !== after ? `从「${before}」变成「${after}」` : "";
  };
  const [protagonist, antagonist] = [renamed("protagonist"), renamed("antagonist")];
  if (protagonist) warnings.push(`主角姓名${protagonist}：修订不得换主角，请确认。`);
  if (antagonist) warnings.push(`对手${antagonist}：修订不得换对手，请确认。`);
  const [before, after] = [previous.world?.first12Beats.length ?? 0, world.first12Beats.length];
  if (before >= 12 && after < 12) warnings.push(`修订稿的前 12 章节拍只剩 ${after} 章（原稿 ${before} 章）。`);
  return [...new Set(warnings)];
}
