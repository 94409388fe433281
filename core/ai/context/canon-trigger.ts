/** With which names and within which limits setting cards are called into a prompt on demand. */
import type { Project } from "../../../src/platform/book/project.ts";
import type { EntityEntry } from "../../project/bible/entities.ts";
import { detailedRosterNames, fandomRosterNames } from "../../project/bible/fandom-roster.ts";
import { splitNameList } from "../../text/field-lines.ts";
import type { Settings } from "../settings/settings-model.ts";

export interface CanonTrigger {
  entities: readonly EntityEntry[];
  /** Character cards that always stay in the system message. */
  alwaysInclude: string[];
  /** For the cards of people; each list from the source work has as much. */
  maxTokens: number;
  worldAlwaysInclude: string[];
  worldMaxTokens: number;
}

/** Nothing while the author has the documents sent whole. */
function buildCanonTrigger(settings: Settings, entities: readonly EntityEntry[]): CanonTrigger | undefined {
  if (!settings.canonTriggerInjection) return undefined;
  return {
    entities,
    alwaysInclude: splitNameList(settings.canonTriggerAlwaysInclude),
    maxTokens: settings.canonTriggerMaxTokens,
    worldAlwaysInclude: splitNameList(settings.canonTriggerWorldAlwaysInclude),
    worldMaxTokens: settings.canonTriggerWorldMaxTokens,
  };
}

/** The same for a book: whoever the archive of its source work tells most of stays in every prompt. */
export function buildChapterCanonTrigger(
  settings: Settings,
  { entities, fandom }: Pick<Project, "entities" | "fandom">,
): CanonTrigger | undefined {
  const trigger = buildCanonTrigger(settings, entities);
  if (!trigger) return undefined;
  const detailed = detailedRosterNames(fandom);
  const names = detailed.length > 0 ? detailed : fandomRosterNames(fandom);
  return { ...trigger, alwaysInclude: [...new Set([...trigger.alwaysInclude, ...names])] };
}
