/** Holds the sentences that a teardown report quotes against the chapters that were read: models misremember them. */

import { stripQuoteNote } from "./quote-search.ts";
import { shownName } from "./report-reader.ts";
import type { TeardownReport } from "./teardown-report.ts";

export interface QuoteCheck {
  checked: number;
  verified: number;
  empty: number;
  /** Too short to be looked for. */
  skipped: number;
  unverified: { dimension: string; quote: string }[];
}

const QUOTE_MIN_PART_LENGTH = 8;
const QUOTE_ELLIPSIS = /[…⋯]+|\.{3,}/;

/** Without the white space, punctuation and width that a model changes when it copies. */
function normalizeQuoteText(text: string): string {
  return text.normalize("NFKC").replace(/[\s\p{P}\p{S}]+/gu, "");
}

export function verifyReportQuotes(report: TeardownReport | undefined, chaptersText: string): QuoteCheck {
  const check: QuoteCheck = { checked: 0, verified: 0, empty: 0, skipped: 0, unverified: [] };
  if (!report || !chaptersText.trim()) return check;
  const chapters = normalizeQuoteText(chaptersText);
  for (const { name, quote } of report.dimensions) {
    const parts = quote
      .split(QUOTE_ELLIPSIS)
      .map((part) => normalizeQuoteText(stripQuoteNote(part)))
      .filter((part) => part.length >= QUOTE_MIN_PART_LENGTH);
    if (!quote) check.empty++;
    else if (parts.length === 0) check.skipped++;
    else {
      check.checked++;
      if (parts.every((part) => chapters.includes(part))) check.verified++;
      else check.unverified.push({ dimension: shownName(name), quote });
    }
  }
  return check;
}

/** "" when no quote could be looked for. */
export function describeQuoteCheck({ checked, verified, unverified }: QuoteCheck): string {
  if (checked === 0) return "";
  const names = unverified.map(({ dimension }) => `「${dimension}」`).join("、");
  const outcome = names
    ? `${names}的引文没有在选中章正文里找到（模型可能记错了原句，引用前请回正文核一下）。`
    : "都能在选中章正文里找到。";
  return `引文已核验 ${verified}/${checked}：${outcome}`;
}
