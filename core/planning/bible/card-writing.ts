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
import { newSectionText, type ShorterText } from "../../project/canon/kept-rest.ts";
import type { Keeps } from "../../project/canon/rest-question.ts";
import { nameKey } from "../../project/ledgers/name-keys.ts";
import { generatedDocument, withoutBold } from "../../text/generated-document.ts";
import { splitLines } from "../../text/lines.ts";
import { withoutMark } from "../../text/list-marks.ts";
import { afterFirstLine, splitSections } from "../../text/markdown-sections.ts";
import { withoutOwnWords } from "../../text/reply-frame.ts";
import { withListedRows } from "../../text/reply-tables.ts";

/** The relation graph knows these lines by their dash. */
const BARE_RELATION_RE = /^(?=[^\s#>|*0-9-][^\n：:]{0,30}[→↔][^\n]*[：:])/gm;

/** Output cap of one card. */
export const CARD_MAX_TOKENS = 2048;

interface CardSurroundings {
  /** Without it the rest of a much longer card goes. */
  keepsRest?: Keeps<ShorterText> | undefined;
  roster?: readonly CastEntry[];
  /** The card that is there. */
  current?: string;
}

/**
 * The text of the card, without its heading; nothing when the reply doesn't hold it. A heading alone is no card: the model
 * went on with "## " for a part of it, and writing it would empty the card that is there.
 */
export function takeCardBody(
  reply: string,
  entry: CastEntry,
  { roster = [], current = "", keepsRest }: CardSurroundings = {},
): string | undefined {
  const written = withoutOwnWords(reply, current);
  const { sections } = splitSections(generatedDocument(withListedRows(written, current), castEntryNames(entry)));
  const names = new Set(castEntryNames(entry).map(nameKey));
  const at = sections.findIndex(({ heading }) => names.has(nameKey(heading)));
  const card = sections[at];
  if (!card) return undefined;
  // A card closes with the relations: on the level of the name, the sections up to them are its parts.
  const closing = sections.findIndex(({ heading }, i) => i > at && heading.endsWith("关系"));
  const parts = sections.slice(at + 1, closing + 1).map(({ block }) => `#${block}`);
  const body = [afterFirstLine(card.block), ...parts].join("\n\n");
  const others = roster.flatMap(castEntryNames).filter((name) => !names.has(nameKey(name)));
  const text = withRelationLines(body, entry.name, new Set(others));
  return newSectionText(afterFirstLine(current), text, { title: entry.name, keepsRest }) || undefined;
}

const NAMED_RE = /^([^→↔：:—–]{1,24}?)\s*(?:[：:]|—{1,2}|–)\s*(?=\S)/;

/**
 * The relation graph knows "- 裴素娥 → 韩仲：欠他三年" alone. A model may number these lines, set a dash behind the names, or
 * leave out whose card it is.
 */
function withRelationLines(body: string, owner: string, others: ReadonlySet<string>): string {
  let isRelations = false;
  return splitLines(body.replace(BARE_RELATION_RE, "- "))
    .map((line) => {
      if (line.startsWith("#")) isRelations = line.trimEnd().endsWith("关系");
      if (!isRelations || line.startsWith("#") || !line.trim()) return line;
      const text = withoutMark(withoutBold(line));
      if (/^[^：:]*[→↔]/.test(text)) return `- ${/[：:]/.test(text) ? text : text.replace(/ ?(?:—{1,2}|–) ?/, "：")}`;
      const [opening = "", name = ""] = NAMED_RE.exec(text) ?? [];
      return others.has(name) ? `- ${owner} → ${name}：${text.slice(opening.length)}` : line;
    })
    .join("\n");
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
