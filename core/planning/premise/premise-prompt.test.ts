import { expect, test } from "vitest";
import { EMPTY_STORY_ENGINE } from "../../market/story-engine.ts";
import { sanitizePremiseDraft } from "./premise-draft.ts";
import { buildPremisePrompt, type PremisePromptInput } from "./premise-prompt.ts";

const ask = (input: Partial<PremisePromptInput>) => buildPremisePrompt({ title: "寿数", ...input });

test("the idea comes with its genre, the first three insights and the headings of that genre", () => {
  const reportInsights = ["甲", " ", "丙", "丁"].map((text, i) => ({ title: `书${i}`, text: text.repeat(2000) }));
  const { user } = ask({ genre: "都市言情", inspiration: "外卖员看见寿命", reportInsights });
  expect(user).toContain("书名：寿数\n题材：都市言情\n作者灵感：外卖员看见寿命\n");
  expect(user.match(/### 《书.》/g)).toEqual(["### 《书0》", "### 《书2》"]);
  expect(user).toContain(`### 《书0》\n${"甲".repeat(1500)}\n\n`);
  expect(user).toMatch(/\n# 创作要求\n## 一句话简介\n## 题材\n.*\n## 卖点（情感钩子）\n.*\n## 叙事人称\n## 计划章数$/s);
  expect(user).not.toContain("写作口径");
});

test("a story engine is the only source, and its gaps leave no trace", () => {
  const structure = { ...EMPTY_STORY_ENGINE.structure, shape: "谜题", goldenThree: "三天" };
  const engine = { ...EMPTY_STORY_ENGINE, genre: "玄幻", mechanismUses: ["救人", "杀人"], structure };
  const { user } = ask({ genre: "都市", engine, constraints: "少".repeat(300), inspiration: "不用它" });
  expect(user).toContain("- 机制形态：未填\n- 三种冲突用法：救人；杀人\n- 结构处方：形状：谜题；黄金三章：三天\n");
  expect(user).toContain(`## 作者补充约束\n${"少".repeat(200)}\n\n## 展开纪律`);
  expect(user).not.toMatch(/^题材：|不用它|机制代价：/m);
});

test("fan fiction is anchored on its source work, other books aren't", () => {
  const archive = "# 原作档案\n\n## 原著名称\n\n- 名称：龙族\n";
  const { system, user } = ask({ fandom: archive });
  expect(system).toContain("- 名称：龙族");
  expect(user).toContain("锚在系统消息里的「原作档案」上");
  expect(ask({ fandom: archive.replace("龙族", "") }).user).not.toContain("原作档案");
});

test("the answer to the request reads back whole", () => {
  const { user } = ask({});
  const template = user.slice(user.indexOf("# 创作要求"));
  expect(sanitizePremiseDraft(template)).toBe(template);
});
