/** The steps that lead to a creative brief: written from the engine, attacked, revised, its opening tried on a reader. */

import { dropPendingArchive } from "../../../../src/platform/book/ai-output-files.ts";
import type { ProjectContext } from "../../../../src/platform/platform-adapter.ts";
import { appendSceneCraftTips } from "../../../craft/tips/tip-injection.ts";
import { sanitizePremiseDraft } from "../../../planning/premise/premise-draft.ts";
import { buildPremisePrompt } from "../../../planning/premise/premise-prompt.ts";
import { isPremiseFilled, parsePremise } from "../../../project/bible/premise.ts";
import { withoutBold } from "../../../text/generated-document.ts";
import type { StoryEngine } from "../../story-engine.ts";
import {
  type OpeningPlan,
  type OpeningVerdict,
  parseOpeningPlan,
  parseReaderSimulation,
  type ReaderSimulation,
  validateOpening,
} from "../opening-test.ts";
import { plannerReply } from "../planner-reply.ts";
import { checkPremiseText } from "../premise-check.ts";
import {
  type PremiseRedTeam,
  type PremiseRevision,
  parsePremiseRedTeam,
  parsePremiseRevision,
  validatePremiseRedTeam,
  validatePremiseRevision,
} from "../premise-review.ts";
import {
  buildOpeningPlanPrompt,
  buildReaderSimulationPrompt,
  type OpeningPlanRequest,
} from "../prompts/opening-prompts.ts";
import {
  buildPremiseRedTeamPrompt,
  buildPremiseRevisionPrompt,
  type PremiseRedTeamRequest,
  type PremiseRevisionRequest,
} from "../prompts/premise-prompts.ts";
import {
  askPlanner,
  planningTemperature,
  type RedoInput,
  refuseReply,
  type StepInput,
  type StepResult,
} from "./planning-call.ts";

interface PremiseInput extends RedoInput {
  title: string;
  /** The archive of the source work, for fan fiction. */
  fandom?: string | undefined;
  engine: StoryEngine;
  constraints?: string | undefined;
  /** Titles and texts of the reports on the reference books. */
  sourceTitles: readonly string[];
  sourceTexts: readonly string[];
}

interface PremiseDraft {
  text: string;
  warnings: string[];
  /** It has the form of a creative brief. */
  matched: boolean;
}

export async function generatePremiseFromEngine(
  ctx: ProjectContext,
  input: PremiseInput,
): Promise<StepResult<PremiseDraft>> {
  const { title, engine, fandom = "", constraints = "" } = input;
  const { system, user } = buildPremisePrompt({ title, engine, fandom, constraints });
  const call = {
    system: appendSceneCraftTips(ctx, system, "premise", engine.genre),
    user,
    step: "创作要求",
    temperature: planningTemperature(ctx),
    maxTokens: 4096,
    isThere: input.isThere,
  };
  const reply = await askPlanner(ctx, call, input.signal);
  if (!reply.ok) return reply;
  const text = withoutBold(sanitizePremiseDraft(reply.text));
  const matched = isPremiseFilled(parsePremise(text));
  const warnings = checkPremiseText(text, { titles: input.sourceTitles, texts: input.sourceTexts });
  if (!matched) warnings.unshift("生成结果未完全匹配创作要求模板，已填入编辑器，请检查修订后再保存。");
  return { ok: true, text, warnings, matched };
}

export async function redTeamPremise(
  ctx: ProjectContext,
  { signal, isThere, ...request }: RedoInput & PremiseRedTeamRequest,
): Promise<StepResult<{ redteam: PremiseRedTeam; warnings: string[] }>> {
  const prompt = buildPremiseRedTeamPrompt(request);
  const call = { ...prompt, step: "红队评审", temperature: 0.25, maxTokens: 4096, isThere };
  const reply = await askPlanner(ctx, call, signal);
  if (!reply.ok) return reply;
  const redteam = parsePremiseRedTeam(plannerReply(reply.text));
  return { ok: true, redteam, warnings: validatePremiseRedTeam(redteam) };
}

interface PremiseRevisionInput extends StepInput, Omit<PremiseRevisionRequest, "redteamText"> {
  redteam: PremiseRedTeam;
}

/** Fails rather than give half a brief: its text takes the place of the one that was revised. */
export async function revisePremise(
  ctx: ProjectContext,
  { signal, redteam, ...request }: PremiseRevisionInput,
): Promise<StepResult<{ revision: PremiseRevision; warnings: string[] }>> {
  const prompt = buildPremiseRevisionPrompt({ ...request, redteamText: redteam.raw });
  const call = { ...prompt, step: "创作要求修订", temperature: 0.35, maxTokens: 4096 };
  const reply = await askPlanner(ctx, call, signal);
  if (!reply.ok) return reply;
  const current = parsePremise(request.premiseText);
  const revision = parsePremiseRevision(reply.text, current);
  const brokeOff = reply.truncated && !revision.hasExplanation;
  if (brokeOff || !isPremiseFilled(parsePremise(revision.text))) {
    const error = "修订稿解析不完整：v1 原样保留，可重试或换更稳的模型。";
    return refuseReply(ctx, { step: call.step, error, text: reply.text, isPart: brokeOff });
  }
  return { ok: true, revision, warnings: validatePremiseRevision(request.premiseText, revision, redteam) };
}

interface OpeningTest {
  plan: OpeningPlan;
  reader: ReaderSimulation;
  verdict: OpeningVerdict;
}

export async function testOpening(
  ctx: ProjectContext,
  { signal, isThere, ...request }: RedoInput & OpeningPlanRequest,
): Promise<StepResult<OpeningTest>> {
  const { premiseText, engine } = request;
  const planPrompt = buildOpeningPlanPrompt(request);
  const pendingSlot = "选题开发 · 开篇三章（未验完）";
  const planCall = { ...planPrompt, step: "开篇三章", temperature: 0.5, maxTokens: 4096, pendingSlot, isThere };
  const planned = await askPlanner(ctx, planCall, signal);
  if (!planned.ok) return planned;
  const plan = parseOpeningPlan(plannerReply(planned.text));

  const readerPrompt = buildReaderSimulationPrompt({
    premiseText,
    logline: engine.logline,
    openingText: plan.raw,
    audience: parsePremise(premiseText).audience,
  });
  const readerCall = { ...readerPrompt, step: "读者模拟", temperature: 0.65, maxTokens: 2048, isThere };
  const answer = await askPlanner(ctx, { ...readerCall, autoContinue: false }, signal);
  // The plan is paid for, too.
  if (!answer.ok) return { ...answer, text: [planned.text, answer.text].filter(Boolean).join("\n\n---\n\n") };
  await dropPendingArchive(ctx, pendingSlot);
  const reader = parseReaderSimulation(plannerReply(answer.text));
  return { ok: true, plan, reader, verdict: validateOpening(plan, reader) };
}
