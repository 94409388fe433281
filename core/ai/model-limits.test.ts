/*
 * Fixes the numbers by which requests and chapters are measured: context windows, the model and
 * provider that are fallen back on, token limits and the band of accepted word counts. Most rows
 * sit on an edge or hold unusable input, where a fallback has to step in.
 */
import { expect, test } from "vitest";
import {
  clampMaxTokens,
  contextWindow,
  contextWindowForModel,
  maxTokensForWords,
  modelForTier,
  wordCountBand,
  wordCountStatus,
} from "./model-limits.ts";
import { providerPreset } from "./provider-presets.ts";
import { DEFAULT_SETTINGS } from "./settings/settings-model.ts";

// Blanks around the name and its case do not matter, but the hyphen does: "glm5" gets the smaller
// window.
test.each([
  [" GLM-5-turbo ", 204800],
  ["glm-4.6", 131072],
  ["glm5", 131072],
  ["doubao-seed-2-1-pro-260915", 256000],
  ["someone-elses-model", undefined],
  ["", undefined],
])("the window of %j", (model, window) => expect(contextWindowForModel(model)).toBe(window));

test("a model we know nothing of gets the window of its provider's usual one", () => {
  expect(contextWindow({ ...DEFAULT_SETTINGS, provider: "glm", modelCreative: "my-own" }, "creative")).toBe(204_800);
});

test("an id that names no provider means the first", () => {
  // Case counts here: "QWEN" is not "qwen".
  expect(["", "QWEN", "nobody", "qwen"].map((id) => providerPreset(id).id)).toEqual([
    "deepseek",
    "deepseek",
    "deepseek",
    "qwen",
  ]);
});

test("a tier without a model of its own uses the global one", () => {
  const settings = { model: "global", modelCreative: "  ", modelPlanning: "planner", modelCheap: "" };
  expect((["creative", "planning", "cheap"] as const).map((tier) => modelForTier(settings, tier))).toEqual([
    "global",
    "planner",
    "global",
  ]);
});

test("a request never asks for more than the author's limit", () => {
  // Unusable values get the limit itself, 8192; 5400.7 is rounded down.
  const requests = [undefined, 0, -1, Number.POSITIVE_INFINITY, 20000, 5400.7];
  expect(requests.map((tokens) => clampMaxTokens(tokens, DEFAULT_SETTINGS))).toEqual([
    8192, 8192, 8192, 8192, 8192, 5400,
  ]);
  // At 1.8 tokens a word, 2275 words would come to 4095, just under the minimum of 4096.
  expect([2275, 2500].map(maxTokensForWords)).toEqual([4096, 4500]);
});

// A negative tolerance counts as 0, and the lower end stays at 1 or above where 150 % would give
// -1500. The halves 4.5 and 5.5 go up.
test.each([
  [3000, 30, 2100, 3900],
  [3000, -5, 3000, 3000],
  [3000, 150, 1, 7500],
  [5, 10, 5, 6],
])("the word band of %i words at %i %%", (target, tolerance, lower, upper) => {
  expect(wordCountBand(target, tolerance)).toEqual({ lower, upper });
});

test("a chapter at the edge of its band is in it", () => {
  expect([3900, 3901, 2100, 2099, 0].map((words) => wordCountStatus(words, 3000, 30))).toEqual([
    "ok",
    "over",
    "ok",
    "short",
    "short",
  ]);
  // With a target of 0 there is nothing to exceed.
  expect(wordCountStatus(1, 0, 30)).toBe("ok");
});
