import { expect, test } from "vitest";
import { EMPTY_RESEARCH, type ResearchState } from "../../market/desk/research-protocol.ts";
import { EMPTY_STITCH, type StitchState } from "../../market/desk/stitch-protocol.ts";
import { EMPTY_STORY_ENGINE } from "../../market/story-engine.ts";
import { parsePackRedTeam } from "../../market/topic/pack-review.ts";
import { premiseTemplate } from "../../project/bible/premise.ts";
import {
  currentStage,
  type DeskState,
  defaultZone,
  isPremiseInBook,
  newEnginesQuestion,
  paidWorkQuestion,
} from "./zones.ts";

const desk = (stitch: Partial<StitchState>, research: Partial<ResearchState> = {}, more: Partial<DeskState> = {}) => ({
  research: { ...EMPTY_RESEARCH, ...research },
  stitch: { ...EMPTY_STITCH, ...stitch },
  isTopic: true,
  mode: "quality" as const,
  ...more,
});

const chosen = { candidates: [EMPTY_STORY_ENGINE], selected: 0 };
const [passed, doubted] = ["pass", "revise"].map((verdict) => ({
  devReview: { ...parsePackRedTeam(""), verdict: verdict as "pass" },
}));

test.each([
  ["no engine is chosen", { candidates: [EMPTY_STORY_ENGINE] }, {}, 1],
  ["the pack has no opinion yet", chosen, {}, 2],
  ["the pack has to be revised", { ...chosen, ...doubted }, {}, 2],
  ["the pack is good", { ...chosen, ...passed }, {}, 3],
  ["there is a premise", { ...chosen, ...doubted, premiseText: "稿" }, {}, 4],
  ["the standard way has no pack", chosen, { mode: "standard" as const }, 3],
])("the stage to look at when %s", (_, stitch, more, stage) => {
  expect(currentStage(desk(stitch, {}, more))).toBe(stage);
});

const report = (saved: boolean) => ({
  teardown: { ...EMPTY_RESEARCH.teardown, state: "done" as const },
  draft: { index: 0, title: "甲", saved },
  reports: [{ id: "r1", title: "甲", saved }],
});
const pack = { payoffInfo: { devPack: true, volumeTitle: "", planned: 0, reportSaved: false, premiseText: "" } };

test.each([
  ["a report that waits to be stored goes first", chosen, report(false), {}, "tear"],
  ["then topic development", {}, report(true), {}, "stitch"],
  ["a book with a pack can be checked", pack, {}, { isTopic: false }, "stitch"],
  ["the topic desk has no book to check", pack, {}, {}, "scan"],
])("the first zone: %s", (_, stitch, research, more, zone) => {
  expect(defaultZone(desk(stitch, research, more))).toBe(zone);
});

test.each([
  ["engines alone", chosen, false, false],
  ["a premise", { ...chosen, premiseText: "稿" }, true, true],
  ["a premise of another engine", { ...chosen, premiseVersions: [{ id: "pv1", label: "" }] }, false, true],
])("whether the author is asked before %s would go", (_, stitch, otherEngine, newEngines) => {
  const question = "再点一次确认（人物、世界和创作要求会清空）";
  expect(paidWorkQuestion(desk(stitch))).toBe(otherEngine && question);
  expect(newEnginesQuestion(desk(stitch))).toBe(newEngines && question);
});

test.each([
  [
    "saved from the editor, beside what the author had written there",
    premiseTemplate({ genre: "古言", pov: "第一人称", directives: "平台：番茄" }),
    true,
  ],
  ["changed since", premiseTemplate({ genre: "悬疑" }), false],
  ["not written yet", premiseTemplate(), false],
])("whether the premise stands in the book: %s", (_, premiseText, isThere) => {
  const stitch = { premiseText: "# 创作要求\n## 题材\n古言", payoffInfo: { ...pack.payoffInfo, premiseText } };
  expect(isPremiseInBook(desk(stitch, {}, { isTopic: false }))).toBe(isThere);
});
