/** The record that a batch run publishes at every step, and the chapters that it has to write. */

import { type ChapterReadOptions, writtenChapterIndexes } from "../../../src/platform/book/chapter-store.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import { type OutlineChapter, outlineChapters } from "../../project/outline/outline-model.ts";

export interface BatchProgress {
  /** Chapters in the outline, written or not. */
  total: number;
  /** Chapters of the outline that have text. */
  completed: number;
  /** Book-wide index of the chapter being written; 0 before the first. */
  current: number;
  title: string;
  status: "running" | "done" | "stopped";
  /** Present only when the run itself stopped. */
  stopReason?: "cancelled" | "error";
  // Chapter indexes, by what the author should know of them.
  truncated: number[];
  truncatedExhausted: number[];
  overLength: number[];
  underLength: number[];
  condensed: number[];
  beatsDegraded: number[];
  lintAutoFixed: number[];
  idConflicts: number[];
}

const NO_PROGRESS: BatchProgress = {
  total: 0,
  completed: 0,
  current: 0,
  title: "",
  status: "stopped",
  truncated: [],
  truncatedExhausted: [],
  overLength: [],
  underLength: [],
  condensed: [],
  beatsDegraded: [],
  lintAutoFixed: [],
  idConflicts: [],
};

/**
 * The answer of a batch that did not start: the figures of the last run, but neither its success nor the reason why it
 * ended, which would be reported once more.
 */
export function stoppedProgress(last: BatchProgress = NO_PROGRESS): BatchProgress {
  const { stopReason: _, ...figures } = structuredClone(last);
  return { ...figures, status: "stopped" };
}

/** The outline's chapters without text, in reading order. */
export async function pendingChapters(project: Project, options?: ChapterReadOptions): Promise<OutlineChapter[]> {
  const written = await writtenChapterIndexes(project, options);
  return outlineChapters(project.outline).filter(({ index }) => !written.has(index));
}
