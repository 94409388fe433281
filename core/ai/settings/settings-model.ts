/**
 * The author's settings, shared by all books. Only what the author changed is stored; every read builds the complete
 * record from those overrides, so a reader always holds all keys with values it can use, whatever the store holds.
 */
import { DEFAULT_MAX_OUTPUT_TOKENS, DEFAULT_PROVIDER_ID, providerPreset } from "../provider-presets.ts";

/** The community mirror of the Bangumi API that is asked where the official one cannot be reached. */
export const DEFAULT_BANGUMI_MIRROR = "https://api.bangumi.one";

function numberFrom(value: unknown): number {
  if (typeof value === "number") return value;
  return typeof value === "string" ? Number(value) : Number.NaN;
}

function positiveIntOr(value: unknown, fallback: number): number {
  const number = numberFrom(value);
  return Number.isFinite(number) && number >= 1 ? Math.floor(number) : fallback;
}

function nonNegativeIntOr(value: unknown, fallback: number): number {
  const number = numberFrom(value);
  return Number.isFinite(number) && number >= 0 ? Math.floor(number) : fallback;
}

/** Out of range is clamped; no number at all gives the fallback. */
function clampedIntOr(value: unknown, fallback: number, min: number, max: number): number {
  const number = numberFrom(value);
  return Number.isFinite(number) ? Math.min(max, Math.max(min, Math.floor(number))) : fallback;
}

/** Out of range gives the fallback: a mistyped 70 must not become the wildest temperature there is. */
function temperatureOr(value: unknown, fallback: number): number {
  const number = numberFrom(value);
  return number >= 0 && number <= 2 ? number : fallback;
}

function booleanOr(value: unknown, fallback: boolean): boolean {
  if (typeof value === "boolean") return value;
  return typeof value === "string" ? ["true", "yes"].includes(value.trim().toLowerCase()) : fallback;
}

function nonEmptyTextOr(value: unknown, fallback: string): string {
  return (typeof value === "string" && value.trim()) || fallback;
}

interface Setting<T> {
  readonly fallback: T;
  readonly read: (value: unknown) => T;
}

const setting = <T>(fallback: T, read: (value: unknown, fallback: T) => T): Setting<T> => ({
  fallback,
  read: (value) => read(value, fallback),
});
const positiveInt = (fallback: number) => setting(fallback, positiveIntOr);
const nonNegativeInt = (fallback: number) => setting(fallback, nonNegativeIntOr);
const intWithin = (min: number, max: number, fallback: number) =>
  setting(fallback, (value, other) => clampedIntOr(value, other, min, max));
const temperature = (fallback: number) => setting(fallback, temperatureOr);
const toggle = (fallback: boolean) => setting(fallback, booleanOr);
const nonEmptyText = (fallback: string) => setting(fallback, nonEmptyTextOr);
/** An emptied field is an answer of its own here, not a missing one. */
const text = (fallback = "") => setting(fallback, (value, other) => (typeof value === "string" ? value.trim() : other));
const choice = <D extends string, A extends string>(fallback: D, alternative: A) =>
  setting<D | A>(fallback, (value, other) => (value === alternative ? alternative : other));

