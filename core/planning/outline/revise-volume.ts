/** Changes one volume by the author's instruction, in two steps that he sees: where it goes, then its chapters. */
import { savePendingText } from "../../../src/platform/book/ai-output-files.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { INSTRUCTION_MAX } from "../../ai/author-text.ts";
import { withProject } from "../../ai/command-kit.ts";
import { warnIfPromptOverBudget } from "../../ai/context/budget-warnings.ts";
import { offerVersions } from "../../ai/generation/offer-versions.ts";
import { runGenerationAuto } from "../../ai/generation/run-generation.ts";
import { longestReply, promptRoom } from "../../ai/model-limits.ts";
import { reportFailure } from "../../ai/task-reports.ts";
import { estimatePromptTokens } from "../../ai/usage/cost-notice.ts";
import {
  type BriefRevisionInput,
  buildOutlineVolumeBriefRevisePrompt,
  buildOutlineVolumeRevisePrompt,
} from "../../craft/prompts/outline-prompts.ts";
import { inferFidelity, mostFrequent } from "../../project/outline/chapter-header.ts";
import { withOmittedNotes } from "../../project/outline/omitted-lines.ts";
import { isExplainedAsLeft } from "../../text/left-as-is.ts";
import { cutToLength } from "../../text/word-count.ts";
import { recordVolumeReroll } from "../plot-engine/experiment-log-file.ts";
import { applyVolumeChapterList, type ChapterListOutcome } from "./apply-chapter-list.ts";
import type { LocatedVolume, VolumeArgs } from "./locate-volume.ts";
import { chapterFormat, type PlanMaterial, planningRequest, writtenDigestUpTo } from "./plan-material.ts";
import { completePlanPrompt } from "./planning-canon.ts";
import { mayPlanOverTexts } from "./unplanned-chapters.ts";
import { readBrief } from "./volume-brief.ts";
import { buildVolumeDiversityInstruction } from "./volume-diversity.ts";
import { currentChaptersText, openingBeats, volumeFrame, volumeStructure } from "./volume-frame.ts";
import { openVolume } from "./volume-operations.ts";

const CATEGORY = "AI 修改";
/** Title and summary of a chapter in the reply. */
const SHORTEST_CHAPTER_TOKENS = 100;
/** What the second request says beyond the first. */
const SECOND_STEP_TOKENS = 8000;

interface ReviseVolumeArgs extends VolumeArgs {
  instruction?: string | undefined;
}

export async function reviseOutlineVolume(ctx: ProjectContext, args: ReviseVolumeArgs): Promise<void> {
  const instruction = cutToLength(args.instruction?.trim() ?? "", INSTRUCTION_MAX);
  if (!instruction) {
    ctx.adapter.notify.warn("修改要求为空，已取消；要整体重排请用「重生成本卷」。");
    return;
  }
  await withProject(ctx, async (project) => {
    const opened = await openVolume(ctx, project, " AI 修改本卷", args);
    if (!opened) return;
    const { located, material } = opened;
    if (!(await mayPlanOverTexts(ctx, project, located.chapters, "revision"))) return;
    const { start, chapters } = located;
    const input: BriefRevisionInput = {
      ...volumeFrame(material, located),
      writtenDigest: await writtenDigestUpTo(material, start + chapters.length - 1),
      currentChapters: currentChaptersText(chapters, material.written),
      instruction,
    };
    const label = `AI 修改本卷 · 卷走向 · ${located.volumeTitle}`;
    const brief = await reviseBrief(material, label, input, chapters.length);
    if (brief === undefined) return;
    const isNew = brief !== located.note.brief;
    let outcome: ChapterListOutcome | undefined;
    const reviseChapters = async () => {
      outcome = await reviseChapterList(material, located, { ...input, brief }, isNew);
      return outcome.kind !== "failed";
    };
    // The accepted direction has no place in the outline before its chapters have: until then it stands in its copy.
    if (isNew) await savePendingText(ctx, label, reviseChapters);
    else await reviseChapters();
    if (outcome?.kind === "committed") await recordVolumeReroll(ctx, project, located.volumeTitle);
  });
}

