/** What the page's own buttons do, by their `data-action`; `subject` is what the button is about. */

import type { RankscanRequest, StageRunMode } from "../../market/desk/rankscan-protocol.ts";
import { researchAfter } from "../../market/desk/research-protocol.ts";
import type { AbKind } from "../../market/desk/stitch-protocol.ts";
import { comparedSides } from "./comparison.ts";
import { desk, remember, shownZone, stage, stitchRequest } from "./desk.ts";
import { engineFields } from "./fields.ts";
import { setFold } from "./folds.ts";
import { newEdit, withReportEdit } from "./page-memory.ts";
import { editedReport, ideasOnScreen, landedIdeas } from "./teardown-report.ts";
import { ZONES } from "./zones.ts";

/** What to ask the host for; nothing where the page alone is concerned. */
type Action = (subject: string) => RankscanRequest | undefined;

/**
 * Blank text becomes undefined: "  " counts as nothing typed, and " abc " is sent as "abc".
 */
const asText = (text: string) => text.trim() || undefined;

/**
 * A subject that is no known zone is ignored. Pressing the tab of the zone already shown opens its
 * fold instead: the ranking list for "scan", the current stage's fold for the others.
 */
function showZone(subject: string): undefined {
  const zone = ZONES.find((name) => name === subject);
  if (!zone) return;
  // Whoever presses the tab again looks for what is folded away.
  if (zone === shownZone()) setFold(zone === "scan" ? "ranklist" : `stage-${stage()}`, true);
  else remember({ zone });
}

function showNextBooks(): undefined {
  setFold("ranklist", true);
  remember({ zone: "scan" });
}

/**
 * An edit that is only blanks is stopped here, and the notice is put into the page's own record
 * without asking the host. With no edit, `text` is undefined and the save goes out without a text
 * of its own. Without a draft there is nothing to save and no request.
 */
function saveReport(): RankscanRequest | undefined {
  const { draft } = desk.research;
  const text = editedReport();
  if (text === undefined || text.trim()) return draft && { type: "save", index: draft.index, text };
  const message = "编辑后的正文是空的：写点内容再保存，或点「取消编辑」恢复原文。";
  desk.research = researchAfter(desk.research, { type: "notice", phase: "teardown", message });
  return undefined;
}

/**
 * The idea is marked as landed before the host has answered; `takeBackIdea` undoes the mark. The
 * mark is stored against the ideas now on screen, because a bare number such as 2 would mean
 * another idea in another report.
 */
function landIdea(type: "inspiration-save" | "inspiration-inject", subject: string): RankscanRequest {
  const i = Number(subject);
  remember({ landedIdeas: newEdit(ideasOnScreen(), [...landedIdeas(), i]) });
  return { type, i };
}

/** An idea that couldn't be handed on can be pressed again. */
export function takeBackIdea(i: number): void {
  const landed = landedIdeas().filter((other) => other !== i);
  remember({ landedIdeas: newEdit(ideasOnScreen(), landed) });
}

/**
 * The keys are the `data-action` values that buttons are drawn with, so renaming one here means
 * renaming it there. An action changes the page's record itself and returns a request only when
 * the host has work to do.
 */
export const ACTIONS: Readonly<Record<string, Action>> = {
  zone: showZone,
  "next-book": showNextBooks,
  mode: (subject) => {
    remember({ mode: subject as StageRunMode });
    return undefined;
  },
  scan: () => {
    const { channel, platform, track } = desk.memory;
    const scope = { platform: asText(platform), track: asText(track) };
    // The channel is left out altogether unless it is one of the two named values.
    return { type: "scan", ...scope, ...((channel === "male" || channel === "female") && { channel }) };
  },
  "tear-down": (subject) => ({ type: "teardown", index: Number(subject), brief: asText(desk.memory.brief) }),
  "tear-down-title": () => {
    // Without a title there is nothing to look up, so the press does nothing.
    const title = asText(desk.memory.manualTitle);
    return title ? { type: "teardown-manual", title, brief: asText(desk.memory.brief) } : undefined;
  },
  "save-report": saveReport,
  "edit-report": () => {
    // Editing starts from a copy of the report as it stands. "end-edit" calls the same function
    // without an edited text.
    const { text } = desk.research.teardown;
    remember(withReportEdit(desk.memory, text, text));
    return undefined;
  },
  "end-edit": () => {
    remember(withReportEdit(desk.memory, desk.research.teardown.text));
    return undefined;
  },
  "inspiration-save": (subject) => landIdea("inspiration-save", subject),
  "inspiration-inject": (subject) => landIdea("inspiration-inject", subject),
  generate: () => ({ type: "stitch-generate", ...stitchRequest() }),
  reroll: () => ({ type: "stitch-reroll", ...stitchRequest() }),
  "edit-engine": () => ({ type: "stitch-engine-edit", index: desk.stitch.selected, ...engineFields() }),
  "skip-review": () => {
    // The review object itself is kept, and `shownReview` compares by identity, so a later review
    // is shown again.
    desk.skippedReview = desk.stitch.engineReview;
    return undefined;
  },
  compare: (subject) => {
    const kind = subject as AbKind;
    const sides = comparedSides(kind);
    // The sides are written back because they may be fallbacks that the author never picked. With
    // candidates 1 and 2 and nothing chosen, { a: "", b: "" } becomes { a: "1", b: "2" }.
    desk.compared[kind] = sides;
    return { type: "stitch-ab", kind, ...sides };
  },
  "run-stage": (subject) => {
    return { type: "stitch-run-stage", stage: Number(subject), mode: desk.mode, ...stitchRequest() };
  },
};
