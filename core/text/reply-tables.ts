/** Models like tables, also where a list was asked for. */
import { splitLines } from "./lines.ts";

export interface TableCell {
  /** The head of its column. */
  label: string;
  value: string;
}

/**
 * The lines with each row of a table in the form that `write` gives it. Columns that only count, and empty cells, are out.
 * Tables with other heads than `isRead` knows stay as they are.
 */
export function withoutTables(
  text: string,
  write: (row: readonly TableCell[]) => readonly string[],
  isRead: (head: readonly string[]) => boolean = () => true,
): string {
  let head: string[] | undefined;
  return splitLines(text)
    .flatMap((line) => {
      const cells = rowCells(line);
      if (!cells) head = undefined;
      const isHead = cells !== undefined && !head;
      head ??= cells?.map((cell) => cell.replaceAll("**", ""));
      if (!cells || !head || !isRead(head)) return [line];
      if (isHead || cells.every((cell) => /^:?-+:?$/.test(cell))) return [];
      const row = head.flatMap((label, at) => {
        const value = (cells[at] ?? "").replace(/^[—–-]+$/, "");
        // "1. 核心机制" is a name.
        const isCounted = COUNTING.includes(label) && !/^[0-9]+[.、．]\s*\S/.test(value);
        const isCount = isCounted || (!label && (at > 0 || /^[0-9]*$/.test(value)));
        return value && !isCount ? [{ label, value }] : [];
      });
      return row.length > 0 ? write(row) : [];
    })
    .join("\n");
}

const FIELD_COLUMN_RE = /^(?:标签|字段|项目?|属性|维度)$/;

/** The labels of a table of fields: "| 项目 | 内容 |". */
function isFieldHead(head: readonly string[]): boolean {
  return head.length === 2 && FIELD_COLUMN_RE.test(head[0] ?? "");
}

export function withTabledFields(text: string): string {
  return withoutTables(text, ([field, content]) => [`- ${field?.value}：${content?.value ?? ""}`], isFieldHead);
}

/** A column that names the rest of the row: without its head nothing is lost. */
const TOLD_RE = /^(?:内容|说明|描述|简介|介绍|关系|值|感受|意见)$/;

/** For documents: the pages that show them know no tables. One that `current` has is its author's, and stays. */
export function withListedRows(text: string, current = ""): string {
  const own = new Set(splitLines(current).map((line) => rowCells(line)?.join("|").replaceAll("**", "")));
  return withoutTables(
    text,
    (row) => [listedRow(row)],
    (head) => !own.has(head.join("|")),
  );
}

export function listedRow([name, ...parts]: readonly TableCell[]): string {
  const told = parts.map(({ label, value }) => (TOLD_RE.test(label) ? value : `${label} ${value}`));
  return `- ${name?.value}${told.length > 0 ? `：${told.join("；")}` : ""}`;
}

/** Tables as entries: "## 林舟" above "- 位置：祠堂", or "## 更新：林舟" where a cell holds one of the marks. */
export function withTabledEntries(text: string, marks: readonly string[] = []): string {
  return withoutTables(text, entryWriter(marks));
}

/** For rows in their order: several may tell of one entry, each of another field. */
export function entryWriter(marks: readonly string[]): (row: readonly TableCell[]) => string[] {
  let last = "";
  return (row) => {
    const mark = row.find(({ value }) => marks.includes(value));
    const cells = row.filter((cell) => cell !== mark);
    const at = cells.findIndex(({ label }) => FIELD_COLUMN_RE.test(label));
    const [field, content] = at < 0 ? [] : cells.slice(at);
    const fields = field ? [{ label: field.value, value: content?.value ?? "" }] : cells.slice(1);
    const heading = at === 0 || !cells[0] ? "" : `## ${mark ? `${mark.value}：` : ""}${cells[0].value}`;
    const isNew = heading !== "" && heading !== last;
    last = heading;
    return [...(isNew ? [heading] : []), ...fields.map(({ label, value }) => `- ${label}：${value}`)];
  };
}

const COUNTING: readonly string[] = ["#", "序号", "编号", "排名", "No.", "No"];

function rowCells(line: string): string[] | undefined {
  const row = line.trim();
  if (row.length < 3 || !row.startsWith("|") || !row.endsWith("|")) return undefined;
  return row
    .slice(1, -1)
    .split("|")
    .map((cell) => cell.trim());
}
