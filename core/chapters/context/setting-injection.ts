/**
 * The story bible as a chapter's request carries it: what always stays goes into the system message, the cards that the
 * chapter names into the request itself.
 */
import type { CanonTrigger } from "../../ai/context/canon-trigger.ts";
import type { CanonInjectionRecord } from "../../ai/context/injection-log.ts";
import {
  alwaysIncludedTitles,
  characterDocument,
  characterSkeleton,
  joinCards,
  packCardsWithinBudget,
  packFandomEntries,
  packWorldCards,
  selectTriggeredCharacterCards,
  selectTriggeredFandomEntries,
  type TriggerSources,
  worldSkeleton,
} from "../../ai/context/setting-cards.ts";
import { hasFandomArchive, parseFandomArchive } from "../../project/bible/fandom-archive.ts";
import { fandomInjectionBudget, trimFandomForBudget } from "../../project/bible/fandom-budget.ts";
import { type FandomEntry, fandomSkeleton } from "../../project/bible/fandom-entries.ts";
import { rosterNameForms, splitRosterBlocks } from "../../project/bible/fandom-roster.ts";
import { MIN_NAME_FORM_LENGTH } from "../../project/bible/person-names.ts";
import type { PersonaDocs } from "../../project/bible/persona-docs.ts";
import { characterCardNames, type DocCard, splitDocCards } from "../../project/bible/setting-cards.ts";
import { estimateTokens, takeWithinBudget } from "../../text/token-budget.ts";
import { wordFinder } from "../../text/word-finder.ts";

interface InjectedSettings {
  /** With the skeletons in the place of whole documents. */
  persona: PersonaDocs;
  canonTriggeredText: string;
  worldTriggeredText: string;
  fandomTriggeredText: string;
  fandomEventsTriggeredText: string;
  fandomRosterText: string;
  fandomRedlineText: string;
  fandomDeviationText: string;
  /** Only where cards of people were chosen among. */
  canonInjection?: CanonInjectionRecord;
}

/** Without a trigger the documents go along whole; the archive of a source work keeps to its share either way. */
export function injectSettings(
  persona: PersonaDocs,
  trigger: CanonTrigger | undefined,
  sources: TriggerSources,
  contextTokenBudget: number,
): InjectedSettings {
  const { characters, canonTriggeredText, canonInjection } = injectCharacters(persona.characters, trigger, sources);
  const { world, worldTriggeredText } = injectWorld(persona.world, trigger, sources);
  const { fandom, ...fandomTexts } = injectFandom(persona.fandom ?? "", trigger, sources, contextTokenBudget);
  return {
    persona: { ...persona, characters, world, fandom },
    canonTriggeredText,
    worldTriggeredText,
    ...fandomTexts,
    ...(canonInjection && { canonInjection }),
  };
}

function injectCharacters(characters: string, trigger: CanonTrigger | undefined, sources: TriggerSources) {
  const document = characterDocument(characters);
  if (!trigger || document.cards.length === 0) return { characters, canonTriggeredText: "" };
  const always = alwaysIncludedTitles(document, trigger.alwaysInclude);
  const named = selectTriggeredCharacterCards(document, trigger.entities, sources, always);
  const packed = packCardsWithinBudget(named, trigger.maxTokens);
  // Who was there is told by name: a card headed "主角" stands for whom it names.
  const people = (cards: readonly DocCard[]) => cards.flatMap(characterCardNames);
  const staying = document.cards.filter(({ title }) => always.includes(title));
  return {
    characters: characterSkeleton(document, always),
    canonTriggeredText: joinCards(packed),
    canonInjection: {
      always: [...new Set([...always, ...people(staying)])],
      hit: people(packed),
      dropped: named.filter((card) => !packed.includes(card)).map(({ title }) => title),
    },
  };
}

function injectWorld(world: string, trigger: CanonTrigger | undefined, sources: TriggerSources) {
  const document = splitDocCards(world);
  if (!trigger || document.cards.length === 0) return { world, worldTriggeredText: "" };
  return {
    world: worldSkeleton(document, trigger.worldAlwaysInclude),
    worldTriggeredText: packWorldCards(document, trigger, sources),
  };
}

function injectFandom(
  fandom: string,
  trigger: CanonTrigger | undefined,
  sources: TriggerSources,
  contextTokenBudget: number,
) {
  const texts = { fandomTriggeredText: "", fandomEventsTriggeredText: "", fandomRosterText: "" };
  // Every book has the document; only fan fiction has something in it.
  if (!hasFandomArchive(fandom)) return { fandom: "", ...texts, fandomRedlineText: "", fandomDeviationText: "" };
  const archive = parseFandomArchive(fandom);
  const { chapterTitle = "", chapterSummary, volumeNoteText, contextSources } = sources;
  const isMentioned = wordFinder([chapterTitle, chapterSummary, volumeNoteText, ...contextSources].join("\n"));
  const people = splitRosterBlocks(archive.roster)
    .filter(({ name }) => name)
    .map((person) => ({
      ...person,
      forms: rosterNameForms(person).filter((form) => form.length >= MIN_NAME_FORM_LENGTH),
    }));
  const present = people.filter(({ forms }) => forms.some(isMentioned));

  let markdown = fandom;
  if (trigger) {
    const { entities, maxTokens } = trigger;
    const blocks = present.map(({ block }) => block);
    texts.fandomRosterText = takeWithinBudget(blocks, maxTokens, estimateTokens).join("\n");
    const skeleton = fandomSkeleton(fandom);
    markdown = skeleton.text;
    const names = people.flatMap(({ forms }) => forms);
    const pack = (entries: readonly FandomEntry[]) =>
      packFandomEntries(selectTriggeredFandomEntries(entries, entities, sources, names), maxTokens);
    texts.fandomTriggeredText = pack(skeleton.settings);
    texts.fandomEventsTriggeredText = pack(skeleton.events);
  }
  const trimmed = trimFandomForBudget({
    markdown,
    budgetTokens: fandomInjectionBudget(contextTokenBudget),
    highlightedNames: present.map(({ name }) => name),
  });
  return {
    fandom: trimmed.markdown,
    ...texts,
    fandomRedlineText: archive.redline,
    fandomDeviationText: archive.deviation,
  };
}