/** Rearranges a volume by what the local check finds in it; a volume without findings is left alone. */
export async function reviseVolumeDiversity(ctx: ProjectContext, args: VolumeArgs): Promise<void> {
  const revision = await buildVolumeDiversityInstruction(ctx, args);
  if (revision) await reviseOutlineVolume(ctx, revision);
}

/** The direction to go on with; nothing when there is none, or the author wants no change. */
async function reviseBrief(
  material: PlanMaterial,
  label: string,
  input: BriefRevisionInput,
  chapterCount: number,
): Promise<string | undefined> {
  const { ctx, project, settings, trigger } = material;
  const { interaction, notify } = ctx.adapter;
  const current = input.brief.trim();
  const prompt = completePlanPrompt(ctx, project, trigger, buildOutlineVolumeBriefRevisePrompt(input));
  const room = promptRoom(settings, "planning", settings.maxOutputTokens) - SECOND_STEP_TOKENS;
  const isReplyTooLong = chapterCount * SHORTEST_CHAPTER_TOKENS > longestReply(settings);
  if (isReplyTooLong || estimatePromptTokens(prompt.system, prompt.user) > room) {
    notify.warn(
      `「${input.volumeTitle}」有 ${chapterCount} 章，AI 一次改不完，大纲未改动。请先在大纲里把它分成几卷，再一卷一卷改。`,
    );
    return undefined;
  }
  // Both steps send the volume whole, and an imported book is one volume.
  warnIfPromptOverBudget(ctx, "AI 修改本卷", prompt.system, prompt.user);
  const request = { ...planningRequest(material, prompt, label), category: CATEGORY };

  const write = async () => {
    const result = await interaction.withProgress({ title: label, cancellable: true }, (_, signal) =>
      runGenerationAuto(ctx, request, signal),
    );
    if (!result.ok) {
      reportFailure(ctx, result);
      return undefined;
    }
    const brief = readBrief(result.text);
    if (!brief) notify.warn("AI 未输出卷走向内容，本次修改已取消。");
    if (!brief) return undefined;
    return isExplainedAsLeft(brief) ? current : withOmittedNotes(brief, current, input.instruction);
  };
  const offer = (modified: string) => {
    if (modified === current) {
      notify.info("AI 认为卷走向无需调整，直接按修改要求展开章节列表。");
      return Promise.resolve("accept" as const);
    }
    return interaction.diffConfirm({ label, baseline: current, modified, holdArchiveOnAccept: true });
  };
  const decision = await offerVersions(write, offer);
  if (decision?.choice === "reject") notify.info("已放弃本次修改，大纲保持不变。");
  return decision?.choice === "accept" ? decision.version : undefined;
}

async function reviseChapterList(
  material: PlanMaterial,
  located: LocatedVolume,
  input: BriefRevisionInput,
  isNewBrief: boolean,
): Promise<ChapterListOutcome> {
  const { volumeTitle, chapters } = located;
  const fidelity = mostFrequent(chapters.map((chapter) => chapter.fidelity));
  const prompt = buildOutlineVolumeRevisePrompt({
    ...input,
    ...(await volumeStructure(material, located)),
    format: chapterFormat(material),
    fidelity,
    isMixed: chapters.some((chapter) => (chapter.fidelity ?? inferFidelity(chapter.summary)) !== fidelity),
    openingBeats: await openingBeats(material, located),
  });
  return applyVolumeChapterList(material, located, {
    label: `AI 修改本卷 · ${volumeTitle}`,
    rawName: "outline-volume-revise",
    prompt,
    writtenText: input.writtenDigest ?? "",
    category: CATEGORY,
    fidelity,
    instruction: input.instruction,
    ...(isNewBrief && { note: { brief: input.brief } }),
    cancelNotice: "已放弃本次修改，大纲保持不变。",
    doneNotice: (count) => `「${volumeTitle}」已按修改要求更新：${count} 章。`,
  });
}
