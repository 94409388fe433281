/** Reads the bookkeeping that a model writes after a chapter: behind the prose itself, or in a reply of its own. */
import { LEDGER_SECTION_LABELS, type LedgerSection } from "../../craft/prompts/ledger-formats.ts";
import { lineSpans, splitLines } from "../../text/lines.ts";
import { titleOf } from "../../text/reply-headings.ts";
import { RULE_LINE_RE, separatorLine } from "../../text/separator-line.ts";

const LEDGER_TITLE = "章后记账";
export const INLINE_LEDGER_SEPARATOR = separatorLine("正文", LEDGER_TITLE);

/** What models leave of it. */
const SEPARATOR_PART_RE = new RegExp(`${LEDGER_TITLE}|正文结束`);

const SECTIONS = Object.keys(LEDGER_SECTION_LABELS) as LedgerSection[];
const SECTION_OF_LABEL: ReadonlyMap<string, LedgerSection> = new Map(
  SECTIONS.map((section) => [LEDGER_SECTION_LABELS[section], section]),
);
/** Models put the marker in bold, behind a bullet or a number, or in front of the first line. */
const MARKER_LINE_RE = /^[-*#\s]*(?:[1-4一二三四][.、．][*\s]*)?【([^【】]{4})】[*\s]*[：:]?(.*)$/s;
const WEIGHT_LINE_RE = /^[-*「\s]*重要性[：:]/;

export interface LedgerSections extends Partial<Record<LedgerSection, string>> {
  /** The section that was opened last: the one that a reply cut off may have left incomplete. */
  last?: LedgerSection;
}

function openedSection(line: string): { section: LedgerSection; rest: string } | undefined {
  const [, label = "", rest = ""] = MARKER_LINE_RE.exec(line.trim()) ?? [];
  // "## 前情提要"
  const section = SECTION_OF_LABEL.get(label) ?? SECTION_OF_LABEL.get(titleOf(line));
  return section && { section, rest };
}

/** Of a section that comes twice the first counts. */
export function parseLedgerSections(text: string): LedgerSections {
  const sections: LedgerSections = {};
  let open: { section: LedgerSection; lines: string[] } | undefined;
  const close = () => {
    if (open) sections[open.section] ??= open.lines.join("\n").trim();
  };
  for (const line of splitLines(text)) {
    const opened = openedSection(line);
    if (opened) {
      close();
      open = { section: opened.section, lines: [opened.rest] };
      sections.last = opened.section;
    } else {
      open?.lines.push(line);
    }
  }
  close();
  return sections;
}

/**
 * Where the ledger begins. When the model forgot the line in front of it, it begins at the last 【前情提要】 with more of a
 * ledger behind it. Some chapters open with a recap for the reader, and books with a game system have a 【人物状态】: to
 * cut there would take the chapter itself, so without a weight the ledger must be the shorter part.
 */
function ledgerStart(text: string): { start: number; end: number } | undefined {
  const separator = INLINE_LEDGER_SEPARATOR.find(text);
  if (separator || !text.includes(LEDGER_SECTION_LABELS.recap)) return separator;
  const lines = lineSpans(text).map(({ start, end }) => ({ start, line: text.slice(start, end).trim() }));
  const at = lines.findLastIndex(({ line }) => openedSection(line)?.section === "recap");
  const start = lines[at]?.start;
  if (start === undefined) return undefined;
  const rest = lines.slice(at + 1).map(({ line }) => line);
  const isShorter = start > text.length / 2;
  const isLedger = rest.some((line) => WEIGHT_LINE_RE.test(line)) || (isShorter && rest.some(openedSection));
  if (!isLedger) return undefined;
  // In place of the separator some models draw a rule or copy the heading of the request. No story ends with either.
  const isProse = (line: string) => line !== "" && !RULE_LINE_RE.test(line) && !SEPARATOR_PART_RE.test(line);
  const last = lines.slice(0, at).findLastIndex(({ line }) => isProse(line));
  return { start: lines[last + 1]?.start ?? start, end: start };
}

/** −1 without a ledger. */
export function findInlineLedgerSeparator(text: string): number {
  return ledgerStart(text)?.start ?? -1;
}

export function splitInlineLedger(text: string): { prose: string; ledger?: string } {
  const place = ledgerStart(text);
  if (!place) return { prose: text };
  const ledger = text.slice(place.end).trim();
  return { prose: text.slice(0, place.start), ...(ledger && { ledger }) };
}

export type LedgerFormatFault = "no-entry-lines" | "heading-level" | "collapsed-bullets";

/** Labels that open a remark instead of an entry. */
const LEDGER_FORMAT_IGNORED_LABELS: ReadonlySet<string> = new Set([
  "说明",
  "解释",
  "备注",
  "注",
  "提示",
  "无",
  "无变化",
  "没有变化",
  "本章无变化",
  "格式说明",
]);

/** Why nothing could be read from a reply that has something to say. */
export function diagnoseLedgerFormat(reply: string): LedgerFormatFault | undefined {
  const lines = splitLines(reply).map((line) => line.trim());
  if (lines.some((line) => /^(?:##\s+\S|\|)/.test(line))) return "no-entry-lines";
  if (lines.some((line) => /^#{3,}\s+\S/.test(line))) return "heading-level";
  const isEntry = (line: string) => {
    const [, label = ""] = /^[-*]([^：:]{1,12})[：:]/.exec(line) ?? [];
    return label.trim() !== "" && !LEDGER_FORMAT_IGNORED_LABELS.has(label.trim());
  };
  return lines.some(isEntry) ? "collapsed-bullets" : undefined;
}
