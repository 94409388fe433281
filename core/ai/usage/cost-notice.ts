/** Tells the author what a generation will cost before the first one, and in a few words before each. */
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { estimateTokens } from "../../text/token-budget.ts";
import { priceForModel, usageCost } from "./prices.ts";

/** True once the author has seen the notice and gone on; for all books. */
export const COST_NOTICE_KV_KEY = "novel.costNotice.v1";

export const BEATS_COST_NOTE =
  "本次会先排一次本章场景节拍、再写正文；上面的估算只算正文这一次（节拍是规划档的小请求，通常更便宜）。";

export interface CostEstimate {
  model: string;
  inputTokens: number;
  outputTokens: number;
  /** Yuan, without any discount for cached tokens. */
  cost: number;
  priced: boolean;
}

function count(value: number): number {
  return Number.isFinite(value) && value > 0 ? Math.round(value) : 0;
}

export function estimateCost(model: string, inputTokens: number, outputTokens: number): CostEstimate {
  const [promptTokens, completionTokens] = [count(inputTokens), count(outputTokens)];
  return {
    model,
    inputTokens: promptTokens,
    outputTokens: completionTokens,
    cost: usageCost(model, { promptTokens, completionTokens }),
    priced: priceForModel(model) !== undefined,
  };
}

export function estimatePromptTokens(system: string, user: string): number {
  return estimateTokens(system) + estimateTokens(user);
}

/** One token a word, near enough. */
export function expectedOutputTokens(targetWords: number): number {
  return Math.max(1, Math.round(targetWords));
}

/** "¥0.5", "¥12", "¥0.003": two decimals, four for less than a fen. */
export function formatYuan(amount: number): string {
  const yuan = Number.isFinite(amount) && amount > 0 ? amount : 0;
  return `¥${Number(yuan.toFixed(yuan < 0.01 ? 4 : 2))}`;
}

/** "999", "1.5k", "12k". */
export function formatTokenCount(tokens: number): string {
  const rounded = Math.round(tokens);
  if (rounded < 1000) return String(rounded);
  return `${Number((rounded / 1000).toFixed(rounded < 10_000 ? 1 : 0))}k`;
}

export function describeCostEstimate({ inputTokens, outputTokens, cost, priced }: CostEstimate): string {
  const size = `预计输入 ${formatTokenCount(inputTokens)} token · 输出约 ${formatTokenCount(outputTokens)} 字`;
  return size + (priced ? `，约 ${formatYuan(cost)}` : "（该模型单价未收录，费用以上游账单为准）");
}

/** True when generation may go on. Asks only until the author has once agreed. */
export async function confirmFirstGenerationCost(
  ctx: ProjectContext,
  estimate: CostEstimate,
  description: string,
  note?: string,
): Promise<boolean> {
  const { kv, interaction } = ctx.adapter;
  if (kv.get(COST_NOTICE_KV_KEY)) return true;
  const lines = [
    `第一次用 AI 生成正文（${description}），先报个预算：`,
    `${describeCostEstimate(estimate)}。`,
    note,
    estimate.priced
      ? `按「${estimate.model}」单价估算（未计缓存命中折扣，实际通常更低）。`
      : `「${estimate.model}」的单价未收录，这里只给 token 量，费用以上游账单为准。`,
    "生成过程中可以随时取消；之后每次生成的进度条上都会显示预计费用，实际花费在「概览 → 用量与花费」里对账。",
  ];
  const message = lines.filter(Boolean).join("\n");
  const answer = await interaction.confirm(message, ["开始生成"], { level: "info", modal: true });
  if (answer !== "开始生成") return false;
  await kv.set(COST_NOTICE_KV_KEY, true);
  return true;
}
