/**
 * The system message of almost every request: what the model is to do, then the book it does it for. It shortens
 * nothing; callers fit the documents to the budget first.
 */

import { hasFandomArchive } from "../../project/bible/fandom-archive.ts";
import { hasRealContent } from "../../project/bible/new-book-documents.ts";
import type { PersonaDocs } from "../../project/bible/persona-docs.ts";
import {
  isPremiseFieldFilled,
  PREMISE_SECTION_KEYS,
  type Premise,
  type PremiseField,
} from "../../project/bible/premise.ts";
import { writtenStoryline } from "../../project/bible/storyline.ts";
import { findStoryShape } from "../../project/outline/story-vocabulary.ts";
import { detectNoCp } from "../genre/genre-matching.ts";
import { sellingPointHeading } from "../genre/genre-terms.ts";
import { parseDirectives } from "../premise-directives.ts";
import { emotionProfileSection, matchEmotionProfile } from "../rules/genre-registers.ts";
import { fandomWritingBoundaries } from "./fandom-boundaries.ts";

export type CanonSection = "characters" | "world" | "synopsis" | "fandom";

export const ALL_CANON_SECTIONS: ReadonlySet<CanonSection> = new Set(["characters", "world", "synopsis", "fandom"]);

const NOT_WRITTEN_YET = "（暂无）";

/** Fields that a request states itself, or that other rules already follow from. */
const UNLISTED_FIELDS: ReadonlySet<PremiseField> = new Set(["summary", "audience", "directives"]);

export function buildSystem(task: string, persona: PersonaDocs, excluded?: ReadonlySet<CanonSection>): string {
  const { premise, characters, world, style } = persona;
  const genre = persona.genreHint ?? premise.genre;
  const relationship = parseDirectives(premise.directives).relationship ?? detectNoCp(genre);
  const register = emotionProfileSection(matchEmotionProfile(genre), relationship);
  const fandom = excluded?.has("fandom") ? "" : (persona.fandom ?? "");
  const synopsis = excluded?.has("synopsis") ? "" : writtenStoryline(persona.synopsis ?? "");

  const lines = [task, "", "## 创作要求", ...renderPremiseLines(premise, sellingPointHeading(genre))];
  if (register) lines.push("", register);
  if (hasFandomArchive(fandom)) {
    const heading =
      "## 原作档案（同人创作硬约束：以下原作人物与设定必须保留，不得替换、改名或遗忘；与本书设定的偏离以「改编说明」为准）";
    lines.push("", heading, ...fandomWritingBoundaries(premise), fandom.trim());
  }
  if (!excluded?.has("characters")) lines.push("", "## 人物设定", writtenDocument(characters));
  if (!excluded?.has("world")) lines.push("", "## 世界观设定", writtenDocument(world));
  if (synopsis) lines.push("", "## 故事主线", synopsis);
  if (style.trim()) lines.push("", "## 文风样例（请模仿其叙事节奏、句式与语言风格）", style.trim());
  return lines.join("\n");
}

function renderPremiseLines(premise: Premise, hookHeading = sellingPointHeading()): string[] {
  const lines = [...PREMISE_SECTION_KEYS].flatMap(([title, field]) => {
    if (UNLISTED_FIELDS.has(field) || !isPremiseFieldFilled(premise[field])) return [];
    const value = premise[field].trim();
    const shape = field === "storyShape" ? findStoryShape(value) : undefined;
    return `${field === "hook" ? hookHeading : title}：${shape ? `${shape.name}——${shape.curve}` : value}`;
  });
  return lines.length > 0 ? lines : ["（未填写）"];
}

function writtenDocument(text: string): string {
  return hasRealContent(text) ? text.trim() : NOT_WRITTEN_YET;
}
