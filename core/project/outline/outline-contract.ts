/**
 * What a planned chapter must carry for the writing prompt to have something to follow. Gaps are worth a question before
 * the chapter is written, warnings only a notice.
 */
import type { Settings } from "../../ai/settings/settings-model.ts";
import { parseHook } from "./chapter-header.ts";
import type { OutlineChapter } from "./outline-model.ts";
import { type Beat, fillBeatWords, splitChapterSummary } from "./scene-beats.ts";

export interface ContractFinding {
  field: string;
  level: "gap" | "warn";
  message: string;
  /** From 1. */
  beat?: number;
}

export interface ContractCheck {
  /** No gap. */
  ok: boolean;
  chapter: number;
  title: string;
  beats: number;
  targetWords: number;
  /** The sum of the word targets written on the beats. */
  labeledWords: number;
  budgets: number[];
  gaps: ContractFinding[];
  warns: ContractFinding[];
}

export type ContractChapter = Pick<OutlineChapter, "index" | "title" | "summary" | "hook" | "fidelity">;
export type ContractSettings = Pick<Settings, "targetWordsPerChapter" | "wordCountTolerance" | "beatsRollingGenerate">;

export interface ContractOptions {
  targetWords: number;
  tolerancePercent?: number;
  /** For chapters that state no planning depth. */
  expectBeats?: boolean;
}

const CONTRACT_GAPS_SHOWN = 6;
const BEAT_COUNT_MAX = 6;

const NUMERALS = "零〇一二三四五六七八九十百千万两";

/** Word counts as authors write them, but not as the beat reader takes them. */
const BEAT_WORD_HINTS = [
  /\d\s*[-~—–至到]\s*\d+\s*字/,
  new RegExp(`约\\s*[0-9${NUMERALS}]+\\s*字`),
  new RegExp(`字数\\s*(?:[:：]\\s*)?[0-9${NUMERALS}]`),
  new RegExp(`[${NUMERALS}]{2}\\s*字`),
  /[百千万]\s*字/,
];

const REQUIRED_PARTS = [
  ["text", "场景一句话"],
  ["goal", "目标"],
  ["conflict", "冲突"],
  ["outcome", "结果"],
] as const;

export function checkOutlineContract(chapter: ContractChapter, options: ContractOptions): ContractCheck {
  const targetWords = Math.max(0, Math.round(options.targetWords));
  const check: ContractCheck = {
    ok: false,
    chapter: chapter.index,
    title: chapter.title,
    beats: 0,
    targetWords,
    labeledWords: 0,
    budgets: [],
    gaps: [],
    warns: [],
  };
  if (chapter.fidelity === "purpose") {
    const message =
      "本章只排到「目的」档（还没有梗概与场景节拍）——成章没有整章内容可依，建议先把它补成细纲，或在大纲里把「细度：目的」改成「细度：细纲」后再写";
    check.gaps.push({ field: "章纲精度", level: "gap", message });
    return check;
  }
  const { prose, beats } = splitChapterSummary(chapter.summary);
  check.beats = beats.length;
  check.labeledWords = beats.reduce((sum, beat) => sum + (beat.words ?? 0), 0);
  check.budgets = fillBeatWords(beats, targetWords);
  const expectBeats = chapter.fidelity ? chapter.fidelity === "ready" : (options.expectBeats ?? true);
  check.gaps = findGaps(prose, beats, expectBeats);
  check.warns = [...beatWarnings(beats, check, Math.max(0, options.tolerancePercent ?? 0)), ...hookWarnings(chapter)];
  check.ok = check.gaps.length === 0;
  return check;
}

function findGaps(prose: string, beats: readonly Beat[], expectBeats: boolean): ContractFinding[] {
  const gaps: ContractFinding[] = [];
  const gap = (field: string, message: string, beat?: number) =>
    gaps.push({ field, level: "gap", message, ...(beat && { beat }) });
  if (!beats.length && expectBeats) {
    gap(
      "场景节拍",
      "本章还没有场景节拍——成章会按一段梗概直线写，爽点位置、逐拍字数与低谷蓄势都没有锚（可在章卡片「⋯ → AI 重写节拍」生成，或手写节拍行）",
    );
  }
  if (!prose.trim()) {
    gap(
      "本章总梗概",
      beats.length
        ? "只有节拍行、没有本章总梗概——成章缺少本章要讲什么的总述，章末钩子也容易跑偏"
        : "本章梗概是空的，成章拿不到起承转合与章末钩子",
    );
  }
  for (const [position, beat] of beats.entries()) {
    const missing = REQUIRED_PARTS.filter(([part]) => !beat[part].trim()).map(([, name]) => name);
    const number = position + 1;
    if (missing.length) gap(`第${number}拍`, `第${number}拍缺 ${missing.join("、")}`, number);
  }
  return gaps;
}

