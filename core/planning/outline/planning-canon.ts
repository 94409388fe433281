/**
 * The story bible as planning requests carry it: a skeleton in the system message, and behind the request whatever cards
 * and entries it names.
 */
import type { Project } from "../../../src/platform/book/project.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import type { CanonTrigger } from "../../ai/context/canon-trigger.ts";
import {
  alwaysIncludedTitles,
  characterDocument,
  characterSkeleton,
  packCards,
  packFandomEntries,
  packWorldCards,
  selectTriggeredCharacterCards,
  selectTriggeredFandomEntries,
  type TriggerSources,
  worldSkeleton,
} from "../../ai/context/setting-cards.ts";
import type { Prompt } from "../../craft/prompt.ts";
import { fandomWritingBoundaries } from "../../craft/prompts/fandom-boundaries.ts";
import { appendSceneCraftTips } from "../../craft/tips/tip-injection.ts";
import { parseFandomArchive } from "../../project/bible/fandom-archive.ts";
import { FANDOM_INJECTION_MAX_TOKENS, trimFandomForBudget } from "../../project/bible/fandom-budget.ts";
import {
  type FandomEntry,
  fandomEventEntries,
  fandomSettingEntries,
  fandomSkeleton,
} from "../../project/bible/fandom-entries.ts";
import { fandomRosterNames } from "../../project/bible/fandom-roster.ts";
import { findMentionedNames, MIN_NAME_FORM_LENGTH, personNameForms } from "../../project/bible/person-names.ts";
import type { Premise } from "../../project/bible/premise.ts";
import { splitDocCards } from "../../project/bible/setting-cards.ts";

interface CanonDocs {
  characters: string;
  world: string;
  fandom: string;
}

interface CanonPersonaInput extends CanonDocs {
  /** Absent while the author has the documents sent whole. */
  trigger: CanonTrigger | undefined;
  /** People of the source work who are named here keep their entries when the archive is cut. */
  highlightText?: string;
  fandomBudget?: number;
}

const ARCHIVE_NOTES = {
  settings: "（以下仅列原作设定条目名，条目正文按本次规划命中另注入；未列出的设定以记忆为准，不要杜撰）",
  events:
    "（以下仅列原作关键事件条目名，条目正文按本次规划命中另注入；未列出的事件以记忆为准，不要提前复刻后续章节的剧情）",
};

export function buildCanonPersona(input: CanonPersonaInput): CanonDocs {
  const { trigger, highlightText = "", fandomBudget = FANDOM_INJECTION_MAX_TOKENS } = input;
  if (!trigger) return { characters: input.characters, world: input.world, fandom: input.fandom };
  const people = characterDocument(input.characters);
  const world = splitDocCards(input.world);
  const archive = fandomSkeleton(input.fandom, ARCHIVE_NOTES).text;
  return {
    characters: people.cards.length
      ? characterSkeleton(people, alwaysIncludedTitles(people, trigger.alwaysInclude))
      : input.characters,
    world: world.cards.length ? worldSkeleton(world, trigger.worldAlwaysInclude) : input.world,
    fandom: highlightText.trim() ? trimArchive(archive, highlightText, fandomBudget) : archive,
  };
}

function trimArchive(archive: string, highlightText: string, budgetTokens: number): string {
  const highlightedNames = findMentionedNames(fandomRosterNames(archive), highlightText);
  const { markdown, trimmed } = trimFandomForBudget({ markdown: archive, budgetTokens, highlightedNames });
  return trimmed ? markdown : archive;
}

interface TriggeredCanonInput extends CanonDocs {
  trigger: CanonTrigger | undefined;
  scanText: string;
  premise: Premise;
}

/** "" when the text names nothing that the bible has more to say of. */
export function buildTriggeredCanonAppendix({ trigger, scanText, premise, ...docs }: TriggeredCanonInput): string {
  if (!trigger) return "";
  const { entities, maxTokens } = trigger;
  const sources: TriggerSources = { chapterSummary: scanText, volumeNoteText: "", contextSources: [] };
  const people = characterDocument(docs.characters);
  const always = alwaysIncludedTitles(people, trigger.alwaysInclude);

  const archive = parseFandomArchive(docs.fandom);
  const rosterNames = fandomRosterNames(docs.fandom)
    .flatMap(personNameForms)
    .filter((name) => name.length >= MIN_NAME_FORM_LENGTH);
  const entryLines = (entries: readonly FandomEntry[]) =>
    packFandomEntries(selectTriggeredFandomEntries(entries, entities, sources, rosterNames), maxTokens);
  const sections: [heading: string, body: string][] = [
    [
      "相关人物设定（本次规划提及人物的卡，未提及人物的设定以记忆为准，不要杜撰）",
      packCards(selectTriggeredCharacterCards(people, entities, sources, always), maxTokens),
    ],
    [
      "相关世界观设定（本次规划涉及的小节，未涉及的世界观以记忆为准，不要杜撰）",
      packWorldCards(splitDocCards(docs.world), trigger, sources),
    ],
    [
      "相关原作设定（本次规划命中的条目，未列出的设定以记忆为准，不要杜撰）",
      entryLines(fandomSettingEntries(archive.settings)),
    ],
    [
      "相关原作事件（本次规划命中的名场面/剧情节点，未列出的事件以记忆为准，不要提前复刻未到章节的剧情）",
      entryLines(fandomEventEntries(archive.events)),
    ],
    [
      "原作红线（同人硬约束，本次规划的章节安排不得违背）",
      archive.redline && [archive.redline, ...fandomWritingBoundaries(premise)].join("\n"),
    ],
    ["改编说明（本书与原作的偏离：若线/改命/时间线重置等以本节为准，规划不得写回原作剧情）", archive.deviation],
  ];
  return sections
    .filter(([, body]) => body)
    .map(([heading, body]) => `## ${heading}\n${body}`)
    .join("\n\n");
}

/** The request's text with what the book's bible says of everything that it names. */
export function appendTriggeredCanon(project: Project, trigger: CanonTrigger | undefined, { user }: Prompt): string {
  const { characters, world, fandom, premise } = project;
  const appendix = buildTriggeredCanonAppendix({ characters, world, fandom, trigger, scanText: user, premise });
  return appendix ? `${user}\n\n${appendix}` : user;
}

/** A planning prompt as it is sent: with the craft tips for outlines, and the canon it names. */
export function completePlanPrompt(
  ctx: ProjectContext,
  project: Project,
  trigger: CanonTrigger | undefined,
  prompt: Prompt,
): Prompt {
  return {
    system: appendSceneCraftTips(ctx, prompt.system, "outline", project.premise.genre),
    user: appendTriggeredCanon(project, trigger, prompt),
  };
}
