/**
 * The entries of a planner's reply below the titles that they were asked for. Models set the name of a person, a rule, a chapter
 * or a problem in bold, in a numbered list, or in a heading of their own.
 */
import { NUMERAL_PATTERN } from "../../text/chinese-number.ts";
import { withoutBold } from "../../text/generated-document.ts";
import { splitLines, writtenBelow } from "../../text/lines.ts";
import { withoutMark } from "../../text/list-marks.ts";
import { headingLevel, titleOf } from "../../text/reply-headings.ts";
import { trimEndOf } from "../../text/trim-end.ts";
import { ISSUE_WEIGHTS } from "./planner-tables.ts";

/** Its number, and the title behind it. */
export const CHAPTER_RE = new RegExp(`^#{1,4} 第\\s*(${NUMERAL_PATTERN})\\s*章[\\s：:·—-]*(.*)$`, "s");

export function withEntryTitles(text: string): string {
  return withIssueHeadings(withListedTitles(withNamedEntries(text)));
}

/** Sections of entries that are a line each: the label that begins such a line, and those of its further fields. */
const ENTRY_SECTIONS = [
  { title: "世界规则", label: "规则", fields: /^(?:代价|压力|张力|体感|社会后果|后果|钩子)/ },
  { title: "配角", label: "姓名", fields: /^(?:身份|功能|关系|弧光)/ },
];
const ENTRY_COUNT_RE = new RegExp(`^(?:世界规则|规则|配角)\\s?${NUMERAL_PATTERN}?\\s?[：:、.]`);

/**
 * "### 沈掌柜" or "1. **沈掌柜**" above his fields is "- 姓名：沈掌柜" with them below it. They stand there, too, when they come as
 * lines behind it.
 */
function withNamedEntries(text: string): string {
  const lines = splitLines(text);
  const linesBelow = writtenBelow(lines);
  let section: (typeof ENTRY_SECTIONS)[number] | undefined;
  let sectionLevel = 0;
  let indent = "";
  const written = lines.flatMap((line, at) => {
    const level = headingLevel(line);
    if (level > 0 && (level <= sectionLevel || !section)) {
      section = ENTRY_SECTIONS.find(({ title }) => line.includes(title));
      sectionLevel = level;
      indent = "";
      return line;
    }
    if (!section || !line.trim()) return line;
    const { label, fields } = section;
    const own = labelOf(line);
    if (own === label) {
      indent = "  ";
      return line;
    }
    const below = linesBelow[at] ?? "";
    const listed = /^\s/.test(below) ? withoutBold(LIST_TITLE_RE.exec(line)?.[1] ?? "") : "";
    // A rule is a sentence, in bold as well.
    const bold = boldTitle(line);
    const title = titleOf(line) || bold || (/[：:]./.test(listed) ? "" : listed);
    // "- 姓名：沈掌柜" below it: it is the name of a group, and as a heading it would end the section.
    if (title && labelOf(below) === label) return level > 0 ? [] : line;
    if (!title || !/^\s*(?:-|\d{1,2}\.|\*\*)/.test(below)) return fields.test(own) ? indent + line : line;
    indent = /^\s/.test(below) ? "" : "  ";
    return `- ${label}：${trimEndOf(title.replace(ENTRY_COUNT_RE, "").trim(), "：: ")}`;
  });
  return written.join("\n");
}

/** Whatever marks stand around it. */
function labelOf(line: string): string {
  return /^\s*(?:-\s?|\d{1,2}\.\s*)?(?:\*\*)?[【「]?([^：:；;】」*—–]*)/.exec(line)?.[1]?.trim() ?? "";
}

/** With a remark behind it: **沈掌柜**（药商） */
const BOLD_LINE_RE = /^\s*\*\*([^*]+\*\*(?:\s?[（(][^（()）]*[）)])?)[：:]?\s*$/;

function boldTitle(line: string): string {
  return withoutBold(BOLD_LINE_RE.exec(line)?.[1] ?? "").trim();
}

const LIST_TITLE_RE = /^(?:-|\d{1,2}\.)\s*(\S.*)$/s;
const NUMBERED_TITLE_RE = new RegExp(`^(?:候选|问题)\\s*${NUMERAL_PATTERN}`);

