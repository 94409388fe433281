import { expect, test } from "vitest";
import { openBookAtWork } from "../../../testing/book-at-work.ts";
import { PAYOFF_REPLY } from "../../../testing/reply-samples/topic-replies.ts";
import type { BookChanges } from "../../../testing/written-book.ts";
import { buildChapterEvidence } from "./chapter-evidence.ts";
import { loadPayoffSources, payoffReportPath, runPayoffCheck } from "./payoff-check.ts";
import { parsePayoffReview, validatePayoffReview } from "./payoff-reply.ts";
import { payoffPrecheck } from "./precheck.ts";
import { extractDevPackPromises, selectPromises } from "./promises.ts";

const beats = Array.from({ length: 12 }, (_, at) => `第 ${at + 1} 章：目标：第 ${at + 1} 步`);
const PACK = `# 选题开发：《夜行方》

## 1. 市场定位
- 读者承诺（一句话）：一句话：每三章破一案

## 2. 故事引擎
- 金手指 / 核心机制：能力：看方子；代价：无
- 对手与升级：

### 2.1 人物圣经
- 主角：林青（医女）；欲望：查清死因；弧光：学会信人；声音：短
- 对手：赵无极（院判）；升级：封铺；换尸格；毒方
- 配角：欲望：发财

## 4. 世界规则
- 规则：方子留底三年

## 5. 结构处方
- 黄金三章：收信；封铺；验方

### 5.1 前 12 章节拍
${beats.join("\n")}

### 6.1 开篇验证
第 3 章：目标：兑现
- 第 3 章兑现了什么承诺：破了第一案
`;

test("the promises of a pack, each once and under its name", () => {
  const promises = extractDevPackPromises(PACK);
  expect(promises.filter(({ chapter }) => !chapter).map(({ label, text }) => `${label}｜${text}`)).toEqual([
    "读者承诺｜每三章破一案",
    "核心机制｜看方子；代价：无",
    "黄金三章｜收信；封铺；验方",
    "第 3 章兑现承诺｜破了第一案",
    "主角弧光｜主角 林青；弧光：学会信人",
    "对手升级｜对手 赵无极；升级：封铺；换尸格；毒方",
    "世界规则 1｜规则：方子留底三年",
  ]);
  const selected = selectPromises(promises, 3).map(({ label }) => label);
  expect(selected.slice(0, 6)).toEqual([
    "第 3 章兑现承诺",
    "黄金三章",
    "第 1 章节拍",
    "第 2 章节拍",
    "第 3 章节拍",
    "主角弧光",
  ]);
  expect(selectPromises(promises, 12)).toHaveLength(16);
});

const ids = ["aaaaaaaa", "bbbbbbbb", "cccccccc", "dddddddd", "eeeeeeee", "ffffffff"];
const heading = (at: number) => `### 第${at + 1}章 甲 <!-- cid:${ids[at]} -->\n\n梗概\n`;
const FILES: BookChanges = {
  "outline.md": `# 书\n\n## 第一卷 起\n\n${[0, 1, 2, 3, 4].map(heading).join("\n")}\n## 第二卷\n\n${heading(5)}`,
  "chapters/001-开端.md": "<!-- cid:aaaaaaaa -->\n林青收到一封信。\n",
  // Left by an older outline.
  "chapters/001-旧稿.md": "<!-- cid:zzzzzzzz -->\n赵无极来了。\n",
  "chapters/002-追兵.md": "<!-- cid:bbbbbbbb -->\n铺子被封。\n",
  "chapters/003-翻墙.md": "<!-- cid:cccccccc -->\n方子是真的。\n",
  "chapters/006-第二卷.md": "<!-- cid:ffffffff -->\n赵无极认了。\n",
  "materials/选题开发.md": PACK,
};

async function check(files: BookChanges, reply: string) {
  const book = await openBookAtWork({ files: { ...FILES, ...files }, replies: [reply] });
  const input = { project: book.project, title: "夜行方", date: "2026-03-01", signal: new AbortController().signal };
  return { ...book, result: await runPayoffCheck(book.context, input) };
}

