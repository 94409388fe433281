/**
 * The story bible for a request about one chapter or passage, when it would be too long whole: what always stays of it, and
 * the cards that the text names. The cards belong into the request, so that the system message stays the same from chapter
 * to chapter, and the provider need not read it anew.
 */
import type { Project } from "../../src/platform/book/project.ts";
import { collectPersonaDocs } from "../../src/platform/book/project-docs.ts";
import { buildChapterCanonTrigger } from "../ai/context/canon-trigger.ts";
import type { Settings } from "../ai/settings/settings-model.ts";
import { injectSettings } from "../chapters/context/setting-injection.ts";
import { parseFandomArchive } from "../project/bible/fandom-archive.ts";
import { fandomInjectionBudget, trimFandomForBudget } from "../project/bible/fandom-budget.ts";
import { listRosterNames } from "../project/bible/fandom-roster.ts";
import { findMentionedNames } from "../project/bible/person-names.ts";
import type { PersonaDocs } from "../project/bible/persona-docs.ts";

export interface PassageCanon {
  persona: PersonaDocs;
  /** The cards that the passage names, or "". */
  cards: string;
}

/** Nothing while the author has the documents sent whole. */
export function canonForPassage(
  settings: Settings,
  project: Project,
  { summary = "", text }: { summary?: string; text: string },
): PassageCanon | undefined {
  const trigger = buildChapterCanonTrigger(settings, project);
  if (!trigger) return undefined;
  const sources = { chapterSummary: summary, volumeNoteText: "", contextSources: [text] };
  const injected = injectSettings(collectPersonaDocs(project), trigger, sources, settings.contextTokenBudget);
  const { canonTriggeredText, worldTriggeredText, fandomTriggeredText, fandomEventsTriggeredText } = injected;
  const cards = [canonTriggeredText, worldTriggeredText, fandomTriggeredText, fandomEventsTriggeredText];
  return { persona: injected.persona, cards: cards.filter(Boolean).join("\n\n") };
}

/** The archive within its share of a request; the people whom the text names stay in it. */
export function fandomForPassage(
  { contextTokenBudget }: Pick<Settings, "contextTokenBudget">,
  { fandom }: Pick<Project, "fandom">,
  text: string,
): { markdown: string; trimmed: boolean } {
  const parsed = parseFandomArchive(fandom);
  return trimFandomForBudget({
    markdown: fandom,
    budgetTokens: fandomInjectionBudget(contextTokenBudget),
    highlightedNames: findMentionedNames(listRosterNames(parsed.roster), text),
    parsed,
  });
}
