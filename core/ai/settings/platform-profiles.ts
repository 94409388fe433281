/** Bundles of settings for the two kinds of platform an author may write for, and the way back to the defaults. */

import { DEFAULT_SETTINGS, type SettingKey } from "./settings-model.ts";
import { optionLabel, type SettingValue } from "./settings-protocol.ts";
import { SETTINGS_SCHEMA } from "./settings-schema.ts";

export interface PlatformProfile {
  readonly id: string;
  readonly name: string;
  readonly description: string;
  /** Takes back what the author set instead of setting anything. */
  readonly reset: boolean;
  readonly entries: readonly {
    readonly key: SettingKey;
    readonly value: SettingValue;
    readonly note: string;
  }[];
}

const TUNED_PLATFORM_PROFILES: readonly PlatformProfile[] = [
  {
    id: "tomato",
    name: "番茄向",
    description: "番茄免费平台向：单章 2000 字、日更 4000 全勤线、短句短段、对白驱动、单章自动体检",
    reset: false,
    entries: [
      { key: "targetWordsPerChapter", value: 2000, note: "番茄单章主流 2000±，两更正好压在全勤线上" },
      { key: "dailyTargetWords", value: 4000, note: "全勤线 4000；冲新书榜可自己上调到 6000" },
      { key: "bookTargetWords", value: 1_000_000, note: "番茄出成绩的书普遍百万字起步，进度条才有参考" },
      { key: "wordCountTolerance", value: 20, note: "单章 2000 字，超太多会冲掉卡点与章末钩子的位置" },
      { key: "batchOverLength", value: "autoCondense", note: "批量补更时超限章自动精简，肥章会冲掉卡点" },
      {
        key: "interactiveShortLength",
        value: "autoContinue",
        note: "偏短章自动补写一轮；番茄靠日更字数吃饭，短章会拖垮追更节奏",
      },
      {
        key: "modelCreative",
        value: "deepseek-flash",
        note: "pro 的段落明显更长（段中位 50 vs 32），但读者盲评样本太小、无定论；按成本与延迟取 flash",
      },
      {
        key: "modelPlanning",
        value: "deepseek-flash",
        note: "规划与正文同档；pro 未测出质量差异，统一 flash 更省更稳",
      },
      { key: "modelCheap", value: "deepseek-flash", note: "轻量任务够用即可" },
      { key: "recentChapterCount", value: 4, note: "日更连载，前文连贯性优先于省 token" },
      { key: "lintLongSentenceChars", value: 48, note: "真实番茄句长均值约 21 字，48 才卡得住尾巴；60 永不触发" },
      { key: "lintLongRunChars", value: 36, note: "配合单句 48；连续长句·句数保持 4，不误伤刻意长描写" },
      {
        key: "lintLongParagraphChars",
        value: 100,
        note: "真实番茄段长中位 29、p90 60；150 永不触发，100 才卡得住尾巴",
      },
      { key: "lintAdverbPerKilo", value: 20, note: "「地」副词再收紧一档" },
      { key: "lintDialogueMinPercent", value: 15, note: "写正文时要求对白占 15%~20%，低于 15% 才算叙述连篇" },
      { key: "lintDialogueMaxPercent", value: 70, note: "防全对白灌水" },
      { key: "lintWordCountOverPercent", value: 30, note: "与 20% 容差配合，留一档缓冲再提示" },
      { key: "reviewAutoAfterChapter", value: true, note: "日更迭代快，单章自动体检值回 token" },
    ],
  },
  {
    id: "qidian",
    name: "起点向",
    description: "起点付费订阅向：单章 3000 字、日更 6000、容得下肥章与长句、长线伏笔优先、单章自动体检",
    reset: false,
    entries: [
      { key: "targetWordsPerChapter", value: 3000, note: "起点章节中位；付费按千字计，3000 是常见签约节奏" },
      { key: "dailyTargetWords", value: 6000, note: "3000 字 × 两更；起点稳定更新普遍在 4000–8000" },
      { key: "bookTargetWords", value: 2_000_000, note: "起点付费书长线经营，均订按月累积，两百万字不稀奇" },
      { key: "wordCountTolerance", value: 50, note: "起点容得下 3000–4500 的肥章，别为字数把订阅章精简薄了" },
      { key: "batchOverLength", value: "accept", note: "肥章对起点是加分项，批量时不自动精简" },
      {
        key: "interactiveShortLength",
        value: "warn",
        note: "起点容差 50%、偏短概率低；补写要多花一次请求，留给作者自己开",
      },
      {
        key: "modelCreative",
        value: "deepseek-flash",
        note: "pro 的段落明显更长，读者盲评样本太小无定论；按成本与延迟取 flash",
      },
      { key: "modelPlanning", value: "deepseek-flash", note: "与正文同档；pro 未测出质量差异，统一 flash 更省更稳" },
      { key: "modelCheap", value: "deepseek-flash", note: "轻量任务够用即可" },
      { key: "recentChapterCount", value: 5, note: "长线伏笔要能回收，前文比省 token 重要" },
      { key: "lintLongSentenceChars", value: 80, note: "起点容得下文风与长句，默认阈值即可" },
      { key: "lintLongRunChars", value: 45, note: "与 80 字长句配套，不刻意压短句" },
      { key: "lintLongParagraphChars", value: 240, note: "手机阅读仍要分段，但可比番茄宽一档" },
      { key: "lintAdverbPerKilo", value: 22, note: "留一点文风空间，但不放任「地」副词" },
      { key: "lintDialogueMinPercent", value: 12, note: "起点容得下描写与设定铺陈，对白下限定松一档" },
      { key: "lintDialogueMaxPercent", value: 70, note: "全对白水章在哪都吃亏，上限保持默认" },
      { key: "lintWordCountOverPercent", value: 50, note: "与 50% 容差对齐，超了才提示" },
      { key: "reviewAutoAfterChapter", value: true, note: "掉一次追读就掉均订，单章体检值回 token" },
    ],
  },
];

