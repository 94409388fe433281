import { expect, test, vi } from "vitest";
import { createTestContext, type TestContextOptions } from "../../../testing/test-context.ts";
import { providerPreset } from "../provider-presets.ts";
import { SettingsController } from "./settings-controller.ts";
import { DEFAULT_SETTINGS } from "./settings-model.ts";
import type { SettingsAnswer, SettingsPayload } from "./settings-protocol.ts";

async function open(options: TestContextOptions = {}) {
  const desk = await createTestContext(options);
  const answers: SettingsAnswer[] = [];
  const controller = new SettingsController(desk.context, (answer) => void answers.push(answer));
  return { ...desk, answers, controller, config: desk.context.adapter.config };
}

const types = (answers: SettingsAnswer[]) => answers.map(({ type }) => type);
const item = (payload: SettingsPayload, key: string) =>
  payload.groups.flatMap(({ items }) => items).find((candidate) => candidate.key === key);

test("the page gets all it needs to draw, and never the key itself", async () => {
  const { controller, answers } = await open({
    settings: { targetWordsPerChapter: 3000 },
    secrets: { "novel.apiKey.deepseek": "sk-1234567890abcd" },
  });
  await controller.handleMessage({ type: "ready" });
  const [init] = answers;
  if (init?.type !== "init") throw new Error("no init");
  expect(init.payload.apiKey).toEqual({
    configured: true,
    source: "secret",
    masked: "sk-•••abcd",
    providerLabel: "DeepSeek",
    storage: "密钥加密保存在本浏览器里，这里只显示末四位。",
  });
  expect(item(init.payload, "targetWordsPerChapter")).toEqual({
    key: "targetWordsPerChapter",
    label: "每章目标字数",
    type: "number",
    value: 3000,
    default: 3000,
    minimum: 1,
    description: "每章目标字数",
    profileHint: "平台建议：番茄向 2000 ｜ 起点向 3000",
    modified: true,
  });
  expect(JSON.stringify(answers)).not.toContain("1234567890");
});

test.each([
  ["a text that is no number is refused", "contextTokenBudget", "abc", ["values"], undefined],
  ["an emptied number is stored as 0", "contextTokenBudget", "", ["saved", "values"], 0],
  ["a number typed as text", "temperatureCreative", " 1.25 ", ["saved", "values"], 1.25],
  ["a switch is on for true alone", "autoAcceptBatch", "true", ["saved", "values"], false],
  ["text is trimmed", "modelCreative", " pro ", ["saved", "values"], "pro"],
  ["nobody else's keys", "__proto__", "x", [], undefined],
  ["nothing but keys", ["model"], "x", [], undefined],
])("update: %s", async (_, key, value, answered, stored) => {
  const { controller, answers, config } = await open();
  const update = vi.spyOn(config, "update");
  await controller.handleMessage({ type: "update", key, value });
  expect(types(answers)).toEqual(answered);
  expect(update.mock.calls).toEqual(stored === undefined ? [] : [[{ [String(key)]: stored }]]);
});

test("after a change of provider the page learns what goes with it", async () => {
  const { controller, answers, author } = await open({ settings: { model: "his-own" }, answers: ["回填默认值"] });
  await controller.handleMessage({ type: "update", key: "provider", value: "kimi" });
  expect(types(answers)).toEqual(["saved", "values"]);
  const values = answers[1] as Extract<SettingsAnswer, { payload: unknown }>;
  expect(values.payload.apiKey.providerLabel).toBe("月之暗面 Kimi");
  expect(item(values.payload, "model")).toMatchObject({ value: "kimi-k3", default: "kimi-k3" });
  expect(author.unused).toBe(0);
});

test("an address that he enters for another window's provider doesn't get this one's key", async () => {
  const { controller, config, notices } = await open({ settings: { provider: "deepseek" } });
  const update = vi.spyOn(config, "update");
  await controller.handleMessage({ type: "update", key: "baseUrl", value: "https://a.b.workers.dev/glm" });
  // Not even for a moment, in which a batch sends its next request.
  expect(update.mock.calls).toEqual([[{ baseUrl: "https://a.b.workers.dev/deepseek" }]]);
  expect(notices).toEqual([{ level: "info", text: "API 基址已改为 https://a.b.workers.dev/deepseek" }]);
});

