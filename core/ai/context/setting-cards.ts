/**
 * The story bible grows with the book, so a chapter's prompt carries only a skeleton of it and the cards that the
 * chapter names. These are the pieces of that mechanism: which cards are named, which of them fit, what always stays.
 */
import { CAST_OVERVIEW_HEADING } from "../../project/bible/cast-overview.ts";
import type { NamedEntity } from "../../project/bible/entities.ts";
import type { FandomEntry } from "../../project/bible/fandom-entries.ts";
import { countFilledSections } from "../../project/bible/new-book-documents.ts";
import { MIN_NAME_FORM_LENGTH } from "../../project/bible/person-names.ts";
import {
  addTriggerTerm,
  characterCardNames,
  characterCardTriggerTerms,
  type DocCard,
  splitDocCards,
  worldCardTriggerTerms,
} from "../../project/bible/setting-cards.ts";
import { estimateTokens, takeWithinBudget } from "../../text/token-budget.ts";
import { wordFinder } from "../../text/word-finder.ts";
import type { CanonTrigger } from "./canon-trigger.ts";

export interface SettingDocument {
  preamble: string;
  cards: DocCard[];
}

/** Where names are looked for. What the chapter's own plan names comes before what only earlier text names. */
export interface TriggerSources {
  chapterTitle?: string;
  chapterSummary: string;
  volumeNoteText: string;
  /** Ends of earlier chapters and recent chapters. */
  contextSources: readonly string[];
}

function titleSet(titles: readonly string[]): Set<string> {
  return new Set(titles.map((title) => title.trim()).filter(Boolean));
}

function joinParts(parts: readonly string[]): string {
  return parts
    .map((part) => part.trim())
    .filter(Boolean)
    .join("\n\n");
}

/** "characters.md" with the cast overview, which is no character's card, in the part that always stays. */
export function characterDocument(text: string): SettingDocument {
  const { preamble, cards } = splitDocCards(text);
  const overview = cards.find(({ title }) => title === CAST_OVERVIEW_HEADING);
  return {
    preamble: joinParts([preamble, overview?.section ?? ""]),
    cards: cards.filter((card) => card !== overview),
  };
}

// Selection

/** Terms of an archive entry: its names, and every name of the book that it speaks of. */
function fandomEntryTerms(
  entry: FandomEntry,
  entities: readonly NamedEntity[],
  extraNames: readonly string[],
): string[] {
  const longEnough = (name: string) => name.length >= MIN_NAME_FORM_LENGTH;
  const known = [...entities.flatMap(({ title, aliases }) => [title, ...aliases]), ...extraNames];
  const mentioned = known.filter((name) => longEnough(name) && entry.line.includes(name));
  return [...new Set([...[entry.title, ...entry.aliases].filter(longEnough), ...mentioned])];
}

interface SourceFinder {
  inPlan(name: string): boolean;
  inContext(name: string): boolean;
}

/** Cards of every kind are looked for in the same sources. */
const finders = new WeakMap<TriggerSources, SourceFinder>();

function findInSources(sources: TriggerSources): SourceFinder {
  const known = finders.get(sources);
  if (known) return known;
  const { chapterTitle = "", chapterSummary, volumeNoteText, contextSources } = sources;
  // No name holds a line break, so none is found where two texts meet.
  const inPlan = wordFinder([chapterTitle, chapterSummary, volumeNoteText].join("\n"));
  const finder = { inPlan, inContext: wordFinder(contextSources.join("\n")) };
  finders.set(sources, finder);
  return finder;
}

function selectItems<Item>(
  items: readonly Item[],
  titleOf: (item: Item) => string,
  termsOf: (item: Item) => readonly string[],
  { inPlan, inContext }: SourceFinder,
  alwaysInclude: readonly string[],
): Item[] {
  const always = titleSet(alwaysInclude);
  const planned: Item[] = [];
  const mentioned: Item[] = [];
  for (const item of items) {
    if (always.has(titleOf(item))) continue;
    const terms = termsOf(item);
    if (terms.some(inPlan)) planned.push(item);
    else if (terms.some(inContext)) mentioned.push(item);
  }
  return [...planned, ...mentioned];
}

/** The items that the sources name, those of the chapter's own plan first, each group in the items' order. */
function selectTriggeredCards<Item>(
  items: readonly Item[],
  titleOf: (item: Item) => string,
  termsOf: (item: Item) => readonly string[],
  sources: TriggerSources,
  alwaysInclude: readonly string[],
): Item[] {
  return selectItems(items, titleOf, termsOf, findInSources(sources), alwaysInclude);
}

