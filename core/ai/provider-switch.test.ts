import { expect, test } from "vitest";
import { createTestContext } from "../../testing/test-context.ts";
import { type ModelTier, modelForTier } from "./model-limits.ts";
import { PROVIDER_PRESETS } from "./provider-presets.ts";
import { switchProvider } from "./provider-switch.ts";
import { getSettings } from "./settings/settings-model.ts";

const PROXY = "https://my.proxy.cn/v1";

test("changing the provider offers its address and model where the author has some of his own", async () => {
  const { context, author } = await createTestContext({ settings: { model: "his-own" }, answers: ["回填默认值"] });
  await switchProvider(context, "deepseek");
  await switchProvider(context, "qwen");
  expect(getSettings(context)).toMatchObject({
    provider: "qwen",
    model: "qwen3.7-plus",
    baseUrl: "https://dashscope.aliyuncs.com/compatible-mode/v1",
  });
  expect(author.questions).toHaveLength(1);
});

test("the models of the old provider don't stay behind for single tiers", async () => {
  const tiers = { modelCreative: "deepseek-flash", modelPlanning: "", modelCheap: "qwen3.7-plus" };
  const { context, author } = await createTestContext({
    settings: { ...tiers, baseUrl: PROXY },
    answers: ["回填默认值"],
  });
  await switchProvider(context, "qwen");
  expect(getSettings(context)).toMatchObject({ ...tiers, modelCreative: "" });
  expect(author.questions[0]?.text.split("\n").at(-1)).toBe("单独指定的分档模型 → 留空，改用全局模型");
});

test.each([
  ["nothing of his own, and isn't asked", {}, []],
  ["an address of his own, and closes the question", { baseUrl: PROXY }, [undefined]],
  ["an address of his own, and keeps it", { baseUrl: PROXY }, ["保留现值"]],
])("each provider is asked for a model of its own when the author has %s", async (_, own, answers) => {
  // As a platform's profile leaves them.
  const tiers = { modelCreative: "deepseek-flash", modelPlanning: "deepseek-flash", modelCheap: "deepseek-flash" };
  const { context, author, notices } = await createTestContext({ settings: { ...tiers, ...own } });
  const [first, ...others] = PROVIDER_PRESETS;
  for (const provider of [...others, first]) {
    author.expect(...answers);
    await switchProvider(context, provider?.id ?? "");
    const now = getSettings(context);
    const models = (["creative", "planning", "cheap"] satisfies ModelTier[]).map((tier) => modelForTier(now, tier));
    expect(new Set([now.model, ...models])).toEqual(new Set([provider?.defaultModel]));
    expect(now.baseUrl).toBe(answers.length > 0 ? PROXY : provider?.baseUrl);
  }
  const said = "全局模型已改为 qwen3.7-plus，单独指定的分档模型已留空";
  expect(notices[0]?.text).toBe(answers.length > 0 ? said : undefined);
});

const GLM = "https://open.bigmodel.cn/api/paas/v4";

test.each([
  ["another provider's server", "https://api.deepseek.com", GLM],
  ["the same, typed by hand", "API.deepseek.com/v1/", GLM],
  ["the same with Chinese full stops", "https://api。deepseek。com", GLM],
  ["the same in full-width letters", "https：／／ＡＰＩ．deepseek．com。", GLM],
  ["the same with its port", "https://api.deepseek.com:443/v1", GLM],
  ["a proxy for all of them", "https://a.b.workers.dev/deepseek", "https://a.b.workers.dev/glm"],
  ["the same with a slash", "https://a.b.workers.dev/deepseek/", "https://a.b.workers.dev/glm"],
  ["the same with a path of that provider's", "https://a.b.workers.dev/deepseek/v1", "https://a.b.workers.dev/glm"],
  ["an address of his own", "https://my.proxy.cn/v1", "https://my.proxy.cn/v1"],
  [
    "another way to this provider",
    "https://open.bigmodel.cn/api/coding/paas/v4",
    "https://open.bigmodel.cn/api/coding/paas/v4",
  ],
])("a provider's key never goes to another one, whatever the author answers: %s", async (_, baseUrl, expected) => {
  const said = baseUrl === expected ? [] : [{ level: "info", text: `API 基址已改为 ${expected}` }];
  for (const answer of [undefined, "保留现值"]) {
    const { context, notices } = await createTestContext({
      settings: { baseUrl, model: "his-own" },
      answers: [answer],
    });
    await switchProvider(context, "glm");
    expect(getSettings(context)).toMatchObject({ provider: "glm", model: "his-own", baseUrl: expected });
    expect(notices).toEqual(said);
  }
  // As an earlier switch has left it: nothing is asked then.
  const { context, notices } = await createTestContext({ settings: { provider: "glm", baseUrl } });
  await switchProvider(context, "glm");
  expect(getSettings(context).baseUrl).toBe(expected);
  expect(notices).toEqual(said);
});

test("until the author has said which address goes with the new provider, nothing of the old connection changes", async () => {
  const { context, author } = await createTestContext({ settings: { provider: "kimi", model: "qwen3.7-plus" } });
  const before = getSettings(context);
  author.expect(() => {
    // A batch at work sends its next request now.
    expect(getSettings(context)).toEqual(before);
    // And he goes on in another window.
    void context.adapter.config.update({ model: "kimi-old" });
    return "回填默认值";
  });
  await switchProvider(context, "qwen");
  expect(getSettings(context)).toMatchObject({
    ...{ provider: "qwen", model: "qwen3.7-plus" },
    baseUrl: expect.stringContaining("aliyuncs.com"),
  });
});
