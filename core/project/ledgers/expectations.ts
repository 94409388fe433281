/**
 * What the reader is waiting for, when the book opened it and by which chapter it should pay. The ledger is one table,
 * generated whole or edited by the author; here it is read, checked and turned into reminders for prompts.
 */
import { splitLines } from "../../text/lines.ts";
import type { Outline, OutlineChapter } from "../outline/outline-model.ts";

export interface ExpectationEntry {
  no: number;
  title: string;
  kind: string;
  openedAt: number | null;
  /** The payoff the reader expects. */
  promise: string;
  /** 3 carries the whole book, 2 a volume, 1 a side line. */
  strength: number;
  dueAt: number | null;
  /** "开" open, "还" resolved, "悬" shelved; other texts are kept as read. */
  status: string;
  resolvedAt: number | null;
}

export interface ExpectationLedger {
  entries: ExpectationEntry[];
  /** The text is a ledger at all, if an empty one. */
  present: boolean;
}

export interface ExpectationIssue {
  rule: "逾期" | "空转" | "只开不还" | "还太快";
  severity: "warn" | "info";
  where: string;
  message: string;
  suggestion: string;
}

export interface ExpectationCheck {
  present: boolean;
  total: number;
  open: number;
  resolved: number;
  shelved: number;
  overdue: number;
  issues: ExpectationIssue[];
}

/** What the studio shows of the ledger. */
export interface ExpectationCard extends Omit<ExpectationCheck, "present"> {
  currentChapter: number;
  summary: string;
}

export const EXPECTATION_LEDGER_NAME = "期待线台账";
export const TITLE_COLUMN = "期待";
/** The columns of the table; cells are read by their position. */
export const EXPECTATION_COLUMNS = [
  "#",
  TITLE_COLUMN,
  "类型",
  "开于",
  "承诺",
  "强度",
  "最迟还",
  "状态",
  "还于",
] as const;
/** The kinds that a generated ledger uses; an author may write others. */
export const EXPECTATION_KINDS = ["悬念", "承诺", "威胁", "关系", "资源", "身份"] as const;

const IDLE_CHAPTERS_LIMIT = 8;
const OPEN_RESOLVED_RATIO_MAX = 3;
const QUICK_RESOLVE_CHAPTERS = 2;
const VOLUME_EXPECTATION_MAX = 12;
const CHAPTER_EXPECTATION_MAX = 6;

/** 开于, 最迟还 and 还于. */
const CHAPTER_CELLS: readonly number[] = [3, 6, 8];

const OVERDUE_LISTED = 3;
const ISSUES_LISTED = 8;
const SEPARATOR_CELL_RE = /^:?-{2,}:?$/;

export function parseExpectations(text: string): ExpectationLedger {
  const entries: ExpectationEntry[] = [];
  let inTable = false;
  for (const line of splitLines(text)) {
    const cells = parseTableRow(line);
    if (!cells || isSeparatorRow(cells)) continue;
    if (!inTable) inTable = cells.includes(TITLE_COLUMN);
    // A table split in two repeats its header.
    else if (cells[1] && cells[1] !== TITLE_COLUMN) entries.push(readEntry(cells, entries.length + 1));
  }
  return { entries, present: text.includes(EXPECTATION_LEDGER_NAME) || /\|\s*期待\s*\|/.test(text) };
}

function parseTableRow(line: string): string[] | null {
  const row = line.trim();
  if (row.length < 2 || !row.startsWith("|") || !row.endsWith("|")) return null;
  return row
    .slice(1, -1)
    .split("|")
    .map((cell) => cell.trim());
}

/** A row that holds a "--" among other cells is an entry whose author left that cell open. */
function isSeparatorRow(cells: readonly string[]): boolean {
  const filled = cells.filter((cell) => cell);
  return filled.length > 0 && filled.every((cell) => SEPARATOR_CELL_RE.test(cell));
}

function readEntry(cells: readonly string[], nextNo: number): ExpectationEntry {
  const [
    no = "",
    title = "",
    kind = "",
    openedAt = "",
    promise = "",
    strength = "",
    dueAt = "",
    status,
    resolvedAt = "",
  ] = cells;
  return {
    no: positiveIntOrNull(no) ?? nextNo,
    title,
    kind,
    openedAt: positiveIntOrNull(openedAt),
    promise,
    strength: clampStrength(strength),
    dueAt: positiveIntOrNull(dueAt),
    status: status ?? "开",
    resolvedAt: positiveIntOrNull(resolvedAt),
  };
}

/** The one number a cell names: "第3章" is 3; a range, a negative number or two numbers are none. */
function positiveIntOrNull(cell: string): number | null {
  const [digits, ...more] = cell.match(/[0-9]+/g) ?? [];
  if (!digits || more.length > 0 || cell.includes("-")) return null;
  return Number(digits) || null;
}

