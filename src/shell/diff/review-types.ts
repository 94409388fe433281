/** One review as the diff page shows it: the diff itself, and the names and numbers worth a second look. */
import type { DiffRow, DiffStats } from "../../../core/text/diff/diff-types.ts";

type RiskKind = "new-number" | "new-name" | "name-variant" | "removed-name";

export interface RiskTerm {
  text: string;
  kind: RiskKind;
  /** The known name that a variant was probably meant to be. */
  expected?: string;
}

export type DiffSide = "new" | "old";

export interface RiskMark {
  side: DiffSide;
  /** Line number on that side, from 1. */
  line: number;
  terms: RiskTerm[];
}

interface NameVariant {
  found: string;
  expected: string;
}

export interface RiskReport {
  marks: RiskMark[];
  summary: {
    addedNames: string[];
    removedNames: string[];
    newNumbers: string[];
    variants: NameVariant[];
  };
}

export interface DiffReview {
  label: string;
  rows: DiffRow[];
  stats: DiffStats;
  /** Present only for a comparison that asks for no decision. */
  readonly?: true;
  /** Present only where no other version can be asked for. */
  canRegenerate?: false;
  /** Present only when it holds at least one mark. */
  risk?: RiskReport;
}