function beatWarnings(
  beats: readonly Beat[],
  { targetWords, labeledWords }: ContractCheck,
  tolerance: number,
): ContractFinding[] {
  const warns: ContractFinding[] = [];
  const warn = (field: string, message: string, beat?: number) =>
    warns.push({ field, level: "warn", message, ...(beat && { beat }) });
  for (const [position, beat] of beats.entries()) {
    if (beat.words !== undefined || !BEAT_WORD_HINTS.some((hint) => hint.test(beat.text))) continue;
    const number = position + 1;
    warn(
      "字数目标",
      `第${number}拍的字数目标读不出来（只认「约700字」这种写法），本章会按均分处理，这一拍的字数锚会丢`,
      number,
    );
  }
  const allLabeled = beats.length > 0 && beats.every((beat) => beat.words !== undefined);
  const distance = Math.abs(labeledWords - targetWords);
  // In whole numbers: as fractions, 30 % would sometimes count as more than 30 %.
  if (allLabeled && targetWords > 0 && tolerance > 0 && distance * 100 > tolerance * targetWords) {
    const percent = Math.round((distance * 100) / targetWords);
    const tail = labeledWords < targetWords ? "可能整体偏短" : "可能整体偏长";
    warn(
      "逐拍字数",
      `逐拍字数合计 ${labeledWords} 字，与每章目标 ${targetWords} 字差 ${percent}%（容差 ${tolerance}%）：成章会按拍推进，${tail}`,
    );
  }
  const climaxes = beats.filter((beat) => beat.isClimax).length;
  if (climaxes > 1) {
    warn("爽点", `本章标了 ${climaxes} 个爽点（规范是每章至多一个）：模型会按拍各放大一次，节奏容易发飘`);
  }
  const lows = beats.filter((beat) => beat.isLow).length;
  if (lows > 1) warn("低谷", `本章标了 ${lows} 个低谷（规范是每章至多一个，也可以没有）：连压会让反弹失去对比`);
  if (beats.length > BEAT_COUNT_MAX) {
    warn("节拍数", `本章排了 ${beats.length} 拍（规范 1~6 拍）：拍数过多时每拍只有几百字，场景容易写不完`);
  }
  return warns;
}

function hookWarnings({ index, fidelity, hook }: ContractChapter): ContractFinding[] {
  const needsHook = fidelity === "ready" || (fidelity === "detail" && index === 1);
  if (!needsHook || parseHook(hook ?? "").text) return [];
  const message =
    index === 1
      ? "第1章没有章末钩子——开篇章停在平地上，读者没有翻第二章的理由（写法：`- 钩子：悬念未解｜他推开门，里面站着的人本该死在三年前`）"
      : "本章没写章末钩子——成章会在章末自然收束，读者没有立刻翻下一章的理由（写法：`- 钩子：类型｜一句话`，类型只许用六个词表内的值）";
  return [{ field: "章末钩子", level: "warn", message }];
}

export function checkChapterContract(
  chapter: ContractChapter,
  settings: ContractSettings,
  options: { expectBeats?: boolean } = {},
): ContractCheck {
  return checkOutlineContract(chapter, {
    targetWords: settings.targetWordsPerChapter,
    tolerancePercent: settings.wordCountTolerance,
    expectBeats: options.expectBeats ?? settings.beatsRollingGenerate,
  });
}

/** "" without gaps. */
export function contractGapMessage({ chapter, title, gaps }: ContractCheck): string {
  if (!gaps.length) return "";
  const lines = gaps.slice(0, CONTRACT_GAPS_SHOWN).map((gap) => `· ${gap.message}`);
  if (gaps.length > lines.length) lines.push(`· …另有 ${gaps.length - lines.length} 项`);
  return [
    `第${chapter}章《${title}》的细纲还缺 ${gaps.length} 项：`,
    ...lines,
    "",
    "补完再写更稳：缺的字段不会让成章失败，但逐拍字数锚、爽点与低谷的位置会跟着丢，模型只能自己临场补。",
  ].join("\n");
}

/** "" without warnings. */
export function contractWarnMessage({ chapter, warns }: ContractCheck): string {
  if (!warns.length) return "";
  const shown = warns.slice(0, 3).map((warn) => warn.message);
  const more = warns.length > shown.length ? `；等 ${warns.length} 条` : "";
  return `第${chapter}章细纲提示：${shown.join("；")}${more}。`;
}