function clampStrength(cell: string): number {
  return Math.min(3, Number(cell.replace(/[^0-9]/g, "")) || 2);
}

/** After the outline moved its chapters, or whole volumes would be overdue. One that is gone keeps its number. */
export function renumberExpectations(text: string, numbers: ReadonlyMap<number, number | null>): string {
  let inTable = false;
  return text.replace(/[^\r\n]+/g, (line) => {
    const cells = parseTableRow(line);
    if (!inTable || !cells) {
      inTable ||= cells?.includes(TITLE_COLUMN) ?? false;
      return line;
    }
    const [margin, ...pieces] = line.split("|");
    const moved = pieces.map((piece, at) => {
      const chapter = CHAPTER_CELLS.includes(at) ? positiveIntOrNull(piece) : null;
      const number = chapter && numbers.get(chapter);
      return number ? piece.replace(/[0-9]+/, String(number)) : piece;
    });
    return [margin, ...moved].join("|");
  });
}

export function hasExpectationEntries(text: string): boolean {
  return parseExpectations(text).entries.length > 0;
}

export function checkExpectations(ledger: ExpectationLedger, currentChapter: number): ExpectationCheck {
  const { entries, present } = ledger;
  const chapter = Math.max(0, currentChapter);
  const open = entries.filter(({ status }) => status === "开");
  const resolved = entries.filter(({ status }) => status === "还");
  const overdue = open
    .filter((entry): entry is ExpectationEntry & { dueAt: number } => entry.dueAt !== null && chapter > entry.dueAt)
    .sort((a, b) => a.dueAt - b.dueAt);
  const issues: ExpectationIssue[] = [];

  for (const { no, title, dueAt } of overdue.slice(0, OVERDUE_LISTED)) {
    issues.push({
      rule: "逾期",
      severity: "warn",
      where: `#${no} ${title}`,
      message: `最迟第 ${dueAt} 章要还，现在已写到第 ${chapter} 章（超 ${chapter - dueAt} 章）——读者等太久了。`,
      suggestion: "要么在本章或下一章还掉，要么把它改成「悬」并说明为什么暂时不还。",
    });
  }
  if (overdue.length > OVERDUE_LISTED) {
    issues.push({
      rule: "逾期",
      severity: "info",
      where: "另",
      message: `还有 ${overdue.length - OVERDUE_LISTED} 条也逾期了（见台账「最迟还」列）。`,
      suggestion: "按超出章数从多到少处理前面的几条即可。",
    });
  }

  const lastResolved = entries.reduce((latest, { resolvedAt }) => Math.max(latest, resolvedAt ?? 0), 0);
  if (entries.length > 0 && chapter - lastResolved >= IDLE_CHAPTERS_LIMIT) {
    issues.push({
      rule: "空转",
      severity: "info",
      where: `第 ${lastResolved + 1}~${chapter} 章`,
      message: `已经连续 ${chapter - lastResolved} 章没有还任何一笔期待——一直在开新坑，读者会觉得没着落。`,
      suggestion: "挑一条最旧的「开」在本卷内还掉，哪怕只还一半。",
    });
  }

  const decided = open.length + resolved.length;
  if (decided >= 4 && resolved.length > 0 && open.length / resolved.length > OPEN_RESOLVED_RATIO_MAX) {
    issues.push({
      rule: "只开不还",
      severity: "info",
      where: "全书",
      message: `开着 ${open.length} 条、还了 ${resolved.length} 条（${open.length}:${resolved.length}），欠的比还的多太多。`,
      suggestion: "接下来几章优先还账，暂缓开新的悬念。",
    });
  }

  const quick = resolved.filter(
    ({ openedAt, resolvedAt }) =>
      openedAt !== null && resolvedAt !== null && resolvedAt - openedAt < QUICK_RESOLVE_CHAPTERS,
  );
  if (quick.length > 0) {
    issues.push({
      rule: "还太快",
      severity: "info",
      where: quick.map(({ no }) => `#${no}`).join("、"),
      message: `${quick.length} 条期待在 2 章内就还掉了，读者还没开始等——等于白开。`,
      suggestion: "这类小悬念更适合当章内解决；要留到后文的，把开与还拉开到 3 章以上。",
    });
  }

  return {
    present,
    total: entries.length,
    open: open.length,
    resolved: resolved.length,
    shelved: entries.filter(({ status }) => status === "悬").length,
    overdue: overdue.length,
    issues,
  };
}

