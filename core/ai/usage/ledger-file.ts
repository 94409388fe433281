/** The usage file of a book. Bookkeeping follows the author's work and never disturbs it: its own failures end here. */
import { readTextForUpdate } from "../../../src/platform/file-store.ts";
import { enqueueByKey } from "../../../src/platform/keyed-queue.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { USAGE_FILE } from "../../../src/platform/project-layout.ts";
import { joinPath } from "../../../src/platform/store-paths.ts";
import { PROMPT_VERSION } from "../../craft/prompt-version.ts";
import type { ChatResult, LlmUsage } from "../chat-types.ts";
import { getSettings } from "../settings/settings-model.ts";
import { cacheShortfallLabels, cacheShortfallModels, formatPercent } from "./cache-health.ts";
import {
  accumulateUsage,
  emptyUsageLedger,
  monthUsageCost,
  parseUsageLedger,
  serializeUsageLedger,
  systemPromptHash,
  type UsageLedger,
  type UsageOptions,
  usageMonthKey,
} from "./ledger.ts";

const CALIBRATION_MIN_ESTIMATED_TOKENS = 20_000;
const CALIBRATION_MIN = 0.5;
const CALIBRATION_MAX = 1;

function usageLedgerPath(ctx: ProjectContext): string | undefined {
  return ctx.projectRoot ? joinPath(ctx.projectRoot, USAGE_FILE) : undefined;
}

async function readUsageLedgerFile(ctx: ProjectContext, path: string): Promise<UsageLedger> {
  try {
    return parseUsageLedger(await ctx.adapter.fs.readFile(path));
  } catch {
    return emptyUsageLedger();
  }
}

/** The open book's ledger. */
export async function readUsageLedger(ctx: ProjectContext): Promise<UsageLedger | undefined> {
  const path = usageLedgerPath(ctx);
  return path === undefined ? undefined : readUsageLedgerFile(ctx, path);
}

/** Runs after everything that was asked of this book's file before. */
async function updateLedgerFile(ctx: ProjectContext, update: (path: string) => Promise<void>): Promise<void> {
  const path = usageLedgerPath(ctx);
  if (path === undefined) return;
  await enqueueByKey(path, () => update(path)).catch((error: unknown) => {
    console.warn("[墨灯] 用量没能记录", error);
  });
}

export async function resetUsageLedger(ctx: ProjectContext): Promise<void> {
  await updateLedgerFile(ctx, (path) => ctx.adapter.fs.writeFile(path, serializeUsageLedger(emptyUsageLedger())));
}

/**
 * Adds one call to the open book's ledger, and tells the author when it crossed his budget or the cache went cold. While
 * the ledger can't be read the call is left out: written to an empty one, it would wipe what was spent before.
 */
export async function recordUsage(
  ctx: ProjectContext,
  modelId: string,
  usage: LlmUsage,
  options: UsageOptions = {},
): Promise<void> {
  await updateLedgerFile(ctx, async (path) => {
    const time = new Date();
    const before = parseUsageLedger(await readTextForUpdate(ctx.adapter.fs, path));
    const after = accumulateUsage(before, modelId, usage, time, { promptVersion: PROMPT_VERSION, ...options });
    await ctx.adapter.fs.writeFile(path, serializeUsageLedger(after));
    warnOverBudget(ctx, before, after, usageMonthKey(time));
    warnColdCache(ctx, before, after, usageMonthKey(time));
  });
}

/** Books a reply with all that the ledger wants to know of it; a reply without token counts is not booked. */
export async function recordReplyUsage(
  ctx: ProjectContext,
  modelId: string,
  reply: ChatResult,
  system: string,
  options: Pick<UsageOptions, "category" | "webSearchCalls"> = {},
): Promise<void> {
  if (!reply.usage) return;
  await recordUsage(ctx, modelId, reply.usage, {
    webSearch: reply.webSearchUsed,
    estimatedPromptTokens: reply.estimatedPromptTokens,
    systemPromptTokens: reply.estimatedSystemTokens,
    systemHash: systemPromptHash(system),
    category: options.category,
    // Searches of our own were made for a provider that does not search by itself.
    webSearchCalls: reply.webSearchUsed ? undefined : options.webSearchCalls,
  });
}

function warnOverBudget(ctx: ProjectContext, before: UsageLedger, after: UsageLedger, month: string): void {
  const budget = getSettings(ctx).usageMonthlyBudget;
  const cost = monthUsageCost(after, month);
  if (budget <= 0 || cost < budget || monthUsageCost(before, month) >= budget) return;
  ctx.adapter.notify.warn(`本月花费已达 ¥${cost.toFixed(2)}，超过预算 ¥${budget}（可在设置页调整「月度花费预算」）。`);
}

function warnColdCache(ctx: ProjectContext, before: UsageLedger, after: UsageLedger, month: string): void {
  // No cached token at all: a new book's first evening, or a provider that reports none.
  const coldModels = (ledger: UsageLedger) => cacheShortfallModels(ledger, month).filter(({ rate }) => rate > 0);
  const known = new Set(coldModels(before).map(({ model }) => model));
  for (const { model, rate, calls, expected } of coldModels(after)) {
    if (known.has(model)) continue;
    const [worst] = cacheShortfallLabels(after, { limit: 1 });
    ctx.adapter.notify.warn(
      [
        `「${model}」本月缓存命中率 ${formatPercent(rate)}（${calls} 次调用），低于应有水平 ${formatPercent(expected)}`,
        "（system 稳定层占请求输入的比例就是命中率上限，其余是逐章变化的正文）",
        worst &&
          `；其中「${worst.label}」仅 ${formatPercent(worst.rate)}（该族 system 应占 ${formatPercent(worst.expected)}）`,
        "——system 前缀疑似在半路被改动（如设定回流改写了人物卡），请检查近期的提示词组装或回流改动。",
      ].join(""),
    );
  }
}

/** How many tokens the provider counts for one of ours: our estimates are usually too high. */
export function calibrationFromLedger(ledger: UsageLedger, modelId: string): number | undefined {
  const bucket = ledger.models.get(modelId.trim());
  if (!bucket || bucket.estimatedPromptTokens < CALIBRATION_MIN_ESTIMATED_TOKENS || bucket.promptTokens <= 0) {
    return undefined;
  }
  return Math.min(CALIBRATION_MAX, Math.max(CALIBRATION_MIN, bucket.promptTokens / bucket.estimatedPromptTokens));
}

export async function tokenCalibrationFactor(ctx: ProjectContext, modelId: string): Promise<number | undefined> {
  const ledger = await readUsageLedger(ctx);
  return ledger && calibrationFromLedger(ledger, modelId);
}
