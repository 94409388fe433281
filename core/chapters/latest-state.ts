/**
 * The ledger of people knows only how things stand at the end of what is written. That is the beginning of the next
 * chapter, but not of an early one that the author has written anew.
 */
import type { Project } from "../../src/platform/book/project.ts";
import { entityAliasMap, entityFinder, listDeadCharacters, type NamedEntity } from "../project/bible/entities.ts";
import {
  type CharacterState,
  namedInTexts,
  parseCharacterState,
  serializeCharacterState,
} from "../project/ledgers/character-state.ts";
import {
  readLastStateChange,
  stateTextBefore,
  writeLastStateChange,
} from "../project/ledgers/last-state-change-file.ts";
import type { OutlineChapter } from "../project/outline/outline-model.ts";
import { estimateTokens, takeWithinBudget } from "../text/token-budget.ts";

/** A book has hundreds of people; a chapter changes a few. */
const ROSTER_MAX_TOKENS = 1500;

/** A finale that was drafted early doesn't count: only the chapter right behind this one tells where the book is. */
export function isStateOfChapter(written: ReadonlySet<number>, chapter: number): boolean {
  return !written.has(chapter + 1);
}

/** Where the people stand when the chapter begins, also when it is written anew. */
export async function stateAtStart(
  project: Project,
  chapter: Pick<OutlineChapter, "index">,
): Promise<readonly CharacterState[]> {
  const { state } = project.rawDocs;
  const before = stateTextBefore(await readLastStateChange(project), project, chapter, state);
  return livingAt(before === state ? project.state : parseCharacterState(before), project, chapter);
}

/** Without those who are dead by then: whoever dies in an early chapter that is written anew stays in the ledger. */
export function livingAt(
  states: readonly CharacterState[],
  { entities }: Pick<Project, "entities">,
  { index }: Pick<OutlineChapter, "index">,
): readonly CharacterState[] {
  const dead = new Set(listDeadCharacters(entities, index, Number.POSITIVE_INFINITY).map(({ name }) => name));
  if (dead.size === 0) return states;
  const find = entityFinder(entities);
  return states.filter(({ name }) => {
    const called = find(name);
    return called.length === 0 || called.some(({ title }) => !dead.has(title));
  });
}

/**
 * The chapter up to which the ledger of people has been kept, when others have been written behind it: those that the author
 * writes by himself bring no notes. Once he has changed the ledger, he looks after it.
 */
export async function lastNotedChapter(
  project: Project,
  { index }: Pick<OutlineChapter, "index">,
  written: ReadonlySet<number>,
): Promise<number | undefined> {
  const last = await readLastStateChange(project);
  if (last?.after !== project.rawDocs.state) return undefined;
  const told = project.recap.findLast((entry) => entry.index < index)?.index;
  const noted = told && Math.min(told, last.notedThrough ?? told);
  const isBehind = noted !== undefined && [...written].some((chapter) => chapter > noted && chapter < index);
  return isBehind ? noted : undefined;
}

/** Before chapters that the author wrote by himself get recaps: they would pass for chapters that the ledger knows. */
export async function rememberLastNoted(project: Project, written: ReadonlySet<number>): Promise<void> {
  const last = await readLastStateChange(project);
  const notedThrough = await lastNotedChapter(project, { index: Number.POSITIVE_INFINITY }, written);
  if (last && notedThrough) await writeLastStateChange(project, { ...last, notedThrough });
}

/** The people whose changes a model is to note: all of them while there is room, else those whom the texts name. */
export function characterRoster(
  states: readonly CharacterState[],
  entities: readonly NamedEntity[],
  texts: readonly string[],
): string {
  if (states.length === 0) return "";
  const all = serializeCharacterState(states);
  if (estimateTokens(all) <= ROSTER_MAX_TOKENS) return all;
  const aliases = entityAliasMap(entities);
  const named = namedInTexts(states, texts, ({ name }) => [name, ...(aliases.get(name) ?? [])]);
  const shown = takeWithinBudget(named, ROSTER_MAX_TOKENS, (state) => estimateTokens(serializeCharacterState([state])));
  return shown.length > 0 ? serializeCharacterState(shown) : "";
}
