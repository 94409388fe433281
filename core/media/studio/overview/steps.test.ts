/*
 * Checks how the state of a book turns into the four steps of the overview, their one-line
 * summaries and the step that is current. Each case starts from a finished book without findings
 * and changes only the sections it is about. The changed state runs through bookSteps, whose
 * result then goes to currentStep. The short form of token counts is tested apart from that.
 */
import { expect, test } from "vitest";
import type { StudioState } from "../../../studio/studio-protocol.ts";
import { bookSteps, currentStep, shortTokens } from "./steps.ts";

/** Of a finished book of 10 chapters, with what is given. */
function book(changes: Record<string, object> = {}): StudioState {
  const quiet = { total: 0, totals: { warning: 0, error: 0, warn: 0, high: 0 }, counts: { mustFix: 0, warn: 0 } };
  const state = {
    chaptersRead: true,
    chaptersChecked: true,
    ready: { premise: true, world: true, characters: true, synopsis: true, outline: true, style: true },
    stats: { totalChapters: 10, completed: 10, totalWords: 30_000, canonSyncedThrough: 10, canonPatchPending: 0 },
    volumes: [{}],
    progress: { running: false },
    foreshadow: { currentIndex: 10, entries: [] },
    canon: { charactersTokens: 0, worldTokens: 0, triggerEnabled: false },
    consistency: { ...quiet, entityCount: 0 },
    profanity: quiet,
    cliche: quiet,
    review: quiet,
  };
  // Merges one level deep: a section keeps its other fields, but a nested object such as totals is
  // replaced whole. Arrays and plain values are replaced too, and a change under a key that isn't
  // in the state above is ignored.
  const parts = Object.entries(state).map(([key, value]) => [
    key,
    typeof value === "object" && !Array.isArray(value) ? { ...value, ...changes[key] } : (changes[key] ?? value),
  ]);
  return Object.fromEntries(parts) as StudioState;
}

// Columns are the changes, the four statuses, the current step and the review's summary. In the
// last case five counts are above zero (lag 10 - 7 = 3, patches 2, warnings 4, forbidden 1, review
// 6), so two are named and "+3" stands for the others. "Nothing written" changes two sections,
// since the writing step reads completed and the review reads currentIndex.
test.each([
  ["all done", {}, "done done done done", 4, "未发现问题"],
  [
    "without a premise the settings are done, and say so",
    { ready: { premise: false } },
    "done done done done",
    4,
    "未发现问题",
  ],
  [
    "nothing written",
    { stats: { completed: 0 }, foreshadow: { currentIndex: 0 } },
    "done done todo todo",
    2,
    "还没有已成文章节",
  ],
  [
    "overdue clues hold the review up, others don't",
    { foreshadow: { entries: [{ open: true, overdue: true }] } },
    "done done done doing",
    3,
    "伏笔 1 条未回收",
  ],
  [
    "of many open items the first two are named",
    {
      stats: { canonSyncedThrough: 7, canonPatchPending: 2 },
      consistency: { totals: { warning: 4 } },
      profanity: { totals: { error: 1 } },
      review: { total: 6 },
    },
    "done done done doing",
    3,
    "设定同步滞后 3 章 · 补丁 2 章待同步 +3",
  ],
])("%s", (_, changes, statuses, current, review) => {
  const steps = bookSteps(book(changes));
  expect(steps.map(({ status }) => status).join(" ")).toBe(statuses);
  expect([currentStep(steps), steps[3]?.summary]).toEqual([current, review]);
});

// The premise counts towards the four settings although the step is done without it.
test("a missing premise shows in the count", () => {
  expect(bookSteps(book({ ready: { premise: false } }))[0]?.summary).toBe("3/4 项就绪");
});

test.each([
  [999, "999"],
  [2345, "2.3k"],
  [6000, "6.0k"],
  [12_345, "12.3k"],
])("%i tokens are %s", (tokens, short) => expect(shortTokens(tokens)).toBe(short));
