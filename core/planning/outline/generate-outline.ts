/** From premise and story line to a whole outline: volumes first, then their chapters, and nothing is written unseen. */

import {
  dropPendingArchive,
  keepPendingArchive,
  writePendingArchive,
} from "../../../src/platform/book/ai-output-files.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { showAsSaved } from "../../ai/candidates/changed-panel.ts";
import { runCandidates } from "../../ai/candidates/run-candidates.ts";
import { normalizeInspiration, requireFilledPremise, requireSynopsis, withProject } from "../../ai/command-kit.ts";
import type { CandidatePanelFactory } from "../../ai/host-registry.ts";
import { rejectToRawFile } from "../../ai/task-reports.ts";
import { updateGenerationTrace } from "../../chapters/trace/generation-traces.ts";
import type { PlotWeights } from "../../craft/plot/plot-types.ts";
import { planVolumeRecipes, renderRecipeSummaryLines, suggestVolumeCount } from "../../craft/plot/volume-recipes.ts";
import type { Prompt } from "../../craft/prompt.ts";
import type { ReviewedPlan } from "../../craft/prompts/outline-prompt-sections.ts";
import { buildOutlineSkeletonPrompt } from "../../craft/prompts/outline-prompts.ts";
import { usableDevPack } from "../../market/development-pack.ts";
import type { PersonaDocs } from "../../project/bible/persona-docs.ts";
import { inferFidelity } from "../../project/outline/chapter-header.ts";
import { carryVolumeInspirations } from "../../project/outline/outline-merge.ts";
import { type Fidelity, type Outline, outlineChapters } from "../../project/outline/outline-model.ts";
import {
  distributeVolumeChapters,
  parseVolumePlan,
  type VolumePlan,
  volumeCountWarning,
} from "../../project/outline/volume-plan.ts";
import { followOutlineText } from "../../project/restructure/follow-outline-text.ts";
import { type PreparedOutline, prepareApplyOutline } from "../../project/restructure/outline-commit.ts";
import { failureText } from "../../text/failure-text.ts";
import { recordOutlineExperiment } from "../plot-engine/experiment-log-file.ts";
import { pickOpeningTemplates } from "../plot-engine/opening-templates.ts";
import { loadPlotReference } from "../plot-engine/plot-reference.ts";
import { readerFeedbackSummary } from "../plot-engine/reader-feedback.ts";
import { loadReaderFeedback } from "../plot-engine/reader-feedback-file.ts";
import { reviewOutlinePlan } from "./commit-outline.ts";
import { expandVolumes } from "./expand-volumes.ts";
import { syncOutlineForeshadowFromBeats } from "./foreshadow-sync.ts";
import { autoOutlineRecheck } from "./outline-recheck.ts";
import {
  gatherPlanMaterial,
  PLANNING_CATEGORY,
  type PlanMaterial,
  planPersona,
  readablePlan,
  tracedPrompt,
  writtenDigestUpTo,
} from "./plan-material.ts";
import { shouldPlanVolumeSequence } from "./plan-volume-sequence.ts";
import { reviewVolumePlan } from "./review-volume-plan.ts";
import { chooseStoryShape } from "./story-shape.ts";
import { strayTemplateOpenings } from "./template-openings.ts";
import { mayPlanOverTexts } from "./unplanned-chapters.ts";
import { readBrief } from "./volume-brief.ts";
import { notifyDiversityWarnings } from "./volume-diversity.ts";

/**
 * Also names the pending archive, so writing, keeping and dropping it must all use this same
 * label.
 */
const LABEL = "生成大纲";

