import { expect, test } from "vitest";
import { parseCharacterBible } from "./character-bible.ts";
import { parseOpeningPlan } from "./opening-test.ts";
import { plannerReply } from "./planner-reply.ts";
import { parseWorldStructure } from "./world-structure.ts";

test.each([
  ["a candidate with its name", "## 候选 2：夜行方\n- 机制代价：无", "## 候选 2\n- 暂定名：夜行方\n- 机制代价：无"],
  ["a chapter with its title", "### 第一章 收信\n- 目标：进城", "## 第 1 章\n- 标题：收信\n- 目标：进城"],
  [
    "a promise that names a chapter",
    "## 核对\n### 1. 第 3 章兑现承诺\n- 承诺：破案",
    "## 核对\n### 第 3 章兑现承诺\n- 承诺：破案",
  ],
  [
    "promises in a numbered list",
    "## 核对\n**1. 核心机制**\n- 承诺：看方子\n\n2. 对手\n\n- 承诺：他来买药",
    "## 核对\n### 核心机制\n- 承诺：看方子\n\n### 对手\n\n- 承诺：他来买药",
  ],
  [
    "a table of promises",
    "## 核对\n| 编号 | 标签 | 承诺 | 状态 |\n|---|---|---|---|\n| 1 | 对手 | 他来买药 | 未兑现 |",
    "## 核对\n### 对手\n- 承诺：他来买药\n- 状态：未兑现",
  ],
  [
    "beats below chapters of their own",
    "## 前 12 章节拍\n### 第一章 收信\n- 目标：进城\n## 修改说明\n- 无",
    "## 前 12 章节拍\n### 第 1 章\n- 标题：收信\n- 目标：进城\n## 修改说明\n- 无",
  ],
  ["labels in brackets", "## 候选 2\n【暂定名】夜行方\n【机制代价】无", "## 候选 2\n- 暂定名：夜行方\n- 机制代价：无"],
  [
    "what a chapter has to do in one line",
    "## 第 1 章\n目标：进城；冲突：门锁了；章末钩子：门开了",
    "## 第 1 章\n- 目标：进城\n- 冲突：门锁了\n- 章末钩子：门开了",
  ],
  [
    "issues in bold, or behind their weight",
    "## 问题\n**问题 1（major）**\n- 问题：慢\n### 【blocker】问题 2\n- 问题：断",
    "## 问题\n### 问题 1（major）\n- 问题：慢\n### 问题 2（blocker）\n- 问题：断",
  ],
  [
    "issues with what is wrong in their title",
    "## 问题\n### 问题 1（major）：太慢\n- 为什么：没有钩子\n### 【minor】太散\n- 为什么：线多\n1. **太短**\n   - 为什么：少一卷",
    "## 问题\n### 问题 1（major）\n- 问题：太慢\n- 为什么：没有钩子\n### 问题 2（minor）\n- 问题：太散\n- 为什么：线多\n### 问题 3\n- 问题：太短\n- 为什么：少一卷",
  ],
  [
    "issues in bold above their reasons",
    "## 问题与改法\n**1. 对手太闲，只下命令（major）**\n- 为什么：不怕他\n- 怎么改：买药\n\n**2. 太散**\n**为什么**：线多",
    "## 问题与改法\n### 问题 1（major）\n- 问题：对手太闲，只下命令\n- 为什么：不怕他\n- 怎么改：买药\n\n### 问题 2\n- 问题：太散\n- 为什么：线多",
  ],
  [
    "sections in bold, with issues in bold",
    "**结论**\nrevise\n**问题**\n**问题 1（major）**\n- 问题：慢\n**三个最可能写崩的点**\n1. 案子雷同",
    "## 结论\nrevise\n## 问题\n### 问题 1（major）\n- 问题：慢\n## 三个最可能写崩的点\n1. 案子雷同",
  ],
  [
    "issues without a title above them all",
    "## 结论\nrevise\n## 问题 1（major）\n- 问题：慢\n- 怎么改：提前\n## 问题 2（blocker）\n- 问题：断",
    "## 结论\nrevise\n## 问题与改法\n### 问题 1（major）\n- 问题：慢\n- 怎么改：提前\n### 问题 2（blocker）\n- 问题：断",
  ],
  [
    "what to make up for first, which stays below its title",
    "## 最该补的三件事\n**1. 让药铺重开**\n- 为什么：读者等着",
    "## 最该补的三件事\n### 问题 1\n- 问题：让药铺重开\n- 为什么：读者等着",
  ],
  [
    "rules whose fields are lines below headings",
    "## 世界规则（3~5 条）\n### 规则一\n- 规则：方子留底\n- 代价或压力：私毁流放\n### 规则二\n1. 规则：误诊同罪\n2. 钩子：谁认",
    "## 世界规则（3~5 条）\n- 规则：方子留底；代价或压力：私毁流放\n- 规则：误诊同罪；钩子：谁认",
  ],
  [
    "levels with a colon in each",
    "## 对手\n- 升级：\n  1. 封铺：断她的生计\n  2. 换尸格：毁她的证据",
    "## 对手\n- 升级：封铺：断她的生计；换尸格：毁她的证据",
  ],
  [
    "people in bold with a remark behind them",
    "## 配角\n**沈掌柜**（药商）\n- 功能：给账本",
    "## 配角\n- 姓名：沈掌柜（药商）；功能：给账本",
  ],
  [
    "chapters in bold above what they have to do",
    "## 前 12 章节拍\n**第 1 章：收信**\n- 目标：进城",
    "## 前 12 章节拍\n### 第 1 章\n- 标题：收信\n- 目标：进城",
  ],
  ["a candidate under its name alone", "## 一、夜行方\n- 暂定名：夜行方", "## 候选 1\n- 暂定名：夜行方"],
  ["a candidate by another name", "## 方案一：夜行方\n- 机制代价：无", "## 候选 1\n- 暂定名：夜行方\n- 机制代价：无"],
  ["a conclusion in its heading", "## 结论：黄灯\n差一点到绿灯", "## 结论\n黄灯\n差一点到绿灯"],
  ["beats in numerals", "- 第十二章：目标：进城", "- 第 12 章：目标：进城"],
  [
    "sections among their parts",
    "### 问题\n#### 问题 1（minor）\n- 问题：慢",
    "## 问题\n### 问题 1（minor）\n- 问题：慢",
  ],
  [
    "a table of scores",
    "## 评分\n| 序号 | 项目 | 分数 | 理由 |\n|---|---|---|---|\n| 1 | 具体度 | 2 | 有账 |",
    "## 评分\n- 具体度：2——有账",
  ],
  [
    "the parts of a rule below it",
    "## 世界规则\n- 规则：见药知命\n  - 代价或压力：折寿。\n  - 钩子：谁的命",
    "## 世界规则\n- 规则：见药知命；代价或压力：折寿；钩子：谁的命",
  ],
  [
    "beats below their chapters",
    "## 前 12 章节拍\n- **第一章**\n  - 目标：进城\n  - 冲突：守军",
    "## 前 12 章节拍\n- 第 1 章：目标：进城；冲突：守军",
  ],
  [
    "a line for each chapter of the opening",
    "## 结构处方\n- **黄金三章**\n  - 第 1 章：收信\n  - 第 2 章：封铺",
    "## 结构处方\n- 黄金三章：\n- 第 1 章：收信\n- 第 2 章：封铺",
  ],
  [
    "candidates in a list",
    "- **候选 1：夜行方**\n  - 机制代价：\n    - 无代价：麻烦在人",
    "## 候选 1\n- 暂定名：夜行方\n- 机制代价：无代价：麻烦在人",
  ],
])("%s", (_, reply, plain) => expect(plannerReply(reply)).toBe(plain));

