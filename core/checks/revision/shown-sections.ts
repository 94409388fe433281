/**
 * A document of the story bible that is too long for one request: a revision shows some of its sections. The others stay as
 * they are, for a model would write them anew from their titles.
 */
import { characterDocument, selectTriggeredCharacterCards } from "../../ai/context/setting-cards.ts";
import type { EntityEntry } from "../../project/bible/entities.ts";
import { type DocCard, splitDocCards } from "../../project/bible/setting-cards.ts";
import { type CanonSectionOp, sectionFinder } from "../../project/canon/section-patches.ts";

/** Headings. */
export type ShownSections = ReadonlySet<string>;

/** People are named by any of their names. */
export function sectionsNamedIn(
  instruction: string,
  text: string,
  entities: readonly EntityEntry[],
  isAboutPeople: boolean,
): ShownSections {
  const sources = { chapterSummary: instruction, volumeNoteText: "", contextSources: [] };
  const named = isAboutPeople
    ? selectTriggeredCharacterCards(characterDocument(text), entities, sources, [])
    : splitDocCards(text).cards.filter(({ title }) => instruction.includes(title));
  return new Set(named.map(({ title }) => title));
}

export function excerptOf(text: string, shown: ShownSections): string {
  const { cards } = splitDocCards(text);
  const isShown = ({ title }: DocCard) => shown.has(title);
  const others = cards.filter((card) => !isShown(card)).map(({ title }) => title);
  const sections = cards.filter(isShown).map(({ section }) => section.trim());
  return [...sections, ...(others.length > 0 ? [`（其余各节：${others.join("、")}）`] : [])].join("\n\n");
}

export function changesOfShown(text: string, ops: readonly CanonSectionOp[], shown: ShownSections): CanonSectionOp[] {
  const find = sectionFinder(text);
  return ops.filter((op) => {
    const section = find(op);
    return !section || shown.has(section.heading);
  });
}
