/*
 * Holds the reading of a teardown report to its promises: facts come out whatever numbering,
 * emphasis or grouping the model chose, and a missing fact is an empty string or list. Most cases
 * pass Markdown to `extractTeardownInsight`; the plot section it returns as raw text goes on to
 * `parseTeardownPlot`. Two cases also run `parseRankScanReport`, whose book lists have to cope
 * with the same numbering and subheadings.
 */
import { expect, test } from "vitest";
import { TEARDOWN_REPLY } from "../../../testing/reply-samples/report-samples.ts";
import { parseRankScanReport } from "../hot-list/hot-list-reply.ts";
import { extractTeardownInsight, parseTeardownPlot } from "./teardown-insight.ts";

const report = `# 拆书灵感：《青灯》

## 一、题材定位与差异化
民国行当文。

## 二、情感钩子与情绪结构（重点）
- **核心钩子**：修一盏灯，欠一条命
- 兑现类型：护短、掉马
耦合点是行规本身就是赌注，读者看得懂。

## 3. 黄金三章与卖点
第一句就有死人。

## 可借鉴灵感清单
- 让行规从对手嘴里说出来

* 停在门响

## 五、情节结构拆解（只写结构，不写桥段）
- 开篇钩子类型：悬念
- 前 10 章推进序列：3 章立目标
- **卷级转折模板**：每卷 2 次转折；卷末高潮类型：当众翻案；余波
- 兑现间距：3 章一小次
- 可复用结构公式：先欠后还

## 读者知道的和角色知道的
| 秘密 | 实际 | 读者 | 角色 | 效果 |
- 秘密：灯芯是他爹｜实际第1章｜读者第5章｜角色（林舟）第9章｜效果：读者替他急
`;

test("the facts of a report are found behind numbers, remarks and stars", () => {
  const insight = extractTeardownInsight(report, "青灯");
  // No list line carries 耦合点 here, so `coupling` comes from prose: the phrase after 是, cut at the
  // first comma.
  expect(insight).toMatchObject({
    title: "青灯",
    positioning: "民国行当文。",
    mechanism: "修一盏灯，欠一条命",
    payoff: "护短、掉马",
    coupling: "行规本身就是赌注",
    opening: "第一句就有死人。",
    inspirations: ["让行规从对手嘴里说出来", "停在门响"],
    dualTimeline: [
      { secret: "灯芯是他爹", actual: "第1章", reader: "第5章", character: "第9章", effect: "读者替他急" },
    ],
  });
  // `volumeTurns` keeps its whole line, while `climaxTypes` is cut out of that line up to the next
  // ；, which leaves 当众翻案.
  expect(parseTeardownPlot(insight.plotStructure)).toEqual({
    openingHooks: "悬念",
    conflictSequence: "3 章立目标",
    volumeTurns: "每卷 2 次转折；卷末高潮类型：当众翻案；余波",
    climaxTypes: "当众翻案",
    payoffSpacing: "3 章一小次",
    emotionCurve: "",
    formulas: "先欠后还",
  });
});

// The rows go down the fallbacks in order: a labelled list line, a label followed by 是 in prose
// with its quotes stripped, a bare phrase ending in 爽点, then nothing.
test.each([
  ["- 爽点类型：打脸", "打脸"],
  ["本书的爽点类型是「当众打脸」，很密。", "当众打脸"],
  ["全靠打脸爽点，别的没有。", "全靠打脸爽点"],
  ["没有写。", ""],
])("the payoff in %s", (text, payoff) => {
  expect(extractTeardownInsight(`## 金手指与爽点结构\n${text}`, "").payoff).toBe(payoff);
});

test("a report made from the book's own text counts as well", () => {
  const text = TEARDOWN_REPLY.replace("### 节奏曲线", "### 爽点分布");
  expect(extractTeardownInsight(text, "青灯")).toMatchObject({
    positioning: "开篇值得学，中段注水。",
    payoff: "第1章三次反转",
    opening: "",
    inspirations: ["当场验货（第1章到第3章）：当着对手修好"],
  });
});

test("ideas and books are found in numbered lists, too", () => {
  const ideas = "## 可借鉴灵感清单\n1. 停在门响\n2、当场付出代价\n3.5 倍的代价不是第三条";
  // In `3.5` a digit follows the dot, so the line is a decimal number and not a third item.
  expect(extractTeardownInsight(ideas, "").inspirations).toEqual(["停在门响", "当场付出代价"]);
  const books = "## 热门书目\n1. 《甲书》｜题材：古言\n2. **《乙书》**｜题材：悬疑";
  expect(parseRankScanReport(books).entries).toEqual([
    { title: "甲书", genre: "古言" },
    { title: "乙书", genre: "悬疑" },
  ]);
});

test("a list that the model has grouped is read to its end", () => {
  const books =
    "## 热门书目\n### 番茄\n- 《甲书》｜题材：古言\n- 《乙书》（菜包子）｜题材：悬疑\n### 其他平台\n- 《丙书》｜题材：种田\n### 说明\n- 以上来自公开榜单\n### 榜单速览\n古言在涨。\n- 《丁书》在掉";
  // Platform subheadings don't end the list, but 榜单速览 does, although it has the same level. So
  // 《丁书》 is no entry.
  const { entries, overview } = parseRankScanReport(books);
  expect(entries.map(({ title }) => title)).toEqual(["甲书", "乙书", "丙书"]);
  expect(overview).toContain("古言在涨。");
  const ideas =
    "## 可借鉴灵感清单\n### 结构类\n- 停在门响\n### 人物类\n- 让配角先看穿\n### 情节结构拆解\n- 开篇钩子类型：悬念";
  expect(extractTeardownInsight(ideas, "").inspirations).toEqual(["停在门响", "让配角先看穿"]);
});

test("what a report doesn't know is no fact", () => {
  // The labels stay and their values go, so an empty result comes from the value 资料未提及 and not
  // from a missing line.
  const silent = report
    .replace(/^(- (?:\*\*核心钩子\*\*|兑现类型|开篇钩子类型|兑现间距)：).*$/gm, "$1资料未提及。")
    .replace("类型：当众翻案", "类型：资料未提及")
    .replace("第一句就有死人。", "资料未提及开篇。")
    .replace("停在门响", "资料未提及");
  const insight = extractTeardownInsight(silent, "青灯");
  expect(insight).toMatchObject({ mechanism: "", payoff: "", opening: "", inspirations: ["让行规从对手嘴里说出来"] });
  expect(parseTeardownPlot(insight.plotStructure)).toMatchObject({
    openingHooks: "",
    payoffSpacing: "",
    climaxTypes: "",
  });
  expect(extractTeardownInsight("## 金手指与爽点结构\n- 爽点类型：资料未提及", "").payoff).toBe("");
});

test("a text without sections gives nothing", () => {
  expect(Object.values(extractTeardownInsight("没有报告", "")).flat().join("")).toBe("");
  expect(Object.values(parseTeardownPlot("")).join("")).toBe("");
});

test("who learns a secret when may be a table", () => {
  const table =
    "| 秘密 | 实际 | 读者 | 角色（谁） | 效果 |\n|---|---|---|---|---|\n| 缺一味药 | 第2章 | — | 捕头第9章 | 读者替他急 |";
  // A dash counts as unknown. The name stays in the cell, whereas the list form has it in the
  // label, as 角色（林舟）.
  expect(extractTeardownInsight(`## 读者知道的和角色知道的\n${table}`, "甲").dualTimeline).toEqual([
    { secret: "缺一味药", actual: "第2章", reader: "", character: "捕头第9章", effect: "读者替他急" },
  ]);
});
