/** "premise.md", the book's creative brief: one "## " section per aspect and the planned number of chapters. */

import { normalizeNewlines, splitLines } from "../../text/lines.ts";
import { dropPlaceholderLines, headingSpans, type SectionSpan, sectionTitle } from "../../text/markdown-sections.ts";
import { insertSection, replaceSection, replaceSectionBody, sectionBody } from "../../text/section-edits.ts";

export interface Premise {
  summary: string;
  genre: string;
  storyShape: string;
  conflict: string;
  hook: string;
  audience: string;
  theme: string;
  tone: string;
  protagonist: string;
  pov: string;
  directives: string;
  /** 0 when the section is missing or holds no plain number. */
  chapterCount: number;
  /** What the section says when no number could be read from it, so that a warning can name it. */
  chapterCountRaw?: string;
}

export type PremiseField = Exclude<keyof Premise, "chapterCount" | "chapterCountRaw">;

/** Section title → field, in the order of the document. */
export const PREMISE_SECTION_KEYS: ReadonlyMap<string, PremiseField> = new Map<string, PremiseField>([
  ["一句话简介", "summary"],
  ["题材", "genre"],
  ["故事形状", "storyShape"],
  ["核心冲突", "conflict"],
  ["卖点（金手指）", "hook"],
  ["目标读者", "audience"],
  ["主题", "theme"],
  ["基调", "tone"],
  ["主角", "protagonist"],
  ["叙事人称", "pov"],
  ["写作口径", "directives"],
]);

/** Titles under which genre templates ask for the hook. */
export const PREMISE_HOOK_ALIASES: readonly string[] = [
  "卖点",
  "核心卖点",
  "情感钩子",
  "卖点（情感钩子）",
  "卖点（核心卖点）",
  "卖点（核心悬念）",
  "卖点（核心看点）",
  "卖点（核心张力）",
  "卖点（核心设定）",
  "卖点（核心规则）",
  "卖点（群像 / 势力）",
  "卖点（民俗 / 规矩）",
  "卖点（民俗/规矩）",
  "卖点（群像/势力）",
  "核心悬念",
  "核心看点",
  "核心张力",
  "核心规则",
  "核心设定",
];

const PLANNED_CHAPTERS_HEADING = "计划章数";
/** Every title that a section of the brief may have. */
export const PREMISE_TITLES: readonly string[] = [
  ...PREMISE_SECTION_KEYS.keys(),
  ...PREMISE_HOOK_ALIASES,
  PLANNED_CHAPTERS_HEADING,
];
/** The heading may carry the number itself: "## 计划章数：120". */
const PLANNED_CHAPTERS_INLINE_RE = /^计划章数\s*[：:](.*)$/s;
/** Planned chapters of a book whose premise gives no number. */
export const DEFAULT_PLANNED_TOTAL = 60;

/** What a new premise asks for in an empty section. Such a line counts as empty wherever the premise is read. */
export const PREMISE_PLACEHOLDERS: Readonly<Record<PremiseField, string>> = {
  summary: "（用一两句话概括这本书讲了什么）",
  genre: "（比如：历史战争、仙侠、科幻、悬疑）",
  storyShape: "（全书情绪曲线的整体形状，比如：斩妖除魔、探险寻宝、白手起家；不确定可留空，生成大纲时会推荐）",
  conflict: "（主角想要什么？什么在阻止他？）",
  hook: "（这本书最吸引人的核心设定/悬念/情感钩子是什么）",
  audience: "（这本书主要写给谁看，比如：喜欢升级流的年轻读者）",
  theme: "（这本书想表达的核心思想）",
  tone: "（比如：冷峻、热血、轻松、压抑）",
  protagonist: "（主角的姓名、身份与一句话性格）",
  pov: "（比如：第三人称限知视角，全程跟随主角）",
  directives: "（可选，一行一项：平台：番茄 / 起点；关系线：有CP / 无CP；明暗：偏亮 / 偏暗。留空按通用口径）",
};

const PLACEHOLDER_TEXTS: ReadonlySet<string> = new Set(Object.values(PREMISE_PLACEHOLDERS));

const PREMISE_GUIDE =
  "> 本文件是全书所有生成内容的唯一依据：世界观、人物、故事主线、大纲与章节正文都从这里取材。请按「世界观 → 人物 → 故事主线 → 大纲」的顺序生成，并在动笔前填好下面各节。";

export function premiseFieldOf(title: string): PremiseField | null {
  return PREMISE_SECTION_KEYS.get(title) ?? (PREMISE_HOOK_ALIASES.includes(title) ? "hook" : null);
}

