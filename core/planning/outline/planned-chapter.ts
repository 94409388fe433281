/** A chapter out of a model's list, ready for the outline. */
import {
  FIDELITY_LABELS,
  inferFidelity,
  parseHook,
  splitChapterFidelity,
} from "../../project/outline/chapter-header.ts";
import { isKnownAgain } from "../../project/outline/chapter-identity.ts";
import { type ChapterRevision, withOmittedLines } from "../../project/outline/omitted-lines.ts";
import type { Fidelity, OutlineChapter } from "../../project/outline/outline-model.ts";

export type PlannedChapter = Omit<OutlineChapter, "index" | "id">;

/**
 * `fallback` is how far the list was to be worked out. Where the chapter doesn't say so, its aim and hook were read as part
 * of the summary.
 */
export function plannedChapter(chapter: PlannedChapter, fallback: Fidelity | undefined): PlannedChapter {
  const { title, summary, fidelity, purpose, hook } = chapter;
  if (fidelity || purpose || !fallback) {
    const header = { ...(fidelity && { fidelity }), ...(purpose && { purpose }), ...(hook && { hook }) };
    return asWorkedOut({ title, summary, ...header });
  }
  // A chapter without beats isn't worked out that far, whatever the others are.
  const depth = fallback === "ready" && inferFidelity(summary) !== "ready" ? "detail" : fallback;
  const { body, ...header } = splitChapterFidelity([`细度：${FIDELITY_LABELS[depth]}`, ...summary.split("\n")]);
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
export function withOmittedPlan(
  revised: PlannedChapter,
  old: PlannedChapter,
  revision: ChapterRevision,
): PlannedChapter {
  // Where one of them doesn't say how far it is worked out, its aim and hook stand in the summary.
  const chapter = plannedChapter(revised, old.fidelity);
  const before = plannedChapter(old, chapter.fidelity);
  const isSame = isKnownAgain(chapter, old) || (chapter.purpose !== undefined && chapter.purpose === old.purpose);
  if (!isSame && !(revision.isNamed && chapter.summary)) return revised;
  const summary = withOmittedLines(chapter.summary, before.summary, revision);
  // He wanted it to be another one, and his notes on it stay.
  if (!isSame) return { ...chapter, summary };
  // A list is asked for in one form: with an aim or a hook of its own for each chapter, though some have none. One that has its
  // first scenes now was to be worked out.
  const hasFirstBeats = inferFidelity(chapter.summary) === "ready" && inferFidelity(before.summary) !== "ready";
  const mayAdd = revision.mayAddHeader || !before.summary || hasFirstBeats;
  const fieldOf = (field: "purpose" | "hook", name: string) => {
    const [given, own] = [chapter[field], before[field]];
    if (!own) return mayAdd ? given : undefined;
    if (!given) return revision.isFieldUnwanted(name) ? undefined : own;
    // 信息反转｜门响了 is the author's 门响了.
    return parseHook(given).text === own ? own : given;
  };
  const [purpose, hook] = [fieldOf("purpose", "目的"), fieldOf("hook", "钩子")];
  const isOldSummary = summary === before.summary;
  if (isOldSummary && purpose === before.purpose && hook === before.hook) return { ...old, title: chapter.title };
  const isNewSummary = summary === chapter.summary && !isOldSummary;
  const hasLostBeats = inferFidelity(before.summary) === "ready" && inferFidelity(summary) !== "ready";
  const hasHeader = old.fidelity || purpose || hook;
  const given = hasHeader ? chapter.fidelity : undefined;
  const fidelity = isNewSummary || hasLostBeats ? given : (old.fidelity ?? (given && inferFidelity(summary)));
  return {
    title: chapter.title,
    summary,
    ...(fidelity && { fidelity }),
    ...(purpose && { purpose }),
    ...(hook && { hook }),
  };
}