test("the first volume against its pack", async () => {
  const reply = PAYOFF_REPLY.replace("判定：部分兑现", "判定：未兑现")
    .replace("状态：部分兑现", "状态：没有兑现")
    .replace("- 怎么补：不用补", "触发词：他");
  const { result, requests } = await check({}, reply);
  const user: string = requests[0]?.body.messages[1].content;
  expect(user).toContain(
    [
      "- 第一卷计划 5 章，已写 3 章",
      "- 未写章节：4、5",
      "- 人物出场：1/2（未出场：赵无极）",
      "- 前 12 章节拍到位：3/5",
      "- 人物圣经里 1 个角色在已写正文中没出现：确认是否需要补出场。",
      "- 第一卷还差 2 章没写：后面的承诺无法核对。",
    ].join("\n"),
  );
  expect(user).not.toContain("第 4 章节拍");
  if (!result.ok) expect.fail(result.error);
  expect(result.review).toMatchObject({ verdict: "drift", counts: { kept: 1, partial: 0, missed: 2 } });
  expect(result.report).toMatch(/^分类：兑现核对\n\n# 兑现核对：《夜行方》\n\n> 2026-03-01 · 第一卷 起 · 已写 3\/5 章/);
  expect(result.report).toContain("- 未写章节：第 4 章、第 5 章\n");
  expect(result.report).toContain("\n  触发词：他\n");
  expect(payoffReportPath("雨夜")).toBe("雨夜/materials/兑现核对.md");
});

test.each([
  ["no pack", { "materials/选题开发.md": undefined }, "还没有落盘的选题开发包（先在阶段 2「存入素材箱」）。"],
  [
    "no plan",
    { "outline.md": `# 书\n\n## 第一卷\n\n## 第二卷\n\n${heading(0)}` },
    "大纲里还没有第一卷的章节，先规划大纲。",
  ],
  [
    "no promise",
    { "materials/选题开发.md": "# 选题开发" },
    "开发包里没有能在已写章节范围内核对的承诺：先补开发包或写完第一卷。",
  ],
])("nothing to check, and nothing is asked: %s", async (_, files, error) => {
  const { result, requests } = await check(files, "");
  expect(result).toEqual({ ok: false, error, text: "" });
  expect(requests).toEqual([]);
});

test("a name counts however it is set, and chapters of other volumes stay closed", async () => {
  const { store, project } = await openBookAtWork({ files: FILES });
  const before = store.calls.length;
  const sources = await loadPayoffSources(project);
  expect(sources.written.map(({ index, text }) => [index, text.trim()])).toEqual([
    [1, "林青收到一封信。"],
    [2, "铺子被封。"],
    [3, "方子是真的。"],
  ]);
  const opened = store.calls.slice(before).filter(({ operation }) => operation.startsWith("read"));
  const paths = opened.map(({ path }) => path).join();
  expect([paths.includes("003-翻墙.md"), paths.includes("006-第二卷.md")]).toEqual([true, false]);
  const named = (text: string) =>
    payoffPrecheck({ ...sources, written: [{ index: 1, title: "", text }] }).absentCharacters;
  expect(named("「赵——无极！」他喊，林\n青没有应。")).toEqual([]);
  expect(named("赵家的无极剑。")).toEqual(["林青", "赵无极"]);
});

test("excerpts of a long volume keep its two ends, and of a chapter mostly its end", () => {
  const chapters = (count: number, text: string) =>
    Array.from({ length: count }, (_, at) => ({ index: at + 1, title: "甲", text }));
  const long = buildChapterEvidence(chapters(80, "字".repeat(1000)));
  expect(long).toMatchObject({ chapters: 66, skipped: 14 });
  expect(long.text).toMatch(/^（中间 14 章未取节选/);
  expect(long.text).toContain("### 第 33 章 甲\n");
  expect(long.text).not.toContain("### 第 34 章 甲\n");
  const [block = ""] = buildChapterEvidence(chapters(10, `头${"字".repeat(998)}尾`)).text.split("\n\n");
  expect(block.split("…（中略）…").map((part) => part.length)).toEqual(["### 第 1 章 甲\n".length + 245, 455]);
});

test.each([
  ["已兑现", "kept"],
  ["没问题，兑现了", "kept"],
  ["没有兑现", "missed"],
  ["尚未完全兑现", "missed"],
  ["改承诺", "missed"],
  ["部分兑现", "partial"],
  ["已兑现 / 部分兑现 / 未兑现 / 无法判断", "unknown"],
])("the state of a promise: %s", (text, status) => {
  const review = parsePayoffReview(`### 承诺\n- 状态：${text}`);
  expect(review.items[0]?.status).toBe(status);
  expect(validatePayoffReview(review)).toContain("核对结果解析不完整：已保留原文，可按原文手动判断。");
});

test("a promise keeps its name without the marks around it", () => {
  expect(parsePayoffReview("### 1. [黄金三章] ✅\n- 状态：已兑现").items[0]?.label).toBe("黄金三章");
});

test.each(["1. ", "- ", "① "])("what to mend first is a list, whatever its marks: %j", (mark) => {
  const review = parsePayoffReview(`## 最该补的三件事\n${mark}让药铺重开\n  - 第 4 章就写\n${mark}交出方子`);
  expect(review.priorities).toEqual(["让药铺重开", "交出方子"]);
});