test("chapters below headings of their own are found, as beats of the world and as an opening", () => {
  const chapters = (count: number) =>
    Array.from({ length: count }, (_, at) => `### 第 ${at + 1} 章\n- 目标：进城\n- 章末钩子：门开了`).join("\n");
  const world = (level: string) => parseWorldStructure(plannerReply(`${level} 前 12 章节拍\n${chapters(12)}`));
  expect([world("##"), world("###")].map(({ first12Beats }) => first12Beats.length)).toEqual([12, 12]);
  const plan = parseOpeningPlan(plannerReply(`# 开篇\n${chapters(3)}\n### 三章整体\n- 最大的风险：慢`));
  expect(plan.chapters.map(({ goal }) => goal)).toEqual(["进城", "进城", "进城"]);
});

test.each([
  ["headings", "### 沈掌柜\n- 身份：药商\n- 功能：给她账本\n### 2. 阿苦\n- 功能：偷听"],
  ["a list", "1. **沈掌柜**\n   - 身份：药商\n   - 功能：给她账本\n2. **阿苦**\n   - 功能：偷听"],
])("people are known by the names above their fields: %s", (_, supporting) => {
  const reply = `## 主角：林青\n- 身份：医女\n- 关系：\n  - 赵无极：仇人\n## 对手：赵无极\n- 身份：院判\n## 配角（3~5 个）\n${supporting}`;
  const bible = parseCharacterBible(plannerReply(reply));
  expect(bible).toMatchObject({
    protagonist: { name: "林青", identity: "医女", relationships: "赵无极：仇人" },
    antagonist: { name: "赵无极", identity: "院判" },
    parsed: true,
  });
  expect(bible.supporting).toMatchObject([
    { name: "沈掌柜", identity: "药商", function: "给她账本" },
    { name: "阿苦", function: "偷听" },
  ]);
});

