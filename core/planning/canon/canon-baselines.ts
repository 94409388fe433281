/**
 * What a canon sync shows the model of the documents that it may change. Young books go whole. Of a long one, a request
 * holds the outline of each document and the parts that the new chapters speak of; the rest must then stay untouched,
 * for an update takes the place of a whole section.
 */
import {
  alwaysIncludedTitles,
  characterDocument,
  characterSkeleton,
  packCardsWithinBudget,
  type SettingDocument,
  selectTriggeredCharacterCards,
  selectTriggeredWorldCards,
  type TriggerSources,
  worldSkeleton,
} from "../../ai/context/setting-cards.ts";
import { clampMaxTokens, contextWindowForModel, modelForTier } from "../../ai/model-limits.ts";
import type { Settings } from "../../ai/settings/settings-model.ts";
import { CAST_OVERVIEW_HEADING, castOverviewBody } from "../../project/bible/cast-overview.ts";
import type { EntityEntry } from "../../project/bible/entities.ts";
import { splitDocCards } from "../../project/bible/setting-cards.ts";
import { isForeshadowOpen, parseForeshadowLedger } from "../../project/ledgers/foreshadow-ledger.ts";
import { nameKey } from "../../project/ledgers/name-keys.ts";
import { parseTimeline } from "../../project/ledgers/timeline.ts";
import { estimateTokens, takeWithinBudget } from "../../text/token-budget.ts";

/** Output cap of a canon sync. */
export const CANON_SYNC_MAX_TOKENS = 4096;

/** For a model that we know nothing of. */
const UNKNOWN_WINDOW_TOKENS = 65_536;
const LEDGER_EXCERPT_TOKENS = 8000;
/** Role, premise, story line and the rules of the reply. */
const PROMPT_FRAME_TOKENS = 4000;
/** A longer overview takes too much of the reply to be written anew with every change. */
const OVERVIEW_REWRITE_MAX_TOKENS = 1500;

interface SyncedTexts {
  characters: string;
  world: string;
  /** Absent while the ledger has no entries. */
  foreshadowing?: string;
  timeline?: string;
}

export interface CanonBaselines extends SyncedTexts {
  isExcerpt: boolean;
  /** Whether the model has seen all of the section. */
  isShown(document: "characters" | "world", heading: string): boolean;
  /** The overview of the cast is the program's to keep. */
  keepsOverview: boolean;
}

interface ReadChapters {
  chaptersText: string;
  storyText: string;
  /** The last of them. */
  through?: number;
}

export function buildCanonBaselines(
  texts: SyncedTexts,
  { chaptersText, storyText, through = Number.POSITIVE_INFINITY }: ReadChapters,
  entities: readonly EntityEntry[],
  settings: Settings,
): CanonBaselines {
  const keepsOverview = estimateTokens(castOverviewBody(texts.characters)) >= OVERVIEW_REWRITE_MAX_TOKENS;
  const window = contextWindowForModel(modelForTier(settings, "planning")) ?? UNKNOWN_WINDOW_TOKENS;
  const output = clampMaxTokens(CANON_SYNC_MAX_TOKENS, settings);
  const room = window - output - PROMPT_FRAME_TOKENS - estimateTokens(storyText) - estimateTokens(chaptersText);
  const whole = Object.values(texts).reduce((tokens, text = "") => tokens + estimateTokens(text), 0);
  if (whole <= room) return { ...texts, isExcerpt: false, isShown: () => true, keepsOverview };

  const { foreshadowing, timeline } = texts;
  const ledgers = {
    ...(foreshadowing !== undefined && { foreshadowing: openEntries(foreshadowing) }),
    ...(timeline !== undefined && { timeline: eventsUntil(timeline, through) }),
  };
  const people = characterDocument(texts.characters);
  const world = splitDocCards(texts.world);
  const outlines = [characterSkeleton(people, []), worldSkeleton(world, []), ...Object.values(ledgers)];
  const left = room - outlines.reduce((tokens, text) => tokens + estimateTokens(text), 0);

  const sources: TriggerSources = { chapterSummary: chaptersText, volumeNoteText: "", contextSources: [] };
  const lead = alwaysIncludedTitles(people, []);
  const named = selectTriggeredCharacterCards(people, entities, sources, lead);
  const leadCards = people.cards.filter(({ title }) => lead.includes(title));
  const shownPeople = packCardsWithinBudget([...leadCards, ...named], left / 2);
  const places = selectTriggeredWorldCards(world, entities, sources, []);
  const shownPlaces = packCardsWithinBudget(places, left - tokensOf(shownPeople));
  const shown = {
    characters: new Set([CAST_OVERVIEW_HEADING, ...titlesOf(shownPeople)].map(nameKey)),
    world: new Set(titlesOf(shownPlaces).map(nameKey)),
  };
  return {
    characters: characterSkeleton(people, titlesOf(shownPeople)),
    world: worldSkeleton(world, titlesOf(shownPlaces)),
    ...ledgers,
    isExcerpt: true,
    isShown: (document, heading) => shown[document].has(nameKey(heading)),
    keepsOverview,
  };
}

function titlesOf(cards: SettingDocument["cards"]): string[] {
  return cards.map(({ title }) => title);
}

function tokensOf(cards: SettingDocument["cards"]): number {
  return cards.reduce((tokens, { section }) => tokens + estimateTokens(section), 0);
}

/** Entries whose payoff is still to come. */
function openEntries(ledger: string): string {
  return newestSections(ledger, (section) => parseForeshadowLedger(section).some(isForeshadowOpen));
}

/** Where old chapters are read after newer ones, their own events must be seen, or they would come in twice. */
function eventsUntil(timeline: string, through: number): string {
  return newestSections(timeline, (section) =>
    parseTimeline(section).every(({ chapter }) => (chapter ?? 0) <= through),
  );
}

function newestSections(ledger: string, isWanted = (_section: string) => true): string {
  const sections = splitDocCards(ledger).cards.map(({ section }) => section.trim());
  const newestFirst = sections.filter(isWanted).reverse();
  return takeWithinBudget(newestFirst, LEDGER_EXCERPT_TOKENS, estimateTokens).reverse().join("\n\n");
}
