/** What a publishing platform usually expects of a chapter. Only hints: the platforms change their rules. */
import { parseChineseNumber } from "../../../core/text/chinese-number.ts";
import type { ProofIssue } from "./proofread-text.ts";

interface PlatformPreset {
  id: string;
  label: string;
  minWords: number;
  maxWords: number;
  note: string;
}

const GENERAL: PlatformPreset = {
  id: "general",
  label: "通用",
  minWords: 800,
  maxWords: 8000,
  note: "多数平台的常见区间：一章 800–8000 字；过长读者容易跳出。",
};

export const PROOF_PLATFORM_PRESETS: readonly PlatformPreset[] = [
  GENERAL,
  {
    id: "qidian",
    label: "起点",
    minWords: 2000,
    maxWords: 6000,
    note: "起点常见 2000–6000 字/章；上架后按千字订阅，章节太短会被读者说“水”。",
  },
  {
    id: "fanqie",
    label: "番茄",
    minWords: 1000,
    maxWords: 5000,
    note: "番茄免费流量向，常见 1000–5000 字/章；开篇节奏比单章长度更关键。",
  },
  {
    id: "qimao",
    label: "七猫",
    minWords: 1000,
    maxWords: 5000,
    note: "七猫常见 1000–5000 字/章；标题与段落清爽更利于手机阅读。",
  },
];

/**
 * An id that matches no preset gives GENERAL, so a caller always gets a range to check against and
 * needs no null case.
 */
export function proofPresetById(id: string): PlatformPreset {
  return PROOF_PLATFORM_PRESETS.find((preset) => preset.id === id) ?? GENERAL;
}

/**
 * Anchored at the start, so a number further on in a title doesn't count. The first group is the
 * numeral without the blanks around it: "第 7 回" gives "7".
 */
const TITLE_NUMBER_RE = /^第\s*([0-9零〇一二三四五六七八九十百千万两]+)\s*[章节回]/;

export function checkPlatformRules(
  { index, title, words }: { index: number; title: string; words: number },
  { label, minWords, maxWords }: PlatformPreset,
): ProofIssue[] {
  const issues: ProofIssue[] = [];
  const notice = { after: "", line: 1, fixable: false };
  // A title without such a start passes "" to the parser. A null result means there is no number
  // to compare, and no warning follows.
  const number = parseChineseNumber(TITLE_NUMBER_RE.exec(title.trim())?.[1] ?? "");
  if (number !== null && number !== index) {
    const message = `标题写的是第${number}章，但本章在大纲里是第${index}章；平台后台会按标题分章`;
    issues.push({ ...notice, rule: "platformTitle", severity: "warning", message, before: title });
  }
  // Both ends of the range are allowed: at 2000–6000, 2000 words pass and 1999 give a notice. A
  // count of 0 gives none, whatever the range.
  if (words > 0 && (words < minWords || words > maxWords)) {
    const message = `本章 ${words} 字，${label}常见区间 ${minWords}–${maxWords} 字（参考值，不影响保存）`;
    issues.push({ ...notice, rule: "platformLength", severity: "info", message, before: String(words) });
  }
  return issues;
}
