/** What the rules find in the whole book. A chapter is read again only when its text has changed. */
import { detectLineEnding } from "../../../core/text/lines.ts";
import { pauseWhenDue } from "../../../core/text/long-work.ts";
import { chapterWordCount } from "../../platform/book/chapter-cache.ts";
import type { ChapterFile } from "../../platform/book/chapter-store.ts";
import type { Project } from "../../platform/book/project.ts";
import { numberedChapters } from "../book-chapters.ts";
import { checkPlatformRules, proofPresetById } from "./platform-presets.ts";
import {
  countProofIssues,
  type ProofCounts,
  type ProofIssue,
  type ProofreadResult,
  proofreadText,
} from "./proofread-text.ts";

export interface ProofChapterReport {
  file: ChapterFile;
  words: number;
  /** The same object for as long as the chapter's text is the same. */
  counts: ProofCounts;
  platformIssues: ProofIssue[];
}

export interface ProofBookReport {
  chapters: ProofChapterReport[];
  /** Without what is said of platforms. */
  totalIssues: number;
  totalFixable: number;
  totalWords: number;
}

/** By path. They hold the texts of the whole book, and go with its record when another one is opened. */
const knownCounts = new WeakMap<Project, Map<string, { content: string; counts: ProofCounts }>>();

export async function proofreadBook(project: Project, presetId = "general"): Promise<ProofBookReport> {
  const preset = proofPresetById(presetId);
  const before = knownCounts.get(project);
  const now: typeof before = new Map();
  const chapters: ProofChapterReport[] = [];
  for (const file of await numberedChapters(project)) {
    const { index, title, path, content } = file;
    let known = before?.get(path);
    if (known?.content !== content) {
      await pauseWhenDue();
      known = { content, counts: countProofIssues(content) };
    }
    now.set(path, known);
    const words = chapterWordCount(project, file);
    const platformIssues = checkPlatformRules({ index, title, words }, preset);
    chapters.push({ file, words, counts: known.counts, platformIssues });
  }
  knownCounts.set(project, now);
  const sum = (part: (chapter: ProofChapterReport) => number) =>
    chapters.reduce((total, chapter) => total + part(chapter), 0);
  return {
    chapters,
    totalIssues: sum(({ counts }) => counts.issues),
    totalFixable: sum(({ counts }) => counts.fixable),
    totalWords: sum(({ words }) => words),
  };
}

/** The findings of one chapter, and its text with the fixes, in the chapter's own line endings. */
export function proofreadChapter(content: string): ProofreadResult {
  const result = proofreadText(content);
  const ending = detectLineEnding(content);
  return ending === "\n" ? result : { ...result, fixed: result.fixed.replaceAll("\n", ending) };
}