/** Takes no lock: the caller holds it. */
export async function generateOutline(
  ctx: ProjectContext,
  openCandidates: CandidatePanelFactory,
  args: { inspiration?: string | undefined } = {},
): Promise<void> {
  await withProject(ctx, async (project) => {
    // These checks come first because each can end the run, and until then no volume plan has been
    // paid for.
    if (!(await requireFilledPremise(ctx, project, LABEL)) || !(await requireSynopsis(ctx, project, LABEL))) return;
    if (!(await followOutlineText(ctx, project))) return;
    if (!(await mayPlanOverTexts(ctx, project, outlineChapters(project.outline), "outline"))) return;
    // The result isn't looked at: planning goes on even if the book still has no shape afterwards.
    if (!project.premise.storyShape.trim()) await chooseStoryShape(ctx, project);
    const material = await gatherPlanMaterial(ctx, project);
    // The same set goes to the volume prompt, the new outline and the commit. If one of them
    // missed it, a template's opening that no longer fits would come back that way.
    const droppedInspirations = await strayTemplateOpenings(ctx, project);
    const templates = await pickOpeningTemplates(ctx, project);
    // Missing parts are filtered out before joining, so no stray line break stands in for them.
    const inspiration = normalizeInspiration([args.inspiration, templates].filter(Boolean).join("\n"));
    const pack = await usableDevPack(ctx, project);
    const weights = await engineWeights(material);

    const planText = await planVolumes(material, openCandidates, {
      inspiration,
      weights,
      packStructure: pack?.structure,
      droppedInspirations,
    });
    // Nothing to go on with: the author gave up, the reply held no volumes, or the review was
    // closed. The outline is untouched in each case.
    if (planText === undefined) return;
    const plans = parseVolumePlan(planText);
    // The counts belong to the plans by position, so neither list may be reordered or filtered on
    // its own from here on.
    const counts = sizeVolumes(material, plans);
    // The volumes start without chapters. The expansion fills this very object, which is why it is
    // used further down although the expansion returns only how it ended.
    const outline = newOutline(project, plans, droppedInspirations);

    // Built anew, since the briefs of the volumes didn't exist when the volume plan was requested.
    const persona = planPersona(material, plans.map(({ brief }) => brief).join("\n"));
    const input = {
      outline,
      counts,
      persona,
      weights,
      openingBeats: pack?.first12Beats,
      inspiration,
      copyLabel: LABEL,
    };
    const expansion = await ctx.adapter.interaction.withProgress(
      { title: "展开各卷章节", cancellable: true },
      (progress, signal) => expandVolumes(material, input, progress, signal),
    );
    const { notify } = ctx.adapter;
    // Cancelling is a decision and drops this run's archive; a failure, below, keeps it so that
    // paid work can be picked up again.
    if (expansion.kind === "cancelled") {
      await dropPendingArchive(ctx, LABEL);
      notify.info("已取消，旧大纲保持不变。");
      return;
    }
    if (expansion.kind === "failed") {
      keepPendingArchive(ctx, LABEL);
      // The reason may end in a full stop of its own, and the sentence adds one: "没解析出任何章节。" would
      // otherwise end in two.
      notify.error(`生成大纲中断：${expansion.reason.replace(/。$/, "")}。旧大纲保持不变。`);
      // With no volume expanded, the archive holds just the volume plan, and the notice has to say
      // so.
      const kept = expansion.expanded ? `已展开的 ${expansion.expanded} 卷` : "卷规划";
      notify.info(`${kept}仍保留在存档中，下次打开项目可取回或删除。`);
      return;
    }
    if (material.settings.plotDiversityEngine) notifyDiversityWarnings(ctx, outline);
    // Up to here the outline exists only in memory and in the archive; whether it is saved is
    // decided in this step.
    await reviewOutline(material, outline, droppedInspirations, expansion.truncated);
  });
}

/** What readers said of earlier volumes. */
async function engineWeights({ ctx, project, settings }: PlanMaterial): Promise<PlotWeights> {
  // Without the engine the feedback file isn't even read, and the empty weights favour nothing.
  if (!settings.plotDiversityEngine) return {};
  const feedback = await loadReaderFeedback(project);
  if (Object.keys(feedback.weights).length) ctx.adapter.notify.info(readerFeedbackSummary(feedback));
  return feedback.weights;
}

/**
 * What planVolumes needs beyond the material. It passes all of it on to skeletonPrompts unchanged.
 */
interface VolumePlanning {
  inspiration: string | undefined;
  weights: PlotWeights;
  packStructure: string | undefined;
  droppedInspirations: ReadonlySet<string>;
}

