/** One request of the assistant: key, task lock, the streamed call, what it cost. Stopping it is no failure. */
import { requireApiKey } from "../../../core/ai/api-key-dialog.ts";
import { isCutOff } from "../../../core/ai/generation/reply-text.ts";
import { sendPrompt } from "../../../core/ai/generation/send-prompt.ts";
import { formatLlmError, LlmError } from "../../../core/ai/llm-errors.ts";
import { modelForTier } from "../../../core/ai/model-limits.ts";
import { getSettings } from "../../../core/ai/settings/settings-model.ts";
import { releaseTaskLock, tryAcquireTaskLock } from "../../../core/ai/task-lock.ts";
import {
  type CostEstimate,
  estimateCost,
  estimatePromptTokens,
  formatTokenCount,
  formatYuan,
} from "../../../core/ai/usage/cost-notice.ts";
import { recordUsage } from "../../../core/ai/usage/ledger-file.ts";
import type { Prompt } from "../../../core/craft/prompt.ts";
import { estimateTokens } from "../../../core/text/token-budget.ts";
import { notifyProjectChanged } from "../../platform/change-notification.ts";
import type { ProjectContext } from "../../platform/platform-adapter.ts";
import type { AssistantSource } from "../../shell/router/found-places.ts";

export interface RequestOptions {
  signal?: AbortSignal | undefined;
  /** Each piece of the reply, in order. */
  onDelta?: ((piece: string) => void) | undefined;
}

export interface AssistantReply {
  /** What had come when it was stopped. */
  text: string;
  sources: AssistantSource[];
  aborted: boolean;
  truncated: boolean;
  /** "" when nothing was sent. */
  model: string;
  costNote: string;
}

/** What the author reads when the request can't be made. */
interface RequestRefusals {
  noKey: string;
  busy: string;
}

const CATEGORY = "创作助手";

/** Stopped before anything was sent: nothing was spent. */
export function stoppedUnsent(): AssistantReply {
  return { text: "", sources: [], aborted: true, truncated: false, model: "", costNote: "" };
}

export async function runAssistantRequest(
  ctx: ProjectContext,
  prompt: Prompt,
  sources: AssistantSource[],
  { maxTokens, noKey, busy, signal, onDelta }: RequestOptions & RequestRefusals & { maxTokens: number },
): Promise<AssistantReply> {
  if (signal?.aborted) return stoppedUnsent();
  // Asked for before anybody else has to wait for this request.
  const hasKey = Boolean(await requireApiKey(ctx));
  if (signal?.aborted) return stoppedUnsent();
  if (!hasKey) throw new Error(noKey);
  if (!tryAcquireTaskLock()) throw new Error(busy);
  try {
    return await send(ctx, prompt, sources, { maxTokens, noKey, signal, onDelta });
  } catch (error) {
    throw new Error(formatLlmError(error), { cause: error });
  } finally {
    releaseTaskLock();
  }
}

async function send(
  ctx: ProjectContext,
  prompt: Prompt,
  sources: AssistantSource[],
  { maxTokens, noKey, signal, onDelta }: RequestOptions & Pick<RequestRefusals, "noKey"> & { maxTokens: number },
): Promise<AssistantReply> {
  const model = modelForTier(getSettings(ctx), "planning");
  let streamed = "";
  try {
    const reply = await sendPrompt(ctx, prompt, {
      tier: "planning",
      maxTokens,
      category: CATEGORY,
      signal,
      onDelta(piece) {
        streamed += piece;
        onDelta?.(piece);
      },
    });
    if (!reply) throw new Error(noKey);
    notifyProjectChanged();
    const text = reply.text.trim();
    if (!text) throw new Error("这次没有生成内容，请重试。");
    const { promptTokens = reply.estimatedPromptTokens, completionTokens = estimateTokens(text) } = reply.usage ?? {};
    const costNote = formatCostNote(estimateCost(model, promptTokens, completionTokens));
    return { text, sources, aborted: false, truncated: isCutOff(reply), model, costNote };
  } catch (error) {
    if (!(error instanceof LlmError) || error.kind !== "aborted") throw error;
    const text = streamed.trim();
    const costNote = formatCostNote(await recordAbortedUsage(ctx, model, prompt, text));
    return { text, sources, aborted: true, truncated: false, model, costNote };
  }
}

/** A provider that is cut short tells no numbers, but counts them. */
async function recordAbortedUsage(
  ctx: ProjectContext,
  model: string,
  { system, user }: Prompt,
  text: string,
): Promise<CostEstimate> {
  const promptTokens = estimatePromptTokens(system, user);
  const completionTokens = estimateTokens(text);
  const totalTokens = promptTokens + completionTokens;
  const usage = { promptTokens, completionTokens, totalTokens, cachedTokens: 0, reasoningTokens: 0 };
  await recordUsage(ctx, model, usage, {
    category: `${CATEGORY}（中断）`,
    estimatedPromptTokens: promptTokens,
    systemPromptTokens: estimateTokens(system),
  });
  notifyProjectChanged();
  return estimateCost(model, promptTokens, completionTokens);
}

function formatCostNote({ inputTokens, outputTokens, cost, priced }: CostEstimate): string {
  const size = `本轮输入 ${formatTokenCount(inputTokens)} token · 输出 ${formatTokenCount(outputTokens)} 字`;
  return size + (priced ? `，约 ${formatYuan(cost)}` : "（单价未收录，费用以上游账单为准）");
}