const tunedKeys = new Set(TUNED_PLATFORM_PROFILES.flatMap(({ entries }) => entries.map(({ key }) => key)));

export const PLATFORM_PROFILES: readonly PlatformProfile[] = [
  ...TUNED_PLATFORM_PROFILES,
  {
    id: "general",
    name: "通用向",
    description: "恢复默认：把推荐档覆盖的设置项全部重置为默认值（平台口味调参全部撤掉）",
    reset: true,
    entries: [...tunedKeys].map((key) => ({ key, value: DEFAULT_SETTINGS[key], note: "" })),
  },
];

/** A setting's value as the author reads it: 开, a choice's label, 100万. */
export function settingValueText(key: SettingKey, value: unknown): string {
  const entry = SETTINGS_SCHEMA[key];
  if (entry.type === "boolean") return value ? "开" : "关";
  if (entry.enum) return optionLabel(entry, value);
  if (typeof value === "number" && value >= 10_000 && value % 10_000 === 0) return `${value / 10_000}万`;
  return String(value);
}

/** What the tuned profiles recommend for a key, profiles of one mind named together; nothing when none sets it. */
export function platformProfileHint(key: SettingKey): string | undefined {
  const namesByText = new Map<string, string[]>();
  for (const { name, entries } of TUNED_PLATFORM_PROFILES) {
    const entry = entries.find((candidate) => candidate.key === key);
    if (!entry) continue;
    const text = settingValueText(key, entry.value);
    namesByText.set(text, [...(namesByText.get(text) ?? []), name]);
  }
  if (namesByText.size === 0) return undefined;
  return `平台建议：${[...namesByText].map(([text, names]) => `${names.join("/")} ${text}`).join(" ｜ ")}`;
}
