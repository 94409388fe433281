import { expect, test } from "vitest";
import { cpuTime } from "../../testing/cpu-time.ts";
import { sampleEngine } from "../../testing/sample-engine.ts";
import { antagonistWithoutLevels, EMPTY_STORY_ENGINE, parseStoryEngines, validateStoryEngine } from "./story-engine.ts";
import { compareStoryEngines } from "./topic/engine-comparison.ts";

const summary = (reply: string) => {
  const { candidates, unparsed } = parseStoryEngines(reply);
  return [candidates.map(({ index, title }) => `${index} ${title}`), unparsed];
};

test.each([
  [
    "a fence, bold headings and labels, three marks",
    "```markdown\n好的：\n## **候选 1**\n- **书名**：甲\n### 候选2\n* 暂 定名（可改）: 乙\n```",
    ["1 甲", "2 乙"],
    false,
  ],
  ["a heading with a title begins none", "## 候选 1\n- 暂定名：甲\n## 候选 2：夜行方\n- 暂定名：乙", ["1 乙"], true],
  ["only three count", [1, 2, 3, 4].map((no) => `## 候选 ${no}\n`).join(""), ["1 ", "2 ", "3 "], false],
  ["a label without a value leaves the earlier one", "## 候选 1\n- 暂定名：甲\n- 书名：", ["1 甲"], true],
])("candidates of a reply: %s", (_, reply, candidates, unparsed) =>
  expect(summary(reply)).toEqual([candidates, unparsed]),
);

test("a field line of endless blanks is read at once", async () => {
  const blanks = " ".repeat(100_000);
  expect(await cpuTime(() => summary(`## 候选 1\n- ${blanks}x\n- 暂定名${blanks}甲`))).toBeLessThan(1000);
});

test("the antagonist stands without his levels where they are listed beside him", () => {
  expect(antagonistWithoutLevels(sampleEngine())).toBe("院判赵无极，靠旧案坐稳位子");
  expect(antagonistWithoutLevels(sampleEngine({ antagonist: "赵无极", escalation: [] }))).toBe("赵无极");
});

test("what an engine lacks, in the order of its fields", () => {
  expect(validateStoryEngine(sampleEngine())).toEqual([]);
  const bare = { ...EMPTY_STORY_ENGINE, index: 2, logline: "一句话", worldRules: ["甲", "乙", "丙"] };
  const warnings = validateStoryEngine(bare);
  expect(warnings[0]).toBe("候选 2 缺少「暂定名」");
  expect(warnings).toHaveLength(16);
  expect(warnings.at(-1)).toBe("候选 2 的「结构处方」缺少故事形状");
});

test("engines are held against each other and against the reference books", () => {
  const engine = sampleEngine();
  const structure = { ...engine.structure, shape: "逆袭" };
  const other = sampleEngine({
    index: 2,
    title: "",
    structure,
    mechanism: "看一张方子 能想出开方的人，当时在怕什么！",
    differentiation: "另一样",
    logline: "账房先生查账。",
    theme: "比《灯下》更冷",
  });
  expect(compareStoryEngines([engine, other], ["灯下", " 冷 ", "太医院旧案"])).toEqual([
    "「夜行方」与「候选 2」的核心机制几乎相同，建议换一批或改机制。",
    "「候选 2」的故事形状「逆袭」不在九种词表内（作者自定义可忽略）。",
    "「候选 2」里出现了参考书名「灯下」，请确认不是照搬。",
  ]);
});

test.each([
  ["thirteen characters", "一二三四五六七八九十甲乙丙", 1],
  ["twelve are chance", "一二三四五六七八九十甲乙", 0],
])("a passage that two loglines share: %s", (_, passage, warnings) => {
  const engines = ["起", "承"].map((word, at) => ({
    ...EMPTY_STORY_ENGINE,
    index: at + 1,
    logline: `${word}${passage}`,
  }));
  expect(compareStoryEngines(engines)).toHaveLength(warnings);
});