/** The plan of the volumes that the author goes on with; nothing when there is none. */
async function planVolumes(
  material: PlanMaterial,
  openCandidates: CandidatePanelFactory,
  planning: VolumePlanning,
): Promise<string | undefined> {
  const { ctx, project, settings } = material;
  const { notify } = ctx.adapter;
  const persona = planPersona(material);
  // The 0 covers a book without texts: Math.max of nothing would be -Infinity. With chapters 1 to
  // 3 written, the digest goes up to 3.
  const writtenText = await writtenDigestUpTo(material, Math.max(0, ...material.written));
  // Built once and used for both the first plan and a revision, so that both rest on the same
  // material.
  const promptFor = await skeletonPrompts(material, planning, persona, writtenText);

  const trace = { key: "outline", title: "全书卷规划", writtenText };
  // The panel shows the plan in its readable form, without the model's stars and polite lines.
  const adopted = await runCandidates(ctx, showAsSaved(openCandidates, readablePlan), {
    ...tracedPrompt(material, promptFor(), trace),
    label: "生成大纲 · 卷规划",
    category: PLANNING_CATEGORY,
    original: "",
    tier: "planning",
    baseTemperature: settings.temperaturePlanning,
  });
  // Provisional: an adopted plan counts as accepted here, but reviewOutline sets it to rejected if
  // the outline isn't committed.
  updateGenerationTrace(project.root, trace.key, adopted ? "accepted" : "cancelled");
  if (!adopted) {
    notify.info("已取消生成，旧大纲保持不变。");
    return undefined;
  }
  // Checked before the archive is written, so that a reply without volumes ends up in a raw file
  // and not as a plan to be resumed.
  if (!parseVolumePlan(adopted.text).length) {
    const message = (path: string) => `AI 输出的卷规划不符合约定格式，已原样保存到 ${path}，请修正后重试。`;
    await rejectToRawFile(ctx, project, "outline-skeleton", adopted.text, message);
    return undefined;
  }
  // From here on an interrupted run leaves the adopted plan behind, even if the review or the
  // expansion fails.
  await writePendingArchive(ctx, LABEL, adopted.text);
  if (adopted.truncated) {
    notify.warn("采用的卷规划达到过单次输出上限（自动续写后仍触顶），末尾卷可能不完整；展开各卷前请核对卷数。");
  }
  if (!settings.outlineEditorReview) return adopted.text;
  const reviewed = await reviewVolumePlan(material, {
    persona,
    planText: adopted.text,
    revisionPrompt: promptFor,
    writtenText,
  });
  // He may have closed the question by mistake: the plan he adopted stays beside the book.
  if (reviewed === undefined) keepPendingArchive(ctx, LABEL);
  else await writePendingArchive(ctx, LABEL, reviewed);
  // May be undefined, which stops generateOutline; a revised plan has replaced the adopted one in
  // the archive by now.
  return reviewed;
}

/** Builds the request for a plan, and that for another in place of one that an editor has reviewed. */
async function skeletonPrompts(
  material: PlanMaterial,
  { inspiration, weights, packStructure, droppedInspirations }: VolumePlanning,
  persona: PersonaDocs,
  writtenDigest: string,
): Promise<(reviewed?: ReviewedPlan) => Prompt> {
  // Example for the length below: a premise of 2 chapters with three written gives a planned total
  // of 3, and as chapter 3 has a text, the prompt says 3. With 4 planned and three written the
  // premise stays as it is.
  const { ctx, project, settings, plannedTotal, hotspots, written } = material;
  const { genre } = project.premise;
  // A book that has outgrown its plan is as long as it is.
  const premise = written.has(plannedTotal) ? { ...persona.premise, chapterCount: plannedTotal } : persona.premise;
  const isEngineOn = settings.plotDiversityEngine;
  // Serves the recipes alone; the suggested number isn't handed to the prompt by itself.
  const totalVolumes = suggestVolumeCount(plannedTotal);
  // Old volumes are listed even if they have no note, with empty fields. An inspiration that is to
  // be dropped is blanked here, or the model would build it into the new plan.
  const input = {
    bookTitle: project.meta.title,
    persona: { ...persona, premise },
    packStructure,
    recipeLines: isEngineOn ? renderRecipeSummaryLines(planVolumeRecipes({ totalVolumes, genre, weights })) : "",
    plotReference: isEngineOn ? await loadPlotReference(ctx, project, "大纲") : "",
    writtenDigest,
    existingVolumes: project.outline.volumes.map(({ title, note }) => ({
      title,
      brief: note?.brief ?? "",
      canonProgress: note?.canonProgress,
      inspiration: note && !droppedInspirations.has(note.inspiration) ? note.inspiration : "",
    })),
    hotspots,
    inspiration,
  };
  // Only the reviewed plan varies between calls. The files were read above, so asking for a
  // revision reads nothing again.
  return (reviewed) => buildOutlineSkeletonPrompt({ ...input, reviewed });
}

/**
 * Settles how many chapters each volume gets and tells the author what that means before the
 * volumes are expanded.
 */
