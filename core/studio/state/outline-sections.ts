/** How far the book has come, volume by volume. */
import type { Project } from "../../../src/platform/book/project.ts";
import { isVolumeSummaryStale } from "../../project/ledgers/volume-summaries.ts";
import { outlineChapters } from "../../project/outline/outline-model.ts";
import {
  describeOutlineFrontier,
  type OutlineFrontier,
  outlineFrontier,
} from "../../project/outline/writing-frontier.ts";
import type { StudioState, VolumeState } from "../state-protocol.ts";
import type { BookChapters } from "./chapter-files.ts";

/**
 * `written` and `words` go by the chapter's index in the outline. A chapter that is missing from
 * `words` shows 0, so `written` has to tell an unread chapter from an unwritten one.
 */
export function volumeStates(project: Project, { written, words }: BookChapters): VolumeState[] {
  // Should two summaries name the same volume, the later one in the list wins.
  const summaries = new Map(project.volumeSummaries.map((summary) => [summary.volumeIndex, summary]));
  return project.outline.volumes.map((volume, position) => {
    const { title, note, chapters } = volume;
    // Summaries count volumes from 1 and the array from 0: the first volume looks for summary 1. A
    // stale summary is treated below as if there were none.
    const summary = summaries.get(position + 1);
    return {
      title,
      brief: note?.brief ?? "",
      inspiration: note?.inspiration ?? "",
      summarized: summary !== undefined && !isVolumeSummaryStale(summary, volume),
      chapters: chapters.map((chapter) => ({
        index: chapter.index,
        id: chapter.id ?? "",
        title: chapter.title,
        summary: chapter.summary,
        fidelity: chapter.fidelity ?? "",
        purpose: chapter.purpose ?? "",
        hook: chapter.hook ?? "",
        written: written.has(chapter.index),
        words: words.get(chapter.index) ?? 0,
      })),
    };
  });
}

function withFrontierLine(frontier: OutlineFrontier): StudioState["frontier"] {
  return { ...frontier, line: describeOutlineFrontier(frontier) };
}

/**
 * Flattens the volumes first, because the frontier is reckoned over the whole book and not within
 * one volume.
 */
export function frontierState(project: Project, written: number, window: number): StudioState["frontier"] {
  return withFrontierLine(outlineFrontier(outlineChapters(project.outline), { written, window }));
}
