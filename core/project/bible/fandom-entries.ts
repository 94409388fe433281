/** Settings and key events of the source work: one field line each, of which a prompt may carry the name alone. */

import { fieldLine } from "../../text/field-lines.ts";
import { splitLines } from "../../text/lines.ts";
import { parseFandomArchive, replaceFandomSections } from "./fandom-archive.ts";
import { subFieldLabel } from "./fandom-roster.ts";
import { splitNameParts } from "./person-names.ts";

export interface FandomEntry {
  title: string;
  aliases: string[];
  /** The whole field line. */
  line: string;
}

/** `placeholders` are the labels of lines that nobody has filled in. */
function sectionEntries(section: string, placeholders: readonly string[]): FandomEntry[] {
  return splitLines(section).flatMap((written) => {
    const line = written.trim();
    const field = fieldLine(line);
    if (!field?.label || !field.value || placeholders.includes(field.label) || subFieldLabel(line)) return [];
    const { base, aliases } = splitNameParts(field.label);
    return { title: base || field.label, aliases, line };
  });
}

export function fandomSettingEntries(settings: string): FandomEntry[] {
  return sectionEntries(settings, ["设定", "设定名"]);
}

export function fandomEventEntries(events: string): FandomEntry[] {
  return sectionEntries(events, ["事件", "事件名"]);
}

/** What the archive's settings say of somebody or something, a line each. */
export function fandomSettingsMentioning(archive: string, name: string): string[] {
  if (!name) return [];
  const lines = splitLines(parseFandomArchive(archive).settings).map((line) => line.trim());
  return lines.filter((line) => line.includes(name));
}

function titlesBlock(note: string, entries: readonly FandomEntry[]): string {
  const titles = entries.map(
    ({ title, aliases }) => `- ${title}${aliases.length > 0 ? `（${aliases.join("、")}）` : ""}`,
  );
  return [note, ...titles].join("\n");
}

/** What a request is told in place of the entries that it doesn't carry. */
export interface ArchiveNotes {
  settings: string;
  events: string;
}

const CHAPTER_NOTES: ArchiveNotes = {
  settings: "（以下仅列原作设定条目名，条目正文按本章命中另注入；未列出的设定以记忆为准，不要杜撰）",
  events:
    "（以下仅列原作关键事件条目名，条目正文按本章命中另注入；未列出的事件以记忆为准，不要杜撰、不要提前复刻后续章节的名场面）",
};

/** The archive with only the names of its settings and events, and these in full for whoever injects them on demand. */
export function fandomSkeleton(
  archive: string,
  notes: ArchiveNotes = CHAPTER_NOTES,
): { text: string; settings: FandomEntry[]; events: FandomEntry[] } {
  const parsed = parseFandomArchive(archive);
  const settings = fandomSettingEntries(parsed.settings);
  const events = fandomEventEntries(parsed.events);
  const text = replaceFandomSections(archive, {
    ...(settings.length > 0 && { settings: titlesBlock(notes.settings, settings) }),
    ...(events.length > 0 && { events: titlesBlock(notes.events, events) }),
  });
  return { text, settings, events };
}
