/** Runs what a stage still lacks, one step after another, and stops wherever the decision is the author's. */

import { runEngineGeneration, runGreenlightReview } from "./engine-steps.ts";
import { runCharacterBible, runDevPackReview, runWorldStructure } from "./pack-steps.ts";
import { openBlockers, runOpeningTest, runPremiseGeneration, runPremiseRedTeam } from "./premise-steps.ts";
import { STITCH_STAGE_TITLES, type StageRunMode, type StitchRequest } from "./rankscan-protocol.ts";
import type { RankscanWork } from "./rankscan-work.ts";

export interface StageRun {
  stage: number;
  mode: StageRunMode;
  request: StitchRequest;
}

/**
 * Runs one stage and leaves one sentence at its end. A step that throws passes its error on to the
 * caller without a notice, but the running stage is still set back to 0.
 */
export async function runStitchStage(work: RankscanWork, { stage, mode, request }: StageRun): Promise<void> {
  const { panel } = work;
  // Stages count from 1 and the titles from 0, so stage 2 takes the title at index 1. The result
  // fills the {阶段} placeholder; sentences without it are shown as they are.
  const title = `阶段 ${stage} · ${STITCH_STAGE_TITLES[stage - 1]}`;
  const isQuality = mode === "quality";
  const callsBefore = panel.research.budget.used;
  panel.setStitchRunStage(stage);
  try {
    // A string is the sentence to show; false or undefined means that a step failed, and then its
    // own error stays as it is.
    const outcome = await runStage(work, stage, isQuality, request);
    // Where no step ran, this sentence is all that his press has brought: he must not miss it above the stages.
    const isAll = panel.research.budget.used === callsBefore;
    // A step that failed has said so.
    if (outcome) panel.setStitchNotice(outcome.replace("{阶段}", title), isAll);
  } finally {
    panel.setStitchRunStage(0);
  }
}

/** What the author reads at the end; nothing when a step didn't succeed. */
function runStage(work: RankscanWork, stage: number, isQuality: boolean, request: StitchRequest) {
  if (stage === 1) return runConcept(work, isQuality, request);
  // The stages after the first all build on a chosen engine. The number is -1 while none is
  // chosen, so this check comes before any of them can spend a call.
  if (work.panel.stitch.selected < 0) return "先回「先决定写什么」选一个引擎，再跑这一步（阶段 1 · Gate 1）。";
  if (stage === 2) return runDevelopment(work);
  return stage === 3 ? runPremise(work, isQuality) : runValidation(work);
}

async function runConcept(work: RankscanWork, isQuality: boolean, request: StitchRequest) {
  const { candidates, selected, greenlight } = work.panel.stitch;
  if (candidates.length === 0) {
    // A missing primary book is no obstacle if the desk still has an earlier request to go by.
    if (!request.primary && !work.lastRequest) {
      return "{阶段}：先在下方选一本主参考，再点「一键跑完」（Gate 1 · 选题）。";
    }
    // The run ends here even on success: the new engines need the author's choice, and the values
    // read above are from before the generation.
    const isDone = await runEngineGeneration(work, request);
    return isDone && "{阶段}：3 个引擎已经摆出来了，请挑一个（Gate 1 —— 这一步不替你做选择）。";
  }
  if (selected < 0) return "{阶段}：先选一个引擎——绿灯评审要有个具体的对象（Gate 1）。";
  if (!isQuality) return "{阶段}：引擎已生成。标准模式不跑绿灯；选一个引擎就能直接去「写成创作要求」了。";
  // A greenlight review that is already held is taken over, whatever its verdict; the call is made
  // only where there is none.
  const isJudged = greenlight !== undefined || (await runGreenlightReview(work));
  return isJudged && "{阶段}：引擎已选、绿灯已评，可以去「把故事搭起来」了。";
}

async function runDevelopment(work: RankscanWork) {
  const { panel } = work;
  // Each step is skipped if its result is there, so a second press goes on where the first one
  // failed. The order matters: new people or a new world drop the red team's review, which
  // therefore comes last.
  if (!panel.stitch.bible && !(await runCharacterBible(work))) return undefined;
  if (!panel.stitch.worldStructure && !(await runWorldStructure(work))) return undefined;
  if (!panel.stitch.devReview && !(await runDevPackReview(work))) return undefined;
  // Read again after the steps, because each message puts a new record in place of the old one.
  const { bible, worldStructure } = panel.stitch;
  if (!bible?.parsed || !worldStructure?.parsed) {
    return "{阶段}：三步都跑过了，但有的没有读全，见下面的提示：先补全或重做，再往下走。";
  }
  return "{阶段}：人物、世界、红队都齐了。先看这一版值不值得往下写（Gate 2）；红队有意见时点「根据红队修改」改一版（保留 v1），blocker 会在进入创作要求前再确认。";
}

async function runPremise(work: RankscanWork, isQuality: boolean) {
  const { panel, root } = work;
  // Open blockers stop the stage before any call, even where a premise exists already.
  const blockers = openBlockers(work).length;
  if (blockers > 0) {
    return `先回头把故事改稳：开发包红队还有 ${blockers} 条硬伤（阶段 2 · Gate 2）。点「根据红队修改」，或重做人物/世界；也可以直接点「用这个引擎生成创作要求」带着问题继续。`;
  }
  if (!panel.stitch.premiseText && !(await runPremiseGeneration(work))) return undefined;
  if (!isQuality) {
    const next = root === undefined ? "定稿后点「就开这本书」。" : "写入编辑器并保存即可。";
    return `{阶段}：创作要求已生成。标准模式不跑红队/修订；${next}`;
  }
  const { redteam, premiseFeedback } = panel.stitch;
  // The revision counts as done only if the red team on show is the very object that was answered
  // and no feedback is waiting. Feedback from a step back thus brings another round, although the
  // old red team is still there.
  const isRevised = redteam && redteam === work.answeredRedTeam && !premiseFeedback;
  if (!isRevised && !(await runPremiseRedTeam(work))) return undefined;
  return "{阶段}：红队已经挑过毛病，修订稿也出来了（Gate 3）。对比 v1/v2、逐条看修改说明，确认后再写入编辑器。";
}

async function runValidation(work: RankscanWork) {
  const { panel, root } = work;
  if (!panel.stitch.premiseText) return "这一步要拿创作要求去验：先跑「写成能开书的创作要求」（阶段 3）。";
  // A verdict that is held is not asked for again, even a failed one. Pressing again repeats the
  // same advice until the opening is cleared, for instance by a new premise or a step back.
  if (!panel.stitch.openingVerdict && !(await runOpeningTest(work))) return undefined;
  if (!panel.stitch.openingVerdict?.ok) {
    return "{阶段}：开篇这一版没过（Gate 4）。先读读者结论，用下方「回退到创作要求/结构」修订，别急着写正文。";
  }
  const next =
    root === undefined
      ? "创作要求定稿后点「就开这本书」，第 1 章试写在开书后进行。"
      : "保存创作要求与大纲后，再单独点「试写第 1 章」（另计一次成章）。";
  return `{阶段}：开篇验证通过，读者结论在上面。${next}`;
}
