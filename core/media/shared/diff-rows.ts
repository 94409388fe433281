/**
 * Rows of a text diff as a page shows them: long unchanged runs folded, each line with its number, its sign and its
 * changed parts. The classes `d-line`, `d-gut`, `d-text`, `d-part` and `d-fold` are dressed by the diff stylesheet.
 */
import type { DiffRow, DiffSegment } from "../../text/diff/diff-types.ts";

/** A longer run of unchanged rows folds. */
const FOLD_MIN = 6;
/** Unchanged rows that stay visible at each end of a folded run. */
const KEEP_EDGE = 2;

type DiffItem =
  | { kind: "row"; row: DiffRow }
  /** The bar of one foldable run. `fold` counts the runs that can fold, from 0. */
  | { kind: "fold"; fold: number; open: boolean; hidden: number };

/** The rows in display order, each foldable run with its bar: folded, unless its number is among the opened. */
export function foldRows(rows: readonly DiffRow[], opened: ReadonlySet<number>): DiffItem[] {
  const items: DiffItem[] = [];
  const show = (from: number, to: number) => {
    for (const row of rows.slice(from, to)) items.push({ kind: "row", row });
  };
  let fold = 0;
  for (let start = 0; start < rows.length; ) {
    let end = start;
    while (rows[end]?.kind === "context") end++;
    if (end - start <= FOLD_MIN) {
      end = Math.max(end, start + 1);
      show(start, end);
    } else {
      const open = opened.has(fold);
      const hidden = end - start - 2 * KEEP_EDGE;
      if (!open) show(start, start + KEEP_EDGE);
      items.push({ kind: "fold", fold, open, hidden });
      show(open ? start : end - KEEP_EDGE, end);
      fold++;
    }
    start = end;
  }
  return items;
}

/** The new text that the rows were made from. */
export function newText(rows: readonly DiffRow[]): string {
  const lines: string[] = [];
  for (const row of rows) {
    if (row.kind === "change") lines.push(row.after.map(({ text }) => text).join(""));
    else if (row.kind !== "delete") lines.push(row.text);
  }
  return lines.join("\n");
}

/** One drawn line: one side of a row. */
export interface DiffLine {
  look: "same" | "old" | "new";
  /** One of the two sides of a changed line. */
  paired: boolean;
  number: number;
  segments: readonly DiffSegment[];
}

/** The lines that a row takes in a list: a changed row shows its old line above its new one. */
export function rowLines(row: DiffRow): DiffLine[] {
  switch (row.kind) {
    case "context":
      return [{ look: "same", paired: false, number: row.oldLine, segments: [{ kind: "equal", text: row.text }] }];
    case "add":
      return [{ look: "new", paired: false, number: row.newLine, segments: [{ kind: "equal", text: row.text }] }];
    case "delete":
      return [{ look: "old", paired: false, number: row.oldLine, segments: [{ kind: "equal", text: row.text }] }];
    case "change":
      return [
        { look: "old", paired: true, number: row.oldLine, segments: row.before },
        { look: "new", paired: true, number: row.newLine, segments: row.after },
      ];
  }
}

const SIGNS = { same: "", old: "−", new: "+" } as const;

/**
 * Draws a line: `d-line` with `d-same`, `d-old` or `d-new`, and `d-paired` on the sides of a changed line. In it the
 * gutter `d-gut` holds number and sign, and `d-text` the text, whose changed parts are `d-part`. `mark` may draw a
 * stretch of text its own way; it is told where in the line the stretch begins.
 */
export function drawDiffLine(line: DiffLine, mark?: (text: string, offset: number) => Iterable<Node | string>) {
  const element = document.createElement("div");
  element.className = `d-line d-${line.look}${line.paired ? " d-paired" : ""}`;
  const gutter = document.createElement("span");
  gutter.className = "d-gut";
  const sign = document.createElement("span");
  sign.className = "d-sign";
  sign.textContent = SIGNS[line.look];
  gutter.append(String(line.number), sign);
  const text = document.createElement("span");
  text.className = "d-text";
  let offset = 0;
  for (const segment of line.segments) {
    const parts = mark ? [...mark(segment.text, offset)] : [segment.text];
    offset += segment.text.length;
    if (segment.kind === "equal") {
      text.append(...parts);
    } else {
      const changed = document.createElement("span");
      changed.className = "d-part";
      changed.append(...parts);
      text.append(changed);
    }
  }
  element.append(gutter, text);
  return element;
}

/** The bar that opens or closes a folded run; `data-fold` holds the run's number. */
export function drawFoldBar({ fold, open, hidden }: Extract<DiffItem, { kind: "fold" }>): HTMLButtonElement {
  const bar = document.createElement("button");
  bar.type = "button";
  bar.className = open ? "d-fold open" : "d-fold";
  bar.dataset.fold = String(fold);
  bar.setAttribute("aria-expanded", String(open));
  bar.textContent = open ? "⌃ 收起未改动段" : `展开 ${hidden} 行未改动 ⌄`;
  return bar;
}
