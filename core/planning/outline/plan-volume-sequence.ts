/** Asks for a volume's sequence of units before its chapters are listed. The author may skip it for each volume. */
import { runGeneration } from "../../ai/generation/run-generation.ts";
import { formatLlmError } from "../../ai/llm-errors.ts";
import type { Settings } from "../../ai/settings/settings-model.ts";
import { buildVolumeSequencePrompt, type SequencePromptInput } from "../../craft/prompts/outline-prompts.ts";
import { type PlanMaterial, planningRequest, readablePlan } from "./plan-material.ts";
import { parseVolumeSequence, type VolumeSequence } from "./volume-sequence.ts";

/** Eight units of five chapters: a longer volume would shrink to what they hold. */
const MIN_CHAPTERS = 6;
const MAX_CHAPTERS = 40;
const MAX_TOKENS = 4096;

export function shouldPlanVolumeSequence({
  config,
  chapterCount,
}: {
  config: Settings;
  chapterCount: number;
}): boolean {
  const isOn = config.plotDiversityEngine && config.plotSequencePlanning;
  return isOn && chapterCount >= MIN_CHAPTERS && chapterCount <= MAX_CHAPTERS;
}

/** Nothing when the volume is to be planned without one; the author has been told why. */
export async function planVolumeSequence(
  material: PlanMaterial,
  input: SequencePromptInput,
): Promise<VolumeSequence | undefined> {
  const { ctx } = material;
  const { notify } = ctx.adapter;
  const { volumeTitle } = input;
  const request = planningRequest(material, buildVolumeSequencePrompt(input), `情节序列 · ${volumeTitle}`);
  const result = await runGeneration(ctx, {
    ...request,
    maxTokens: MAX_TOKENS,
    merge: (_, text) => readablePlan(text),
  });
  if (!result.ok) {
    if (result.reason === "rejected") notify.info(`已跳过「${volumeTitle}」的情节序列，直接展开章节。`);
    else if (result.reason === "cancelled") notify.info(`已取消「${volumeTitle}」的情节序列，直接展开章节。`);
    else {
      notify.warn(`「${volumeTitle}」的情节序列生成失败：${formatLlmError(result.error)}；本卷改为直接展开章节。`);
    }
    return undefined;
  }
  const sequence = parseVolumeSequence(result.text);
  if (!sequence) {
    notify.warn(`「${volumeTitle}」的单元序列不符合 4 幕格式（解析不到 3 个以上单元），已跳过；本卷直接展开章节。`);
  }
  return sequence;
}
