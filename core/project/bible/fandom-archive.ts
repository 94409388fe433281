/** "fandom.md", what a fan-fiction book takes from its source work. */

import { bareTitle } from "../../text/bare-title.ts";
import { fieldLine } from "../../text/field-lines.ts";
import { splitLines } from "../../text/lines.ts";
import { headingSpans } from "../../text/markdown-sections.ts";
import { joinLines } from "../../text/one-line.ts";
import { insertSection, replaceSectionBody, sectionBody } from "../../text/section-edits.ts";
import type { Premise } from "./premise.ts";

export interface FandomArchive {
  /** The name of the source work. */
  source: string;
  roster: string;
  settings: string;
  events: string;
  /** What the book must never contradict. */
  redline: string;
  /** Where the book departs from its source. */
  deviation: string;
}

/** What research writes anew. The source's name and the departures from it are the author's own. */
export type FandomSections = Pick<FandomArchive, "roster" | "settings" | "events" | "redline">;

const SOURCE_HEADING = "原著名称";
const SOURCE_LABEL = "名称";

/** Section title → field, in the order of the document. */
export const FANDOM_SECTION_KEYS: ReadonlyMap<string, keyof FandomArchive> = new Map<string, keyof FandomArchive>([
  [SOURCE_HEADING, "source"],
  ["原作人物名单", "roster"],
  ["原作关键设定", "settings"],
  ["原作关键事件", "events"],
  ["原作红线", "redline"],
  ["改编说明", "deviation"],
]);

export const FANDOM_SECTION_TITLES: readonly string[] = [...FANDOM_SECTION_KEYS.keys()];

const TRANSMIGRATION_WORDS = ["穿越", "穿书", "重生", "转生", "投胎", "夺舍", "快穿", "穿成", "isekai"];

/** Of two sections with one heading the later counts. One whose fields nobody has filled in yet is empty. */
export function parseFandomArchive(text: string): FandomArchive {
  const archive: FandomArchive = { source: "", roster: "", settings: "", events: "", redline: "", deviation: "" };
  for (const { heading, headingEnd, end } of headingSpans(text)) {
    const field = FANDOM_SECTION_KEYS.get(heading);
    if (!field) continue;
    const lines = splitLines(text.slice(headingEnd, end));
    const body = lines.join("\n").trim();
    archive[field] = field === "source" ? readSourceName(lines) : hasSectionContent(body) ? body : "";
  }
  return archive;
}

/** The value of the field 名称, else what stands there without a label. */
function readSourceName(lines: readonly string[]): string {
  const fields = lines.map(fieldLine);
  const named = fields.find((field) => field?.label === SOURCE_LABEL && field.value);
  if (named) return named.value;
  return lines
    .filter((line, i) => !fields[i] && line.trim())
    .map((line) => line.trim())
    .join("\n");
}

/** Names the source work. A name that is there already stays, unless it is the `known` one that the author has changed. */
export function setFandomSourceName(text: string, name: string, known = ""): string {
  const written = `- ${SOURCE_LABEL}：${joinLines(name)}`;
  const section = headingSpans(text).findLast(({ heading }) => heading === SOURCE_HEADING);
  if (!section) return insertSection(text, text.length, `## ${SOURCE_HEADING}\n\n${written}`);
  const { source } = parseFandomArchive(text);
  if (source && source !== known) return text;
  const isName = (line: string) =>
    fieldLine(line)?.label === SOURCE_LABEL || (line.trim() && source.includes(line.trim()));
  const lines = splitLines(sectionBody(text, section)).filter((line) => !isName(line));
  return replaceSectionBody(text, section, [written, ...lines].join("\n"));
}

/** The source work's title as look-ups and sentences need it: authors add 《》, and notes in further lines. */
export function sourceWorkTitle({ source }: Pick<FandomArchive, "source">): string {
  return bareTitle(splitLines(source.trim())[0] ?? "");
}

/** Writes the given sections; one that the document lacks comes at its end. */
export function replaceFandomSections(text: string, parts: Partial<FandomSections>): string {
  let next = text;
  for (const [title, field] of FANDOM_SECTION_KEYS) {
    const body = field === "source" || field === "deviation" ? undefined : parts[field];
    if (body === undefined) continue;
    const section = headingSpans(next).findLast(({ heading }) => heading === title);
    next = section
      ? replaceSectionBody(next, section, body)
      : insertSection(next, next.length, `## ${title}\n\n${body}`);
  }
  return next;
}

/** False while a section holds only fields without a value. */
export function hasSectionContent(section: string): boolean {
  return splitLines(section).some((line) => line.trim() !== "" && fieldLine(line)?.value !== "");
}

/** True for fan fiction: the archive names its source or holds anything at all. */
export function hasFandomArchive(text: string): boolean {
  const { source, ...sections } = parseFandomArchive(text);
  return source !== "" || Object.values(sections).some((section) => section !== "");
}

/** A premise that says nothing yet may become one. */
export function isTransmigrationPremise({
  summary,
  genre,
  protagonist,
}: Pick<Premise, "summary" | "genre" | "protagonist">): boolean {
  const text = [summary, genre, protagonist].join("\n").trim().toLowerCase();
  return text === "" || TRANSMIGRATION_WORDS.some((word) => text.includes(word));
}
