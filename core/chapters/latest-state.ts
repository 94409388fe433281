/**
 * The ledger of people knows only how things stand at the end of what is written. That is the beginning of the next
 * chapter, but not of an early one that the author has written anew.
 */
import { entityAliasMap, type NamedEntity } from "../project/bible/entities.ts";
import { type CharacterState, serializeCharacterState } from "../project/ledgers/character-state.ts";
import { estimateTokens, takeWithinBudget } from "../text/token-budget.ts";

/** A book has hundreds of people; a chapter changes a few. */
const ROSTER_MAX_TOKENS = 1500;

/** A finale that was drafted early doesn't count: only the chapter right behind this one tells where the book is. */
export function isStateOfChapter(written: ReadonlySet<number>, chapter: number): boolean {
  return !written.has(chapter + 1);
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
  const isNamed = (name: string) => name.trim() !== "" && texts.some((text) => text.includes(name.trim()));
  const aliases = entityAliasMap(entities);
  const named = states.filter(({ name }) => [name, ...(aliases.get(name) ?? [])].some(isNamed));
  const shown = takeWithinBudget(named, ROSTER_MAX_TOKENS, (state) => estimateTokens(serializeCharacterState([state])));
  return shown.length > 0 ? serializeCharacterState(shown) : "";
}
