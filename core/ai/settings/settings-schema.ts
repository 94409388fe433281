/** How each setting is asked for: its kind, the bounds and choices on offer, and what to tell the author about it. */
import { PROVIDER_PRESETS } from "../provider-presets.ts";
import { SETTINGS_HELP } from "./settings-help.ts";
import { DEFAULT_SETTINGS, SETTINGS_KEYS, type SettingKey, type Settings } from "./settings-model.ts";
import type { SettingsSchemaEntry } from "./settings-protocol.ts";

type Offer = Pick<SettingsSchemaEntry, "minimum" | "maximum" | "enum" | "enumDescriptions">;

const from = (minimum: number, maximum?: number): Offer => ({ minimum, ...(maximum !== undefined && { maximum }) });
const choices = (descriptions: Readonly<Record<string, string>>): Offer => ({
  enum: Object.keys(descriptions),
  enumDescriptions: Object.values(descriptions),
});

const OFFERS: Readonly<Partial<Record<SettingKey, Offer>>> = {
  provider: choices(Object.fromEntries(PROVIDER_PRESETS.map(({ id, label }) => [id, label]))),
  interactiveOverLength: choices({
    autoCondense:
      "自动精简：超红线先自动跑一轮整章精简，回到区间直接进 diff；仍超时在精简稿/原稿之间选，失败再给三出口（多一次请求花费）",
    ask: "询问：超红线先弹 AI 精简 / 重新生成 / 保留原样，由作者选",
  }),
  interactiveShortLength: choices({
    warn: "只提示：低于下限给一条 warn，不改正文也不多花请求",
    autoContinue: "自动补写：低于下限先自动「接着写」一轮（最多两轮），补进区间再进 diff（多一到两次请求花费）",
  }),
  batchOverLength: choices({
    accept: "接受：超限章照常落盘，批量结束时报告标注章号",
    autoCondense: "自动精简：每个超限章自动多跑一轮 AI 精简请求（额外 token 花费），精简后仍超则保留并标注",
  }),
  reviewTier: choices({
    cheap: "轻量档（推荐）：体检意见够用，单章成本低",
    planning: "规划档：全面体检意见更细更准，单章成本约翻倍（意见空泛时可切；节奏体检不受影响，恒走轻量档）",
  }),
  firstChapterGate: choices({
    block:
      "硬拦（默认）：第 1 章已有正文且体检有高严重度的设定/一致性硬伤时，拒绝首次生成第 2 章及以后；节奏类意见（钩子/爽点）只提示不拦",
    warn: "只提示：发现设定类硬伤仍提示，但不拦批量/单章继续写第 2 章",
  }),
  targetWordsPerChapter: from(1),
  bookTargetWords: from(0),
  dailyTargetWords: from(0),
  wordCountTolerance: from(0, 100),
  contextTokenBudget: from(1),
  recentChapterCount: from(1, 10),
  maxOutputTokens: from(1),
  autoContinueMaxRounds: from(0, 10),
  temperatureCreative: from(0, 2),
  temperaturePolish: from(0, 2),
  temperaturePlanning: from(0, 2),
  candidateCount: from(1, 5),
  candidateTemperatureSpread: from(0, 2),
  lintLongSentenceChars: from(0),
  lintLongRunChars: from(0),
  lintLongRunCount: from(1),
  lintMonotoneRunCount: from(0),
  lintMonotoneSpreadChars: from(0),
  lintLongParagraphChars: from(0),
  lintAdverbPerKilo: from(0),
  lintExclaimPerKilo: from(0),
  lintEllipsisPerKilo: from(0),
  lintDialogueMaxPercent: from(0),
  lintDialogueMinPercent: from(0),
  lintWordCountOverPercent: from(0),
  lintClimaxRunCount: from(0),
  lintLowlandGapChapters: from(0),
  reviewAutoEveryChapters: from(0),
  driftDetectEvery: from(1, 50),
  canonTriggerMaxTokens: from(200, 8000),
  canonTriggerWorldMaxTokens: from(200, 8000),
  usageMonthlyBudget: from(0),
};

function entry(key: SettingKey): SettingsSchemaEntry {
  const value: Settings[SettingKey] = DEFAULT_SETTINGS[key];
  const description = SETTINGS_HELP[key];
  return {
    type: typeof value as SettingsSchemaEntry["type"],
    default: value,
    ...OFFERS[key],
    ...(description !== undefined && { description }),
  };
}

export const SETTINGS_SCHEMA = Object.fromEntries(SETTINGS_KEYS.map((key) => [key, entry(key)])) as Readonly<
  Record<SettingKey, SettingsSchemaEntry>
>;