/** Every setting once, in the order in which records list them. */
const SETTINGS = {
  /** Id of the provider preset in use; each provider keeps an API key of its own. */
  provider: setting(DEFAULT_PROVIDER_ID, (value, other) =>
    typeof value === "string" ? providerPreset(value).id : other,
  ),
  /** Base address of the chat service, or of a proxy of the author's own. Stored empty or not at all: the provider's. */
  baseUrl: text(),
  /** Used by every tier whose own model is empty. Stored empty or not at all: the provider's. */
  model: text(),
  modelCreative: text(),
  modelPlanning: text(),
  modelCheap: text(),
  targetWordsPerChapter: positiveInt(3000),
  /** 0: no target set. */
  bookTargetWords: nonNegativeInt(0),
  /** 0: no target set. */
  dailyTargetWords: nonNegativeInt(0),
  /** Half-width of a chapter's word band in percent; 0 turns length control off. */
  wordCountTolerance: intWithin(0, 100, 30),
  interactiveOverLength: choice("autoCondense", "ask"),
  interactiveShortLength: choice("warn", "autoContinue"),
  batchOverLength: choice("accept", "autoCondense"),
  batchLintAutoFix: toggle(false),
  /** From the second regeneration on, feedback quotes the rejected chapter instead of carrying it whole. */
  retryFeedbackSlim: toggle(true),
  /** Token budget of one request's context. */
  contextTokenBudget: positiveInt(40000),
  /** Upper limit of the output tokens of every request. */
  maxOutputTokens: positiveInt(DEFAULT_MAX_OUTPUT_TOKENS),
  autoContinueOnTruncate: toggle(true),
  autoContinueMaxRounds: intWithin(0, 10, 3),
  /** Whole preceding chapters that a chapter's context always holds. */
  recentChapterCount: intWithin(1, 10, 3),
  temperatureCreative: temperature(0.9),
  temperaturePolish: temperature(0.5),
  temperaturePlanning: temperature(0.3),
  autoAcceptBatch: toggle(false),
  candidateCount: intWithin(1, 5, 2),
  /** Step between the temperatures of parallel candidates. */
  candidateTemperatureSpread: temperature(0.15),
  /** Store path of a sensitive-word list for all books; empty: none. */
  profanityGlobalFile: nonEmptyText(""),
  /** Store path of a list of clichés for all books; empty: none. */
  clicheGlobalFile: nonEmptyText(""),
  lintPairing: toggle(true),
  lintRepetition: toggle(true),
  /** For this and the other lint thresholds 0 turns the check off. */
  lintLongSentenceChars: nonNegativeInt(80),
  lintLongRunChars: nonNegativeInt(45),
  lintLongRunCount: positiveInt(4),
  lintMonotoneRunCount: nonNegativeInt(6),
  lintMonotoneSpreadChars: nonNegativeInt(12),
  lintLongParagraphChars: nonNegativeInt(300),
  lintAdverbPerKilo: nonNegativeInt(25),
  lintExclaimPerKilo: nonNegativeInt(8),
  lintEllipsisPerKilo: nonNegativeInt(6),
  lintDialogueMaxPercent: nonNegativeInt(70),
  lintDialogueMinPercent: nonNegativeInt(15),
  lintWordCountOverPercent: nonNegativeInt(50),
  lintClimaxRunCount: nonNegativeInt(4),
  lintNoLowland: toggle(true),
  lintLowlandGapChapters: nonNegativeInt(10),
  reviewAutoAfterChapter: toggle(false),
  /** 0: off. */
  reviewAutoEveryChapters: intWithin(0, 50, 0),
  reviewTier: choice("cheap", "planning"),
  firstChapterGate: choice("block", "warn"),
  outlineEditorReview: toggle(true),
  plotDiversityEngine: toggle(true),
  /** Takes effect only together with `plotDiversityEngine`. */
  plotSequencePlanning: toggle(true),
  beatsRollingGenerate: toggle(true),
  outlineFidelity: toggle(true),
  /** Chapters after the last written one that keep the detailed outline. */
  outlineFrontierWindow: intWithin(1, 60, 10),
  expectationInjection: toggle(false),
  /** Takes effect only together with `beatsRollingGenerate`. */
  beatsInline: toggle(false),
  ledgerInline: toggle(true),
  canonInlinePatch: toggle(false),
  driftDetectEnabled: toggle(true),
  driftDetectEvery: intWithin(1, 50, 10),
  outlineRecheckEnabled: toggle(true),
  reviewDeepContext: toggle(false),
  canonTriggerInjection: toggle(true),
  /** Names separated by "、" or commas; empty: the first card. */
  canonTriggerAlwaysInclude: text(),
  canonTriggerMaxTokens: intWithin(200, 8000, 2000),
  canonTriggerWorldAlwaysInclude: text(),
  canonTriggerWorldMaxTokens: intWithin(200, 8000, 1500),
  fandomWebSearch: toggle(false),
  /** For the three mirrors empty means the official service only. */
  bangumiMirror: text(DEFAULT_BANGUMI_MIRROR),
  moegirlMirror: text(),
  wikipediaMirror: text(),
  /** Yuan a month and book; 0: no budget. */
  usageMonthlyBudget: nonNegativeInt(0),
};

export type SettingKey = keyof typeof SETTINGS;
export type Settings = { [K in SettingKey]: (typeof SETTINGS)[K] extends Setting<infer T> ? T : never };

export const SETTINGS_KEYS = Object.keys(SETTINGS) as readonly SettingKey[];

export function isSettingKey(key: unknown): key is SettingKey {
  return typeof key === "string" && Object.hasOwn(SETTINGS, key);
}

/**
 * The complete record for what the store holds: each missing or unusable value reads as its default. Address and model have
 * that of the provider in use: another server would get its key, and it knows no other's model.
 */
export function normalizeSettings(overrides: Readonly<Record<string, unknown>>): Settings {
  const settings = Object.fromEntries(
    SETTINGS_KEYS.map((key) => [key, SETTINGS[key].read(overrides[key])]),
  ) as Settings;
  const { baseUrl, defaultModel } = providerPreset(settings.provider);
  return { ...settings, baseUrl: settings.baseUrl || baseUrl, model: settings.model || defaultModel };
}

export const DEFAULT_SETTINGS: Readonly<Settings> = Object.freeze(normalizeSettings({}));

/** The settings as they stand now. Read them once per operation: each read parses the stored text anew. */
export function getSettings(ctx: { readonly adapter: { readonly config: { get(): Settings } } }): Settings {
  return ctx.adapter.config.get();
}
