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

export function collectKnownNames(project: Project): string[] {
  const titles = project.outline.volumes.flatMap(({ title, chapters }) => [
    title,
    ...chapters.map((chapter) => chapter.title),
  ]);
  return cleanNames([project.meta.title, ...namedThings(project), ...titles]);
}

function namedThings({ characters, fandom, entities }: Project): string[] {
  return [
    ...characterCardTitles(characters),
    ...fandomRosterNames(fandom).flatMap(personNameForms),
    ...entities.flatMap(({ title, aliases }) => [title, ...aliases]),
  ];
}

function cleanNames(names: readonly string[]): string[] {
  return [...new Set(names.map((name) => name.trim()))].filter((name) => name.length >= MIN_NAME_FORM_LENGTH);
}

/** Whom and what the chapters speak of. Titles are phrases there like any other. */
export interface NamesInTexts {
  names: readonly string[];
  /** Everything that the chapters may call whom the name stands for. */
  aliasesOf(name: string): readonly string[];
}

export function namesInTexts(project: Project): NamesInTexts {
  const { characters, fandom, entities } = project;
  const groups = [
    ...fandomRosterNames(fandom).map(personNameForms),
    ...entities.map(({ title, aliases }) => [title, ...aliases]),
  ].map(cleanNames);
  return {
    names: cleanNames(namedThings(project)),
    aliasesOf(name) {
      const called = nameBehindCard(characters, name);
      return [...new Set([called, ...groups.filter((names) => names.includes(called)).flat()])];
    },
  };
}
