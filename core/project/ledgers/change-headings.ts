/** How a model says what is to change: "## 更新：林舟" above the new text. Some set it on another level, or in bold alone. */
import { splitLines } from "../../text/lines.ts";
import { withPlainMark } from "../../text/list-marks.ts";
import { headingLevel, titleOf } from "../../text/reply-headings.ts";

export type ChangeOp = "update" | "add" | "remove";

export const CHANGE_VERBS: ReadonlyMap<string, ChangeOp> = new Map([
  ["更新", "update"],
  ["修改", "update"],
  ["新增", "add"],
  ["新出场", "add"],
  ["添加", "add"],
  ["移除", "remove"],
  ["退场", "remove"],
  ["删除", "remove"],
]);
const VERBS = [...CHANGE_VERBS.keys()].join("|");
const CHANGE_RE = new RegExp(`^(?:${VERBS})(?:伏笔|悬念)?\\s?[：:]\\s*\\S`);
const DRESSED_CHANGE_RE = new RegExp(`^【?(${VERBS})(?:人物|角色|设定|事件)?(?:】\\s?[：:]?|\\s?[：:])\\s*(?=\\S)`);
const PARTED_CHANGE_RE = new RegExp(`^(${VERBS})(?:人物|角色|设定|事件)?(?:\\s?[—–-]{1,2}|\\s)\\s*(?=[^\\s：:—–-])`);

const NOTED_CHANGE_RE = /^([^：:（(]+)[（(]已?(更新|修改|新增|新出场|添加)[）)]$/;

/**
 * 【更新】林舟, 更新人物：林舟 and, in a heading, 更新 林舟, 更新——林舟 and 林舟（更新） are 更新：林舟. In bold alone 新增 能力 is a
 * label.
 */
function changeTitle(line: string): string {
  const title = titleOf(line).replace(DRESSED_CHANGE_RE, "$1：");
  if (headingLevel(line) === 0) return title;
  return title.replace(PARTED_CHANGE_RE, "$1：").replace(NOTED_CHANGE_RE, (_, name, verb) => `${verb}：${name.trim()}`);
}

const BRACKETED_CHANGE_RE = new RegExp(`^\\s*【(?:${VERBS})(?:人物|角色|设定|事件)?】[^，。！？]{1,40}$`);

/** A list of changes that has no other marks than 【更新】林舟 begins with such a line. */
function withBracketedChanges(lines: readonly string[]): readonly string[] {
  const first = lines.find((line) => line.trim()) ?? "";
  if (!BRACKETED_CHANGE_RE.test(first) || lines.some((line) => headingLevel(line) > 0)) return lines;
  return lines.map((line) => (BRACKETED_CHANGE_RE.test(line) ? `## ${line.trim()}` : line));
}

const LISTED_CHANGE_RE = new RegExp(`^(?:-|\\d{1,2}\\.)\\s*(?:\\*\\*)?((?:${VERBS})(?:伏笔|悬念)?\\s?[：:].*)$`, "s");

/** "- **更新：林舟**" above his indented fields is such a heading, too. */
function withListedChanges(lines: readonly string[]): readonly string[] {
  let indent = "";
  return lines.map((line, at) => {
    if (/^\S/.test(line)) indent = "";
    const change = LISTED_CHANGE_RE.exec(withPlainMark(line))?.[1];
    const [, below = ""] = (change && /^(\s+)-/.exec(withPlainMark(lines[at + 1] ?? ""))) || [];
    if (!change || !below) return line.startsWith(indent) ? line.slice(indent.length) : line;
    indent = below;
    return `## ${change.replaceAll("**", "").trim()}`;
  });
}

/** The text with each of these headings as it was asked for. All others belong to the new text, and stay below them. */
export function withChangeHeadings(text: string): string {
  const written = withBracketedChanges(splitLines(text));
  // Below a heading such a line belongs to the new text.
  const isListed = !written.some((line) => headingLevel(line) > 0 && CHANGE_RE.test(changeTitle(line)));
  const lines = isListed ? withListedChanges(written) : written;
  const titles = lines.map((line) => (/更|改|增|添|移|删|退|新/.test(line) ? changeTitle(line) : ""));
  const levels = lines.flatMap((line, at) => (CHANGE_RE.test(titles[at] ?? "") ? headingLevel(line) : []));
  const level = levels.includes(2) || levels.length === 0 ? 2 : Math.min(...levels);
  const first = lines.findIndex((line, at) => CHANGE_RE.test(titles[at] ?? "") && headingLevel(line) === level);
  return lines
    .map((line, at) => {
      const title = titles[at] ?? "";
      const own = headingLevel(line);
      // Above the first of them there is no text that a deeper one could belong to.
      const isChange = own === level || (own > level && at < first) || (own === 0 && !levels.some(Boolean));
      if (CHANGE_RE.test(title) && isChange) return `## ${title}`;
      if (level === 2 || own === 0) return line;
      // What stands below them moves along.
      return level === 1 ? `#${line.trimStart()}` : line.trimStart().slice(Math.max(0, Math.min(own - 3, level - 2)));
    })
    .join("\n");
}

/**
 * The list of changes with all its headings on one level. Beside one as asked for, others may stand a level deeper or in bold
 * alone; what stands under them must not be taken for somebody else's.
 */
export function withEqualHeadings(text: string): string {
  const lines = withListedChanges(splitLines(text));
  // "**## 更新：林舟**"
  const plain = lines.map((line) => line.replace(/^\s*\*\*(#.*)\*\*$/, "$1"));
  const titles = plain.map(changeTitle).map((title) => (CHANGE_RE.test(title) ? title : ""));
  const isAsked = plain.some((line, at) => titles[at] && headingLevel(line) === 2);
  return isAsked ? lines.map((line, at) => (titles[at] ? `## ${titles[at]}` : line)).join("\n") : text;
}
