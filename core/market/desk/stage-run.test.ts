/*
 * Runs runStitchStage on a desk from createRankingDesk whose panel already holds whatever the
 * stage would otherwise produce, so the tests are about the closing sentence and not about the
 * steps. The first group reads the messages that were sent, the second the notice left in the
 * panel's record.
 */
import { expect, test } from "vitest";
import { createRankingDesk } from "../../../testing/ranking-desk.ts";
import { BIBLE_REPLY, WORLD_REPLY } from "../../../testing/reply-samples/topic-replies.ts";
import { EMPTY_STORY_ENGINE } from "../story-engine.ts";
import { parseCharacterBible } from "../topic/character-bible.ts";
import { parsePackRedTeam } from "../topic/pack-review.ts";
import { parseWorldStructure } from "../topic/world-structure.ts";
import { runStitchStage } from "./stage-run.ts";

const request = { reports: [], primary: "" };

test.each([
  [1, "阶段 1 · 先决定写什么：先选一个引擎——绿灯评审要有个具体的对象（Gate 1）。"],
  [3, "先回「先决定写什么」选一个引擎，再跑这一步（阶段 1 · Gate 1）。"],
])("where stage %i has nothing to run, the author sees why", async (stage, message) => {
  const { work, messages } = await createRankingDesk();
  work.panel.setStoryEngines([{ ...EMPTY_STORY_ENGINE, index: 1 }], [], "");
  await runStitchStage(work, { stage, mode: "quality", request });
  // Only the end counts, since the setters above may send messages too. The notice has focus
  // because no research call was used, and the reset to stage 0 comes after it from the finally
  // block.
  expect(messages.slice(-2)).toEqual([
    { type: "stitch-notice", message, focus: true },
    { type: "stitch-stage-run", state: "done", stage: 0 },
  ]);
});

test.each([
  [BIBLE_REPLY, WORLD_REPLY, /^阶段 2 · 把故事搭起来：人物、世界、红队都齐了。/],
  [
    "人物都很好。",
    WORLD_REPLY,
    /^阶段 2 · 把故事搭起来：三步都跑过了，但有的没有读全，见下面的提示：先补全或重做，再往下走。$/,
  ],
  [BIBLE_REPLY, "世界很大。", /三步都跑过了，但有的没有读全/],
])("a pack is ready only when all of it could be read", async (people, world, notice) => {
  const { work } = await createRankingDesk();
  const { panel } = work;
  panel.setStoryEngines([{ ...EMPTY_STORY_ENGINE, index: 1 }], [], "");
  // Choosing an engine drops everything made from one, so it has to come before the pack is filled
  // in.
  panel.setSelectedEngine(1);
  panel.setCharacterBible(parseCharacterBible(people), []);
  panel.setWorldStructure(parseWorldStructure(world), []);
  panel.setDevPackReview(parsePackRedTeam(""), []);
  await runStitchStage(work, { stage: 2, mode: "quality", request });
  expect(panel.stitch.notice).toMatch(notice);
});
