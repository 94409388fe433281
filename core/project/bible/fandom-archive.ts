/** "fandom.md", what a fan-fiction book takes from its source work. */

import { fieldLine } from "../../text/field-lines.ts";
import { splitLines } from "../../text/lines.ts";
import { headingSpans } from "../../text/markdown-sections.ts";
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

const FANDOM_SECTION_KEYS: ReadonlyMap<string, keyof FandomArchive> = new Map<string, keyof FandomArchive>([
  ["原著名称", "source"],
  ["原作人物名单", "roster"],
  ["原作关键设定", "settings"],
  ["原作关键事件", "events"],
  ["原作红线", "redline"],
  ["改编说明", "deviation"],
]);

const TRANSMIGRATION_WORDS = ["穿越", "穿书", "重生", "转生", "投胎", "夺舍", "快穿", "穿成", "isekai"];

/** Of two sections with one heading the later counts. */
export function parseFandomArchive(text: string): FandomArchive {
  const archive: FandomArchive = { source: "", roster: "", settings: "", events: "", redline: "", deviation: "" };
  for (const { heading, headingEnd, end } of headingSpans(text)) {
    const field = FANDOM_SECTION_KEYS.get(heading);
    if (!field) continue;
    const lines = splitLines(text.slice(headingEnd, end));
    archive[field] = field === "source" ? readSourceName(lines) : lines.join("\n").trim();
  }
  return archive;
}

/** The value of the field 名称, else what stands there without a label. */
function readSourceName(lines: readonly string[]): string {
  const fields = lines.map(fieldLine);
  const named = fields.find((field) => field?.label === "名称" && field.value);
  if (named) return named.value;
  return lines
    .filter((line, i) => !fields[i] && line.trim())
    .map((line) => line.trim())
    .join("\n");
}

/** False while a section holds only fields without a value. */
export function hasSectionContent(section: string): boolean {
  return splitLines(section).some((line) => line.trim() !== "" && fieldLine(line)?.value !== "");
}

/** True for fan fiction: the archive names its source or holds anything at all. */
export function hasFandomArchive(text: string): boolean {
  const { source, ...sections } = parseFandomArchive(text);
  return source !== "" || Object.values(sections).some(hasSectionContent);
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
