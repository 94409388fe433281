/** What on-demand setting cards would save in each prompt, and how large a context budget a book needs. */
import { fandomSkeleton } from "../../project/bible/fandom-entries.ts";
import { splitDocCards } from "../../project/bible/setting-cards.ts";
import { splitNameList } from "../../text/field-lines.ts";
import { estimateTokens } from "../../text/token-budget.ts";
import type { Settings } from "../settings/settings-model.ts";
import type { BudgetedContext } from "./budget-warnings.ts";
import { alwaysIncludedTitles, characterDocument, characterSkeleton, worldSkeleton } from "./setting-cards.ts";

/** A saving below this is not worth a word. */
const MIN_REPORTABLE_TOKENS = 1000;
const MIN_WORTHWHILE_TOKENS = 1200;
const WORTHWHILE_SHARE = 0.1;

const BUDGET_HEADROOM = 1.25;
const BUDGET_STEP = 4000;

export interface TriggerSavingInput {
  characters: string;
  world: string;
  fandom?: string;
  alwaysInclude?: readonly string[];
  worldAlwaysInclude?: readonly string[];
}

export interface TriggerSaving {
  before: number;
  after: number;
  saved: number;
}

/** The estimate of one document: its tokens whole, and what would always stay of it. */
type Estimate = readonly [whole: string, skeleton: string];

function estimates(input: TriggerSavingInput): Estimate[] {
  const { characters, world, fandom = "", alwaysInclude = [], worldAlwaysInclude = [] } = input;
  const result: Estimate[] = [];
  const people = characterDocument(characters);
  if (people.cards.length > 0) {
    result.push([characters, characterSkeleton(people, alwaysIncludedTitles(people, alwaysInclude))]);
  }
  const places = splitDocCards(world);
  if (places.cards.length > 0) result.push([world, worldSkeleton(places, worldAlwaysInclude)]);
  const source = fandomSkeleton(fandom);
  if (source.settings.length > 0 || source.events.length > 0) result.push([fandom, source.text]);
  return result;
}

/** The cards that a chapter calls for are not counted, so the real saving is a little smaller. */
function estimateTriggerSaving(input: TriggerSavingInput): { beforeTokens: number; afterTokens: number } | undefined {
  const documents = estimates(input);
  if (documents.length === 0) return undefined;
  const sum = (part: 0 | 1) => documents.reduce((tokens, texts) => tokens + estimateTokens(texts[part].trim()), 0);
  return { beforeTokens: sum(0), afterTokens: sum(1) };
}

function sameInput(a: TriggerSavingInput, b: TriggerSavingInput): boolean {
  const key = ({ alwaysInclude = [], worldAlwaysInclude = [] }: TriggerSavingInput) =>
    JSON.stringify([alwaysInclude, worldAlwaysInclude]);
  return a.characters === b.characters && a.world === b.world && a.fandom === b.fandom && key(a) === key(b);
}

/** The workbench asks for the same documents each time it redraws. */
let latest: { input: TriggerSavingInput; saving: TriggerSaving | undefined } | undefined;

/** The saving when it is worth telling. */
export function reportableTriggerSaving(input: TriggerSavingInput): TriggerSaving | undefined {
  if (!latest || !sameInput(latest.input, input)) {
    const { beforeTokens: before = 0, afterTokens: after = 0 } = estimateTriggerSaving(input) ?? {};
    const saved = before - after;
    latest = { input, saving: saved < MIN_REPORTABLE_TOKENS ? undefined : { before, after, saved } };
  }
  return latest.saving;
}

/** A number of our tokens in the provider's. */
export function calibrate(tokens: number, factor = 1): number {
  return Math.round(tokens * factor);
}

/** What the prompt at hand would have saved; nothing while the cards are on demand already. */
export function contextTriggerSaving(
  { injected }: Pick<BudgetedContext, "injected">,
  settings: Settings,
  factor?: number,
): TriggerSaving | undefined {
  if (settings.canonTriggerInjection) return undefined;
  const saving = reportableTriggerSaving({
    characters: injected.charactersText,
    world: injected.worldText,
    fandom: injected.fandomText,
    alwaysInclude: splitNameList(settings.canonTriggerAlwaysInclude),
    worldAlwaysInclude: splitNameList(settings.canonTriggerWorldAlwaysInclude),
  });
  if (!saving) return undefined;
  const [before, after] = [calibrate(saving.before, factor), calibrate(saving.after, factor)];
  return { before, after, saved: before - after };
}

export function isWorthwhileSaving(saved: number, budget: number): boolean {
  return saved >= Math.max(MIN_WORTHWHILE_TOKENS, Math.round(budget * WORTHWHILE_SHARE));
}

/**
 * A budget that holds this many tokens with room to grow, within what the model's window allows. It looks at the window
 * alone: the caller compares it with the budget that is set.
 */
export function suggestContextBudget(tokens: number, window = 0): number {
  const needed = Math.ceil((tokens * BUDGET_HEADROOM) / BUDGET_STEP) * BUDGET_STEP;
  if (window <= 0) return needed;
  const share = (parts: number) => Math.max(BUDGET_STEP, Math.floor(window / parts / BUDGET_STEP) * BUDGET_STEP);
  const suggested = Math.max(share(3), needed);
  return needed <= window ? suggested : Math.min(share(2), suggested);
}
