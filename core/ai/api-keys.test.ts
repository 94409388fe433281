import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type ScriptedProvider, startScriptedProvider } from "../../testing/scripted-provider.ts";
import { createTestContext, type TestContextOptions } from "../../testing/test-context.ts";
import { promptForApiKey, requireApiKey } from "./api-key-dialog.ts";
import { getApiKey, maskApiKey, verifyApiKey } from "./api-keys.ts";
import { llmOptionsFromConfig, modelWebSearchKind } from "./provider-options.ts";
import { providerPreset } from "./provider-presets.ts";
import { DEFAULT_SETTINGS, getSettings } from "./settings/settings-model.ts";

let provider: ScriptedProvider;
beforeEach(async () => {
  provider = await startScriptedProvider();
});
afterEach(() => provider.dispose());

const device = (options: TestContextOptions = {}) =>
  createTestContext({ fetch, settings: { baseUrl: provider.baseUrl }, ...options });

test("a key from before each provider had its own is found and moved, for that provider alone", async () => {
  const secrets = { "novel.deepseekApiKey": " sk-old-key " };
  const { context, secrets: stored } = await device({ secrets });
  expect(await getApiKey(context)).toBe("sk-old-key");
  expect(stored.get("novel.apiKey.deepseek")).toBe("sk-old-key");
  await context.adapter.config.update({ provider: "qwen" });
  expect(await getApiKey(context)).toBeUndefined();
});

test("a key belongs to the provider that is in use when it has been read", async () => {
  const { context } = await device({
    secrets: { "novel.apiKey.deepseek": "sk-deepseek", "novel.apiKey.kimi": "sk-kimi" },
  });
  const { secrets, config } = context.adapter;
  const get = secrets.get.bind(secrets);
  secrets.get = async (name) => {
    await config.update({ provider: "kimi" });
    return get(name);
  };
  expect(await getApiKey(context)).toBe("sk-kimi");
});

test.each([
  [" sk-1234567890 ", "sk-•••7890"],
  ["1234567890", "•••7890"],
  ["  ", ""],
])("the masked form of %j", (key, masked) => expect(maskApiKey(key)).toBe(masked));

test.each([
  [200, "ok"],
  [401, "invalid"],
  [403, "invalid"],
  [404, "unreachable"],
  [500, "unreachable"],
])("a key check answered with %i", async (status, verdict) => {
  const { context } = await device();
  provider.keyStatus = status;
  expect(await verifyApiKey(context, "sk-1234567890")).toBe(verdict);
  expect(provider.keyChecks[0]?.headers.authorization).toBe("Bearer sk-1234567890");
});

test.each([
  ["a web page", "text/html; charset=utf-8", "unreachable"],
  ["JSON", "application/json", "ok"],
  ["nothing", undefined, "ok"],
])("a key check answered with %s", async (_, type, verdict) => {
  const response = () => new Response(null, { status: 200, ...(type && { headers: { "Content-Type": type } }) });
  const { context } = await device({ fetch: async () => response() });
  expect(await verifyApiKey(context, "sk-1234567890")).toBe(verdict);
});

test("a key check that nobody answers ends", async () => {
  vi.useFakeTimers();
  try {
    const { context } = await device({ fetch: () => new Promise(() => {}) });
    const verdict = verifyApiKey(context, "sk-1234567890");
    await vi.advanceTimersByTimeAsync(15_000);
    expect(await verdict).toBe("unreachable");
  } finally {
    vi.useRealTimers();
  }
});

test("a key that is too short or refused is offered again and not stored", async () => {
  const { context, author, notices, secrets } = await device();
  author.expect("DeepSeek（当前）", "123456789", " 1234567890 ", undefined);
  provider.keyStatus = 401;
  expect(await promptForApiKey(context)).toBeUndefined();
  expect(notices).toEqual([
    { level: "warn", text: "API Key 看起来太短（不足 10 位），请检查后重新输入。" },
    { level: "warn", text: "API Key 无效（服务器拒绝，HTTP 401/403），未保存。请检查后重新输入。" },
  ]);
  expect(provider.keyChecks).toHaveLength(1);
  expect(author.questions.filter(({ kind }) => kind === "input").map(({ value }) => value)).toEqual([
    "",
    "123456789",
    "1234567890",
  ]);
  expect(secrets.size).toBe(0);
});

