/** A genre template: a Markdown file that fills a new book's premise and world and suggests an opening. */

import { LIST_MARKER_RE } from "../../text/field-lines.ts";
import { splitLines } from "../../text/lines.ts";
import { sectionTitle, splitSubsections } from "../../text/markdown-sections.ts";
import { splitSentences } from "../../text/sentences.ts";
import { PREMISE_SECTION_KEYS, type Premise, type PremiseField, premiseFieldOf } from "./premise.ts";

export interface GenreTemplate {
  name: string;
  blurb: string;
  premise: Partial<Record<PremiseField, string>>;
  /** The template's own section titles, where they differ from the standard ones. */
  premiseTitles: Partial<Record<PremiseField, string>>;
  /** Section title → text, in the template's order. */
  world: Map<string, string>;
  openingBeats: string[];
}

const TEMPLATE_TITLE_LINE = /^#\s+(\S.*)$/s;
const TEMPLATE_TITLE_PREFIX = /^题材模板\s*[：:]\s*/;
const TEMPLATE_BLURB_LINE = /^>\s*(\S.*)$/s;
const TEMPLATE_PREMISE_SECTION = "创作要求";
const TEMPLATE_WORLD_SECTION = "世界观";
const TEMPLATE_OPENING_SECTION = "黄金三章";

/** Null when no line before the first section names the template. */
export function parseGenreTemplate(text: string): GenreTemplate | null {
  const template: GenreTemplate = {
    name: "",
    blurb: "",
    premise: {},
    premiseTitles: {},
    world: new Map(),
    openingBeats: [],
  };
  const head: string[] = [];
  const sections: { title: string; lines: string[] }[] = [];
  for (const line of splitLines(text)) {
    const title = sectionTitle(line);
    if (title !== null) sections.push({ title, lines: [] });
    else (sections.at(-1)?.lines ?? head).push(line);
  }
  for (const line of head) {
    template.name ||= TEMPLATE_TITLE_LINE.exec(line)?.[1]?.replace(TEMPLATE_TITLE_PREFIX, "").trim() ?? "";
    template.blurb ||= TEMPLATE_BLURB_LINE.exec(line)?.[1]?.trim() ?? "";
  }
  if (!template.name) return null;
  for (const { title, lines } of sections) {
    if (title === TEMPLATE_PREMISE_SECTION) readPremise(template, lines);
    else if (title === TEMPLATE_WORLD_SECTION) readWorld(template, lines);
    else if (title === TEMPLATE_OPENING_SECTION) {
      const beats = lines.map((line) => line.trim().replace(LIST_MARKER_RE, "").trim());
      template.openingBeats.push(...beats.filter((beat) => beat !== ""));
    }
  }
  return template;
}

function readPremise(template: GenreTemplate, lines: readonly string[]): void {
  for (const subsection of splitSubsections(lines)) {
    const field = premiseFieldOf(subsection.title);
    if (!field) continue;
    const text = subsection.lines.join("\n").trim();
    if (text) template.premise[field] = text;
    if (PREMISE_SECTION_KEYS.get(subsection.title) !== field) template.premiseTitles[field] = subsection.title;
  }
}

function readWorld(template: GenreTemplate, lines: readonly string[]): void {
  for (const subsection of splitSubsections(lines)) {
    const text = subsection.lines.join("\n").trim();
    if (subsection.title && text) template.world.set(subsection.title, text);
  }
}

/** Whether anything is left of the story that the template gave the book. One without a story fits any. */
export function tellsTemplateStory(
  { premise: { conflict = "", hook = "" } }: GenreTemplate,
  premise: Premise,
): boolean {
  const given = `${conflict}\n${hook}`;
  const sentences = splitSentences(given).map(({ start, end }) => given.slice(start, end));
  const told = Object.values(premise).join("\n");
  return sentences.length === 0 || sentences.some((sentence) => told.includes(sentence));
}

/** The first volume's inspiration in a book that is created from the template. */
export function templateOpeningInspiration({
  name,
  openingBeats,
}: Pick<GenreTemplate, "name" | "openingBeats">): string {
  return [`参考题材模板《${name}》的黄金三章结构：`, ...openingBeats.map((beat) => `- ${beat}`)].join("\n");
}
