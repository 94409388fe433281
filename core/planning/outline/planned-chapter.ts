/** A chapter out of a model's list, ready for the outline. */
import { FIDELITY_LABELS, splitChapterFidelity } from "../../project/outline/chapter-header.ts";
import type { Fidelity, OutlineChapter } from "../../project/outline/outline-model.ts";

export type PlannedChapter = Omit<OutlineChapter, "index" | "id">;

/**
 * `fallback` is how far the list was to be worked out. Where the chapter doesn't say so, its aim and hook were read as part
 * of the summary. An id is left out: one that the model copied would give the chapter another one's text.
 */
export function plannedChapter(chapter: OutlineChapter, fallback: Fidelity | undefined): PlannedChapter {
  const { title, summary, fidelity, purpose, hook } = chapter;
  if (fidelity || !fallback) {
    return { title, summary, ...(fidelity && { fidelity }), ...(purpose && { purpose }), ...(hook && { hook }) };
  }
  const { body, ...header } = splitChapterFidelity([`细度：${FIDELITY_LABELS[fallback]}`, ...summary.split("\n")]);
  return { title, ...header, summary: body.join("\n").trim() };
}