test("a rule of the world is known by the title above its price", () => {
  const rule = (title: string) => `${title}\n   - 代价或压力：画押\n   - 钩子：有人烧底`;
  const reply = `## 世界规则（3~5 条）\n${rule("1. **方子留底三年**")}\n${rule("2. 规则二：误诊同罪")}`;
  expect(parseWorldStructure(plannerReply(reply)).worldRules).toMatchObject([
    { rule: "方子留底三年", cost: "画押", hooks: ["有人烧底"] },
    { rule: "误诊同罪", cost: "画押", hooks: ["有人烧底"] },
  ]);
});

test.each([
  [
    "the beats of the first chapters",
    "## 前 12 章节拍\n| 章 | 目标 | 冲突 | 章末钩子 |\n|---|---|---|---|\n| 1 | 验方；保命 | 封档 | 门开了 |",
    "## 前 12 章节拍\n- 第 1 章：目标：验方；保命；冲突：封档；章末钩子：门开了",
  ],
  [
    "people",
    "## 配角\n| 姓名 | 身份 | 功能 |\n|---|---|---|\n| 沈掌柜 | 药商 | 给她账本 |",
    "## 配角\n- 姓名：沈掌柜；身份：药商；功能：给她账本",
  ],
  [
    "what a red team found",
    "## 问题\n| 序号 | 严重度 | 问题 | 怎么改 |\n|---|---|---|---|\n| 1 | blocker | 主角只在找人 | 当众验药 |",
    "## 问题\n### 问题 1（blocker）\n- 问题：主角只在找人\n- 怎么改：当众验药",
  ],
  [
    "an opening",
    "| 章节 | 目标 | 对读者的承诺 |\n|---|---|---|\n| 第一章 收信 | 验方 | 药会说话 |",
    "## 第 1 章\n- 标题：收信\n- 目标：验方\n- 对读者的承诺：药会说话",
  ],
  [
    "candidates side by side",
    "| | 候选 1 | 候选 2 |\n|---|---|---|\n| 强项 | 机制硬 | 开局快 |\n| 风险 | 药理多 | — |",
    "## 候选 1\n- 强项：机制硬\n- 风险：药理多\n## 候选 2\n- 强项：开局快",
  ],
])("a table keeps the labels of its columns: %s", (_, reply, plain) => expect(plannerReply(reply)).toBe(plain));

test("a name in the heading and below it is told once, and a rule may be a sentence", () => {
  const reply =
    "## 主角：林青\n- 姓名：林青\n## 世界规则\n**规则一：新典颁行，旧方作废**\n- 代价或压力：同罪\n- 钩子：女儿藏方";
  expect(plannerReply(reply)).toBe(
    "## 主角\n- 姓名：林青\n## 世界规则\n- 规则：新典颁行，旧方作废；代价或压力：同罪；钩子：女儿藏方",
  );
});