function sizeVolumes({ ctx, settings, plannedTotal }: PlanMaterial, plans: readonly VolumePlan[]): number[] {
  const { notify } = ctx.adapter;
  const counts = distributeVolumeChapters(plans, plannedTotal);
  // Decided volume by volume from its chapter count, as each volume that qualifies costs one more
  // request.
  const sequences = counts.filter((chapterCount) =>
    shouldPlanVolumeSequence({ config: settings, chapterCount }),
  ).length;
  if (sequences) {
    notify.info(`情节序列：${sequences} 卷将先出 4 幕 8 单元（每卷 +1 次规划调用，逐卷可跳过；设置里可关闭）。`);
  }
  // Compares what the plan suggested with what was handed out. It only warns; the counts stay as
  // they are.
  const warning = volumeCountWarning(plans, counts, plannedTotal);
  if (warning) notify.warn(warning);
  return counts;
}

/** The volumes with their notes; what the author wrote for the old ones comes along. */
function newOutline(project: Project, plans: readonly VolumePlan[], droppedInspirations: ReadonlySet<string>): Outline {
  // Phase and progress get a key only if the plan names them, since spreading an empty value adds
  // nothing. The inspiration starts empty and is filled in below.
  const volumes = plans.map(({ title, brief, phase, canonProgress }) => ({
    title,
    chapters: [],
    note: {
      free: [],
      brief: readBrief(brief),
      ...(phase && { phase }),
      ...(canonProgress && { canonProgress }),
      inspiration: "",
    },
  }));
  // Writes into the new volumes in place, so it has to run before they are returned.
  carryVolumeInspirations(volumes, project.outline.volumes, droppedInspirations);
  return { title: project.meta.title, volumes };
}

async function reviewOutline(
  material: PlanMaterial,
  outline: Outline,
  droppedInspirations: ReadonlySet<string>,
  truncated: boolean,
): Promise<void> {
  const { ctx, project } = material;
  const { notify } = ctx.adapter;
  // Taken once the volumes are filled; the ledger, the closing notice and the log all work from
  // this list.
  const chapters = outlineChapters(outline);
  // Declared outside so that the catch covers the preparation alone: an error during the review
  // itself isn't reported as a failed preparation.
  let plan: PreparedOutline;
  try {
    plan = await prepareApplyOutline(ctx, project, outline, { droppedInspirations });
  } catch (error) {
    // Nothing has been saved yet, and the expanded volumes would be lost without the archive.
    keepPendingArchive(ctx, LABEL);
    notify.error(`无法规划大纲联动：${failureText(error, "未知错误")}`);
    return;
  }
  // Said before the diff opens, while the author can still turn the outline down.
  if (truncated) notify.warn("部分卷的输出被截断，对应章节可能偏少。请在 diff 中确认后再决定是否接受。");
  // Two results, because accepting the diff isn't the end: the author may still cancel at the
  // question about the structure, and then nothing is committed.
  const { choice, committed } = await reviewOutlinePlan(
    ctx,
    LABEL,
    plan,
    {
      // Gets the outline text before and after the commit, which lets the ledger lose clues that
      // only the old plan had.
      syncForeshadow: (change) => syncOutlineForeshadowFromBeats(ctx, project, chapters, change),
      doneNotice: () => notify.info(`大纲已更新：${outline.volumes.length} 卷，共 ${chapters.length} 章。`),
      recheck: () => autoOutlineRecheck(ctx, project, outline),
      cancelNotice: () => notify.info("已取消结构影响确认，大纲保持不变。"),
    },
    { regenerate: false },
  );
  if (choice !== "accept") notify.info("已放弃本次生成，旧大纲保持不变。");
  // Must equal the keys under which the requests were traced, with volumes counted from 1: two
  // volumes give "outline", "volume:1" and "volume:2".
  const requests = ["outline", ...outline.volumes.map((_, at) => `volume:${at + 1}`)];
  if (!committed) for (const key of requests) updateGenerationTrace(project.root, key, "rejected");
  const fidelity: Record<Fidelity, number> = { purpose: 0, detail: 0, ready: 0 };
  // A chapter that doesn't state its level is judged by its summary, so the three numbers always
  // add up to the number of chapters.
  for (const chapter of chapters) fidelity[chapter.fidelity ?? inferFidelity(chapter.summary)] += 1;
  // Written for a refusal as well as for an acceptance, and it goes by the author's choice at the
  // diff.
  await recordOutlineExperiment(ctx, project, {
    accepted: choice === "accept",
    volumes: outline.volumes.length,
    chapters: chapters.length,
    fidelity,
  });
}
