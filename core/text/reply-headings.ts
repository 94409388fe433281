/**
 * Headings as models write them: tight to their marks, in bold, numbered, in brackets, behind a picture, a level too high or
 * too low, or in bold alone. Whoever looks for a section looks for "## " and the words of its title.
 */
import { lettersOf } from "./letters.ts";
import { splitLines } from "./lines.ts";
import { listItem, withoutPictures } from "./list-marks.ts";
import { withoutClosingMarks } from "./markdown-sections.ts";
import { trimEndOf } from "./trim-end.ts";

interface ReplyHeading {
  level: number;
  title: string;
}

/** Tight to a single "#" there may be a number: "#1 期待". */
const HEADING_RE = /^ {0,3}(#{2,6}(?!#)|#(?=\s))\s*(\S.*)$/s;
/** A remark may stand behind the stars: **第二卷 收灯人**（4章） */
const BOLD_LINE_RE = /^\s*\*\*([^*]{1,40})\*\*(\s?[（(][^（()）*]{1,24}[）)])?[：:]?\s*$/;
const COUNT_RE =
  /^(?:[0-9]{1,2}\s?[.、．)）]|[一二三四五六七八九十]{1,3}\s?[、.．]|[（(][0-9一二三四五六七八九十]{1,3}[）)])\s*(?=[^0-9\s])/;

function plainTitle(written: string): string {
  const title = withoutClosingMarks(withoutPictures(written.replaceAll("**", "")));
  const open = trimEndOf(title, "：:").trim();
  return /^【([^【】]+)】$/.exec(open)?.[1]?.trim() || open;
}

function readHeading(line: string): ReplyHeading | undefined {
  const [, marks = "", text = ""] = HEADING_RE.exec(line) ?? [];
  const title = marks && plainTitle(text);
  return title ? { level: marks.length, title } : undefined;
}

/** The title that a line in bold is; "" for any other: for a sentence, and for marks such as 【第2卷：落】. */
function boldTitle(line: string): string {
  const [, written = "", remark = ""] = BOLD_LINE_RE.exec(line) ?? [];
  const title = written.trim();
  return /^[【=]|[，。！？]/.test(title.replace(/[（(][^（()）]*[）)]/g, "")) ? "" : plainTitle(title + remark);
}

/** 0 for a line that is no heading. */
export function headingLevel(line: string): number {
  return readHeading(line)?.level ?? 0;
}

/** The title that a line is, as a heading or in bold alone, without its number; "" for any other line. */
export function titleOf(line: string): string {
  const title = readHeading(line)?.title ?? boldTitle(line.replace(/^\s*[0-9]{1,2}\s?[.、．]\s*(?=\*\*)/, ""));
  return title.replace(COUNT_RE, "");
}

/**
 * "### 林舟" above a list about him as "- 林舟" with that list below it. `isEntry` knows him by the title and the
 * first line below.
 */
export function withTitlesInList(
  lines: readonly string[],
  isEntry: (title: string, below: string) => boolean,
): string[] {
  let isBelow = false;
  return lines.map((line, at) => {
    const title = titleOf(line);
    const below = listItem(lines[at + 1] || (lines[at + 2] ?? "")) ?? "";
    const isTitle = title !== "" && isEntry(title, below.replaceAll("**", ""));
    isBelow = isTitle || (isBelow && !title && (!line.trim() || listItem(line) !== undefined));
    if (isTitle) return `- ${title}`;
    return isBelow && line.trim() ? `  ${line}` : line;
  });
}

function formatHeading({ level, title }: ReplyHeading): string {
  return `${"#".repeat(Math.min(6, Math.max(1, level)))} ${title}`;
}

/** All lines, the headings among them in their plain form. */
export function withPlainHeadings(lines: readonly string[]): string[] {
  const headings = lines.map(readHeading);
  if (!headings.some(Boolean) && opensWithBoldTitle(lines)) {
    for (const [at, line] of lines.entries()) {
      const title = boldTitle(line);
      if (title) headings[at] = { level: 2, title };
    }
    // With nothing but a further title below it, the first is that of the whole.
    const [first = 0, second = 0] = headings.flatMap((heading, at) => (heading ? at : []));
    const top = headings[first];
    if (top && second > first && !lines.slice(first + 1, second).some((line) => line.trim())) top.level = 1;
  }
  const isCounted = (level: number) => {
    const titles = headings.flatMap((heading) => (heading?.level === level ? heading.title : []));
    // A single title may well begin with a number.
    return titles.length > 1 && titles.every((title) => COUNT_RE.test(title));
  };
  const counted = [1, 2, 3, 4, 5, 6].filter(isCounted);
  return lines.map((line, at) => {
    const heading = headings[at];
    if (!heading) return line;
    const { level, title } = heading;
    return formatHeading({ level, title: counted.includes(level) ? title.replace(COUNT_RE, "") : title });
  });
}

/** Further down a line in bold is somebody's emphasis. */
function opensWithBoldTitle(lines: readonly string[]): boolean {
  return lines
    .filter((line) => line.trim())
    .slice(0, 2)
    .some(boldTitle);
}

/** The words of a title alone: 卖点(民俗/规矩) is 卖点（民俗 / 规矩）. */
function titleWords(title: string): string {
  return lettersOf(title.replace(COUNT_RE, ""));
}

/**
 * Sections whose titles are known beforehand, as "## " and the very title. When a model set them all on another level, what
 * stands below them moves along; where one of them has its level, the others may be headings of their own.
 */
export function withKnownTitles(text: string, titles: readonly string[]): string {
  const known = new Map(titles.map((title) => [titleWords(title), title]));
  known.delete("");
  const find = (title: string) =>
    known.get(titleWords(title)) ?? known.get(titleWords(title.replace(/[（(][^（()）]*[）)]$/, "")));
  const lines = splitLines(text);
  const headings = lines.map(readHeading);
  const found = headings.map((heading) => heading && find(heading.title));
  const levels = headings.flatMap((heading, at) => (heading && found[at] ? heading.level : []));
  const level = levels.includes(2) || levels.length === 0 ? 2 : Math.min(...levels);
  const first = found.findIndex(Boolean);
  return lines
    .map((line, at) => {
      const heading = headings[at];
      if (heading && heading.level <= level && found[at]) return `## ${found[at]}`;
      // Above the first of them there is the title of the whole.
      const moved = at < first ? 1 : (heading?.level ?? 0) + 2 - level;
      if (heading) return level === 2 ? line : formatHeading({ ...heading, level: moved });
      const title = find(boldTitle(line));
      return title && !found.includes(title) ? `## ${title}` : line;
    })
    .join("\n");
}
