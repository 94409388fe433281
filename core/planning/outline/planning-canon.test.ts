import { expect, test } from "vitest";
import { parsePremise } from "../../project/bible/premise.ts";
import { buildCanonPersona, buildTriggeredCanonAppendix } from "./planning-canon.ts";
import { buildWrittenDigest } from "./written-digest.ts";

const trigger = {
  entities: [],
  alwaysInclude: [],
  maxTokens: 2000,
  worldAlwaysInclude: ["地理"],
  worldMaxTokens: 1500,
};
const docs = {
  characters: "# 人物\n\n## 人物总览\n\n- 林舟：守夜人\n\n## 林舟\n\n守夜。\n\n## 沈清\n\n查案。",
  world: "# 世界\n\n## 时代\n\n乱世。\n\n## 地理\n\n一座城。",
  fandom:
    "## 原作人物名单\n\n- 阿青\n\n## 原作关键设定\n\n- 灯阵（灯网）：夜里自亮\n\n## 原作关键事件\n\n- 灯会：阿青失踪\n\n## 原作红线\n\n- 阿青不能死\n\n## 改编说明\n\n- 偏离：",
};

test("a plan carries the skeleton of the bible, and what it names behind it", () => {
  const canon = buildCanonPersona({ ...docs, trigger });
  expect(canon.characters).toContain("守夜。");
  expect(canon.characters).not.toContain("查案。");
  expect(canon.world).toContain("世界观纲要：时代 / 地理\n\n## 地理");
  expect(canon.fandom).toContain("条目正文按本次规划命中另注入；未列出的设定以记忆为准，不要杜撰）\n- 灯阵（灯网）");
  expect(canon.fandom).toContain("不要提前复刻后续章节的剧情）\n- 灯会");

  const premise = parsePremise("");
  const appendix = buildTriggeredCanonAppendix({ ...docs, trigger, scanText: "沈清在灯会上查案。", premise });
  expect(appendix.match(/^## .{4}/gm)).toEqual(["## 相关人物", "## 相关世界", "## 相关原作", "## 原作红线"]);
  // Nobody names the age in which a story plays.
  expect(appendix).toContain("### 时代\n\n乱世。");
  expect(appendix).not.toContain("### 地理");
  expect(appendix).toContain("### 沈清\n\n查案。");
  expect(appendix).toContain("- 灯会：阿青失踪");
});

test("with the documents sent whole nothing is reduced and nothing appended", () => {
  expect(buildCanonPersona({ ...docs, trigger: undefined })).toEqual(docs);
  expect(
    buildTriggeredCanonAppendix({ ...docs, trigger: undefined, scanText: "沈清", premise: parsePremise("") }),
  ).toBe("");
});

const recap = (index: number, length = 4) => ({
  index,
  title: `题${index}`,
  summary: "事".repeat(length),
  weight: 2,
  marker: "",
});
const summary = (volumeIndex: number, length: number) => ({
  ...{ volumeIndex, title: "卷", fromChapter: volumeIndex * 10 - 9, toChapter: volumeIndex * 10 },
  summary: "事".repeat(length),
});
const chapters = (count: number) => new Set(Array.from({ length: count }, (_, at) => at + 1));

test("the digest of a long book tells where it has got to, not how it began", () => {
  const text = buildWrittenDigest({
    recap: [recap(49), recap(50)],
    volumeSummaries: [1, 2, 3, 4, 5].map((volume) => summary(volume, 250)),
    written: chapters(50),
    upToChapter: 50,
  });
  expect(text.match(/- 第\d+卷/g)).toEqual(["- 第4卷", "- 第5卷"]);
});

test("long summaries of the volumes leave room for the chapters from which the plan goes on", () => {
  const recaps = [45, 46, 47, 48, 49, 50].map((index) => recap(index, 150));
  const book = { written: chapters(50), upToChapter: 50 };
  const text = buildWrittenDigest({ ...book, recap: recaps, volumeSummaries: [summary(1, 250), summary(2, 250)] });
  expect(text.match(/题\d+/g)).toEqual(["题49", "题50"]);
  expect(text.match(/- 第\d+卷/g)).toEqual(["- 第2卷"]);
});

test("the digest up to an earlier chapter doesn't claim that the book ends there", () => {
  const input = { recap: [recap(3), recap(30), recap(40)], volumeSummaries: [], written: chapters(40) };
  const text = buildWrittenDigest({ ...input, upToChapter: 30 });
  expect(text).toContain("- 进度：已写出 30 章，最后一章是第 30 章\n");
  expect(text).toContain("- 第30章 题30：");
  expect(text).not.toContain("题40");
  expect(buildWrittenDigest({ ...input, upToChapter: 40 })).toContain("；第 40 章之后的章节都还没写");
  expect(buildWrittenDigest({ ...input, upToChapter: 0 })).toBe("");
  const dead = [{ name: "周铁", aliases: [], deathChapter: 17 }];
  expect(buildWrittenDigest({ ...input, upToChapter: 30, dead })).toContain("的人：周铁（第17章）\n");
  const before = [{ name: "沈舟", aliases: [], deathChapter: 0 }];
  expect(buildWrittenDigest({ ...input, upToChapter: 0, dead: before })).toContain("的人：沈舟（本书开始前）");
});