/** "- **候选 1**" above its indented fields is a heading, and so is every such title in a reply that has no others. */
function withListedTitles(text: string): string {
  const lines = splitLines(text);
  const headings = lines.filter((line) => line.startsWith("#"));
  // In a list of beats a chapter is a line of its own.
  const hasBeats = headings.some((line) => line.includes("节拍"));
  const isTitle = (title: string, label: string) =>
    NUMBERED_TITLE_RE.test(title) ||
    ((headings.length === 0 || label === "问题" || label === "为什么") && !/[：:]\s*\S/.test(title)) ||
    (label === "目标" && !hasBeats && CHAPTER_RE.test(`# ${title}`));
  return lines
    .map((line, at) => {
      const title = withoutBold(LIST_TITLE_RE.exec(line)?.[1] ?? "").trim();
      const next = lines[at + 1] ?? "";
      const bold = labelOf(next) === "目标" ? boldTitle(line) : "";
      if (CHAPTER_RE.test(`# ${bold}`)) return `### ${bold}`;
      if (!title || !/^\s+\S/.test(next)) return line;
      const label = withoutBold(next.split(/[：:]/, 1)[0] ?? "").replace(/^[\s-]+/, "");
      // Below the heading of an entry it is the name of a group.
      const isGroup = lines[at - 1]?.startsWith("###") && ["承诺", "问题"].includes(label);
      return !isGroup && (label === "承诺" || isTitle(title, label)) ? `### ${title}` : line;
    })
    .join("\n");
}

/** "问题 2：" in front of what is wrong. "## 问题" is the section. */
const ISSUE_COUNT_RE = /^问题\s*[0-9一二三四五六七八九十]+\s*(?:[：:、.]\s*|$)/;
/** How much it matters, in brackets or behind a dash. */
const WEIGHT_RE = new RegExp(
  `[（(【[]([^（()）【】[\\]]{0,12}(?:${ISSUE_WEIGHTS})[^（()）【】[\\]]{0,20})[）)】\\]]|[-–—·|｜]\\s?(${ISSUE_WEIGHTS})$`,
  "i",
);

const isIssuesTitle = (line: string) =>
  headingLevel(line) > 0 && /问题(?!\s*[0-9一二三四五六七八九十])/.test(titleOf(line));

/**
 * What a red team finds, each below a heading of its own: models set what is wrong in the heading, or in bold. Without the title
 * above them all, only the first would be found.
 */
function withIssueHeadings(text: string): string {
  let count = 0;
  let section = 2;
  /** The line before this one is the heading of an issue. */
  let isOpen = false;
  const lines = splitLines(text);
  const linesBelow = writtenBelow(lines);
  // Other replies give reasons, too, below titles of their own. Only a red team says 怎么改.
  const isTitled = !/怎么改|改法/.test(text) || lines.some(isIssuesTitle);
  const found = lines.flatMap((line, at) => {
    // What is wrong is a sentence, in bold as well.
    const written = titleOf(line) || withoutMark(boldTitle(withoutMark(line)));
    const [, bracketed, bare] = WEIGHT_RE.exec(written) ?? [];
    const weight = bracketed ?? bare;
    const title = written.replace(WEIGHT_RE, "").trim();
    const next = linesBelow[at] ?? "";
    const isCounted = ISSUE_COUNT_RE.test(title);
    const isProblemBelow = labelOf(next) === "问题" && !next.includes("为什么") && headingLevel(line) !== 2;
    const isIssue = title !== "" && (isCounted || isProblemBelow || ["为什么", "原因"].includes(labelOf(next)));
    const isWithin = isOpen && !isCounted && headingLevel(line) === 0;
    if (line.trim()) isOpen = isIssue;
    if (!isIssue) section = headingLevel(line) || section;
    // Below the heading of an issue it is the name of a group.
    if (!isIssue || (isWithin && isProblemBelow)) return line;
    const problem = title.replace(ISSUE_COUNT_RE, "");
    // As deep as the lines that it belongs to.
    const told = problem ? [`${/^\s*/.exec(next)?.[0] ?? ""}- 问题：${problem}`] : [];
    if (isWithin) return told;
    const opening = count > 0 || isTitled ? [] : [`${"#".repeat(section)} 问题与改法`];
    return [...opening, `${"#".repeat(section + 1)} 问题 ${++count}${weight ? `（${weight}）` : ""}`, ...told];
  });
  return found.join("\n");
}
