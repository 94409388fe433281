/**
 * Finds the parts of a report that a model wrote about a successful book. Models number their headings, put remarks
 * behind them and make labels bold: none of it keeps a part from being found.
 */

import { type ChapterProfileId, chapterProfileOf } from "../../craft/genre/genre-matching.ts";
import { replyLines } from "../../text/generated-document.ts";
import { splitLines } from "../../text/lines.ts";
import { listItem, withoutMark } from "../../text/list-marks.ts";

/** The section on what drives the book and how it pays off, by the kind of book. */
const PAYOFF_SECTION_TITLES: Readonly<Record<ChapterProfileId, string>> = {
  power: "金手指与爽点结构",
  emotion: "情感钩子与情绪结构",
  suspense: "核心悬念与兑现结构",
  literary: "核心张力与处境结构",
  infinite: "核心规则与兑现结构",
  folk: "规矩与兑现结构",
  history: "局势与兑现结构",
  ensemble: "势力与格局结构",
  scifi: "核心设定与未知结构",
  realistic: "核心钩子与处境结构",
};

export const TEARDOWN_SECTIONS = {
  positioning: "题材定位与差异化",
  payoff: PAYOFF_SECTION_TITLES.power,
  opening: "黄金三章与卖点",
  inspirations: "可借鉴灵感清单",
  plot: "情节结构拆解",
  avoid: "不建议模仿",
  uncertain: "还不确定的地方",
  timeline: "读者知道的和角色知道的",
} as const;

/** Those of the list of current books. */
export const HOT_LIST_SECTIONS = { overview: "榜单速览", books: "热门书目" } as const;

const SECTION_TITLES: readonly string[] = [TEARDOWN_SECTIONS, PAYOFF_SECTION_TITLES, HOT_LIST_SECTIONS].flatMap(
  (sections) => Object.values(sections),
);

/** Without one of the first four a report is of little use; the others may be missing. */
const REQUIRED_SECTIONS = 4;

export const INSPIRATIONS_MAX = 12;

/** What a report says where its sources are silent. */
export const NOT_MENTIONED = "资料未提及";

/** "" for a value that says it knows nothing, perhaps in the quotes in which models were told to write it, or in brackets. */
export function mentionedText(value: string): string {
  return value.replace(/^[「『“"（(]+/, "").startsWith(NOT_MENTIONED) ? "" : value;
}

export function teardownPayoffSectionTitle(genre: string): string {
  return PAYOFF_SECTION_TITLES[chapterProfileOf(genre)];
}

/** The lines of a report, without the stars of bold text. Who learns a secret when may stand below it. */
export function reportLines(text: string): string[] {
  return replyLines(text, { between: "｜", standsAlone: (line) => /^秘密\s?[：:]\s?\S/.test(line) });
}

export function isMarkdownHeading(line: string): boolean {
  return /^#{1,6}\s*[^\s#]/.test(line.trimStart());
}

/** A heading without its marks, its number and the remark in brackets behind it. */
function cleanHeadingText(line: string): string {
  const text = line
    .trim()
    .replace(/^[#\s]+/, "")
    .replace(/^(?:[一二三四五六七八九十]+[、.．]|\d{1,3}[、．.)])\s*/, "")
    .replace(/[（(][^（()）]*[）)]$/, "");
  return text.replaceAll("\u3000", " ").trim();
}

/** The first heading of exactly this title, else the first that contains it; -1 when there is none. */
export function findHeadingLine(lines: readonly string[], title: string): number {
  const headings = lines.flatMap((line, at) => (isMarkdownHeading(line) ? { at, text: cleanHeadingText(line) } : []));
  const heading = headings.find(({ text }) => text === title) ?? headings.find(({ text }) => text.includes(title));
  return heading?.at ?? -1;
}

/** What stands below the heading, without the marks of the headings within; "" without such a heading. */
export function sectionText(lines: readonly string[], ...titles: string[]): string {
  for (const title of titles) {
    const heading = findHeadingLine(lines, title);
    if (heading < 0) continue;
    const next = lines.findIndex((line, at) => at > heading && endsSection(line, lines[heading]));
    return lines
      .slice(heading + 1, next < 0 ? undefined : next)
      .map((line) => (isMarkdownHeading(line) ? cleanHeadingText(line) : line))
      .join("\n")
      .trim();
  }
  return "";
}

/** Models group long lists: a deeper heading belongs to the section, unless it is the title of another one. */
export function endsSection(line: string, opening = ""): boolean {
  if (!isMarkdownHeading(line)) return false;
  const [title, own] = [cleanHeadingText(line), cleanHeadingText(opening)];
  const isAnother = SECTION_TITLES.some((name) => title.includes(name) && !own.includes(name));
  return isAnother || markCount(line) <= markCount(opening);
}

function markCount(heading: string): number {
  return /^\s*(#*)/.exec(heading)?.[1]?.length ?? 0;
}

export function payoffSectionText(lines: readonly string[]): string {
  return sectionText(lines, ...Object.values(PAYOFF_SECTION_TITLES));
}

/** An idea of a report without the marks of its list and of bold text. */
export function plainIdea(line: string): string {
  return withoutMark(withoutMark(line.replaceAll("**", "")));
}

export function teardownInspirationItems(lines: readonly string[]): string[] {
  const items = splitLines(sectionText(lines, TEARDOWN_SECTIONS.inspirations)).map(listItem);
  return items.flatMap((item = "") => mentionedText(item) || []).slice(0, INSPIRATIONS_MAX);
}

export function missingTeardownSections(report: string): string[] {
  return missingSections(report, Object.values(TEARDOWN_SECTIONS).slice(0, REQUIRED_SECTIONS));
}

export function missingOptionalTeardownSections(report: string): string[] {
  return missingSections(report, Object.values(TEARDOWN_SECTIONS).slice(REQUIRED_SECTIONS));
}

function missingSections(report: string, titles: readonly string[]): string[] {
  const lines = reportLines(report);
  const namesOf = (title: string) =>
    title === TEARDOWN_SECTIONS.payoff ? Object.values(PAYOFF_SECTION_TITLES) : [title];
  return titles.filter((title) => namesOf(title).every((name) => findHeadingLine(lines, name) < 0));
}

/** The book's main genre, from the first line that names it. */
export function extractTeardownGenre(report: string): string {
  const lines = reportLines(report);
  return firstGenre(lines, "题材") || firstGenre(lines, "赛道与标签");
}

function firstGenre(lines: readonly string[], label: string): string {
  const line = lines.find((text) => text.includes(label)) ?? "";
  return mainGenre(line.slice(line.indexOf(label)).split(/[：:]/).slice(1).join("："));
}

/** The first of several genres: a list may call a book "都市异能/重生" where its report says "都市异能". */
export function mainGenre(text: string): string {
  const names = text.split(/[／/、，,·｜|]/).map((name) => name.trim());
  return names.find(Boolean) ?? "";
}
