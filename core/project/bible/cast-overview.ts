/**
 * The section "## 人物总览" of "characters.md": every character of the book in one line each, "- 林青：医女（主角）". The
 * author may put other lines between them, such as a heading for each camp; edits leave those where they stand.
 */

import { withoutBold } from "../../text/generated-document.ts";
import { splitLines } from "../../text/lines.ts";
import { type SectionSpan, sectionSpans, sectionTitle } from "../../text/markdown-sections.ts";
import { joinLines } from "../../text/one-line.ts";
import { insertSection, removeSections, replaceSectionBody, sectionBody } from "../../text/section-edits.ts";
import { colonAfterName, splitCastName } from "./person-names.ts";

export const CAST_OVERVIEW_HEADING = "人物总览";

export interface CastEntry {
  name: string;
  blurb: string;
  /** The character's weight in the book, such as 主角; "" when the line names none. */
  tier: string;
}

export function castOverviewSection(text: string): SectionSpan | undefined {
  return sectionSpans(text).find(({ heading }) => heading === CAST_OVERVIEW_HEADING);
}

export function castOverviewBody(text: string): string {
  const section = castOverviewSection(text);
  return section ? sectionBody(text, section) : "";
}

export function parseCastOverview(text: string): CastEntry[] {
  return splitLines(castOverviewBody(text)).flatMap((line) => parseCastEntry(line) ?? []);
}

export function parseCastEntry(line: string): CastEntry | null {
  // Many set the names in bold; nobody's card is headed so.
  const written = withoutBold(line.trim());
  const text = written.slice(1);
  const colon = colonAfterName(text);
  const name = text.slice(0, Math.max(0, colon)).trim();
  if (!/^[-*•]/.test(written) || !name) return null;
  const description = text.slice(colon + 1).trim();
  const tierStart = Math.max(description.lastIndexOf("（"), description.lastIndexOf("("));
  const tier = tierStart < 0 ? undefined : /^.([^）)]*)[）)]$/s.exec(description.slice(tierStart))?.[1];
  if (tier === undefined) return { name, blurb: description, tier: "" };
  return { name, blurb: description.slice(0, tierStart).trim(), tier: tier.trim() };
}

export function formatCastEntry(entry: CastEntry): string {
  const { name, blurb, tier } = singleLineEntry(entry);
  return `- ${name}：${blurb}${tier && `（${tier}）`}`;
}

function singleLineEntry({ name, blurb, tier }: CastEntry): CastEntry {
  return { name: joinLines(name), blurb: joinLines(blurb), tier: joinLines(tier) };
}

/** Equal for two entries that say the same. */
function castEntryKey({ name, blurb, tier }: CastEntry): string {
  return [name, blurb, tier].join("\0");
}

/** The names under which a character card may belong to the entry. */
export function castEntryNames({ name }: CastEntry): string[] {
  const { base, aliases } = splitCastName(name);
  return [name, base, ...aliases];
}

export function headingMatchesCastEntry(heading: string, entry: CastEntry): boolean {
  return castEntryNames(entry).includes(heading);
}

export function replaceCastOverview(text: string, body: string): string {
  const [firstLine = ""] = splitLines(body.trim());
  const lines = sectionTitle(firstLine) ? body.trim().slice(firstLine.length) : body;
  const section = castOverviewSection(text);
  if (section) return replaceSectionBody(text, section, lines);
  const first = sectionSpans(text)[0]?.start ?? text.length;
  return insertSection(text, first, `## ${CAST_OVERVIEW_HEADING}\n\n${lines.trim()}`);
}

export function removeCastOverview(text: string): string {
  const section = castOverviewSection(text);
  return section ? removeSections(text, [section]) : text;
}

/** A line of the overview that is an entry, with the lines below it that are none. */
interface OldEntry {
  entry: CastEntry;
  line: string;
  followers: string[];
  /** Where the entry stands in the edited roster, if it is still there. */
  place?: number;
}

/**
 * Writes the edited roster. The line of an entry that says the same as before stays as the author wrote it, and lines
 * that are no entries stay behind the entry that they followed.
 */
export function setCastOverview(text: string, roster: readonly CastEntry[]): string {
  const entries = roster.map(singleLineEntry).filter(({ name }) => name !== "");
  if (entries.length === 0) return removeCastOverview(text);

  const section = castOverviewSection(text);
  const top: string[] = [];
  const old: OldEntry[] = [];
  for (const line of section ? splitLines(text.slice(section.headingEnd, section.end).trimEnd()) : []) {
    const entry = parseCastEntry(line);
    if (entry) old.push({ entry: singleLineEntry(entry), line, followers: [] });
    else (old.at(-1)?.followers ?? top).push(line);
  }
  findPlaces(old, entries);

  const written = entries.map((entry) => [formatCastEntry(entry)]);
  for (const { entry, line, place } of old) {
    const current = place === undefined ? undefined : entries[place];
    if (place !== undefined && current && castEntryKey(current) === castEntryKey(entry)) written[place] = [line];
  }
  let above = top;
  for (const { place, followers } of old) {
    above = (place === undefined ? undefined : written[place]) ?? above;
    above.push(...followers);
  }
  const body = [top, ...written].flat().join("\n");
  return section ? replaceSectionBody(text, section, body) : replaceCastOverview(text, body);
}

/**
 * What the author made of the roster that he began with, and what somebody else, as another window or a task, made of it
 * meanwhile: new people stay, and so does what he hasn't touched.
 */
export function mergeRosters(
  before: readonly CastEntry[],
  edited: readonly CastEntry[],
  now: readonly CastEntry[],
): CastEntry[] {
  const byName = (entries: readonly CastEntry[]) => new Map(entries.map((entry) => [entry.name, entry]));
  const [old, his, current] = [byName(before), byName(edited), byName(now)];
  const kept = edited.map((entry) => {
    const known = old.get(entry.name);
    const isUntouched = known !== undefined && castEntryKey(known) === castEntryKey(entry);
    return (isUntouched && current.get(entry.name)) || entry;
  });
  return [...kept, ...now.filter(({ name }) => !old.has(name) && !his.has(name))];
}

/** An entry is the same as before when it says the same, else when it has the same name, else when it follows the same. */
function findPlaces(old: readonly OldEntry[], entries: readonly CastEntry[]): void {
  const free = new Set(entries.keys());
  const take = (entry: OldEntry, place: number | undefined) => {
    if (entry.place === undefined && place !== undefined && free.delete(place)) entry.place = place;
  };
  for (const keyOf of [castEntryKey, ({ name }: CastEntry) => name]) {
    const places = new Map<string, number[]>();
    for (const place of free) {
      const key = keyOf(entries[place] as CastEntry);
      places.set(key, [...(places.get(key) ?? []), place]);
    }
    for (const entry of old) if (entry.place === undefined) take(entry, places.get(keyOf(entry.entry))?.shift());
  }
  let next: number | undefined = 0;
  for (const entry of old) {
    take(entry, next);
    next = entry.place === undefined ? undefined : entry.place + 1;
  }
}
