/** A chapter out of a model's list, ready for the outline. */
import { FIDELITY_LABELS, inferFidelity, splitChapterFidelity } from "../../project/outline/chapter-header.ts";
import { isKnownAgain } from "../../project/outline/chapter-identity.ts";
import type { Fidelity, OutlineChapter } from "../../project/outline/outline-model.ts";
import { formatBeatLine, isBareSummary, splitChapterSummary } from "../../project/outline/scene-beats.ts";
import { collapseBlanks } from "../../text/one-line.ts";

export type PlannedChapter = Omit<OutlineChapter, "index" | "id">;

/**
 * `fallback` is how far the list was to be worked out. Where the chapter doesn't say so, its aim and hook were read as part
 * of the summary.
 */
export function plannedChapter(chapter: OutlineChapter, fallback: Fidelity | undefined): PlannedChapter {
  const { title, summary, fidelity, purpose, hook } = chapter;
  if (fidelity || !fallback) {
    const header = { ...(fidelity && { fidelity }), ...(purpose && { purpose }), ...(hook && { hook }) };
    return asWorkedOut({ title, summary, ...header });
  }
  const { body, ...header } = splitChapterFidelity([`细度：${FIDELITY_LABELS[fallback]}`, ...summary.split("\n")]);
  return asWorkedOut({ title, ...header, summary: body.join("\n").trim() });
}

/** An aim alone is no more than that, however much was asked for. */
function asWorkedOut(chapter: PlannedChapter): PlannedChapter {
  const isAim = chapter.fidelity && chapter.purpose && !chapter.summary.trim();
  return isAim ? { ...chapter, fidelity: "purpose" } : chapter;
}

/**
 * For a revised list: it is asked for in one form, and some of the volume's chapters hold more than that. What the reply
 * leaves out of a chapter was not taken out of it, as long as it still is that chapter.
 */
export function withOmittedPlan(chapter: PlannedChapter, old: PlannedChapter): PlannedChapter {
  const isSame = isKnownAgain(chapter, old) || (chapter.purpose !== undefined && chapter.purpose === old.purpose);
  if (!isSame) return chapter;
  // What the author noted below a summary was never asked for.
  const isBare = chapter.summary && chapter.summary !== old.summary && isBareSummary(chapter.summary, old.summary);
  if (isBare && !chapter.purpose && !chapter.hook) return { ...old, title: chapter.title };
  const summary = chapter.summary ? withOmittedBeats(chapter.summary, old.summary) : old.summary;
  const fidelity = summary === chapter.summary ? chapter.fidelity : (old.fidelity ?? inferFidelity(summary));
  const purpose = chapter.purpose || old.purpose;
  const hook = chapter.hook || old.hook;
  return {
    title: chapter.title,
    summary,
    ...(fidelity && { fidelity }),
    ...(purpose && { purpose }),
    ...(hook && { hook }),
  };
}

/** Beats belong to what they were planned for: to another summary they don't come along. */
function withOmittedBeats(summary: string, old: string): string {
  const [now, before] = [splitChapterSummary(summary), splitChapterSummary(old)];
  const isSame = collapseBlanks(now.prose) === collapseBlanks(before.prose);
  return now.beats.length || !isSame ? summary : [summary, ...before.beats.map(formatBeatLine)].join("\n");
}
