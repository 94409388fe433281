/** The cards of "characters.md": every "## " section but the cast overview, each headed by a character's name. */

import { withoutBold } from "../../text/generated-document.ts";
import { splitLines } from "../../text/lines.ts";
import { type SectionSpan, sectionSpans } from "../../text/markdown-sections.ts";
import { insertSection, removeSections, replaceSection, replaceSectionBody } from "../../text/section-edits.ts";
import {
  CAST_OVERVIEW_HEADING,
  type CastEntry,
  castEntryNames,
  castOverviewSection,
  formatCastEntry,
  headingMatchesCastEntry,
  parseCastEntry,
  parseCastOverview,
  setCastOverview,
} from "./cast-overview.ts";
import { splitCastName } from "./person-names.ts";

function characterCards(text: string): SectionSpan[] {
  return sectionSpans(text).filter(({ heading }) => heading !== CAST_OVERVIEW_HEADING);
}

export function characterCardTitles(text: string): string[] {
  return characterCards(text).map(({ heading }) => heading);
}

export function characterCardBlock(text: string, heading: string): string | null {
  const card = characterCards(text).find((section) => section.heading === heading);
  return card ? text.slice(card.start, card.end).trim() : null;
}

/** Card heading → the entry that it belongs to. A card that several entries could claim belongs to none. */
export function castCardOwnership(text: string, entries: readonly CastEntry[]): Map<string, CastEntry> {
  const claimsOn = cardClaims(text, entries);
  const ownership = new Map<string, CastEntry>();
  for (const heading of characterCardTitles(text)) {
    const [owner, ...others] = claimsOn(heading) ?? [];
    if (owner && others.length === 0) ownership.set(heading, owner);
  }
  return ownership;
}

/**
 * Who could claim a card, by its heading. Authors note behind a name what its bearer is, "## 林舟（主角）": that is the card of
 * 林舟 as long as none bears his name alone.
 */
function cardClaims(
  text: string,
  entries: readonly CastEntry[],
): (heading: string) => ReadonlySet<CastEntry> | undefined {
  const claims = new Map<string, Set<CastEntry>>();
  for (const entry of entries) {
    for (const name of castEntryNames(entry)) claims.set(name, (claims.get(name) ?? new Set()).add(entry));
  }
  const titles = new Set(characterCardTitles(text));
  return (heading) => {
    const { base } = splitCastName(heading);
    return claims.get(heading) ?? (titles.has(base) ? undefined : claims.get(base));
  };
}

/** A card headed by an entry's full name is his, whoever else is called so: 林青 has one beside 林青（前世）. */
export function entriesWithoutCard(text: string, entries: readonly CastEntry[]): CastEntry[] {
  const titles = new Set(characterCardTitles(text));
  const owners = new Set(castCardOwnership(text, entries).values());
  return entries.filter((entry) => !owners.has(entry) && !titles.has(entry.name));
}

/** Headings of cards that no entry could claim. */
export function cardsWithoutEntry(text: string, entries: readonly CastEntry[]): string[] {
  const claimsOn = cardClaims(text, entries);
  return characterCardTitles(text).filter((heading) => !claimsOn(heading));
}

/**
 * Gives every card that the overview doesn't know a line in it: the one that it had `before`, or a new one, which is `added`. Without
 * an overview there is nothing to complete.
 */
export function addMissingCastEntries(text: string, before = ""): { doc: string; added: string[] } {
  const section = castOverviewSection(text);
  if (!section) return { doc: text, added: [] };
  const claimsOn = cardClaims(text, parseCastOverview(text));
  const missing = [...new Set(characterCardTitles(text))].filter((heading) => {
    if (claimsOn(heading)) return false;
    // "## 主角：林青" would read back as somebody called 主角, and be missing again the next time.
    const readBack = parseCastEntry(formatCastEntry(newEntry(heading)));
    return readBack !== null && headingMatchesCastEntry(heading, readBack);
  });
  if (missing.length === 0) return { doc: text, added: [] };
  const known = parseCastOverview(before);
  const entryOf = (heading: string) => known.find((entry) => headingMatchesCastEntry(heading, entry));
  const lines = missing.map((heading) => formatCastEntry(entryOf(heading) ?? newEntry(heading)));
  const body = [text.slice(section.headingEnd, section.end).trimEnd(), ...lines].join("\n");
  return { doc: replaceSectionBody(text, section, body), added: missing.filter((heading) => !entryOf(heading)) };
}

/** With a person's card his line in the overview goes, too, unless that is new, or another card is his. */
export function withoutRemovedCast(before: string, after: string): string {
  const left = new Set(characterCardTitles(after));
  const removed = characterCardTitles(before).filter((heading) => !left.has(heading));
  if (removed.length === 0) return after;
  const roster = parseCastOverview(after);
  const known = new Set(parseCastOverview(before).map(formatCastEntry));
  const kept = roster.filter(
    (entry) =>
      !known.has(formatCastEntry(entry)) ||
      !removed.some((heading) => headingMatchesCastEntry(heading, entry)) ||
      [...left].some((heading) => headingMatchesCastEntry(heading, entry)),
  );
  return kept.length === roster.length ? after : setCastOverview(after, kept);
}

function newEntry(name: string): CastEntry {
  return { name, blurb: "", tier: "" };
}

/** Puts the card in the place of the one with the same heading, or at the end. A text without a heading is no card. */
export function upsertCharacterCard(text: string, card: string): string {
  const heading = sectionSpans(card)[0]?.heading;
  if (heading === undefined) return text;
  const current = sectionSpans(text).find((section) => section.heading === heading);
  return current ? replaceSection(text, current, card) : insertSection(text, text.length, card);
}

export function removeCharacterCards(text: string, headings: Iterable<string>): string {
  const removed = new Set(headings);
  const cards = characterCards(text).filter(({ heading }) => removed.has(heading));
  return cards.length > 0 ? removeSections(text, cards) : text;
}

/** What the cards say of how people stand to each other ("- 林青 → 苏瑶：师徒"), but for one card. */
export function collectRelationLines(text: string, excludedHeading: string): string[] {
  const cards = characterCards(text).filter(({ heading }) => heading !== excludedHeading);
  return [...new Set(cards.flatMap(({ start, end }) => relationLines(text.slice(start, end))))];
}

/** A line may have a label of its own: "- 关系：林青 → 苏瑶：师徒". "- 弧光：怯懦 → 果断" names nobody. */
export function relationLineNames(card: string): string[] {
  const names = relationLines(card).flatMap((line) => {
    const parts = line.slice(1).split(/[：:]/);
    const at = parts.findIndex((part) => /[→↔]/.test(part));
    if (at > 0 && at === parts.length - 1) return [];
    return (parts[at] ?? "").split(/[→↔]/).map((name) => name.trim());
  });
  return [...new Set(names)].filter((name) => name !== "");
}

function relationLines(text: string): string[] {
  return splitLines(text)
    .map((line) => withoutBold(line.trim()))
    .filter((line) => line.startsWith("-") && line.length > 1 && /[→↔]/.test(line));
}
