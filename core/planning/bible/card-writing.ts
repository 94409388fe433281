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

/** The relation graph knows these lines by their dash. */
const BARE_RELATION_RE = /^(?=[^\s#>|*0-9-][^\n：:]{0,30}[→↔][^\n]*[：:])/gm;

/** Output cap of one card. */
export const CARD_MAX_TOKENS = 2048;

/**
 * The text of the card, without its heading; nothing when the reply doesn't hold it. A heading alone is no card: the model
 * went on with "## " for a part of it, and writing it would empty the card that is there.
 */
export function takeCardBody(reply: string, entry: CastEntry): string | undefined {
  const { sections } = splitSections(generatedDocument(reply, castEntryNames(entry)));
  const names = new Set(castEntryNames(entry).map(nameKey));
  const at = sections.findIndex(({ heading }) => names.has(nameKey(heading)));
  const card = sections[at];
  if (!card) return undefined;
  // A card closes with the relations: on the level of the name, the sections up to them are its parts.
  const closing = sections.findIndex(({ heading }, i) => i > at && heading.endsWith("关系"));
  const parts = sections.slice(at + 1, closing + 1).map(({ block }) => `#${block}`);
  const body = [afterFirstLine(card.block), ...parts].join("\n\n");
  return body.replace(BARE_RELATION_RE, "- ") || undefined;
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
