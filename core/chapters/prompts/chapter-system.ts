/** The system message of every request that writes prose for a chapter. */
import { parseDirectives } from "../../craft/premise-directives.ts";
import { buildSystem } from "../../craft/prompts/system-prompt.ts";
import { chapterRole, continueRole } from "../../craft/prompts/writing-roles.ts";
import type { PersonaDocs } from "../../project/bible/persona-docs.ts";

/** A whole chapter, or its continuation from where it stands. */
export type ChapterMode = "write" | "continue";

interface ChapterSystemInput extends PersonaDocs {
  mode: ChapterMode;
  /** Phrases that the author never wants to read. */
  cliches: readonly string[];
}

export function buildChapterSystem({ mode, cliches, ...persona }: ChapterSystemInput): string {
  const { genre, directives, pov } = persona.premise;
  const role = mode === "continue" ? continueRole : chapterRole;
  const system = buildSystem(role(genre, { directives: parseDirectives(directives), pov }), persona);
  return [system, renderClicheSection(cliches)].filter(Boolean).join("\n\n");
}

export function renderClicheSection(cliches: readonly string[]): string {
  if (cliches.length === 0) return "";
  const heading = "## 套话与 AI 腔禁用词表（以下表达不得出现在正文里，含近义套用）";
  return [heading, ...cliches.map((phrase) => `- ${phrase}`)].join("\n");
}
