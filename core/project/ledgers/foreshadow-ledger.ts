/**
 * The ledger of planted clues and open questions. The author edits the same file by hand, so it is only ever read into
 * entries here; changes are line edits (foreshadow-edits.ts) that leave his wording, order and extra lines alone.
 */
import { type ExtraField, joinEntryContent, parseEntryBlocks, parsePositiveInt } from "../../text/field-lines.ts";

export type ForeshadowKind = "伏笔" | "悬念";

export interface ForeshadowEntry {
  kind: ForeshadowKind;
  /** Updates find their entry by this title. */
  title: string;
  /** As written; one of `FORESHADOW_STATUSES` in a sound ledger. */
  status: string;
  plantedAt: number | null;
  lastMentionAt: number | null;
  /** Chapter of the payoff; while the entry is open, the chapter for which it is planned. */
  resolvedAt: number | null;
  related: string;
  content: string;
  extra: ExtraField[];
}

export const FORESHADOW_STATUSES: readonly string[] = ["埋设", "铺垫", "回收", "废弃"];
const OPEN_FORESHADOW_STATUSES: readonly string[] = ["埋设", "铺垫"];

export const FORESHADOW_FIELD_LABELS = {
  status: "状态",
  plantedAt: "埋设章",
  lastMentionAt: "最近提及",
  resolvedAt: "回收章",
  related: "关联人物",
  content: "内容",
} as const;

export const FORESHADOW_LEDGER_TITLE = "# 伏笔与悬念台账";

/** From this many chapters without a mention on, an open entry counts as sleeping. */
export const OVERDUE_AFTER_CHAPTERS = 15;

const KIND_PREFIX_RE = /^(伏笔|悬念)[：:]\s*/;

/** The kind and title that an entry heading names. */
export function parseForeshadowHeading(heading: string): { kind: ForeshadowKind; title: string } {
  const prefix = KIND_PREFIX_RE.exec(heading);
  if (!prefix) return { kind: "伏笔", title: heading.trim() };
  return { kind: prefix[1] as ForeshadowKind, title: heading.slice(prefix[0].length).trim() };
}

export function parseForeshadowLedger(text: string): ForeshadowEntry[] {
  return parseEntryBlocks<ForeshadowEntry>(text, {
    create: (heading) => ({
      ...parseForeshadowHeading(heading),
      status: "埋设",
      plantedAt: null,
      lastMentionAt: null,
      resolvedAt: null,
      related: "",
      content: "",
      extra: [],
    }),
    contentLabel: FORESHADOW_FIELD_LABELS.content,
    field: (entry, label, value) => {
      switch (label) {
        case FORESHADOW_FIELD_LABELS.status:
          entry.status = value || "埋设";
          return true;
        case FORESHADOW_FIELD_LABELS.plantedAt:
          entry.plantedAt = parsePositiveInt(value);
          return true;
        case FORESHADOW_FIELD_LABELS.lastMentionAt:
          entry.lastMentionAt = parsePositiveInt(value);
          return true;
        case FORESHADOW_FIELD_LABELS.resolvedAt:
          entry.resolvedAt = parsePositiveInt(value);
          return true;
        case FORESHADOW_FIELD_LABELS.related:
          entry.related = value;
          return true;
        default:
          return false;
      }
    },
    pushExtra: (entry, label, value) => {
      entry.extra.push({ label, value });
    },
    finalize: (entry, contentValue, freeLines) => {
      entry.content = joinEntryContent(contentValue, freeLines);
    },
  });
}

/** What must be mended before a generated or patched ledger may be written. */
export function validateForeshadowLedger(text: string): string[] {
  const problems: string[] = [];
  const seen = new Set<string>();
  for (const entry of parseForeshadowLedger(text)) {
    const name = entry.title || "（未命名）";
    if (!FORESHADOW_STATUSES.includes(entry.status)) {
      problems.push(`「${name}」的状态「${entry.status}」非法，只允许：${FORESHADOW_STATUSES.join(" / ")}`);
    }
    const identity = `${entry.kind}：${entry.title}`;
    if (seen.has(identity)) problems.push(`条目「${name}」重复出现`);
    seen.add(identity);
  }
  return problems;
}

export function isForeshadowOpen(entry: ForeshadowEntry): boolean {
  return OPEN_FORESHADOW_STATUSES.includes(entry.status);
}

/** Chapters since the entry was last touched; null when no chapter of it is known. */
export function foreshadowSleep(entry: ForeshadowEntry, chapter: number): number | null {
  const touched = entry.lastMentionAt ?? entry.plantedAt;
  return touched === null ? null : Math.max(0, chapter - touched);
}
