import { expect, test } from "vitest";
import { sampleEngine } from "../../../testing/sample-engine.ts";
import { premiseTemplate } from "../../project/bible/premise.ts";
import { marketFeasibility } from "../hot-list/engine-feasibility.ts";
import { EMPTY_STORY_ENGINE } from "../story-engine.ts";
import { compareEnginesAb, comparePremisesAb } from "./ab-comparison.ts";
import { refusesRomance } from "./genre-hint.ts";
import { greenlightPrecheck, judgeGreenlight } from "./greenlight.ts";
import { checkPremiseText } from "./premise-check.ts";

test.each([
  ["女频，不要言情", true],
  ["不写年代文", true],
  ["都市，不要感情线", true],
  ["不要系统、感情线", true],
  ["感情线：无 主打兄弟情", true],
  ["无CP，升级流", true],
  ["不要狗血感情线", false],
  ["古言，不要虐恋、替身", false],
  ["言情，不要系统", false],
  ["都市，无言情线", true],
  ["年代文没有空间", false],
  ["没有金手指的言情", false],
])("%s refuses romance: %s", (hint, refused) => expect(refusesRomance(hint)).toBe(refused));

test("the light turns green on the author's word alone", () => {
  const precheck = greenlightPrecheck(sampleEngine(), ["灯下"]);
  expect(precheck).toMatchObject({ verdict: "green", items: Array.from({ length: 8 }, () => ({ status: "green" })) });
  const light = (verdicts: Record<string, unknown>) => judgeGreenlight(precheck, verdicts).verdict;
  const hard = { protagonist: "pass", antagonist: "pass", mechanism: "pass", differentiation: "pass" };
  const others = { logline: "pass", promise: "pass", sustainability: "pass" };
  expect(light({})).toBe("yellow");
  expect(light({ ...hard, ...others })).toBe("green");
  expect(light({ ...hard, ...others, originality: "fail" })).toBe("yellow");
  expect(light({ ...hard, ...others, differentiation: "fail" })).toBe("red");
  // What a panel sent may be anything.
  expect(light({ ...hard, ...others, protagonist: "<b>" })).toBe("yellow");
  expect(light(Object.create({ ...hard, ...others }))).toBe("yellow");
});

test("what can be seen of an engine that isn't ready", () => {
  const engine = sampleEngine({ protagonist: "林青", escalation: ["封铺"], mechanismForm: "", sustainability: [] });
  const { items, verdict } = greenlightPrecheck(engine, ["赵无极"]);
  expect(verdict).toBe("red");
  expect(items.filter(({ status }) => status !== "green").map(({ status, note }) => `${status} ${note}`)).toEqual([
    "red 主角内核已填写。",
    "yellow 对手升级不足 3 级，后段容易失去压力。",
    "red 机制形态与代价/边界已交代（「无代价」也算交代，只要写明张力从哪来），冲突用法 ≥3 种。",
    "red 卷级冲突源不足 3 个，可能撑不到 100 章。",
    "red 出现参考书名「赵无极」，可能照搬。",
  ]);
});

test.each([
  [{ sameDirection: 15, comparable: true, trend: "unknown" }, "high", ["同方向 15 本"]],
  [{ sameDirection: 14, comparable: true, trend: "up" }, "mid", ["同方向 14 本（<15，样本不够）", "同口径上一期在涨"]],
  [{ sameDirection: 20, comparable: true, trend: "down" }, "mid", ["同方向 20 本", "同口径上一期在跌"]],
  [{ sameDirection: 20, comparable: false, trend: "up" }, "mid", ["同方向 20 本", "同口径没有上一期，看不出涨跌"]],
] as const)("chances by the rankings: %j", (evidence, level, reasons) => {
  const advice = "能写，但先验证：小成本试水（先写黄金三章发出去看追读）";
  expect(marketFeasibility(evidence)).toEqual({ level, reasons: level === "high" ? reasons : [...reasons, advice] });
});

test("a brief that says little or copies is told so", () => {
  const passage = "外卖员捡到一部能看到他人寿命的手机，从此每一单都是生死";
  const text = premiseTemplate({
    summary: passage,
    genre: "都市",
    storyShape: "逆袭",
    theme: "比《夜航》和长夜行更狠",
  });
  const sources = { titles: [" 夜航 ", "长夜行", "都市"], texts: ["无关", `它写道：${passage}。`, passage] };
  expect(checkPremiseText(text, sources)).toEqual([
    "创作要求只填了 4/10 个文字字段，参考信息可能不足。",
    "故事形状「逆袭」不在九种词表内（作者自定义可忽略）。",
    "创作要求里出现了参考书名「《夜航》」，请删掉或改成自己的设定。",
    "创作要求里出现了参考书名「长夜行」，请确认不是照搬。",
    "创作要求与参考报告有较长的相同表达，可能照搬了桥段。",
  ]);
});

test("two versions side by side, without what neither has", () => {
  const a = { ...EMPTY_STORY_ENGINE, index: 1, title: "甲", mechanism: "看 \n 药", escalation: ["一", "二"] };
  const b = { ...EMPTY_STORY_ENGINE, index: 2, title: "乙", mechanism: "看 药" };
  expect(compareEnginesAb(a, b)).toEqual({
    aLabel: "候选 1 · 甲",
    bLabel: "候选 2 · 乙",
    rows: [
      { label: "暂定名", a: "甲", b: "乙", same: false },
      { label: "核心机制", a: "看 药", b: "看 药", same: true },
      { label: "对手升级", a: "一 → 二", b: "—", same: false },
    ],
    same: 1,
    diff: 2,
  });
  expect(comparePremisesAb("", "").rows).toEqual([{ label: "计划章数", a: "0", b: "0", same: true }]);
});
