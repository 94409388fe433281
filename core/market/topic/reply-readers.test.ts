import { describe, expect, test } from "vitest";
import { cpuTime } from "../../../testing/cpu-time.ts";
import {
  OPENING_REPLY,
  PACK_REDTEAM_REPLY,
  PREMISE_REDTEAM_REPLY,
  READER_REPLY,
} from "../../../testing/reply-samples/topic-replies.ts";
import { TOPIC_SAMPLES } from "../../../testing/reply-samples/topic-samples.ts";
import { parseCharacterBible, validateCharacterBible } from "./character-bible.ts";
import { parseEditorRanking, validateEditorRanking } from "./engine-review.ts";
import { parseGreenlightDoctor } from "./greenlight.ts";
import { parseOpeningPlan, parseReaderSimulation, validateOpening } from "./opening-test.ts";
import { packBlockers, parsePackRedTeam, parsePackRevision, validatePackRevision } from "./pack-review.ts";
import {
  parsePremiseRedTeam,
  parsePremiseRevision,
  validatePremiseRedTeam,
  validatePremiseRevision,
} from "./premise-review.ts";
import { parseWorldStructure, validateWorldStructure } from "./world-structure.ts";

test.each(TOPIC_SAMPLES)("bold labels and headings lose nothing: $name", ({ reply, read }) => {
  const bold = reply.replace(/^- ([^：\n]+)：/gm, "- **$1**：").replace(/^(#+) (.+)$/gm, "$1 **$2**");
  expect(JSON.stringify(read(bold)).replaceAll("**", "")).toBe(JSON.stringify(read(reply)));
});

test.each(TOPIC_SAMPLES)("numbers in place of dashes lose nothing: $name", ({ reply, read }) => {
  let number = 0;
  const numbered = reply.replace(/^- /gm, () => `${++number}. `);
  expect(withoutRaw(read(numbered))).toEqual(withoutRaw(read(reply)));
});

/** The record alone: it may carry the reply as it came. */
const withoutRaw = (record: unknown) =>
  JSON.parse(JSON.stringify(record, (key, value) => (key === "raw" || key === "rawText" ? undefined : value)));

test("endless blanks in a reply cost no time", async () => {
  const blanks = " ".repeat(100_000);
  const taken = await cpuTime(() => {
    for (const { reply, read } of TOPIC_SAMPLES) {
      read(reply.replace(/[：；>]/, `${blanks}$&${blanks}`).replace(/^(?:#+|-) /m, `$&${blanks}`));
      read(`${reply}\n- ${"问题：甲；为什么：".repeat(400)}\n候选${blanks}甲`);
    }
  });
  expect(taken).toBeLessThan(3000);
});

describe("the character bible", () => {
  test("many fields behind the name, in the form of the revision", () => {
    const { protagonist, antagonist } = parseCharacterBible(
      "## 主角\n- 姓名/身份：林青（医女）；欲望：查清死因；需求：学会信人\n- 欲望：翻案\n## 对手\n- 姓名：赵无极；院判；升级：1同门；十年前的师弟；三、宗主",
    );
    expect(protagonist).toMatchObject({ name: "林青", identity: "医女", want: "翻案", need: "学会信人" });
    expect(antagonist).toMatchObject({
      name: "赵无极",
      identity: "院判",
      escalation: ["同门", "十年前的师弟", "宗主"],
    });
  });

  test("levels in a list of their own", () => {
    const { antagonist } = parseCharacterBible("## 对手\n- 升级：\n  1. 封铺\n  2. 换尸格\n- 姓名：赵无极");
    expect(antagonist).toMatchObject({ name: "赵无极", escalation: ["封铺", "换尸格"] });
  });

  test("what it lacks is named once", () => {
    const bible = parseCharacterBible("## 主角\n- 姓名：林青\n## 对手\n- 升级：1、同门；2、十年前的师弟");
    expect(bible.antagonist.escalation).toEqual(["同门", "十年前的师弟"]);
    expect(validateCharacterBible(bible)).toEqual([
      "人物圣经解析不完整：已保留原文，可手动补全或重试。",
      "主角缺少 欲望、需求、创伤、谎言、弧光、声音。",
      "对手缺少姓名/身份。",
      "对手缺少「与主角的主题对立」：对手必须代表一个反面论点。",
      "对手「升级」只有 2 级，至少 3 级。",
      "配角只有 0 个，建议 3~5 个。",
      "缺少关系网：谁欠谁、谁怕谁、谁利用谁。",
      "缺少声音笔记：主角叙述声音关键词与对话禁忌。",
    ]);
  });
});

test("the world reads without the blanks and colons of its form, and a list as one value", () => {
  const reply =
    "一、世界规则如下\n## 一、世界规则\n- 见药知命\n## 结构处方\n- 黄金三章：\n  - 第 1 章：收信\n  - 第 2 章：封铺\n- 故事形状：谜题\n## 前12章节拍\n第1章：目标拿到药引；冲突守卫盘查；章末钩子药是假的\n- 第 3 章（爽点）：目标：验方\n第 13 章：目标：太晚";
  const world = parseWorldStructure(reply);
  expect(world.worldRules).toEqual([{ rule: "见药知命", cost: "", consequence: "", hooks: [] }]);
  expect(world.structure.goldenThree).toBe("- 第 1 章：收信\n- 第 2 章：封铺");
  expect(world.first12Beats).toEqual([
    { chapter: 1, goal: "拿到药引", conflict: "守卫盘查", turn: "", hook: "药是假的" },
    { chapter: 3, goal: "验方", conflict: "", turn: "", hook: "" },
  ]);
  expect(parseWorldStructure(world.raw)).toEqual(world);
  expect(validateWorldStructure(world)).toEqual([
    "世界规则只有 1 条，至少 3 条。",
    "世界规则「见药知命」缺少代价或压力来源。",
    "世界规则「见药知命」缺少社会后果。",
    "世界规则「见药知命」只有 0 个钩子，至少 2 个。",
    "结构处方缺少 卷级相位、承诺-兑现阶梯、第一卷高潮/卷末钩子。",
    "前 12 章节拍只解析到 2 章（可能被截断）。",
    "第 3 章缺少目标或章末钩子。",
  ]);
});

test("a semicolon within a value parts nothing from it, and a chapter may have its title", () => {
  const world = parseWorldStructure(
    "## 世界规则\n- 见药知命；代价：折寿；师父同罪；钩子：谁的命；谁的药\n## 前 12 章节拍\n- 第 1 章《收信》：目标：进城；送信；冲突：守军\n- 第 2 章 封铺 目标：验方",
  );
  expect(world.worldRules).toEqual([
    { rule: "见药知命", cost: "折寿；师父同罪", consequence: "", hooks: ["谁的命", "谁的药"] },
  ]);
  expect(world.first12Beats).toMatchObject([{ goal: "进城；送信", conflict: "守军" }, { goal: "验方" }]);
});

test("two chapters may have one beat, and of the others each its own", () => {
  const { first12Beats } = parseWorldStructure(
    "## 前 12 章节拍\n- 第 7~8 章：目标：进城\n- 第 9 章：目标：验方\n- 第 12 章、第 13 章（卷末）：目标：翻案",
  );
  expect(first12Beats.map(({ chapter, goal }) => [chapter, goal])).toEqual([
    [7, "进城"],
    [8, "进城"],
    [9, "验方"],
    [12, "翻案"],
  ]);
});

test("fields of a line may be parted by bars or by the end of a sentence", () => {
  const world = parseWorldStructure(
    "## 世界规则\n1. 见药知命。代价：折寿。师父也罚\n## 前 12 章节拍\n- 第 1 章｜目标：进城｜冲突：守军\n- 第 2 章：封铺。目标：验方",
  );
  expect(world.worldRules).toMatchObject([{ rule: "见药知命", cost: "折寿。师父也罚" }]);
  expect(world.first12Beats).toMatchObject([{ goal: "进城", conflict: "守军" }, { goal: "验方" }]);
});

describe("verdicts", () => {
  const premise = (line: string) => parsePremiseRedTeam(`## 结论\n${line}`).conclusion;
  const pack = (line: string) => parsePackRedTeam(`## 结论\n- ${line}`).verdict;
  const light = (line: string) => parseGreenlightDoctor(`## 结论\n${line}`).verdict;
  test.each([
    ["the reason names another", premise, "pass：只剩两处小修改", "pass"],
    ["the choice as printed", premise, "pass / revise / rethink", "rethink"],
    ["in Chinese", premise, "建议重写开头", "revise"],
    ["none", premise, "不好说", "unknown"],
    ["a reason in brackets", premise, "pass（只剩两处小修改）", "pass"],
    ["a capital", pack, "Rethink：回炉", "rethink"],
    ["the choice as printed", pack, "pass / revise / rethink：一句话", "revise"],
    ["the reason names another", light, "黄灯：差一点到绿灯", "yellow"],
    ["the reason names a worse one", light, "绿灯，没有红灯级硬伤", "green"],
    ["the choice as printed", light, "绿灯 / 黄灯 / 红灯：一句话理由", "red"],
  ])("%s", (_, read, line, verdict) => expect(read(line)).toBe(verdict));
});

test("issues of the pack, each with the weight that its heading gives", () => {
  const reply = PACK_REDTEAM_REPLY.replace("（blocker）", "（blocker / major / minor）").replace(
    "（minor）",
    "（阻断）",
  );
  const review = parsePackRedTeam(reply);
  expect(review.issues.map(({ severity }) => severity)).toEqual(["major", "blocker"]);
  expect(packBlockers(review)[0]?.fix).toBe("阿苦改成作伪证的人");
});

test("what stands below one heading is one issue of the pack", () => {
  const reply =
    "## 问题\n### 问题 1（minor）\n- 问题类型：节奏\n- 问题：对手不在场\n- 为什么：压力断了\n- 怎么改：让他买药";
  expect(parsePackRedTeam(reply).issues).toEqual([
    { problem: "节奏；对手不在场", why: "压力断了", fix: "让他买药", severity: "minor" },
  ]);
});

describe("the premise's red team", () => {
  const scored = (changes: Record<string, string>) => {
    const lines = Object.entries(changes).map(([label, score]) => [
      new RegExp(`- ${label}：\\d`),
      `- ${label}：${score}`,
    ]);
    return lines.reduce<string>(
      (text, [line, changed]) => text.replace(line as RegExp, changed as string),
      PREMISE_REDTEAM_REPLY,
    );
  };

  test("nothing for what a book stands on, and too little in all", () => {
    const review = parsePremiseRedTeam(scored({ 主角主动: "0", 原创性: "-1", 核心机制: "1" }));
    expect(review.blockers).toEqual(["主角主动 0 分", "原创性 0 分", "总分 11/20 低于 14"]);
  });

  test("a point over three lines is one issue, and a half-written review says what it lacks", () => {
    const review = parsePremiseRedTeam(
      "## 结论\n回炉\n## 评分\n- 主角：5 —— 主动\n- 主角主动：0\n## 问题与改法\n1. 问题：太闲；两卷没出场\n   - 为什么：不怕他\n   - 怎么改：让他买药；再封铺\n2. 没有标签的话",
    );
    expect(review.scores).toEqual([{ key: "agency", label: "主角主动", score: 2, reason: "主动" }]);
    expect(review.issues).toEqual([{ problem: "太闲；两卷没出场", why: "不怕他", fix: "让他买药；再封铺" }]);
    expect(review.blockers).toEqual(["总分 2/20 低于 14", "红队结论：回炉"]);
    expect(validatePremiseRedTeam(review)[1]).toMatch(/^红队缺少 9 项评分：一句话故事、对手\/阻力升级、/);
  });
});

test("a revised brief keeps its own sections only, whatever its heading", () => {
  const before = "# 创作要求\n\n## 一句话简介\n医女\n\n## 卖点（情感钩子）\n字迹";
  const reply = `好的。\n${before.replace("要求", "要求 v2").replace("字迹", "**字迹**")}\n\n## 世界规则\n- 不该在这里\n\n## 修改说明\n- 一条`;
  const revision = parsePremiseRevision(reply);
  expect(revision).toEqual({ text: before, changes: ["一条"], hasExplanation: true, filledFields: 2 });
  expect(validatePremiseRevision(before, revision, parsePremiseRedTeam(PREMISE_REDTEAM_REPLY))).toEqual([
    "修订稿与 v1 完全相同：可能没有真正修改。",
    "修改说明只有 1 条，红队提出 2 条问题：可能未逐条回应。",
    "修订稿只填充了 2/11 个创作要求字段。",
  ]);
});

test("a revised pack must not exchange its people", () => {
  const pack = (name: string) => parsePackRevision(`# 人物圣经\n## 主角\n- 姓名/身份：${name}，医女；欲望：翻案`);
  const warnings = (before: string, after: string) => validatePackRevision(pack(after), { bible: pack(before).bible });
  expect(warnings("林青", "林青")).not.toContainEqual(expect.stringContaining("变成"));
  expect(warnings("林青", "白露")).toContain("主角姓名从「林青」变成「白露」：修订不得换主角，请确认。");
});

describe("the opening", () => {
  test("a field without a value doesn't take the next line", () => {
    const plan = parseOpeningPlan(
      OPENING_REPLY.replace("他点的正是那张方子", "").replace("第 1 章为什么", "第1章为什么"),
    );
    expect(plan.whyStay).toBe("想知道字是谁写的");
    expect(validateOpening(plan, parseReaderSimulation(READER_REPLY))).toEqual({
      ok: false,
      warnings: ["第 2 章缺少章末钩子。", "读者可能弃书：连着三章讲药理"],
    });
  });

  test.each([
    ["yes", "yes，想看下去", "想看下去"],
    ["maybe", "- Maybe：看心情", "看心情"],
    ["no", "yes / maybe / no：一句话", "一句话"],
    ["unknown", "会追", "会追"],
  ])("the reader's answer: %s", (willContinue, line, reason) =>
    expect(parseReaderSimulation(`## 会不会追\n${line}`)).toMatchObject({ willContinue, reason }),
  );
});

describe("the editor's order", () => {
  const ranking = (reply: string) => parseEditorRanking(reply, [1, 2, 3]).order;
  test.each([
    ["full-width digits, one left out", "## 推荐顺序\n\n２ ＞ １", [2, 1, 3]],
    ["a polite first line", "以下是 3 个候选的推荐顺序和点评：\n\n## 推荐顺序（3 个候选）\n2 > 1 > 3", [2, 1, 3]],
    ["a numbered list", "## 推荐顺序\n1. 候选 3：第 12 章好\n2. 候选 1\n3. 候选 2", [3, 1, 2]],
    ["a reason that names another", "## 推荐顺序\n1. 候选 3——比候选 2 稳\n2. 候选 1\n3. 候选 2", [3, 1, 2]],
    ["in its line", "推荐顺序：3、1、2\n## 候选 1", [3, 1, 2]],
    ["without a heading", "我选：\n候选 2 > 候选 3", [2, 3, 1]],
    ["a single one is none", "## 推荐顺序\n2\n\n## 候选 1\n- 强项：1 个", []],
  ])("%s", (_, reply, order) => expect(ranking(reply)).toEqual(order));

  test("a note that goes on, and candidates without one", () => {
    const review = parseEditorRanking(
      "推荐顺序：2 > 1\n候选 #2：夜行方\n> 风险：甲案、乙案\n又一案\n- 理由：稳\n候选 7\n- 理由：无",
      [1, 2],
    );
    expect(review.notes).toMatchObject([{ index: 2, risks: ["甲案", "乙案", "又一案"], reason: "稳" }]);
    expect(validateEditorRanking(review, [1, 2])).toEqual(["候选 1 没有评审意见（缺强项/风险/理由）。"]);
  });

  test("an order that names its candidates is no note on the first of them", () => {
    const reply = "## 推荐顺序\n候选 2 > 候选 1\n## 候选 2\n- 风险：甲案\n- 理由：稳";
    expect(parseEditorRanking(reply, [1, 2]).notes).toMatchObject([{ index: 2, reason: "稳" }]);
  });
});

test("an editor's words count without a colon behind their label, and his last word on all is about none", () => {
  const reply =
    "## 推荐顺序\n1 > 2\n## 候选 1\n- 强项\n  - 开局抓人\n  - 总体节奏快\n- 风险 —— 主线松\n- 追问：棺材里是谁？\n总结：先做候选 1。";
  const notes = [{ strengths: ["开局抓人", "总体节奏快"], risks: ["主线松"], question: "棺材里是谁？" }];
  expect(parseEditorRanking(reply, [1, 2]).notes).toMatchObject(notes);
  const inOtherWords = reply.replace("强项", "**优点**：").replace("风险 ——", "**缺点**：").replace("总结", "总评");
  expect(parseEditorRanking(inOtherWords, [1, 2]).notes).toMatchObject(notes);
});

test("an enumeration within a sentence is no list of risks", () => {
  const [note] = parseEditorRanking(
    "## 推荐顺序\n1 > 2\n## 候选 1\n- 风险：写到第二卷，查账、求情、送走会重样",
    [1, 2],
  ).notes;
  expect(note?.risks).toEqual(["写到第二卷，查账、求情、送走会重样"]);
});

test("what a red team says in lines without a label, and of the weight, belongs to its issue", () => {
  const reply =
    "## 问题\n### 问题 1\n- 严重度：blocker\n- 问题：太闲\n两卷没出场\n- 为什么：不怕他\n### 问题 2\n- 问题：太散\n- 级别：minor";
  expect(parsePackRedTeam(reply).issues).toEqual([
    { problem: "太闲；两卷没出场", why: "不怕他", fix: "", severity: "blocker" },
    { problem: "太散", why: "", fix: "", severity: "minor" },
  ]);
});

test("the notes on a revised brief are found a level too low, and outlive its number of chapters", () => {
  const revision = parsePremiseRevision("# 创作要求\n## 计划章数\n约 120 章\n### 修改说明\n1. **添了对手**");
  expect(revision).toMatchObject({ text: "# 创作要求\n## 计划章数\n120", changes: ["添了对手"], hasExplanation: true });
});

test("a doctor's pictures are no part of what he says", () => {
  const items = ["主角主动：✅ 通过——自己去翻", "差异化：⚠️ 存疑——常见", "原创性：❌", "✅ 核心机制：形态清楚"];
  const review = parseGreenlightDoctor(`## 结论\n🟡 黄灯：差一点到绿灯\n## 逐项\n- ${items.join("\n- ")}`);
  expect([review.verdict, review.reason]).toEqual(["yellow", "差一点到绿灯"]);
  expect(review.items.map(({ status, reason }) => [status, reason])).toEqual([
    ["pass", "自己去翻"],
    ["doubt", "常见"],
    ["fail", ""],
    ["pass", "形态清楚"],
  ]);
  expect(review.items[3]?.label).toBe("核心机制");
});

test("a reader's answers may be a labelled line each", () => {
  expect(parseReaderSimulation("- 会不会追：maybe——怕变成药理课\n- 最好奇：谁签的字")).toMatchObject({
    willContinue: "maybe",
    reason: "怕变成药理课",
    curious: "谁签的字",
  });
});

test("all that is said of somebody in a supporting part belongs to him", () => {
  const { supporting } = parseCharacterBible("## 配角\n- 姓名：老秤（药商）；关系：欠她酒钱；也怕她；弧光：肯作证");
  expect(supporting).toMatchObject([
    { name: "老秤", identity: "药商", relationship: "欠她酒钱；也怕她", arc: "肯作证" },
  ]);
});