test("a generation without a key leads to the dialog, and a key that cannot be checked may be kept", async () => {
  const { context, author, notices, secrets } = await device();
  provider.keyStatus = 502;
  author.expect("现在配置", "月之暗面 Kimi", "保留现值", "sk-1234567890", "先保存，稍后再验证");
  expect(await requireApiKey(context)).toBe("sk-1234567890");
  expect(secrets.get("novel.apiKey.kimi")).toBe("sk-1234567890");
  expect(notices).toEqual([
    { level: "info", text: "全局模型已改为 kimi-k3" },
    { level: "info", text: "API Key 已保存（未验证）。" },
  ]);
  expect(author.questions[0]?.text).toBe("尚未配置 DeepSeek API Key，无法生成内容。");
});

test("a key stays with its provider when another window chooses another one before it is sent, or before it is stored", async () => {
  const { context, author, notices, secrets } = await createTestContext({
    fetch: async (url) => new Response(null, { status: url === "https://api.deepseek.com/models" ? 502 : 200 }),
  });
  const { baseUrl } = providerPreset("glm");
  const whileAsked = (answer: string) => () => {
    void context.adapter.config.update({ provider: "glm", baseUrl });
    return answer;
  };
  author.expect("DeepSeek（当前）", whileAsked("sk-1234567890"), whileAsked("先保存，稍后再验证"));
  expect(await promptForApiKey(context)).toBe("sk-1234567890");
  expect([...secrets]).toEqual([["novel.apiKey.deepseek", "sk-1234567890"]]);
  expect(getSettings(context)).toMatchObject({ provider: "deepseek", baseUrl: "https://api.deepseek.com" });
  expect(notices.map(({ text }) => text)).toEqual(["API Key 已保存（未验证）。"]);
});

test("a key that has just been entered fits the settings, though another window chose a provider while it was stored", async () => {
  const { context, author, secrets } = await device();
  const set = context.adapter.secrets.set.bind(context.adapter.secrets);
  context.adapter.secrets.set = async (name, value) => {
    await set(name, value);
    await context.adapter.config.update({ provider: "glm" });
  };
  author.expect("现在配置", "DeepSeek（当前）", "sk-1234567890", "保留现值");
  expect(await requireApiKey(context)).toBe("sk-1234567890");
  expect(getSettings(context).provider).toBe("deepseek");
  expect([...secrets.keys()]).toEqual(["novel.apiKey.deepseek"]);
});

test.each([
  ["api.deepseek.com/", "https://api.deepseek.com/models"],
  ["/api.deepseek.com/v1", "https://api.deepseek.com/v1/models"],
  ["https：//api.deepseek.com", "https://api.deepseek.com/models"],
  ["http://api.moonshot.cn/v1", "https://api.moonshot.cn/v1/models"],
  ["ｈｔｔｐｓ：／／ａｐｉ。ｄｅｅｐｓｅｅｋ。ｃｏｍ", "https://api.deepseek.com/models"],
  ["http://api.deepseek.com:80", "https://api.deepseek.com/models"],
  ["HTTP://192.168.1.5:11434/v1", "http://192.168.1.5:11434/v1/models"],
  ["https://", "https://"],
])("the key goes nowhere else, and to a known provider never in the clear: %s", async (baseUrl, asked) => {
  const urls: string[] = [];
  const { context } = await device({
    settings: { baseUrl },
    fetch: async (url) => {
      urls.push(String(url));
      return new Response("{}");
    },
  });
  await verifyApiKey(context, "sk-1234567890");
  expect(urls).toEqual([asked]);
});

test.each([
  ["deepseek", "thinking", undefined, undefined],
  ["qwen", "enable_thinking", undefined, "enable-search-param"],
  ["glm", "thinking", undefined, "glm-web-search"],
  ["kimi", undefined, "1h", undefined],
  ["doubao", "thinking", undefined, undefined],
])("what a request to %s carries", (id, disableThinking, promptCacheTtl, webSearch) => {
  const settings = { ...DEFAULT_SETTINGS, provider: id, fandomWebSearch: true };
  expect(llmOptionsFromConfig(settings)).toMatchObject({ disableThinking, promptCacheTtl });
  expect(modelWebSearchKind(settings)).toBe(webSearch);
  expect(modelWebSearchKind({ ...settings, fandomWebSearch: false })).toBeUndefined();
});
