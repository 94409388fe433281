import { expect, test } from "vitest";
import { createRankingDesk } from "../../../testing/ranking-desk.ts";
import { EMPTY_STORY_ENGINE } from "../story-engine.ts";
import { runStitchStage } from "./stage-run.ts";

const request = { reports: [], primary: "" };

test.each([
  [1, "阶段 1 · 先决定写什么：先选一个引擎——绿灯评审要有个具体的对象（Gate 1）。"],
  [3, "先回「先决定写什么」选一个引擎，再跑这一步（阶段 1 · Gate 1）。"],
])("where stage %i has nothing to run, the author sees why", async (stage, message) => {
  const { work, messages } = await createRankingDesk();
  work.panel.setStoryEngines([{ ...EMPTY_STORY_ENGINE, index: 1 }], [], "");
  await runStitchStage(work, { stage, mode: "quality", request });
  expect(messages.slice(-2)).toEqual([
    { type: "stitch-notice", message, focus: true },
    { type: "stitch-stage-run", state: "done", stage: 0 },
  ]);
});
