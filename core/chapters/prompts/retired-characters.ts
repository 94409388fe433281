/** Who is dead before a chapter. Their cards tell nothing of it, so every request that plans or writes the chapter does. */
import type { Project } from "../../../src/platform/book/project.ts";
import { section } from "../../craft/prompts/user-sections.ts";
import { type DeadCharacter, deadToWarnOf, deathTime } from "../../project/bible/entities.ts";
import { chapterPlanWords } from "../../project/outline/outline-excerpt.ts";
import type { OutlineChapter } from "../../project/outline/outline-model.ts";

export function retiredBefore(
  { entities, synopsis, characters }: Pick<Project, "entities" | "synopsis" | "characters">,
  chapter: OutlineChapter,
): DeadCharacter[] {
  return deadToWarnOf(entities, chapter.index, [chapterPlanWords(chapter), synopsis, characters]);
}

export function renderRetiredCharacters(characters: readonly DeadCharacter[]): string {
  return characters
    .map(({ name, aliases, deathChapter }) => {
      const others = aliases.length > 0 ? `（别名：${aliases.join("、")}）` : "";
      return `- ${name}${others}（${deathTime(deathChapter)}死亡）`;
    })
    .join("\n");
}

export function retiredSection(text: string): string[] {
  if (!text.trim()) return [];
  return [
    ...section("已退场人物（实体词表登记为死亡，不得以活人身份出场）", text),
    "除非本章明写回忆、闪回或复活，这些人不能说话、行动、被找到，也不能当他们在场；别凭空安排他们回来。",
  ];
}
