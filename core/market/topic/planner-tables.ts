/** The tables of a planner's reply, each row in the form in which its entry was asked for. */
import { NUMERAL_PATTERN } from "../../text/chinese-number.ts";
import { type TableCell, withoutTables } from "../../text/reply-tables.ts";

const CHAPTER_RE = new RegExp(`^第?\\s*(${NUMERAL_PATTERN})\\s*章?(?:[\\s：:·—-]+(.+))?$`, "s");
export const ISSUE_WEIGHTS = "blocker|major|minor|阻断|致命|重要|严重|次要|轻微";
const WEIGHT_RE = new RegExp(`^(?:${ISSUE_WEIGHTS})$`, "i");
const COUNT_RE = /^(?:问题)?\s*[0-9]+$/;
/** What the first of an entry's parts is called, by the head of its column. */
const ENTRY_COLUMNS = [
  [/章/, ""],
  [/^规则|世界规则/, "规则"],
  [/姓名|名字|配角|人物|角色/, "姓名"],
] as const;

export function withoutPlannerTables(reply: string): string {
  let issues = 0;
  return withoutTables(withoutComparisons(reply), (row) => {
    const [name, ...parts] = row;
    const hasPart = (...labels: readonly string[]) => parts.some(({ label }) => labels.includes(label));
    if (hasPart("怎么改")) return issueLines(row, ++issues);
    if (hasPart("状态") || name?.value.startsWith("候选")) return [`### ${name?.value}`, ...parts.map(fieldOf)];
    // A verdict and its reason have labels that nobody asked for.
    const column = parts.length > 1 && ENTRY_COLUMNS.find(([head]) => head.test(name?.label ?? ""));
    if (!name || !column) return [`- ${name?.value}：${parts.map(({ value }) => value).join("——")}`];
    // Where it promises something, the chapter is one of the opening.
    if (!column[1] && parts.some(({ label }) => label.includes("承诺"))) {
      return [`## ${chapterOf(name.value).replace(/（(.+)）$/, " $1")}`, ...parts.map(fieldOf)];
    }
    const opening = column[1] ? `${column[1]}：${name.value}；` : `${chapterOf(name.value)}：`;
    return [`- ${opening}${parts.map(({ label, value }) => `${label}：${value}`).join("；")}`];
  });
}

const COMPARED_RE = new RegExp(`^(?:候选\\s*${NUMERAL_PATTERN}|第\\s*${NUMERAL_PATTERN}\\s*章|主角|对手)`);
const isComparison = ([, ...heads]: readonly string[]) =>
  heads.length > 1 && heads.every((head) => COMPARED_RE.test(head));

/** A table with a column for each candidate or chapter: they come one below the other. */
function withoutComparisons(reply: string): string {
  const entries = new Map<string, string[]>();
  withoutTables(
    reply,
    ([field, ...cells]) => {
      for (const { label, value } of cells) {
        entries.set(label, [...(entries.get(label) ?? []), `- ${field?.value}：${value}`]);
      }
      return [];
    },
    isComparison,
  );
  const lines = [...entries].flatMap(([title, fields]) => [`## ${title}`, ...fields]);
  return withoutTables(reply, () => lines.splice(0), isComparison);
}

const fieldOf = ({ label, value }: TableCell) => `- ${label}：${value}`;

/** "### 问题 2（major）" above what is wrong, why, and what to do. */
function issueLines(row: readonly TableCell[], count: number): string[] {
  const weight = row.find(({ value }) => WEIGHT_RE.test(value));
  const parts = row.filter((cell) => cell !== weight && !COUNT_RE.test(cell.value));
  return [`### 问题 ${count}${weight ? `（${weight.value}）` : ""}`, ...parts.map(fieldOf)];
}

function chapterOf(text: string): string {
  const [, number, title] = CHAPTER_RE.exec(text) ?? [];
  return number ? `第 ${number} 章${title ? `（${title}）` : ""}` : text;
}