export function formatExpectationCheckSection(check: ExpectationCheck): string {
  const overdue = check.overdue > 0 ? `，逾期 ${check.overdue} 条` : "";
  const findings = check.issues
    .slice(0, ISSUES_LISTED)
    .map(
      ({ severity, where, message, suggestion }) =>
        `- ${severity === "warn" ? "⚠" : "ℹ"} ${where}：${message}建议：${suggestion}`,
    );
  return [
    "## 期待线体检（本地规则，0 token，只提示）",
    `- 总览：共 ${check.total} 条，开着 ${check.open} 条、已还 ${check.resolved} 条、搁置 ${check.shelved} 条${overdue}。`,
    ...(findings.length > 0 ? findings : ["- 未发现明显问题：欠账节奏在建议范围内。"]),
  ].join("\n");
}

/** The reminder for planning a volume: the strongest open expectations of the whole book. */
export function expectationVolumeLines(
  entries: readonly ExpectationEntry[],
  { max = VOLUME_EXPECTATION_MAX, currentChapter = 0 }: { max?: number; currentChapter?: number } = {},
): string[] {
  const waiting = stillWaiting(entries).sort(strongestFirst).slice(0, Math.max(1, max));
  if (waiting.length === 0) return [];
  return [
    "",
    "## 全书期待线（读者在等什么；供安排本卷章节时逐步兑现，不要在输出中复述原文）",
    ...waiting.map((entry) => formatExpectation(entry, "章还", isPastDue(entry, currentChapter) ? "（已逾期）" : "")),
    "安排要求：到了合适的位置要安排兑现（还账）并让读者看到进展；强度 3 的优先，逾期的必须在本卷处理；本卷兑现不了的，别在这一卷把它写死，留给后面的卷。",
  ];
}

/** The reminder for writing a chapter: what is due by now comes before what is merely strong. */
export function expectationChapterLines(
  entries: readonly ExpectationEntry[],
  { chapterIndex = 0, max = CHAPTER_EXPECTATION_MAX }: { chapterIndex?: number; max?: number } = {},
): string[] {
  const isDue = ({ dueAt }: ExpectationEntry) => dueAt !== null && dueAt <= chapterIndex;
  const waiting = stillWaiting(entries)
    .sort((a, b) => Number(isDue(b)) - Number(isDue(a)) || strongestFirst(a, b))
    .slice(0, Math.max(1, max));
  if (waiting.length === 0) return [];
  return [
    "",
    "## 本章可以还的账（读者在等这些；有合适时机就还，没有就别硬还）",
    ...waiting.map((entry) =>
      formatExpectation(entry, "章", isPastDue(entry, chapterIndex) ? "（已逾期，本章能还就还）" : ""),
    ),
    "要求：本章若真到了兑现的时机，至少推进或还掉其中一笔，并让读者看得出进展；没到时机的不要硬还——但也不要在正文里写「还不到时候」这类元叙述。",
  ];
}

function stillWaiting(entries: readonly ExpectationEntry[]): ExpectationEntry[] {
  return entries.filter(({ status, resolvedAt }) => status === "开" && resolvedAt === null);
}

function strongestFirst(a: ExpectationEntry, b: ExpectationEntry): number {
  return b.strength - a.strength || dueOrder(a) - dueOrder(b);
}

/** Without a due chapter an entry comes last; a finite number, since two infinities have no difference. */
function dueOrder({ dueAt }: ExpectationEntry): number {
  return dueAt ?? Number.MAX_SAFE_INTEGER;
}

function isPastDue({ dueAt }: ExpectationEntry, chapter: number): boolean {
  return chapter > 0 && dueAt !== null && chapter > dueAt;
}

function formatExpectation(entry: ExpectationEntry, dueSuffix: string, overdueMark: string): string {
  const parts = [
    `#${entry.no} ${entry.title}`,
    entry.kind && `类型：${entry.kind}`,
    `强度：${entry.strength}`,
    entry.dueAt === null ? "" : `最迟第 ${entry.dueAt} ${dueSuffix}`,
    overdueMark,
    entry.promise && `读者在等：${entry.promise}`,
  ];
  return `- ${parts.filter((part) => part).join("｜")}`;
}

export interface VolumeHookBrief {
  /** 1-based position of the volume. */
  no: number;
  title: string;
  brief: string;
  /** The hook on which the volume ends. */
  lastHook: string;
}

const SUMMARY_HOOK_RE = /^(?:-\s*)?钩子\s*[：:](.*)$/s;

/** The hook of a chapter: its own field, or the first line of its summary that names one. */
export function chapterHookText(chapter: OutlineChapter | undefined): string {
  const hook = chapter?.hook?.trim();
  if (hook) return hook;
  for (const line of splitLines(chapter?.summary ?? "")) {
    const named = SUMMARY_HOOK_RE.exec(line.trim())?.[1]?.trim();
    if (named) return named;
  }
  return "";
}

export function volumeHookBriefs({ outline }: { outline: Outline }): VolumeHookBrief[] {
  return outline.volumes.map(({ title, note, chapters }, position) => ({
    no: position + 1,
    title,
    brief: note?.brief ?? "",
    lastHook: chapterHookText(chapters.at(-1)),
  }));
}