export function parsePremise(text: string): Premise {
  const premise: Premise = { ...emptyFields(), chapterCount: 0 };
  let field: PremiseField | "chapterCount" | null = null;
  let body: string[] = [];
  const close = () => {
    if (field === "chapterCount") {
      const written = body.join("\n").trim();
      premise.chapterCount = parsePlannedChapterCount(written);
      // A later section counts alone: it also settles what an earlier one left unreadable.
      delete premise.chapterCountRaw;
      if (written && premise.chapterCount === 0) premise.chapterCountRaw = written;
    } else if (field) {
      premise[field] = dropPlaceholderLines(body, PREMISE_PLACEHOLDERS[field]);
    }
  };
  for (const line of splitLines(text)) {
    const title = sectionTitle(line);
    if (title === null) {
      body.push(line);
      continue;
    }
    close();
    const inlineCount = PLANNED_CHAPTERS_INLINE_RE.exec(title)?.[1]?.trim();
    body = inlineCount ? [inlineCount] : [];
    field = title === PLANNED_CHAPTERS_HEADING || inlineCount !== undefined ? "chapterCount" : premiseFieldOf(title);
  }
  close();
  return premise;
}

function emptyFields(): Record<PremiseField, string> {
  const fields = [...PREMISE_SECTION_KEYS.values()].map((field) => [field, ""]);
  return Object.fromEntries(fields) as Record<PremiseField, string>;
}

/** The first line that is a plain number once the words around it are gone; 0 when there is none. */
export function parsePlannedChapterCount(text: string): number {
  const count = splitLines(text)
    .map(cleanPlannedCount)
    .find((line) => /^[1-9][0-9]*$/.test(line));
  return Number(count ?? 0);
}

/** "全书共１２０章。" → "120". What can't be read as one number stays as it is. */
function cleanPlannedCount(line: string): string {
  const digits = line.replace(/[０-９]/g, (digit) => String.fromCharCode(digit.charCodeAt(0) - 0xfee0));
  const bare = digits.replace(/大约|大概|总共|全书|约|共|章/g, "");
  const kept = [...bare].map((character) => !/[\s，。、；：！？（）()「」【】《》~～—–]/.test(character));
  return [...bare].slice(kept.indexOf(true), kept.lastIndexOf(true) + 1).join("");
}

export function isPremiseFieldFilled(value: string): boolean {
  const trimmed = value.trim();
  return trimmed !== "" && !PLACEHOLDER_TEXTS.has(trimmed);
}

/** Everything that is generated starts from the one-line summary: without it no generation runs. */
export function isPremiseFilled(premise: Premise): boolean {
  return isPremiseFieldFilled(premise.summary);
}

/** The sections that the author has filled, in a text that `parsePremise` reads. */
export function writtenPremiseSections(values: Readonly<Record<PremiseField, string>>): string {
  return [...PREMISE_SECTION_KEYS]
    .flatMap(([title, field]) => (isPremiseFieldFilled(values[field]) ? `## ${title}\n${values[field].trim()}` : []))
    .join("\n");
}

/** A new "premise.md". `titles` are the section titles of a genre template where it has its own. */
export function premiseTemplate(
  values: Partial<Record<PremiseField, string>> = {},
  titles: Partial<Record<PremiseField, string>> = {},
): string {
  const lines = ["# 创作要求", "", PREMISE_GUIDE, ""];
  for (const [title, field] of PREMISE_SECTION_KEYS) {
    lines.push(`## ${titles[field]?.trim() || title}`, "", values[field]?.trim() || PREMISE_PLACEHOLDERS[field], "");
  }
  lines.push(`## ${PLANNED_CHAPTERS_HEADING}`, "", `${DEFAULT_PLANNED_TOTAL}`, "");
  return lines.join("\n");
}

/**
 * Writes one section and leaves the rest of the document alone. A missing section goes before the first one that comes
 * later in a premise, under `title` (a hook may have another than the usual).
 */
export function setPremiseSection(
  text: string,
  field: PremiseField | "chapterCount",
  value: string,
  title = titleOf(field),
): string {
  const order = [...PREMISE_SECTION_KEYS.values(), "chapterCount"];
  const sections = headingSpans(text);
  const fieldOf = ({ heading }: SectionSpan) =>
    heading === PLANNED_CHAPTERS_HEADING ? "chapterCount" : premiseFieldOf(heading);
  const carriesCount = ({ heading }: SectionSpan) => PLANNED_CHAPTERS_INLINE_RE.test(heading);
  // Of several sections of one field the last is in force, so that is the one to write.
  const target = sections.findLast(
    (section) => fieldOf(section) === field || (field === "chapterCount" && carriesCount(section)),
  );
  if (target && carriesCount(target)) return replaceSection(text, target, `## ${title}\n\n${value.trim()}`);
  const written = target ? splitLines(sectionBody(text, target)) : [];
  const current =
    field === "chapterCount" ? written.join("\n") : dropPlaceholderLines(written, PREMISE_PLACEHOLDERS[field]);
  if (normalizeNewlines(value).trim() === current) return text;
  if (target) return replaceSectionBody(text, target, value);
  const next = sections.find((section) => order.indexOf(fieldOf(section) ?? "") > order.indexOf(field));
  return insertSection(text, next?.start ?? text.length, `## ${title}\n\n${value.trim()}`);
}

function titleOf(field: PremiseField | "chapterCount"): string {
  return [...PREMISE_SECTION_KEYS].find(([, key]) => key === field)?.[0] ?? PLANNED_CHAPTERS_HEADING;
}
