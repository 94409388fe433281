/** The beginning and the end of each written chapter, within what one request can hold. */

import { collapseBlanks } from "../../text/one-line.ts";
import { cutToLength, cutToTail } from "../../text/word-count.ts";
import type { WrittenChapter } from "./precheck.ts";

interface ChapterEvidence {
  text: string;
  /** Chapters that it shows, and those left out between them. */
  chapters: number;
  skipped: number;
}

const EVIDENCE_BUDGET = 12_000;
const EXCERPT_MIN = 180;
const EXCERPT_MAX = 700;
/** The rest is the chapter's end, where its promises are paid. */
const HEAD_SHARE = 0.35;

/** `chapters` stand in their order. */
export function buildChapterEvidence(chapters: readonly WrittenChapter[]): ChapterEvidence {
  const room = Math.floor(EVIDENCE_BUDGET / EXCERPT_MIN);
  const skipped = Math.max(0, chapters.length - room);
  const opening = Math.ceil(room / 2);
  const shown = skipped ? [...chapters.slice(0, opening), ...chapters.slice(opening + skipped)] : chapters;
  if (shown.length === 0) return { text: "", chapters: 0, skipped: 0 };
  const length = Math.min(EXCERPT_MAX, Math.max(EXCERPT_MIN, Math.floor(EVIDENCE_BUDGET / shown.length)));
  const blocks = shown.map(({ index, title, text }) => `### 第 ${index} 章 ${title}\n${excerpt(text, length)}`);
  if (skipped) blocks.unshift(`（中间 ${skipped} 章未取节选，只保留首尾章节；需要时缩小核对范围）`);
  return { text: blocks.join("\n\n"), chapters: shown.length, skipped };
}

function excerpt(chapter: string, length: number): string {
  const text = collapseBlanks(chapter);
  if (text.length <= length) return text;
  const head = Math.ceil(length * HEAD_SHARE);
  return `${cutToLength(text, head)}…（中略）…${cutToTail(text, length - head)}`;
}
