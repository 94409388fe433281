import { expect, test } from "vitest";
import type { TeardownInsight } from "../web-teardown/teardown-insight.ts";
import { buildDevPackInspiration, buildMarketIntelPack } from "./market-intel.ts";

function insight(title: string, inspirations: string[], facts: Partial<TeardownInsight> = {}): TeardownInsight {
  const empty = { positioning: "", mechanism: "", payoff: "", coupling: "", opening: "", plotStructure: "" };
  return { ...empty, title, inspirations, dualTimeline: [], ...facts };
}

test("an idea of two books stands once, and of the others only three", () => {
  const insights = [
    insight("乙", ["信是死人写的！"], { mechanism: "看信" }),
    insight("甲", ["信，是死人写的", "一", "二", "三", "四"], { payoff: "破案" }),
    insight(" ", ["无主"]),
    insight("丙", []),
  ];
  const pack = buildMarketIntelPack({ insights, primaryTitle: "甲", genre: "悬疑" });
  expect(pack.text).toContain(
    [
      "### 主参考《甲》",
      "- 信息兑现：破案",
      "- 可借鉴：",
      "  - 〔跨书重复验证〕信，是死人写的",
      "  - 〔单书假设〕一",
      "  - 〔单书假设〕二",
      "  - 〔单书假设〕三",
      "",
      "### 辅参考《乙》",
      "- 核心机制：看信",
      "",
      "### 辅参考《丙》",
      "- 资料不足：这份报告没有可提取的定位/机制/灵感。",
    ].join("\n"),
  );
  expect(pack).toMatchObject({ truncated: false, crossBookCount: 1, singleBookCount: 3 });
});

test("long reports never cost the author his own words", () => {
  const long = { positioning: "定".repeat(3000) };
  const constraints = `都市异能，不要言情${"，快".repeat(90)}，主角不能死`;
  const insights = ["甲", "乙", "丙"].map((title) => insight(title, [], long));
  const { text, truncated } = buildMarketIntelPack({ insights, primaryTitle: "无", constraints, genre: constraints });
  expect(text).toMatch(/…\n\n## 作者补充约束\n都市异能.*主角不能死$/);
  expect(text.length).toBeLessThanOrEqual(1800);
  expect(truncated).toBe(true);
  expect(buildMarketIntelPack({ insights: [], primaryTitle: "", constraints, genre: "" }).text).toBe("");
});

test("a long account of a book leaves room for what can be borrowed from it", () => {
  const facts = { positioning: "- 赛道与标签：古言。\n- 目标读者：追虐文的人", opening: "开".repeat(900) };
  const ideas = ["让旁人先看出他动心", "休书写到一半再来圣旨"];
  const { text } = buildMarketIntelPack({ insights: [insight("甲", ideas, facts)], primaryTitle: "甲", genre: "古言" });
  expect(text).toContain("\n- 定位：赛道与标签：古言；目标读者：追虐文的人\n- 黄金三章：开开");
  expect(text).toMatch(
    /开…\n- 可借鉴：\n {2}- 〔单书假设〕让旁人先看出他动心\n {2}- 〔单书假设〕休书写到一半再来圣旨$/,
  );
});

test("what the pack may borrow: no titles, no power words in a love story, whole clauses", () => {
  const ideas = [
    "**每章一次打脸**，读者才追得下去",
    "1. 学《甲》那样开头，先死一个人",
    "像甲书那样倒着讲故事也行",
    `${"一封信，".repeat(33)}收尾`,
    "短",
  ];
  const insights = [
    insight("甲书", ideas),
    insight("乙", ["3 章之内两个人都以为对方先动心"]),
    insight("丙", ["3 章之内两个人都以为对方先动心"]),
  ];
  const pack = (genre: string) => buildDevPackInspiration({ insights, primaryTitle: "甲书", genre });
  const clipped = `- 〔单书假设〕${"一封信，".repeat(30).slice(0, -1)}…`;
  expect(pack("甜宠").text.split("\n").slice(1)).toEqual(["- 〔跨书重复验证〕3 章之内两个人都以为对方先动心", clipped]);
  expect(pack("玄幻，不要甜宠")).toMatchObject({ count: 3 });
  expect(buildDevPackInspiration({ insights: [], primaryTitle: "", genre: "" })).toEqual({ text: "", count: 0 });
});
