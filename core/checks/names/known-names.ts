/** Every spelling by which a character of the book may be called. */
import type { Project } from "../../../src/platform/book/project.ts";
import { characterCardTitles } from "../../project/bible/character-cards.ts";
import { isPerson } from "../../project/bible/entities.ts";
import { fandomRosterNames } from "../../project/bible/fandom-roster.ts";
import { personNameForms } from "../../project/bible/person-names.ts";

export function canonNameForms({ characters, fandom, entities }: Project): string[] {
  const cards = characterCardTitles(characters);
  const roster = fandomRosterNames(fandom).flatMap(personNameForms);
  const people = entities.filter((entity) => entity.title && isPerson(entity));
  return [...new Set([...cards, ...roster, ...people.flatMap(({ title, aliases }) => [title, ...aliases])])];
}