/** Names that the sources mention. Looking for all names of the book in every card would take longer than the rest. */
function mentionedNames(entities: readonly NamedEntity[], { inPlan, inContext }: SourceFinder): NamedEntity[] {
  return entities
    .flatMap(({ title, aliases }) => [title, ...aliases])
    .filter((name) => {
      const terms = new Set<string>();
      addTriggerTerm(terms, name);
      return [...terms].some((term) => inPlan(term) || inContext(term));
    })
    .map((name) => ({ title: name, aliases: [] }));
}

const cardTitle = ({ title }: { title: string }) => title;

export function selectTriggeredCharacterCards(
  { cards }: SettingDocument,
  entities: readonly NamedEntity[],
  sources: TriggerSources,
  alwaysInclude: readonly string[],
): DocCard[] {
  const termsOf = (card: DocCard) => characterCardTriggerTerms(card, entities);
  return selectTriggeredCards(cards, cardTitle, termsOf, sources, alwaysInclude);
}

export function selectTriggeredWorldCards(
  { cards }: SettingDocument,
  entities: readonly NamedEntity[],
  sources: TriggerSources,
  alwaysInclude: readonly string[],
): DocCard[] {
  const finder = findInSources(sources);
  const mentioned = mentionedNames(entities, finder);
  const termsOf = (card: DocCard) => worldCardTriggerTerms(card, mentioned);
  return selectItems(cards, cardTitle, termsOf, finder, alwaysInclude);
}

export function selectTriggeredFandomEntries(
  entries: readonly FandomEntry[],
  entities: readonly NamedEntity[],
  sources: TriggerSources,
  extraNames: readonly string[],
): FandomEntry[] {
  const finder = findInSources(sources);
  const mentioned = mentionedNames([...entities, { title: "", aliases: [...extraNames] }], finder);
  const termsOf = (entry: FandomEntry) => fandomEntryTerms(entry, mentioned, []);
  return selectItems(entries, cardTitle, termsOf, finder, []);
}

// Packing

/** A card stands below a heading of the prompt, so its own heading steps down. */
function demoteCardHeading({ section }: DocCard): string {
  return section.trim().replace(/^##(?=\s)/, "###");
}

export function packCardsWithinBudget(cards: readonly DocCard[], maxTokens: number): DocCard[] {
  return takeWithinBudget(cards, maxTokens, (card) => estimateTokens(demoteCardHeading(card)));
}

export function joinCards(cards: readonly DocCard[]): string {
  return cards.map(demoteCardHeading).join("\n\n");
}

export function packCards(cards: readonly DocCard[], maxTokens: number): string {
  return joinCards(packCardsWithinBudget(cards, maxTokens));
}

/**
 * What a request is told of the world: the cards that it names, and the others as far as there is room. No chapter speaks of
 * its rules, and yet they hold.
 */
export function packWorldCards(
  document: SettingDocument,
  { entities, worldAlwaysInclude, worldMaxTokens }: CanonTrigger,
  sources: TriggerSources,
): string {
  const named = selectTriggeredWorldCards(document, entities, sources, worldAlwaysInclude);
  const always = titleSet(worldAlwaysInclude);
  const others = document.cards.filter(
    (card) => !always.has(card.title) && !named.includes(card) && countFilledSections(card.section) > 0,
  );
  return packCards([...named, ...others], worldMaxTokens);
}

/** An entry of the source work is one line. */
export function packFandomEntries(entries: readonly FandomEntry[], maxTokens: number): string {
  const lines = entries.map(({ line }) => line);
  return takeWithinBudget(lines, maxTokens, estimateTokens).join("\n");
}

// Skeletons

function includedSections({ cards }: SettingDocument, titles: readonly string[]): string[] {
  const included = titleSet(titles);
  return cards.filter(({ title }) => included.has(title)).map(({ section }) => section);
}

export function characterSkeleton(document: SettingDocument, titles: readonly string[]): string {
  return joinParts([document.preamble, ...includedSections(document, titles)]);
}

/** The world keeps the titles of all its cards: what the model knows to exist it does not invent anew. */
export function worldSkeleton(document: SettingDocument, titles: readonly string[]): string {
  const { preamble, cards } = document;
  const outline = cards.length > 0 ? `世界观纲要：${cards.map(({ title }) => title).join(" / ")}` : "";
  return joinParts([preamble, outline, ...includedSections(document, titles)]);
}

/**
 * The character cards that always stay: those of the given names, or else the first card, usually the protagonist's.
 * Names without a card are kept: they may be people of a source work.
 */
export function alwaysIncludedTitles({ cards }: SettingDocument, chosen: readonly string[]): string[] {
  const names = titleSet(chosen);
  const own = cards.filter((card) => characterCardNames(card).some((name) => names.has(name)));
  const staying = own.length > 0 ? own : cards.slice(0, 1);
  return [...new Set([...chosen, ...staying.map(({ title }) => title)])];
}
