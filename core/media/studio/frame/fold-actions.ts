/**
 * The top bar's buttons as data: what doesn't have to stand in the bar goes into its last menu, so that a view shows its
 * title, its main action and one menu.
 */
import type { ControlData } from "./controls.ts";

export interface BarAction {
  kind: "action";
  label: string;
  action: string;
  data?: ControlData;
  primary?: boolean;
  disabled?: boolean;
  title?: string;
  /** Leads out of the view, or belongs so much to it that it never folds. */
  pinned?: boolean;
}

export interface BarNote {
  kind: "note";
  text: string;
}

export interface BarGroup {
  kind: "group";
  label: string;
  entries: (BarPiece | BarNote)[];
  disabled?: boolean;
  title?: string;
  pinned?: boolean;
}

export type BarPiece = BarAction | BarGroup;

interface FoldedBar {
  /** What stays in the bar. */
  shown: BarPiece[];
  /** What the last menu holds of it. */
  folded: BarPiece[];
}

const withoutSign = (label: string) => label.replace(/[▾⋯]+$/, "").trim();

/** A single one that could fold stays: behind the menu's button it would gain no room. */
export function foldActions(pieces: readonly BarPiece[]): FoldedBar {
  const canFold = (piece: BarPiece) => !piece.pinned && !(piece.kind === "action" && piece.primary);
  if (pieces.filter(canFold).length < 2) return { shown: [...pieces], folded: [] };
  return { shown: pieces.filter((piece) => !canFold(piece)), folded: pieces.filter(canFold).map(asEntry) };
}

function asEntry(piece: BarPiece): BarPiece {
  const label = withoutSign(piece.label);
  if (piece.kind === "action") return { ...piece, label };
  const entries = piece.entries.map((entry) =>
    entry.kind === "action" && piece.disabled ? { ...entry, disabled: true } : entry,
  );
  return { ...piece, label, entries };
}
