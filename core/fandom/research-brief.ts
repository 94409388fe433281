/**
 * The brief that research on a source work leaves in the materials: facts, one a line, which all later requests share.
 * The author may write it himself.
 */
import { maskMaterialHeaders } from "../../src/platform/book/materials.ts";
import { parseJsonRecord } from "../text/json-record.ts";
import { splitLines } from "../text/lines.ts";
import { headingSpans, sectionTitle } from "../text/markdown-sections.ts";
import { removeSections } from "../text/section-edits.ts";
import { estimateTokens, headByTokens, leastDropped } from "../text/token-budget.ts";

export interface ResearchBrief {
  /** The source work that it was made for; "" when it doesn't say. */
  source: string;
  origin: "search" | "manual";
  /** ISO time; "" when unknown. */
  savedAt: string;
  brief: string;
}

const DOUBT_SECTION = "检索存疑";
const MIN_FACTS = 3;
const MARKER = "novel-research:";

/** What all requests for an archive share has to leave room for the rest of them. */
const RESEARCH_BRIEF_MAX_TOKENS = 8192;
/** An author may paste a whole encyclopedia into sections that are never shortened: no model takes that. */
const BRIEF_HARD_LIMIT_TOKENS = 32_768;

const SECTION_EXAMPLES = [
  ["原著信息", "- 原作者：… / - 体裁：… / - 通行译名：…"],
  ["势力与阵营", "- 势力名：头目与关键成员"],
  ["关键设定", "- 力量体系名：一句话内容"],
  ["关键剧情节点", "- 事件名：参与者与结果（第几卷/哪个篇章）"],
] as const;

/** What may go when a brief is too long, the most dispensable section first, and how many lines of it stay. */
const SHORTENED = [
  ["关键剧情节点", 0],
  ["关键设定", 1],
  ["势力与阵营", 1],
] as const;

/** The whole file. None of the brief's lines may decide what the materials use it for. */
export function renderResearchBrief({ brief, ...about }: ResearchBrief): string {
  return [
    "# 原作检索底稿",
    "",
    markerLine(about),
    "",
    "> 这是同人档案生成时使用的原作资料底稿，不是写作素材：请不要在文件里加「触发词：」行",
    "> （素材箱的触发词会把它注入正文）。重新生成原作档案时会优先复用它，省掉一次联网检索；",
    "> 想强制重查，可在生成时选「重新联网检索」，或直接删除本文件。",
    "",
    maskMaterialHeaders(brief.trim()),
    "",
  ].join("\n");
}

/** The file that an author without web search fills in himself. */
export function researchBriefTemplate(source: string): string {
  const sections = SECTION_EXAMPLES.flatMap(([title, example]) => [`## ${title}`, "", `<!-- 例：${example} -->`, ""]);
  return [
    "# 原作检索底稿",
    "",
    markerLine({ source, origin: "manual", savedAt: "" }),
    "",
    "> 把你在网上查到的原作资料粘贴到下面（任选小节，至少 3 条以「- 」开头的事实行），",
    "> 保存后重新生成原作档案即可复用。不要加「触发词：」行——那是素材注入的开关。",
    "",
    ...sections,
    `## ${DOUBT_SECTION}`,
    "",
    "<!-- 查不到的条目写这里；没有可留空 -->",
    "",
  ].join("\n");
}

function markerLine({ source, origin, savedAt }: Omit<ResearchBrief, "brief">): string {
  const json = JSON.stringify({ source: source.trim(), origin, savedAt });
  // A title with an arrow in it would end the comment.
  return `<!-- ${MARKER} ${json.replaceAll(">", "\\u003e")} -->`;
}

/** Undefined for a blank text. */
export function parseResearchBrief(text: string): ResearchBrief | undefined {
  if (!text.trim()) return undefined;
  const marker = findMarker(text);
  const stored = marker ? (parseJsonRecord(marker.json) ?? {}) : {};
  const textOf = (member: unknown) => (typeof member === "string" ? member : "");
  return {
    source: textOf(stored.source).trim(),
    origin: stored.origin === "search" ? "search" : "manual",
    savedAt: textOf(stored.savedAt),
    brief: stripBriefPreamble(marker ? text.slice(marker.end) : text),
  };
}

