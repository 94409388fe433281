/** An editor looks at the plan of the volumes before any chapter is paid for; the author decides what follows from it. */
import { generateOnlyOneShot } from "../../ai/generation/one-shot.ts";
import { runGeneration } from "../../ai/generation/run-generation.ts";
import { formatLlmError } from "../../ai/llm-errors.ts";
import { rejectToRawFile, reportFailure } from "../../ai/task-reports.ts";
import type { Prompt } from "../../craft/prompt.ts";
import type { ReviewedPlan } from "../../craft/prompts/outline-prompt-sections.ts";
import { buildOutlineReviewPrompt } from "../../craft/prompts/outline-review.ts";
import type { PersonaDocs } from "../../project/bible/persona-docs.ts";
import { parseVolumePlan } from "../../project/outline/volume-plan.ts";
import { outlineReviewVerdict } from "../../project/review/plan-reports.ts";
import { withPlainFields } from "../../project/review/report-reply.ts";
import { OUTLINE_REVIEW_VERDICTS } from "../../project/review/report-terms.ts";
import { tidyReply } from "../../text/generated-document.ts";
import { closeTrace, type PlanMaterial, planningRequest, readablePlan, tracedPrompt } from "./plan-material.ts";
import { appendTriggeredCanon } from "./planning-canon.ts";
import { deadAfter, deadSection } from "./written-digest.ts";

const REVIEW_MAX_TOKENS = 4096;
const REVISE = "按评审意见修订卷规划（带着评审意见重新生成，之后照常展开各卷）";
const KEEP = "照旧展开（忽略评审意见）";
const SHOW = "查看完整评审意见";

interface VolumePlanReview {
  persona: PersonaDocs;
  planText: string;
  /** The request for a plan that does what the editor asks. */
  revisionPrompt(reviewed: ReviewedPlan): Prompt;
  writtenText: string;
}

/** The plan to go on with, as it was or revised; nothing when the author ends the whole task. */
export async function reviewVolumePlan(material: PlanMaterial, input: VolumePlanReview): Promise<string | undefined> {
  const { ctx, project, settings, trigger, plannedTotal } = material;
  const { notify } = ctx.adapter;
  const { planText, persona } = input;
  const prompt = buildOutlineReviewPrompt({
    persona,
    scopeLabel: "全书卷级规划（尚未展开章节）",
    outlineText: planText,
    plannedTotal,
    deadText: deadSection(deadAfter(project, Math.max(0, ...material.written))),
  });
  const result = await generateOnlyOneShot(ctx, {
    system: prompt.system,
    user: appendTriggeredCanon(project, trigger, prompt),
    label: "大纲评审 · 卷规划",
    category: "大纲评审",
    temperature: settings.temperaturePlanning,
    tier: "planning",
    maxTokens: REVIEW_MAX_TOKENS,
    autoContinue: true,
  });
  if (!result.ok) {
    if (result.error.kind === "aborted") return undefined;
    notify.warn(`大纲评审失败（${formatLlmError(result.error)}），按无评审继续展开各卷。`);
    return planText;
  }
  if (result.truncated) {
    notify.warn("大纲评审意见被输出上限截断，按无评审继续展开各卷。");
    return planText;
  }
  const review = withPlainFields(tidyReply(result.text));
  if (!review) return planText;
  const decision = await askWhatToDo(material, review);
  if (decision === KEEP) return planText;
  return decision === REVISE ? revisePlan(material, input, review) : undefined;
}

async function askWhatToDo({ ctx }: PlanMaterial, review: string): Promise<string | undefined> {
  const { interaction } = ctx.adapter;
  const verdict = outlineReviewVerdict(review);
  const isSound = !verdict || verdict === OUTLINE_REVIEW_VERDICTS[0];
  const choices = isSound ? [KEEP, REVISE, SHOW] : [REVISE, KEEP, SHOW];
  const title = `资深编辑卷规划评审${verdict && ` · 判定：${verdict}`}`;
  for (;;) {
    const choice = await interaction.pick(choices, title);
    if (choice !== SHOW) return choice;
    await interaction.confirm(`# 大纲评审报告（卷规划）\n\n${review}`, ["返回"], { level: "info", modal: true });
  }
}

async function revisePlan(
  material: PlanMaterial,
  { planText: plan, revisionPrompt, writtenText }: VolumePlanReview,
  feedback: string,
): Promise<string | undefined> {
  const { ctx, project } = material;
  const trace = { key: "outline", title: "全书卷规划（按评审修订）", writtenText };
  const prompt = tracedPrompt(material, revisionPrompt({ plan, feedback }), trace);
  const request = planningRequest(material, prompt, "生成大纲 · 卷规划（按评审修订）");
  const result = await runGeneration(ctx, { ...request, merge: (_, text) => readablePlan(text) });
  closeTrace(material, trace.key, result);
  if (!result.ok) {
    reportFailure(ctx, result);
    return undefined;
  }
  if (parseVolumePlan(result.text).length) return result.text;
  const message = (path: string) => `修订后的卷规划不符合约定格式，已原样保存到 ${path}，旧大纲保持不变。`;
  await rejectToRawFile(ctx, project, "outline-skeleton", result.text, message);
  return undefined;
}
