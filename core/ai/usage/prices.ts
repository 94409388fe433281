/** What the providers charge, in yuan per million tokens. */
import type { LlmUsage } from "../chat-types.ts";

export interface ModelPrice {
  input: number;
  output: number;
  /** Prompt tokens served from the provider's cache; absent where they cost the same. */
  cachedInput?: number;
}

const MODEL_PRICES: Readonly<Record<string, ModelPrice>> = {
  "deepseek-flash": { input: 0.5, output: 1.5, cachedInput: 0.05 },
  "deepseek-v4-pro": { input: 3, output: 12, cachedInput: 0.3 },
  "qwen3.7-plus": { input: 2, output: 8 },
  "glm-5-turbo": { input: 1.5, output: 6 },
  "kimi-k3": { input: 4, output: 16, cachedInput: 0.4 },
  "doubao-seed-2-1-pro": { input: 2, output: 8 },
};

/** The price of the model, or of the longest known name that its id begins with: ids often end in a date. */
export function priceForModel(modelId: string): ModelPrice | undefined {
  const names = Object.keys(MODEL_PRICES).filter((name) => modelId.startsWith(name));
  const closest = names.reduce((longest, name) => (name.length > longest.length ? name : longest), "");
  return MODEL_PRICES[closest];
}

/** Yuan for these tokens; 0 for a model without a price. */
export function usageCost(
  modelId: string,
  usage: Pick<LlmUsage, "promptTokens" | "completionTokens"> & Partial<Pick<LlmUsage, "cachedTokens">>,
): number {
  const price = priceForModel(modelId);
  if (!price) return 0;
  const { promptTokens, completionTokens, cachedTokens = 0 } = usage;
  const cached = Math.min(Math.max(cachedTokens, 0), promptTokens);
  const { input, output, cachedInput = input } = price;
  return ((promptTokens - cached) * input + cached * cachedInput + completionTokens * output) / 1_000_000;
}
