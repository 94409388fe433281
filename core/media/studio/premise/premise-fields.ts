/** The premise as a form: its fields out of the document, and back in without touching what the author didn't change. */
import {
  PREMISE_PLACEHOLDERS,
  PREMISE_SECTION_KEYS,
  type PremiseField,
  parsePlannedChapterCount,
  parsePremise,
  premiseFieldOf,
  premiseTemplate,
  setPremiseSection,
} from "../../../project/bible/premise.ts";
import { splitLines } from "../../../text/lines.ts";
import { sectionTitle, sectionTitles } from "../../../text/markdown-sections.ts";
import { type EditSession, sameText } from "../editing/edit-session.ts";

export const PREMISE_FIELDS: readonly PremiseField[] = [...PREMISE_SECTION_KEYS.values()];

/** Fields of one line; the others have several. */
export const SINGLE_LINE_FIELDS: ReadonlySet<PremiseField> = new Set(["genre", "audience", "theme", "tone", "pov"]);

export const PREMISE_CHAPTER_TITLE = "计划章数";

/** `chapterCount` as digits, or as typed while it is no number. */
export type PremiseValues = Record<PremiseField | "chapterCount", string>;

const HOOK_HINTS: ReadonlyMap<string, string> = new Map([
  ["卖点（情感钩子）", "（这本书最抓人的情感钩子：关系强设定 + 信息差/身份差）"],
  ["情感钩子", "（这本书最抓人的情感钩子：关系强设定 + 信息差/身份差）"],
  ["卖点（核心卖点）", "（这本书最抓人的核心卖点：情感钩子、信息差或金手指）"],
]);

/** The document's own heading for the field, else the usual one. `hookTitle` is what the book's genre calls the hook. */
export function premiseFieldTitle(field: PremiseField, text: string, hookTitle = ""): string {
  const own = sectionTitles(text)?.find((title) => premiseFieldOf(title) === field);
  const usual = [...PREMISE_SECTION_KEYS].find(([, key]) => key === field)?.[0] ?? "";
  return own ?? ((field === "hook" && hookTitle) || usual);
}

export function premiseFieldHint(field: PremiseField, title: string): string {
  return (field === "hook" && HOOK_HINTS.get(title)) || PREMISE_PLACEHOLDERS[field];
}

/** A count that was unreadable in the file already is the file's matter, and shows as an empty field. */
export function parsePremiseForm(text: string, baseline = text): PremiseValues {
  const { chapterCount, chapterCountRaw = "", ...fields } = parsePremise(text);
  const typed = chapterCountRaw === parsePremise(baseline).chapterCountRaw ? "" : chapterCountRaw;
  return { ...fields, chapterCount: chapterCount > 0 ? String(chapterCount) : typed };
}

/** What is wrong with the planned number of chapters, or nothing. */
export function premiseCountInvalidMessage(count: string): string {
  if (!count.trim() || parsePlannedChapterCount(count) > 0) return "";
  return "请填纯数字（如 150）；范围、「左右」等写法暂不支持，不确定可留空。";
}

/** The baseline with the fields that differ from it written anew. */
export function assemblePremise(baseline: string, values: PremiseValues, hookTitle = ""): string {
  const count = parsePlannedChapterCount(values.chapterCount) || values.chapterCount.trim();
  if (!baseline.trim()) {
    const fresh = premiseTemplate(values, hookTitle ? { hook: hookTitle } : {});
    return count ? setPremiseSection(fresh, "chapterCount", String(count)) : fresh;
  }
  const before = parsePremiseForm(baseline);
  let text = baseline;
  for (const field of PREMISE_FIELDS) {
    if (sameText(values[field], before[field])) continue;
    text = setPremiseSection(text, field, withoutHeadings(values[field]), premiseFieldTitle(field, text, hookTitle));
  }
  return String(count) === before.chapterCount ? text : setPremiseSection(text, "chapterCount", String(count));
}

/**
 * The text that is being edited, with other values in its fields. It is made of the baseline, so that a value typed back
 * leaves no change; unless the author has also written beside the fields, where the form shows nothing.
 */
export function editPremise(
  { baseline, current }: Pick<EditSession, "baseline" | "current">,
  values: PremiseValues,
  hookTitle = "",
): string {
  const isFormAlone = assemblePremise(baseline, parsePremiseForm(current, baseline), hookTitle) === current;
  return assemblePremise(isFormAlone ? baseline : current, values, hookTitle);
}

/** What a draft says; where it says nothing, the author's own text stays. */
export function mergePremiseValues(own: PremiseValues, drafted: PremiseValues): PremiseValues {
  const fields = Object.entries(own).map(([field, value]) => [field, drafted[field as keyof PremiseValues] || value]);
  return Object.fromEntries(fields) as PremiseValues;
}

/** A line that reads as a heading would begin a section, and take what follows out of its field. */
function withoutHeadings(value: string): string {
  return splitLines(value)
    .map((line) => sectionTitle(line) ?? line)
    .join("\n");
}
