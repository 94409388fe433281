import { expect, test } from "vitest";
import { DEFAULT_SETTINGS, normalizeSettings, SETTINGS_KEYS, type SettingKey } from "./settings-model.ts";

test("whatever the store holds, a reader gets every setting", () => {
  expect(SETTINGS_KEYS).toHaveLength(73);
  expect(normalizeSettings({ gone: 1, model: null, lintPairing: [], provider: {} })).toEqual(DEFAULT_SETTINGS);
});

test.each([undefined, " "])("without address and model the provider in use is asked for its own (%s)", (stored) => {
  expect(normalizeSettings({ provider: "glm", baseUrl: stored, model: stored })).toMatchObject({
    baseUrl: "https://open.bigmodel.cn/api/paas/v4",
    model: "glm-5-turbo",
  });
});

test.each<[SettingKey, unknown, unknown]>([
  ["targetWordsPerChapter", "3500", 3500],
  ["targetWordsPerChapter", " 2999.9 ", 2999],
  ["targetWordsPerChapter", 0.5, 3000],
  ["targetWordsPerChapter", "", 3000],
  ["bookTargetWords", -5, 0],
  ["bookTargetWords", 12.7, 12],
  ["lintLongSentenceChars", "", 0],
  ["wordCountTolerance", 150, 100],
  ["wordCountTolerance", -10, 0],
  ["wordCountTolerance", Number.POSITIVE_INFINITY, 30],
  ["wordCountTolerance", " ", 0],
  ["autoContinueMaxRounds", 99, 10],
  ["outlineFrontierWindow", 0, 1],
  ["canonTriggerMaxTokens", 100, 200],
  ["temperatureCreative", 2.5, 0.9],
  ["temperatureCreative", 1.25, 1.25],
  ["temperatureCreative", "0", 0],
  ["lintPairing", " YES ", true],
  ["lintPairing", "no", false],
  ["lintPairing", "1", false],
  ["lintPairing", 0, true],
  ["provider", "qwen", "qwen"],
  ["provider", "QWEN", "deepseek"],
  ["interactiveOverLength", "ask", "ask"],
  ["interactiveOverLength", "Ask", "autoCondense"],
  ["model", " ", "deepseek-flash"],
  ["modelCreative", " pro ", "pro"],
  ["modelCheap", 7, ""],
  ["baseUrl", " https://a.example/v1/ ", "https://a.example/v1/"],
  ["bangumiMirror", "", ""],
  ["bangumiMirror", null, DEFAULT_SETTINGS.bangumiMirror],
  ["moegirlMirror", 7, ""],
])("%s stored as %j reads as %j", (key, stored, read) => {
  expect(normalizeSettings({ [key]: stored })[key]).toBe(read);
});
