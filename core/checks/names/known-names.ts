/** Every spelling by which a character of the book may be called. */
import type { Project } from "../../../src/platform/book/project.ts";
import { characterCardTitles } from "../../project/bible/character-cards.ts";
import { fandomRosterNames } from "../../project/bible/fandom-roster.ts";
import { personNameForms } from "../../project/bible/person-names.ts";

const PERSON_TYPE = "人物";

export function canonNameForms({ characters, fandom, entities }: Project): string[] {
  const cards = characterCardTitles(characters);
  const roster = fandomRosterNames(fandom).flatMap(personNameForms);
  const people = entities.filter(({ title, type }) => title.trim() && (!type.trim() || type.trim() === PERSON_TYPE));
  return [...new Set([...cards, ...roster, ...people.flatMap(({ title, aliases }) => [title, ...aliases])])];
}
