/**
 * The story bible for a request about one chapter or passage, when it would be too long whole: what always stays of it, and
 * the cards that the text names. The cards belong into the request, so that the system message stays the same from chapter
 * to chapter, and the provider need not read it anew.
 */
import type { Project } from "../../src/platform/book/project.ts";
import { collectPersonaDocs } from "../../src/platform/book/project-docs.ts";
import type { ProjectContext } from "../../src/platform/platform-adapter.ts";
import { buildChapterCanonTrigger } from "../ai/context/canon-trigger.ts";
import { getSettings, type Settings } from "../ai/settings/settings-model.ts";
import { estimatePromptTokens } from "../ai/usage/cost-notice.ts";
import { injectSettings } from "../chapters/context/setting-injection.ts";
import type { Prompt } from "../craft/prompt.ts";
import { appendSceneCraftTips } from "../craft/tips/tip-injection.ts";
import { parseFandomArchive } from "../project/bible/fandom-archive.ts";
import { fandomInjectionBudget, trimFandomForBudget } from "../project/bible/fandom-budget.ts";
import { listRosterNames } from "../project/bible/fandom-roster.ts";
import { findMentionedNames } from "../project/bible/person-names.ts";
import type { PersonaDocs } from "../project/bible/persona-docs.ts";

interface PassageCanon {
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

/** The request with the whole story bible or, where that is too much, with what the passage names of it. */
export function promptWithinBudget(
  settings: Settings,
  project: Project,
  passage: Parameters<typeof canonForPassage>[2],
  build: (persona: PersonaDocs, settingCards?: string) => Prompt,
): Prompt {
  const whole = build(collectPersonaDocs(project));
  const isTooLong = estimatePromptTokens(whole.system, whole.user) > settings.contextTokenBudget;
  const canon = isTooLong ? canonForPassage(settings, project, passage) : undefined;
  return canon ? build(canon.persona, canon.cards) : whole;
}

/**
 * The same for a request that carries the bible whole, however much the author would like to spend: it is cut only when the
 * model couldn't read it.
 */
export function promptWithinRoom(
  settings: Settings,
  project: Project,
  room: number,
  passage: Parameters<typeof canonForPassage>[2],
  build: (persona: PersonaDocs, settingCards?: string) => Prompt,
): Prompt {
  const whole = build(collectPersonaDocs(project, { includeStyle: false }));
  if (estimatePromptTokens(whole.system, whole.user) <= room) return whole;
  const canon = canonForPassage({ ...settings, canonTriggerInjection: true }, project, passage);
  return canon ? build({ ...canon.persona, style: "" }, canon.cards) : whole;
}

/** The same for a revision, with the tips for one. */
export function promptForPassage(
  ctx: ProjectContext,
  project: Project,
  passage: Parameters<typeof canonForPassage>[2],
  build: (persona: PersonaDocs, settingCards?: string) => Prompt,
): Prompt {
  const { system, user } = promptWithinBudget(getSettings(ctx), project, passage, build);
  return { system: appendSceneCraftTips(ctx, system, "review", project.premise.genre), user };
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
