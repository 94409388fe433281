/** Everything in the book that has a name, for finding out what a question is about. */
import { characterCardTitles } from "../../../../core/project/bible/character-cards.ts";
import { fandomRosterNames } from "../../../../core/project/bible/fandom-roster.ts";
import { MIN_NAME_FORM_LENGTH, personNameForms } from "../../../../core/project/bible/person-names.ts";
import type { Project } from "../../../platform/book/project.ts";

export function collectKnownNames({ meta, characters, fandom, entities, outline }: Project): string[] {
  const names = [
    meta.title,
    ...characterCardTitles(characters),
    ...fandomRosterNames(fandom).flatMap(personNameForms),
    ...entities.flatMap(({ title, aliases }) => [title, ...aliases]),
    ...outline.volumes.flatMap(({ title, chapters }) => [title, ...chapters.map((chapter) => chapter.title)]),
  ];
  return [...new Set(names.map((name) => name.trim()))].filter((name) => name.length >= MIN_NAME_FORM_LENGTH);
}
