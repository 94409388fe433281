/** Whether the people of a roster occur in what research found, under whatever name it calls them. */
import { splitRosterBlocks } from "../../project/bible/fandom-roster.ts";
import {
  MIN_NAME_FORM_LENGTH,
  sameCharacterName,
  splitNameParts,
  withoutAliasLabel,
} from "../../project/bible/person-names.ts";
import { escapeRegExp } from "../../text/escape-regexp.ts";
import { DOUBT_WORDS } from "../replies/entry-line.ts";
import { stripDoubtSection } from "../research-brief.ts";

interface RosterCoverage {
  checked: number;
  grounded: number;
  /** Names that occur nowhere. */
  misses: string[];
  /** Most of them do. */
  lowCoverage: boolean;
}

interface CoverageInput {
  roster: string;
  research: string;
  material: string;
  /** A roster whose people aren't looked for. */
  baseline?: string;
}

export function rosterBriefCoverage({ roster, research, material, baseline = "" }: CoverageInput): RosterCoverage {
  const references = [stripDoubtSection(research), material].map((text) => text.trim().toLowerCase()).filter(Boolean);
  if (references.length === 0) return { checked: 0, grounded: 0, misses: [], lowCoverage: false };
  const known = rosterNames(baseline);
  const added = rosterNames(roster).filter((name) => !known.some((other) => sameCharacterName(name, other)));
  const misses = added.filter((name) => !isNamedIn(references, name));
  const grounded = added.length - misses.length;
  return { checked: added.length, grounded, misses, lowCoverage: grounded < added.length / 2 };
}

/** Of everybody who has an entry. */
export function rosterNames(roster: string): string[] {
  return splitRosterBlocks(roster).flatMap(({ name }) => name || []);
}

/** `references` in lower case. */
export function isNamedIn(references: readonly string[], name: string): boolean {
  const forms = coverageNameForms(name).map((form) => form.toLowerCase());
  if (references.some((text) => forms.some((form) => text.includes(form)))) return true;
  const { base } = splitNameParts(name);
  return base.length < MIN_NAME_FORM_LENGTH && standsAlone(references, base.toLowerCase());
}

/** A name of one character, as in 唯、澪 and not in 唯一. */
function standsAlone(references: readonly string[], name: string): boolean {
  if (!name) return false;
  const alone = new RegExp(`(?<![\\p{L}\\p{N}])${escapeRegExp(name)}(?![\\p{L}\\p{N}])`, "u");
  return references.some((text) => alone.test(text));
}

/** What a text may call the person. */
export function coverageNameForms(name: string): string[] {
  const { base, aliases } = splitNameParts(name);
  const others = aliases.filter((alias) => !DOUBT_WORDS.has(alias)).map(withoutAliasLabel);
  return [...new Set([base, ...others])].filter((form) => form.length >= MIN_NAME_FORM_LENGTH);
}