/** The comment in which the program notes what a brief is about. */
function findMarker(text: string): { json: string; end: number } | undefined {
  for (let start = text.indexOf("<!--"); start >= 0; start = text.indexOf("<!--", start + 4)) {
    const end = text.indexOf("-->", start);
    if (end < 0) return undefined;
    const comment = text.slice(start + 4, end).trim();
    if (comment.startsWith(MARKER)) return { json: comment.slice(MARKER.length), end: end + 3 };
  }
  return undefined;
}

/** Without the title and the notes to the reader that stand above the facts. */
function stripBriefPreamble(text: string): string {
  const lines = splitLines(text);
  const first = lines.findIndex((line) => line.trim() && !/^(?:>|#\s)/.test(line.trim()));
  return first < 0 ? "" : lines.slice(first).join("\n").trim();
}

/** Enough facts to write by. What research could not confirm is no fact. */
export function isResearchBriefUsable(brief: string): boolean {
  let facts = 0;
  let inDoubt = false;
  for (const line of splitLines(brief)) {
    const written = line.trim();
    const title = sectionTitle(written);
    if (title !== null) inDoubt = title === DOUBT_SECTION;
    else if (!inDoubt && /^-\s+\S/.test(written) && !/^-\s+条目\s*[：:]/.test(written)) facts++;
  }
  return facts >= MIN_FACTS;
}

interface BriefSection {
  /** "" for facts that stand above the first heading. */
  title: string;
  lines: string[];
}

/** Without blank lines. Above the first heading only facts count: an author pastes them where the template says so. */
export function splitBriefSections(brief: string): BriefSection[] {
  const sections: BriefSection[] = [{ title: "", lines: [] }];
  for (const written of splitLines(brief)) {
    const line = written.trim();
    const title = sectionTitle(line);
    if (title !== null) sections.push({ title, lines: [] });
    else if (line && (sections.length > 1 || /^-\s/.test(line))) sections.at(-1)?.lines.push(line);
  }
  return sections.filter(({ title, lines }) => title || lines.length > 0);
}

/** What research could not confirm, a line each. */
export function researchBriefDoubtLines(brief: string): string[] {
  return splitBriefSections(brief)
    .filter(({ title }) => title === DOUBT_SECTION)
    .flatMap(({ lines }) => lines.filter((line) => /^-\s*\S/.test(line) && !/^-\s*无$/.test(line)));
}

/** The text without what research could not confirm. */
export function stripDoubtSection(text: string): string {
  return removeSections(
    text,
    headingSpans(text).filter(({ heading }) => heading === DOUBT_SECTION),
  );
}

export function trimResearchBrief(
  brief: string,
  budget = RESEARCH_BRIEF_MAX_TOKENS,
): { markdown: string; trimmed: boolean } {
  const text = brief.trim();
  if (estimateTokens(text) <= budget) return { markdown: text, trimmed: false };
  const sections = splitBriefSections(text);
  const isDivided = sections.some(({ title }) => title);
  const shortened = isDivided ? shortenSections(sections, budget) : text;
  const markdown = headByTokens(shortened, BRIEF_HARD_LIMIT_TOKENS);
  return { markdown, trimmed: isDivided || markdown !== text };
}

function shortenSections(sections: readonly BriefSection[], budget: number): string {
  const removable = SHORTENED.flatMap(([title, staying]) =>
    sections
      .filter((section) => section.title === title)
      .reverse()
      .map((section) => ({ section, count: Math.max(0, section.lines.length - staying) })),
  );
  const render = (dropped: number) => {
    const lengths = new Map<BriefSection, number>();
    let left = dropped;
    for (const { section, count } of removable) {
      const going = Math.min(left, count);
      left -= going;
      lengths.set(section, section.lines.length - going);
    }
    return sections
      .map((section) => ({ ...section, lines: section.lines.slice(0, lengths.get(section)) }))
      .filter(({ title, lines }) => lines.length > 0 || title === DOUBT_SECTION)
      .map(({ title, lines }) => [...(title ? [`## ${title}`] : []), ...lines].join("\n"))
      .join("\n\n");
  };
  const all = removable.reduce((sum, { count }) => sum + count, 0);
  return render(leastDropped(all, budget, render));
}
