/** Rows of a table and fields of a list say the same. What a reply gives in one form goes into the author's text in the other. */
import { closestFinder } from "../../text/old-versions.ts";

export const isRow = (line: string): boolean => /^\s*\|/.test(line);

const cellsOf = (row: string): string[] => {
  const [, ...cells] = row.trimEnd().replace(/\|$/, "").split("|");
  return cells.map((cell) => cell.trim());
};

/** "| 铜 | 一 | 旧 |" as "- 铜：一，旧". */
export function fieldOfRow(row: string): string {
  const [name = "", ...cells] = cellsOf(row);
  return `- ${name}：${cells.filter(Boolean).join("，")}`;
}

/** "- 油票：50 灯钱": of several cells it changes the one that has such words. What is new to all of them joins the last. */
export function rowWithValue(row: string, value: string): string {
  const [, ...cells] = cellsOf(row);
  if (cells.length < 2) return withCells(row, [value]);
  const closest = closestFinder(cells);
  const next = [...cells];
  for (const clause of clausesOf(value)) {
    if (cells.includes(clause)) continue;
    const at = closest(clause) ?? cells.length - 1;
    const isChange = closest(clause) !== undefined && next[at] === cells[at];
    next[at] = isChange ? clause : [next[at], clause].filter(Boolean).join("，");
  }
  return withCells(row, next);
}

/** One more row of the same table, with a clause in each cell as far as they go. */
export function newRow(like: string, name: string, value: string): string {
  const [, ...cells] = cellsOf(like);
  const clauses = cells.length > 1 ? clausesOf(value) : [value];
  const last = cells.length - 1;
  return withCells(
    like,
    cells.map((_, at) => clauses.slice(at, at < last ? at + 1 : undefined).join("，")),
    name,
  );
}

const clausesOf = (value: string): string[] => value.split(/[，,；;]/).flatMap((clause) => clause.trim() || []);

function withCells(row: string, cells: readonly string[], name = cellsOf(row)[0] ?? ""): string {
  const [indent = "", ...old] = row.split("|");
  const text = [name, ...cells].map((cell) => cell.replaceAll("|", "｜"));
  const written = old.map((cell, at) => {
    const next = text[at];
    if (next === undefined || next === cell.trim()) return cell;
    return cell.trim() ? cell.replace(/\S.*\S|\S/, () => next) : ` ${next} `;
  });
  return [indent, ...written].join("|");
}
