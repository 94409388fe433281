/** What can be said of a first volume and its development pack without asking a model. */

import { escapeRegExp } from "../../text/escape-regexp.ts";
import { PACK_PERSON_LABELS } from "../topic/pack-format.ts";
import { extractDevPackPromises, packFields, personName } from "./promises.ts";

export interface WrittenChapter {
  index: number;
  title: string;
  text: string;
}

export interface PayoffSources {
  /** The development pack; "" when there is none. */
  markdown: string;
  volumeTitle: string;
  /** The chapters of the first volume. */
  planned: { index: number; title: string }[];
  /** Those of them that have a text, in their order. */
  written: WrittenChapter[];
}

export interface PayoffPrecheck {
  volumeTitle: string;
  /** Numbers of chapters. */
  planned: number;
  written: number;
  missingChapters: number[];
  /** People of the pack whom the text doesn't name, of so many. */
  absentCharacters: string[];
  characterTotal: number;
  /** Beats of the first twelve chapters that fall into the volume, and those whose chapter is written. */
  beatTotal: number;
  beatReached: number;
  canCheck: boolean;
  /** Why there is nothing to check, else "". */
  reason: string;
  warnings: string[];
}

const ENOUGH_CHAPTERS = 3;

export function payoffPrecheck({ markdown, volumeTitle, planned, written }: PayoffSources): PayoffPrecheck {
  const plannedIndexes = new Set(planned.map(({ index }) => index));
  const writtenIndexes = new Set(written.map(({ index }) => index));
  const missingChapters = [...plannedIndexes].filter((index) => !writtenIndexes.has(index));
  const characters = packCharacters(markdown);
  const absentCharacters = written.length ? characters.filter((name) => !isNamed(name, written)) : [];
  const beats = extractDevPackPromises(markdown).flatMap(({ chapter = 0 }) =>
    plannedIndexes.has(chapter) ? chapter : [],
  );
  const reason = reasonAgainst(markdown, planned.length, written.length);

  const warnings: string[] = [];
  if (absentCharacters.length) {
    warnings.push(`人物圣经里 ${absentCharacters.length} 个角色在已写正文中没出现：确认是否需要补出场。`);
  }
  if (missingChapters.length && written.length) {
    warnings.push(`第一卷还差 ${missingChapters.length} 章没写：后面的承诺无法核对。`);
  }
  if (written.length > 0 && written.length < Math.min(ENOUGH_CHAPTERS, planned.length)) {
    warnings.push("第一卷正文不足 3 章：结论只能当参考，写完再复看。");
  }
  return {
    volumeTitle,
    planned: planned.length,
    written: written.length,
    missingChapters,
    absentCharacters,
    characterTotal: characters.length,
    beatTotal: beats.length,
    beatReached: beats.filter((chapter) => writtenIndexes.has(chapter)).length,
    canCheck: reason === "",
    reason,
    warnings,
  };
}

function reasonAgainst(pack: string, planned: number, written: number): string {
  if (!pack.trim()) return "还没有落盘的选题开发包（先在阶段 2「存入素材箱」）。";
  if (planned === 0) return "大纲里还没有第一卷的章节，先规划大纲。";
  return written === 0 ? "第一卷还没有正文，写完再核对。" : "";
}

const PERSON_LINES: readonly string[] = [
  PACK_PERSON_LABELS.protagonist,
  PACK_PERSON_LABELS.antagonist,
  PACK_PERSON_LABELS.supporting,
];

function packCharacters(pack: string): string[] {
  const names = packFields(pack, "bible")
    .filter(({ label }) => PERSON_LINES.includes(label))
    .map(({ value }) => personName(value));
  return [...new Set(names)].filter((name) => name.length >= 2 && name.length <= 8 && !/未填|身份/.test(name));
}

const MARKS = "\\s，。！？、；：“”‘’（）《》…—·,.!?;:\"'()-";
const MARKS_RE = new RegExp(`[${MARKS}]+`, "g");

/** A foreign name may be written with marks, or a line may break within it: only then it takes a slow look. */
function isNamed(name: string, chapters: readonly WrittenChapter[]): boolean {
  if (chapters.some(({ text }) => text.includes(name))) return true;
  const characters = Array.from(name.replace(MARKS_RE, ""), escapeRegExp);
  const spread = new RegExp(characters.join(`[${MARKS}]*`));
  return characters.length > 0 && chapters.some(({ text }) => spread.test(text));
}

/** Which of the pack's people and beats the text has reached; a line for each that the pack has. */
export function coverageLines(precheck: PayoffPrecheck): string[] {
  const { characterTotal, absentCharacters: absent, beatTotal, beatReached } = precheck;
  const missing = absent.length ? `（未出场：${absent.join("、")}）` : "";
  return [
    ...(characterTotal ? [`- 人物出场：${characterTotal - absent.length}/${characterTotal}${missing}`] : []),
    ...(beatTotal ? [`- 前 12 章节拍到位：${beatReached}/${beatTotal}`] : []),
  ];
}
