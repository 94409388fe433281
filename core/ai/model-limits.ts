/** Which model a task uses, how much it may write, and what counts as a chapter of the right length. */
import { MODEL_CONTEXT_WINDOWS, providerPreset } from "./provider-presets.ts";
import type { Settings } from "./settings/settings-model.ts";

/** "creative" writes chapters, "planning" outlines and the story bible, "cheap" does the light work. */
export type ModelTier = "creative" | "planning" | "cheap";

const MIN_CHAPTER_TOKENS = 4096;
const TOKENS_PER_WORD = 1.8;

/** The context window in tokens; nothing for a model we know nothing of. */
export function contextWindowForModel(modelId: string): number | undefined {
  const id = modelId.trim().toLowerCase();
  return MODEL_CONTEXT_WINDOWS.find(([prefix]) => id.startsWith(prefix))?.[1];
}

/** The tier's own model, or the global one where it has none. */
export function modelForTier(
  settings: Pick<Settings, "model" | "modelCreative" | "modelPlanning" | "modelCheap">,
  tier: ModelTier,
): string {
  const own = { creative: settings.modelCreative, planning: settings.modelPlanning, cheap: settings.modelCheap }[tier];
  return own.trim() || settings.model;
}

/** Tokens that the tier's model can take; for a model we don't know, those of the provider's usual one. */
export function contextWindow(settings: Settings, tier: ModelTier): number {
  const { defaultModel } = providerPreset(settings.provider);
  const window = contextWindowForModel(modelForTier(settings, tier)) ?? contextWindowForModel(defaultModel);
  return window ?? Number.POSITIVE_INFINITY;
}

/** Tokens that a prompt may have, so that the reply still finds its place in the model's window. */
export function promptRoom(settings: Settings, tier: ModelTier, maxTokens: number): number {
  return contextWindow(settings, tier) - clampMaxTokens(maxTokens, settings);
}

/** Tokens of the longest text that comes back whole, with all the rounds in which a reply goes on by itself. */
export function longestReply(settings: Settings): number {
  const { maxOutputTokens, autoContinueOnTruncate, autoContinueMaxRounds } = settings;
  return maxOutputTokens * (1 + (autoContinueOnTruncate ? autoContinueMaxRounds : 0));
}

/** What a request may write: as much as it asks for, up to the author's limit. */
export function clampMaxTokens(requested: number | undefined, settings: Pick<Settings, "maxOutputTokens">): number {
  if (requested === undefined || !Number.isFinite(requested) || requested <= 0) return settings.maxOutputTokens;
  return Math.min(Math.floor(requested), settings.maxOutputTokens);
}

/** Output tokens that hold a chapter of this many words. */
export function maxTokensForWords(words: number): number {
  return Math.max(MIN_CHAPTER_TOKENS, Math.ceil(words * TOKENS_PER_WORD));
}

export function wordCountBand(target: number, tolerancePercent: number): { lower: number; upper: number } {
  const share = Math.max(0, tolerancePercent) / 100;
  const bound = (factor: number) => Math.max(1, Math.round(target * factor));
  return { lower: bound(1 - share), upper: bound(1 + share) };
}

export function wordCountStatus(words: number, target: number, tolerancePercent: number): "ok" | "short" | "over" {
  if (target <= 0) return "ok";
  if (words <= 0) return "short";
  const { lower, upper } = wordCountBand(target, tolerancePercent);
  if (words > upper) return "over";
  return words < lower ? "short" : "ok";
}
