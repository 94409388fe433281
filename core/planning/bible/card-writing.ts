/** One character card out of a model's reply, put where the character's card belongs. */
import {
  type CastEntry,
  castEntryNames,
  headingMatchesCastEntry,
  parseCastOverview,
} from "../../project/bible/cast-overview.ts";
import {
  castCardOwnership,
  characterCardTitles,
  relationLineNames,
  upsertCharacterCard,
} from "../../project/bible/character-cards.ts";
import { nameKey } from "../../project/ledgers/name-keys.ts";
import { generatedDocument } from "../../text/generated-document.ts";
import { afterFirstLine, splitSections } from "../../text/markdown-sections.ts";

/** Output cap of one card. */
export const CARD_MAX_TOKENS = 2048;

/**
 * The text of the card, without its heading; nothing when the reply doesn't hold it. A heading alone is no card: the model
 * went on with "## " for a part of it, and writing it would empty the card that is there.
 */
export function takeCardBody(reply: string, entry: CastEntry): string | undefined {
  const { sections } = splitSections(generatedDocument(reply));
  const names = new Set(castEntryNames(entry).map(nameKey));
  const card = sections.find(({ heading }) => names.has(nameKey(heading)));
  return (card && afterFirstLine(card.block)) || undefined;
}

/** The heading of the card that is the entry's; his full name while he has none. */
export function cardHeadingOf(text: string, entry: CastEntry, roster: readonly CastEntry[]): string {
  if (characterCardTitles(text).includes(entry.name)) return entry.name;
  const owned = [...castCardOwnership(text, roster)].find(([, owner]) => owner.name === entry.name);
  return owned?.[0] ?? entry.name;
}

export function putCard(text: string, heading: string, body: string): string {
  return upsertCharacterCard(text, `## ${heading}\n\n${body}`);
}

/** Names in the card's relation lines under which nobody in the cast is known. */
export function strangersIn(body: string, roster: readonly CastEntry[]): string[] {
  const known = new Set(roster.flatMap(castEntryNames));
  return relationLineNames(body).filter((name) => !known.has(name));
}

/** The person's line in the overview, or what it would be. */
export function castEntryOf(text: string, heading: string): CastEntry {
  const found = parseCastOverview(text).find((entry) => headingMatchesCastEntry(heading, entry));
  return found ?? { name: heading, blurb: "", tier: "" };
}
