/** What a text diff is made of. The host computes it, the diff and candidates pages draw it. */

export type SegmentKind = "equal" | "delete" | "insert";

export interface DiffSegment {
  kind: SegmentKind;
  text: string;
}

/** One displayed row. Line numbers start at 1; a side without a line has null. */
export type DiffRow =
  | { kind: "context"; oldLine: number; newLine: number; text: string }
  | { kind: "add"; oldLine: null; newLine: number; text: string }
  | { kind: "delete"; oldLine: number; newLine: null; text: string }
  | { kind: "change"; oldLine: number; newLine: number; before: DiffSegment[]; after: DiffSegment[] };

/** Words are non-blank characters. */
export interface DiffStats {
  addedWords: number;
  deletedWords: number;
  addedLines: number;
  deletedLines: number;
  changedLines: number;
}

export interface TextDiff {
  rows: DiffRow[];
  stats: DiffStats;
}
