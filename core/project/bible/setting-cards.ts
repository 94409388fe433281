/** "characters.md" and "world.md" as cards, one per "## " section, and the names that call a card into a prompt. */

import { fieldLine } from "../../text/field-lines.ts";
import { splitLines } from "../../text/lines.ts";
import { sectionSpans } from "../../text/markdown-sections.ts";
import type { NamedEntity } from "./entities.ts";
import { MIN_NAME_FORM_LENGTH, splitCastName, withoutNameNote } from "./person-names.ts";

export interface DocCard {
  title: string;
  /** From the heading line to the next heading, as it stands. */
  section: string;
}

export function splitDocCards(text: string): { preamble: string; cards: DocCard[] } {
  const sections = sectionSpans(text);
  return {
    preamble: text.slice(0, sections[0]?.start),
    cards: sections.map(({ heading, start, end }) => ({ title: heading, section: text.slice(start, end) })),
  };
}

/**
 * Whom a character card is about. Its heading says so, also with a note, 周安（茶贩）, but for the form of a new book, where
 * authors fill in a card headed "主角" or "主要配角": there the fields named 姓名 do.
 */
export function characterCardNames({ title, section }: DocCard): string[] {
  const headed = [title, withoutNameNote(title) ?? title];
  const lines = section.includes(NAME_LABEL) ? splitLines(section) : [];
  const named = lines.flatMap((line) => {
    const field = fieldLine(line);
    if (field?.label !== NAME_LABEL || !field.value) return [];
    const { base, aliases } = splitCastName(field.value);
    return [base, ...aliases];
  });
  return [...new Set([...headed, ...named])];
}

const NAME_LABEL = "姓名";

/** The names that the card gives, and every other name of the entities that it is about. */
export function characterCardTriggerTerms(card: DocCard, entities: readonly NamedEntity[]): string[] {
  const terms = new Set<string>();
  const own = characterCardNames(card);
  for (const name of own) addTriggerTerm(terms, name);
  for (const { title, aliases } of entities) {
    if (!own.includes(title) && !aliases.some((alias) => own.includes(alias))) continue;
    for (const name of [title, ...aliases]) addTriggerTerm(terms, name);
  }
  return [...terms];
}

/**
 * The card's title and every entity that the card speaks of. This looks for each name of the book in the card, so ask
 * once for a document and its entities, not for each chapter.
 */
export function worldCardTriggerTerms(card: DocCard, entities: readonly NamedEntity[]): string[] {
  const terms = new Set<string>();
  addTriggerTerm(terms, card.title);
  for (const { title, aliases } of entities) {
    for (const name of [title, ...aliases]) {
      if (name.length >= MIN_NAME_FORM_LENGTH && card.section.includes(name)) addTriggerTerm(terms, name);
    }
  }
  return [...terms];
}

/** Of a name with dots in it, such as 艾伦·维克, every part calls the card too. */
export function addTriggerTerm(terms: Set<string>, name: string): void {
  const parts = name.split(/[·・]/);
  for (const term of parts.length > 1 ? [name, ...parts] : [name]) {
    if (term.trim().length >= MIN_NAME_FORM_LENGTH) terms.add(term.trim());
  }
}