test("what is set back to its default still fits the provider: no key reaches the server of another", async () => {
  const kimi = { provider: "kimi", baseUrl: "https://proxy.cn/kimi", model: "kimi-old" };
  const { controller, config } = await open({ settings: kimi });
  await controller.handleMessage({ type: "reset", key: "baseUrl" });
  await controller.handleMessage({ type: "reset", key: "model" });
  expect(config.get()).toMatchObject({ baseUrl: "https://api.moonshot.cn/v1", model: "kimi-k3" });
  for (const key of ["baseUrl", "model"]) await controller.handleMessage({ type: "update", key, value: " " });
  expect(config.get()).toMatchObject({ baseUrl: "https://api.moonshot.cn/v1", model: "kimi-k3" });
  await controller.handleMessage({ type: "reset", key: "provider" });
  expect(config.get()).toMatchObject({ provider: "deepseek", baseUrl: DEFAULT_SETTINGS.baseUrl });
  expect(config.isModified("provider")).toBe(false);
});

test("a full store is reported for the key it failed", async () => {
  const { controller, answers, config } = await open();
  vi.spyOn(config, "update").mockRejectedValue(new Error("full"));
  vi.spyOn(config, "reset").mockRejectedValue(new Error("full"));
  await controller.handleMessage({ type: "update", key: "model", value: "x" });
  await controller.handleMessage({ type: "reset", key: "model" });
  expect(answers).toEqual([
    { type: "saveFailed", key: "model" },
    { type: "saveFailed", key: "model" },
  ]);
});

test("two quick changes: the last message shows the last value, however long the key takes to read", async () => {
  const { controller, answers, context } = await open();
  const waits = [20, 0];
  context.adapter.secrets.get = async () => {
    await new Promise((resolve) => setTimeout(resolve, waits.shift() ?? 0));
    return "sk-1234567890abcd";
  };
  await Promise.all([
    controller.handleMessage({ type: "update", key: "model", value: "first" }),
    controller.handleMessage({ type: "update", key: "model", value: "second" }),
  ]);
  const last = answers.at(-1) as Extract<SettingsAnswer, { payload: unknown }>;
  expect(item(last.payload, "model")?.value).toBe("second");
});

test("a key that can't be read keeps no setting out of reach", async () => {
  const { controller, answers, context } = await open();
  context.adapter.secrets.get = () => Promise.reject(new Error("locked"));
  await controller.handleMessage({ type: "ready" });
  expect(answers[0]).toMatchObject({ type: "init", payload: { apiKey: { configured: false } } });
});

test("a key that can't be stored is told to the author", async () => {
  const { controller, answers, context, notices } = await open({
    answers: ["DeepSeek（当前）", "sk-1234567890", "先保存，稍后再验证"],
  });
  context.adapter.secrets.set = () => Promise.reject(new Error("密钥没能保存。"));
  await controller.handleMessage({ type: "setApiKey" });
  expect(notices).toEqual([{ level: "error", text: "密钥没能保存。" }]);
  expect(types(answers)).toEqual(["values"]);
});

test("a profile writes what differs from the defaults, and no foreign model", async () => {
  const { controller, answers, config } = await open({ settings: { provider: "kimi", reviewTier: "planning" } });
  await controller.handleMessage({ type: "ready" });
  const init = answers[0] as Extract<SettingsAnswer, { payload: unknown }>;
  const profile = init.payload.profiles.find(({ id }) => id === "qidian");
  const keys = profile?.entries.map(({ key }) => key) ?? [];
  await controller.handleMessage({ type: "applyProfile", profileId: "qidian", keys: [...keys, "reviewTier", 7] });
  expect(answers[1]).toEqual({
    type: "profileApplied",
    profileId: "qidian",
    applied: 15,
    failed: [],
    skipped: ["modelCreative", "modelPlanning", "modelCheap"],
  });
  const modified = Object.entries(config.get()).filter(([key]) =>
    config.isModified(key as keyof typeof DEFAULT_SETTINGS),
  );
  expect(Object.fromEntries(modified)).toEqual({
    provider: "kimi",
    reviewTier: "planning",
    dailyTargetWords: 6000,
    bookTargetWords: 2000000,
    wordCountTolerance: 50,
    recentChapterCount: 5,
    lintLongParagraphChars: 240,
    lintAdverbPerKilo: 22,
    lintDialogueMinPercent: 12,
    reviewAutoAfterChapter: true,
  });

  await controller.handleMessage({ type: "applyProfile", profileId: "general", keys });
  expect(answers[3]).toMatchObject({ type: "profileApplied", applied: 18, skipped: [] });
  const { baseUrl, defaultModel: model } = providerPreset("kimi");
  expect(config.get()).toEqual({ ...DEFAULT_SETTINGS, provider: "kimi", baseUrl, model, reviewTier: "planning" });
});

test.each([
  undefined,
  null,
  "ready",
  {},
  { type: "applyProfile", profileId: "qidian" },
  { type: "applyProfile", profileId: "x", keys: [] },
])("%j is ignored", async (message) => {
  const { controller, answers } = await open();
  await controller.handleMessage(message);
  expect(answers).toEqual([]);
});
