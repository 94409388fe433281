/** Brings a chapter into its word band: fills in when it is too short, condenses or asks when it is too long. */
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { withoutRepeatedStart } from "../../text/repeated-start.ts";
import { countWords } from "../../text/word-count.ts";
import { formatLlmError } from "../llm-errors.ts";
import { wordCountBand, wordCountStatus } from "../model-limits.ts";
import { getSettings } from "../settings/settings-model.ts";
import { buildContinuationRequest, joinContinuation } from "./continuation.ts";
import type { GenerationRequest, LengthControl } from "./generation-types.ts";
import { generateWithoutConfirm } from "./one-shot.ts";
import { arrivedPart, type ReplyText } from "./reply-text.ts";
import { streamGeneration } from "./stream-generation.ts";

const SHORT_FILL_MAX_ROUNDS = 2;

/** The author wants another version instead. */
export const REGENERATE = Symbol("regenerate");

interface Band extends LengthControl {
  lower: number;
  upper: number;
}

function statusOf(words: number, { targetWords, tolerancePercent }: LengthControl) {
  return wordCountStatus(words, targetWords, tolerancePercent);
}

/** Behind a text that is whole. The model may begin with the last paragraph that it was shown. */
function withParagraphs(text: string, part: string): string {
  const shown = text.trimEnd();
  const rest = withoutRepeatedStart(shown, part).replace(/^\s*\n/, "");
  return rest.trim() ? `${shown}\n\n${rest}` : text;
}

async function fillShort(
  ctx: ProjectContext,
  request: GenerationRequest,
  band: Band,
  draft: ReplyText,
  signal?: AbortSignal,
): Promise<ReplyText> {
  const { notify } = ctx.adapter;
  let { text, truncated } = draft;
  for (let round = 0; round < SHORT_FILL_MAX_ROUNDS && countWords(text) < band.lower; round++) {
    notify.info(
      `本章 ${countWords(text)} 字低于下限 ${band.lower} 字，正自动补写一轮（多一次请求）；可在设置把「交互偏短处置」改回「只提示」。`,
    );
    const next = buildContinuationRequest(request, text);
    const outcome = await streamGeneration(ctx, next, signal, true);
    const { error } = outcome;
    const part = arrivedPart(next, outcome);
    const filled = truncated ? joinContinuation(text, part.text) : withParagraphs(text, part.text);
    const isLonger = filled !== text;
    if (isLonger) [text, truncated] = [filled, part.truncated];
    if (error) {
      notify.warn(`自动补写未完成（${formatLlmError(error)}），保留原稿；可手动「接着写」补足。`);
      break;
    }
    if (!isLonger) {
      notify.warn("自动补写没有返回正文，保留原稿。");
      break;
    }
  }
  const words = countWords(text);
  if (text !== draft.text && statusOf(words, band) !== "short") {
    notify.info(`已自动补写至 ${words} 字（目标 ${band.targetWords} 字、下限 ${band.lower} 字）。`);
  }
  return { text, truncated };
}

/** What condensing gave. Only a whole text inside the band may take a chapter's place unasked. */
type Condensed =
  { kind: "fits" | "over"; text: string; words: number } | { kind: "cancelled" } | { kind: "failed"; reason: string };

/** One request that condenses a text which is too long. */
export async function condense(
  ctx: ProjectContext,
  control: LengthControl,
  text: string,
  signal?: AbortSignal,
  withProgress = true,
): Promise<Condensed> {
  // The whole text is safe, so half a shorter one is worth no copy.
  const request = { ...control.buildCondenseRequest(text), mirrorText: () => "" };
  const result = await generateWithoutConfirm(ctx, request, signal, withProgress);
  if (!result.ok) {
    if (result.error.kind === "aborted") return { kind: "cancelled" };
    return { kind: "failed", reason: formatLlmError(result.error) };
  }
  if (result.truncated) return { kind: "failed", reason: "精简稿不完整" };
  const words = countWords(result.text);
  const status = statusOf(words, control);
  if (status === "short") return { kind: "failed", reason: `精简稿只有 ${words} 字` };
  return { kind: status === "over" ? "over" : "fits", text: result.text, words };
}

