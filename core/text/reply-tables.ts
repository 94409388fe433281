/** Models like tables, also where a list was asked for. */
import { splitLines } from "./lines.ts";

export interface TableCell {
  /** The head of its column. */
  label: string;
  value: string;
}

/** The lines with each row of a table in the form that `write` gives it. Columns that only count, and empty cells, are out. */
export function withoutTables(text: string, write: (row: readonly TableCell[]) => readonly string[]): string {
  let head: string[] | undefined;
  return splitLines(text)
    .flatMap((line) => {
      const cells = rowCells(line);
      if (!cells) head = undefined;
      if (!cells || cells.every((cell) => /^:?-+:?$/.test(cell))) return cells ? [] : [line];
      if (!head) {
        head = cells.map((cell) => cell.replaceAll("**", ""));
        return [];
      }
      const row = head.flatMap((label, at) => {
        const value = cells[at] ?? "";
        return value && !COUNTING.includes(label) ? [{ label, value }] : [];
      });
      return row.length > 0 ? write(row) : [];
    })
    .join("\n");
}

const COUNTING: readonly string[] = ["", "#", "序号", "编号", "排名", "No.", "No"];

function rowCells(line: string): string[] | undefined {
  const row = line.trim();
  if (row.length < 3 || !row.startsWith("|") || !row.endsWith("|")) return undefined;
  return row
    .slice(1, -1)
    .split("|")
    .map((cell) => cell.trim());
}
