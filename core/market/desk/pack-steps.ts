/** The second stage: people, world and structure of the chosen engine, a red team's opinion on them, and a revision. */

import {
  generateCharacterBible,
  generateWorldStructure,
  reviewDevelopmentPack,
  reviseDevelopmentPack,
} from "../topic/calls/pack-calls.ts";
import { refuseReply } from "../topic/calls/planning-call.ts";
import { type RankscanWork, runTopicStep } from "./rankscan-work.ts";
import { devPackText, devStepInspiration, requireEngine } from "./references.ts";

export async function runCharacterBible(work: RankscanWork): Promise<boolean> {
  const engine = requireEngine(work);
  if (!engine) return false;
  return runTopicStep(work, "bible", 1, async (signal) => {
    const result = await generateCharacterBible(work.ctx, {
      signal,
      isThere: work.panel.stitch.bible !== undefined,
      engine,
      constraints: work.lastRequest?.constraints,
      inspiration: await devStepInspiration(work),
    });
    if (result.ok) work.panel.setCharacterBible(result.bible, result.warnings);
    return result;
  });
}

export async function runWorldStructure(work: RankscanWork): Promise<boolean> {
  const engine = requireEngine(work);
  if (!engine) return false;
  return runTopicStep(work, "world", 1, async (signal) => {
    const inspiration = await devStepInspiration(work);
    const { bible, worldStructure } = work.panel.stitch;
    const result = await generateWorldStructure(work.ctx, {
      signal,
      isThere: worldStructure !== undefined,
      engine,
      constraints: work.lastRequest?.constraints,
      bible,
      inspiration,
    });
    if (result.ok) work.panel.setWorldStructure(result.pack, result.warnings);
    return result;
  });
}

export async function runDevPackReview(work: RankscanWork): Promise<boolean> {
  const { ctx, panel } = work;
  const engine = requireEngine(work);
  if (!engine) return false;
  const { bible, worldStructure } = panel.stitch;
  if (!bible || !worldStructure) {
    panel.setStitchError("先完成人物圣经与世界/结构，再做开发包红队。");
    return false;
  }
  return runTopicStep(work, "devreview", 1, async (signal) => {
    const result = await reviewDevelopmentPack(ctx, {
      signal,
      isThere: panel.stitch.devReview !== undefined,
      engine,
      characterBibleText: bible.raw,
      worldStructureText: worldStructure.raw,
      inspiration: await devStepInspiration(work),
    });
    if (result.ok) panel.setDevPackReview(result.review, result.warnings);
    return result;
  });
}

export async function runDevPackRevision(work: RankscanWork): Promise<boolean> {
  const { ctx, panel } = work;
  const engine = requireEngine(work);
  if (!engine) return false;
  const { bible, worldStructure: world, devReview } = panel.stitch;
  if (!bible || !world) {
    panel.setStitchError("先完成人物圣经与世界/结构，再按红队意见修改。");
    return false;
  }
  if (!devReview) {
    panel.setStitchError("先做一次开发包红队：没有意见就无从修改。");
    return false;
  }
  const previousText = devPackText(work);
  let notice = "";
  const isRevised = await runTopicStep(work, "devrevise", 1, async (signal) => {
    notice = "修订失败：红队意见与 v1 都还在，可重试。";
    const result = await reviseDevelopmentPack(ctx, {
      signal,
      engine,
      constraints: work.lastRequest?.constraints,
      characterBibleText: bible.raw,
      worldStructureText: world.raw,
      redteamText: devReview.raw,
      mustKeep: devReview.mustKeep,
      baseline: { bible, world },
    });
    if (!result.ok) return result;
    const { revision, brokeOff, warnings, bibleWarnings, worldWarnings } = result;
    if (!revision.parsed) {
      notice = "这次修订没有覆盖开发包：红队意见仍在，可重试或重做人物/世界。";
      const error = "修订稿解析不完整（人物圣经或世界/结构缺失）：v1 原样保留，可重试或换更稳的模型。";
      return refuseReply(work.ctx, { step: "开发包修订", error, text: revision.raw, isPart: brokeOff });
    }
    const revised = { bible: revision.bible, bibleWarnings, world: revision.world, worldWarnings };
    panel.setDevPackRevision({ ...revised, revision, warnings, previousText });
    notice = "已按红队修改开发包（人物圣经与世界/结构）：红队结论基于 v1，建议重做红队复核 v2。";
    return result;
  });
  if (notice) panel.setStitchNotice(notice);
  return isRevised;
}