async function settleOverLength(
  ctx: ProjectContext,
  band: Band,
  text: string,
  signal?: AbortSignal,
): Promise<string | typeof REGENERATE> {
  const { notify, interaction } = ctx.adapter;
  const { targetWords, tolerancePercent, upper } = band;
  const words = countWords(text);
  const ask = <Label extends string>(message: string, choices: readonly Label[]) =>
    interaction.confirm(message, choices, { level: "warn", modal: true });
  const chooseVersion = async (message: string, condensed: string) => {
    const answer = await ask(message, ["采用精简稿", "重新生成", "保留原样"]);
    if (answer === "重新生成") return REGENERATE;
    return answer === "采用精简稿" ? condensed : text;
  };

  let prefix = "";
  if (getSettings(ctx).interactiveOverLength === "autoCondense") {
    notify.info(
      `本章 ${words} 字超出红线 ${upper} 字，正自动精简一轮（多一次请求）；可在设置把「交互超长处置」改回「询问」。`,
    );
    const condensed = await condense(ctx, band, text, signal);
    switch (condensed.kind) {
      case "fits":
        notify.info(
          `已自动精简 ${words} → ${condensed.words} 字，回到目标区间（目标 ${targetWords} 字、红线 ${upper} 字）。`,
        );
        return condensed.text;
      case "over":
        return chooseVersion(
          `自动精简后仍 ${condensed.words} 字，超过红线 ${upper} 字（原稿 ${words} 字、目标 ${targetWords} 字、容差 ${tolerancePercent}%）。`,
          condensed.text,
        );
      case "cancelled":
        notify.info("已取消自动精简，保留本次生成原稿。");
        return text;
      case "failed":
        prefix = `自动精简未完成（${condensed.reason}）。`;
    }
  }

  const answer = await ask(
    `${prefix}本次生成 ${words} 字，超出红线 ${upper} 字（目标 ${targetWords} 字、容差 ${tolerancePercent}%）。`,
    ["AI 精简", "重新生成", "保留原样"],
  );
  if (answer === "重新生成") return REGENERATE;
  if (answer !== "AI 精简") return text;
  const condensed = await condense(ctx, band, text, signal);
  switch (condensed.kind) {
    case "fits":
      return condensed.text;
    case "over":
      return chooseVersion(`精简后仍 ${condensed.words} 字，超过红线 ${upper} 字。`, condensed.text);
    case "cancelled":
    case "failed": {
      const reason = condensed.kind === "failed" ? condensed.reason : "已取消";
      notify.info(`AI 精简未完成：${reason}，已保留本次生成结果。`);
      return text;
    }
  }
}

/** The text to show the author, after whatever his settings and answers made of its length. */
export async function controlLength(
  ctx: ProjectContext,
  request: GenerationRequest,
  draft: ReplyText & { stopped?: boolean },
  signal?: AbortSignal,
): Promise<ReplyText | typeof REGENERATE> {
  const control = request.lengthControl;
  if (!control || control.tolerancePercent <= 0) return draft;
  // What only says the end of the chapter again is nothing to fill up.
  if (request.merge(request.baseline, draft.text) === request.baseline) return draft;
  const { targetWords, tolerancePercent } = control;
  const band: Band = { ...control, ...wordCountBand(targetWords, tolerancePercent) };

  const isFilled = !draft.stopped && getSettings(ctx).interactiveShortLength === "autoContinue";
  let { text, truncated } = isFilled ? await fillShort(ctx, request, band, draft, signal) : draft;
  if (statusOf(countWords(text), band) === "over") {
    const settled = await settleOverLength(ctx, band, text, signal);
    if (settled === REGENERATE) return REGENERATE;
    text = settled;
  }
  const words = countWords(text);
  if (words > 0 && statusOf(words, band) === "short") {
    ctx.adapter.notify.warn(
      `本次生成 ${words} 字，低于目标下限 ${band.lower} 字（目标 ${targetWords} 字、容差 ${tolerancePercent}%）；可「接着写」补足，或接受后自行续写。`,
    );
  }
  return { text, truncated };
}
