/** What a book made of imported chapters would hold, told to the author before anything is written. */
import { stripChapterIdMarker } from "../../../../core/project/outline/chapter-id.ts";
import { splitLines } from "../../../../core/text/lines.ts";
import { countWords } from "../../../../core/text/word-count.ts";
import type { ImportTextFile } from "../picked-texts.ts";
import { type ImportMode, type ImportSection, isStoryLine, splitImportFile } from "./split-chapters.ts";

interface ImportedChapter extends ImportSection {
  /** From 1, over all files. */
  index: number;
  words: number;
}

export interface ChapterImportPlan {
  chapters: ImportedChapter[];
  /** What stood above the first heading of each file, under the file's name. */
  preamble: string;
  preambleFiles: string[];
  mode: ImportMode;
  totalWords: number;
  /** Headings without a text, as in a table of contents. */
  skippedEmpty: number;
  /** Files that held anything. */
  fileCount: number;
}

export const IMPORT_PREAMBLE_FILE = "正文导入-前言.md";
export const UNTITLED = "未命名";

/** The first one that a file was split by speaks for all. */
const IMPORT_MODE_LABELS: Readonly<Record<ImportMode, string>> = {
  chapter: "「第N章」标题行",
  heading: "markdown 标题（#/##/###）",
  whole: "整份文件当一章",
};

export function buildChapterImportPlan(files: readonly ImportTextFile[]): ChapterImportPlan {
  const split = files
    // A chapter file of a book of ours begins with its mark, which is no part of the text.
    .map(({ name, text }) => ({ name, ...splitImportFile(stripChapterIdMarker(text), name) }))
    .filter(({ sections, preamble }) => sections.length > 0 || preamble !== "");
  const sections = split
    .flatMap((file) => file.sections)
    .map((section) => ({ ...section, words: countWords(section.body) }));
  const written = sections.filter(({ body }) => splitLines(body).some(isStoryLine));
  const chapters = written.map((section, at) => ({ index: at + 1, ...section }));
  const withPreamble = split.filter(({ preamble }) => preamble !== "");
  const modes = Object.keys(IMPORT_MODE_LABELS) as ImportMode[];
  return {
    chapters,
    preamble: withPreamble.map(({ name, preamble }) => `## ${name}\n\n${preamble}`).join("\n\n"),
    preambleFiles: withPreamble.map(({ name }) => name),
    mode: modes.find((mode) => split.some((file) => file.mode === mode)) ?? "whole",
    totalWords: chapters.reduce((sum, { words }) => sum + words, 0),
    skippedEmpty: sections.length - chapters.length,
    fileCount: split.length,
  };
}

export function renderChapterImportSummary(plan: ChapterImportPlan): string {
  const { chapters, totalWords, skippedEmpty, preamble } = plan;
  const lengths = chapters.map(({ words }) => words).sort((a, b) => a - b);
  const median = lengths[Math.floor(lengths.length / 2)];
  const titleAt = (at: number) => `「${chapters.at(at)?.title || UNTITLED}」`;
  return [
    "将按这个方式建一个新项目（原文一个字都不改，先落盘再逐章核对）：",
    `· 章节：${chapters.length} 章 / ${totalWords} 字（最短 ${lengths[0]} · 中位 ${median} · 最长 ${lengths.at(-1)}）`,
    `· 认章方式：${IMPORT_MODE_LABELS[plan.mode]}（${plan.fileCount} 个文件）`,
    `· 章序：按出现顺序重排 1~${chapters.length}（${titleAt(0)}→${titleAt(-1)}）`,
    skippedEmpty && `· 跳过 ${skippedEmpty} 处有标题但没有正文的片段（多半是目录或占位标题）`,
    preamble && `· 开头前言 ${countWords(preamble)} 字 → 存进素材箱「${IMPORT_PREAMBLE_FILE}」`,
    "· 设定仍是空的：人物/世界观用概览的「同步设定增量」从正文反向补，实体词表/时间线/伏笔台账走检查中心和设定页的「提取」",
    "  （两处都会逐份 diff 给你确认，拒绝就原文件不变；导入本身不花 token）",
    `共 ${totalWords} 字。确认后输入书名即可建项目。`,
  ]
    .filter(Boolean)
    .join("\n");
}
