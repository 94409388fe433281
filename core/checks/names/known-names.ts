/** Every spelling by which a character of the book may be called. */
import type { Project } from "../../../src/platform/book/project.ts";
import { characterCardTitles } from "../../project/bible/character-cards.ts";
import { isPerson } from "../../project/bible/entities.ts";
import { fandomRosterNames } from "../../project/bible/fandom-roster.ts";
import { personNameForms, withoutNameNote } from "../../project/bible/person-names.ts";

/** The same as the chapters have them: a card may note behind the name who its bearer is. */
export function knownNames(project: Project): string[] {
  return canonNameForms(project).flatMap((name) => [name, withoutNameNote(name) ?? name]);
}

/** Ids of findings that are none: who is known under a name doesn't owe it to a slip of the pen. */
export function knownNameIssues(project: Project): string[] {
  return knownNames(project).map((name) => `drift:${name}`);
}

export function canonNameForms({ characters, fandom, entities }: Project): string[] {
  const cards = characterCardTitles(characters);
  const roster = fandomRosterNames(fandom).flatMap(personNameForms);
  const people = entities.filter((entity) => entity.title && isPerson(entity));
  return [...new Set([...cards, ...roster, ...people.flatMap(({ title, aliases }) => [title, ...aliases])])];
}
