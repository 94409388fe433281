/** The last two stages: the premise with its red team and revision, and the test of the opening. */

import { generatePremiseFromEngine, redTeamPremise, revisePremise, testOpening } from "../topic/calls/premise-calls.ts";
import { type PackIssue, packBlockers } from "../topic/pack-review.ts";
import { checkPremiseText } from "../topic/premise-check.ts";
import { type RankscanWork, runTopicStep } from "./rankscan-work.ts";
import { deskBook, devPackText, requireEngine, sourceBriefs, workingTitle } from "./references.ts";
import { addPremiseVersion } from "./versions.ts";

/** What speaks against a premise on this pack: nothing once the pack is revised, or the author has accepted it as it is. */
export function openBlockers({ panel, acceptedRedTeam }: RankscanWork): PackIssue[] {
  const { devReview, devRevision } = panel.stitch;
  return !devReview || devRevision || devReview === acceptedRedTeam ? [] : packBlockers(devReview);
}

const GO_ON = "继续生成创作要求";

export async function requestPremise(work: RankscanWork): Promise<void> {
  const { ctx, panel } = work;
  const blockers = openBlockers(work);
  if (blockers.length > 0) {
    const problems = blockers.slice(0, 2).map(({ problem }) => problem);
    const answer = await ctx.adapter.interaction.confirm(
      `开发包红队有 ${blockers.length} 条 blocker：${problems.join("；")}。继续生成创作要求，还是先改开发包？`,
      [GO_ON, "先改开发包"],
      { level: "warn", modal: true },
    );
    if (answer !== GO_ON) {
      panel.setStitchNotice("已停在开发包：可点「根据红队修改」自动改一版（保留 v1），或重做人物/世界后再继续。");
      return;
    }
    work.acceptedRedTeam = panel.stitch.devReview;
    // The premise may take minutes, and he isn't to be asked again.
    work.saveSession();
  }
  await runPremiseGeneration(work);
}

/** What a premise must not copy. */
function poolSources({ pool }: RankscanWork): { titles: string[]; texts: string[] } {
  return { titles: pool.map(({ title }) => title), texts: pool.map(({ text }) => text) };
}

export async function runPremiseGeneration(work: RankscanWork): Promise<boolean> {
  const { ctx, panel } = work;
  const engine = requireEngine(work);
  if (!engine) return false;
  return runTopicStep(work, "premise", 1, async (signal) => {
    const book = await deskBook(work);
    const { titles, texts } = poolSources(work);
    const result = await generatePremiseFromEngine(ctx, {
      signal,
      // Once he has looked at another engine, the premise of this one stands among the versions only.
      isThere: panel.stitch.premiseText !== "" || work.versions.some(({ engineIndex }) => engineIndex === engine.index),
      title: workingTitle(book),
      fandom: book?.fandom,
      engine,
      constraints: work.lastRequest?.constraints,
      sourceTitles: titles,
      sourceTexts: texts,
    });
    if (!result.ok) return result;
    addPremiseVersion(work, engine, result.text);
    panel.setPremisePreview(result.text, result.warnings);
    return result;
  });
}

/** Two calls: an attack on the premise, and a revision that answers it. */
export async function runPremiseRedTeam(work: RankscanWork): Promise<boolean> {
  const { ctx, panel } = work;
  const engine = requireEngine(work);
  if (!engine) return false;
  const { premiseText } = panel.stitch;
  if (!premiseText.trim()) {
    panel.setStitchError("先生成创作要求预览，再做红队评审。");
    return false;
  }
  return runTopicStep(work, "review", 2, async (signal) => {
    const request = { signal, premiseText, engine, devPackText: devPackText(work) };
    const isThere = panel.stitch.redteam !== undefined;
    const review = await redTeamPremise(ctx, { ...request, isThere, sourceBriefs: sourceBriefs(work) });
    if (!review.ok) return review;
    const { redteam, warnings } = review;
    panel.setPremiseReview(redteam, warnings);
    work.saveSession();
    const revised = await revisePremise(ctx, {
      ...request,
      constraints: work.lastRequest?.constraints,
      redteam,
      extraFeedback: panel.stitch.premiseFeedback,
    });
    if (!revised.ok) {
      panel.setStitchNotice("红队已完成；修订失败，可保留 v1 手改或重试。");
      return revised;
    }
    const { revision } = revised;
    const premiseWarnings = checkPremiseText(revision.text, poolSources(work));
    panel.setPremiseRevision({ revision, warnings: revised.warnings, premiseWarnings, previousText: premiseText });
    work.answeredRedTeam = redteam;
    return revised;
  });
}

/** Two calls: three chapters planned, and a reader who says whether he would go on. */
export async function runOpeningTest(work: RankscanWork): Promise<boolean> {
  const { ctx, panel } = work;
  const engine = requireEngine(work);
  if (!engine) return false;
  const { premiseText } = panel.stitch;
  if (!premiseText.trim()) {
    panel.setStitchError("先生成创作要求预览，再做开篇验证。");
    return false;
  }
  return runTopicStep(work, "opening", 2, async (signal) => {
    const result = await testOpening(ctx, {
      signal,
      isThere: panel.stitch.openingPlan !== undefined,
      premiseText,
      engine,
      constraints: work.lastRequest?.constraints,
      beats: panel.stitch.worldStructure?.first12Beats,
    });
    if (result.ok) panel.setOpeningTest(result.plan, result.reader, result.verdict);
    return result;
  });
}
