/** Everything in the book that has a name, for finding out what a question is about. */
import { characterCardBlock, characterCardTitles } from "../../../../core/project/bible/character-cards.ts";
import { fandomRosterNames } from "../../../../core/project/bible/fandom-roster.ts";
import { MIN_NAME_FORM_LENGTH, personNameForms } from "../../../../core/project/bible/person-names.ts";
import { fieldLine } from "../../../../core/text/field-lines.ts";
import { splitLines } from "../../../../core/text/lines.ts";
import type { Project } from "../../../platform/book/project.ts";

/** Many a book heads its first card "主角"; the chapters call him by his name. */
export function nameBehindCard(characters: string, heading: string): string {
  const fields = splitLines(characterCardBlock(characters, heading) ?? "").map(fieldLine);
  const names = fields.flatMap((field) => (field?.label === "姓名" && field.value ? field.value : []));
  return (names.length === 1 && names[0]) || heading;
}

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
