import { expect, test } from "vitest";
import { saveProjectMeta } from "../../../src/platform/book/project-meta.ts";
import { saveGeneratedChapter } from "../../../src/platform/book/save-chapter.ts";
import { openBookAtWork } from "../../../testing/book-at-work.ts";
import { BOOK } from "../../../testing/written-book.ts";
import { parseReviewDoc } from "../../project/review/review-document.ts";
import { clearReviewChapter } from "./clear-review.ts";
import { diagnoseChapter, reviewChapter } from "./review-run.ts";

const idle = () => false;
const remark = (title: string, quote: string, dimension = "节奏与信息密度") =>
  `### ${title}\n- 类型：章节体检\n- 维度：${dimension}\n- 严重度：高\n- 引文：${quote}\n- 问题：慢\n- 建议：删`;
const issuesOf = (report = "") =>
  Object.fromEntries(parseReviewDoc(report).map(({ index, issues }) => [index, issues.map(({ title }) => title)]));

test("a chapter without faults is done with until its text changes", async () => {
  const book = await openBookAtWork({ replies: ["### 无问题"], answers: ["accept"] });
  expect(await diagnoseChapter(book.context, idle, "pacing", { chapterIndex: 1 })).toBe(true);
  expect(book.told()).toEqual(["节奏体检完成：1 章没有发现问题，已写入 review.md。检查中心可查看。"]);
  expect(issuesOf(book.read("review.md"))).toEqual({ 1: [] });
  expect(book.read("review.md")).toContain("没有发现问题。");

  book.author.expect("节奏体检（节奏与钩子）", undefined);
  await reviewChapter(book.context, idle);
  expect(book.author.questions.at(-1)).toMatchObject({
    text: "选择要做节奏体检的章节（可多选）",
    choices: [
      "全部已写章（仅重检内容有变化的 2 章，其余 1 章跳过）",
      "全部已写章（强制重检 3 章）",
      "第1章 开端（林舟进城。）",
      "第2章 追兵（城门落锁。）",
      "第3章 翻墙（翻墙而出。）",
    ],
  });
  expect(book.requests).toHaveLength(1);
});

test("what the author writes while a model reads counts as unread", async () => {
  const book = await openBookAtWork({ replies: ["无问题"] });
  book.author.expect(async () => {
    await saveGeneratedChapter(book.project, 1, "开端", "新的正文");
    return "accept";
  }, undefined);
  await diagnoseChapter(book.context, idle, "pacing", { chapterIndex: 1 });
  await diagnoseChapter(book.context, idle, "pacing");
  expect(book.author.questions.at(-1)?.choices?.[0]).toBe("全部已写章（3 章）");
});

test("made-up quotes are dropped, and what is no report never reaches the report", async () => {
  const chat = "#### 印象\n主角没有明显的问题意识。";
  const replies = [
    `${remark("开头太慢", "正文二")}\n\n${remark("结尾太平", "他笑了。")}\n\n## 总评\n- 问题：不错`,
    chat,
  ];
  const book = await openBookAtWork({ replies, answers: ["accept"] });
  await diagnoseChapter(book.context, idle, "pacing", { chapterId: "bbbbbbbb" });
  expect(book.told()[0]).toBe(
    "第2章有 1 条意见的引文在正文中定位不到（疑似编造），已丢弃：「结尾太平」；其余 1 条照常写入报告。",
  );
  const report = book.read("review.md");
  expect(parseReviewDoc(report ?? "")).toMatchObject([{ index: 2, issues: [{ title: "开头太慢", problem: "慢" }] }]);

  await diagnoseChapter(book.context, idle, "pacing", { chapterId: "bbbbbbbb" });
  const [kept = ""] = book.leftovers();
  expect(book.read(kept)).toBe(chat);
  expect(book.told().slice(-2)).toEqual([
    `第2章的节奏体检结果没有解析出任何意见，也没有明确「无问题」表态（疑似闲聊或拒答），未写入报告；原样保存到 雨夜/${kept}。`,
    "本次节奏体检没有产出可用的意见，报告未改动。",
  ]);
  expect(book.read("review.md")).toBe(report);
});

test.each([
  ["cut off", { text: remark("慢", ""), finishReason: "length" }, "被输出上限截断"],
  ["another dimension", remark("慢", "", "文笔"), "不符合约定格式（「慢」的维度「文笔」不在约定维度表里）"],
  ["only made-up quotes", remark("慢", "他笑了。"), "所有意见的引文都在正文中定位不到（疑似编造）"],
])("a refused review is kept in a file: %s", async (_, reply, reason) => {
  const settings = { autoContinueOnTruncate: false };
  const book = await openBookAtWork({ replies: [reply], settings });
  expect(await diagnoseChapter(book.context, idle, "pacing", { chapterIndex: 1 })).toBe(false);
  expect(book.told()[0]).toBe(`第1章的节奏体检结果${reason}，未写入报告；原样保存到 雨夜/${book.leftovers()[0]}。`);
});

const oldReport = `# 体检报告

## 第1章 开端
<!-- cid:aaaaaaaa -->

### 手臂回来了
- 类型：一致性体检
- 维度：人设
- 严重度：高
- 问题：设定里他只有一只手

### 开头太慢
- 类型：章节体检
- 维度：开篇钩子
- 严重度：中
- 问题：慢

### 人名写法疑似不一致：林州
- 类型：一致性体检
- 维度：人设
- 严重度：中
- 引文：林州
- 问题：写错
- 来源：本地规则
`;

test.each([
  ["pacing", ["手臂回来了", "人名写法疑似不一致：林州"]],
  ["full", ["人名写法疑似不一致：林州"]],
] as const)("a %s review replaces only what it looked for", async (mode, kept) => {
  const book = await openBookAtWork({
    files: { "review.md": oldReport },
    replies: [remark("节奏断了", "正文一")],
    answers: ["accept"],
  });
  await diagnoseChapter(book.context, idle, mode, { chapterIndex: 1 });
  expect(issuesOf(book.read("review.md"))).toEqual({ 1: ["节奏断了", ...kept] });
});

test("several chapters stand in one comparison, and one without credit ends the run", async () => {
  const replies = [remark("慢", "正文一"), { status: 401 }, remark("平", "正文三")];
  const book = await openBookAtWork({ replies, answers: [["全部已写章（3 章）"], "accept"] });
  await diagnoseChapter(book.context, idle, "pacing");
  expect(book.requests).toHaveLength(2);
  expect(issuesOf(book.read("review.md"))).toEqual({ 1: ["慢"] });
  expect(book.told().slice(1)).toEqual([
    "本次节奏体检只完成 1/3 章，其余章节的报告条目保持不变。",
    "节奏体检完成：1 章共 1 条意见，已写入 review.md。检查中心可查看。",
  ]);
  expect(book.leftovers()).toEqual([]);
});

test("a version that doesn't come leaves the last one to decide on", async () => {
  const replies = [remark("慢", "正文一"), { status: 400 }];
  const book = await openBookAtWork({ replies, answers: ["regenerate", "reject"] });
  expect(await diagnoseChapter(book.context, idle, "pacing", { chapterIndex: 1 })).toBe(false);
  expect(book.author.questions.map(({ diff }) => diff?.modified.includes("### 慢"))).toEqual([true, true]);
  expect(book.told().at(-1)).toBe("已放弃本次体检结果，报告保持不变。");
  expect(book.read("review.md")).toBeUndefined();
});

test("a story bible too long for the request gives way to the chapter, not the chapter to it", async () => {
  const people = Array.from({ length: 120 }, (_, i) => `## 路人${i}号\n${"他有一身来历。".repeat(20)}\n`).join("\n");
  const text = `沈清推开门。${"雨还在下。".repeat(300)}`;
  const book = await openBookAtWork({
    files: {
      "characters.md": `# 人物设定\n\n## 林舟\n守夜人。\n\n## 沈清\n只有一只手。\n\n${people}`,
      "chapters/002-追兵.md": `<!-- cid:bbbbbbbb -->\n${text}\n`,
      "state.md": "## 林舟\n- 位置：城外\n",
    },
    replies: ["无问题", "无问题"],
    answers: ["accept", "accept"],
    settings: { contextTokenBudget: 8000 },
  });
  await diagnoseChapter(book.context, idle, "full", { chapterIndex: 2 });
  const [system, user] = book.requests[0]?.body.messages.map(({ content }: { content: string }) => content) ?? [];
  expect(user).toContain(text);
  expect(user).toContain("### 沈清\n只有一只手。");
  expect(system).toContain("## 林舟\n守夜人。");
  expect(system + user).not.toContain("路人7号");
  expect(user).not.toContain("城外");
  // The last chapter is where the ledger of people stands.
  await diagnoseChapter(book.context, idle, "full", { chapterIndex: 3 });
  expect(book.requests[1]?.body.messages[1].content).toContain("- 林舟：位置 城外");
});

test("a chapter that has no room at all is read as far as it goes, and the reader is told so", async () => {
  const text = "雨还在下。".repeat(900);
  const book = await openBookAtWork({
    files: { "chapters/001-开端.md": text },
    replies: [remark("平", "雨还在下。")],
    answers: ["accept"],
    settings: { contextTokenBudget: 3000 },
  });
  await diagnoseChapter(book.context, idle, "pacing", { chapterIndex: 1 });
  const read = /本次只体检了前 (\d+)\/4500 字。/.exec(book.told()[0] ?? "")?.[1];
  expect(Number(read)).toBeGreaterThan(800);
  expect(book.requests[0]?.body.messages[1].content).toContain(`只保留前 ${read} 字，全文 4500 字。`);
});

test.each([
  ["a batch runs", () => true, {}, "批量生成进行中，请等批量结束或先停止批量，再做章节体检。"],
  ["an unwritten chapter", idle, { chapterIndex: 4 }, "第4章还没有正文，先写正文再体检。"],
  [
    "a chapter that is gone",
    idle,
    { chapterId: "zzzzzzzz" },
    "找不到该章节（可能已被删除或合并），请刷新工作台后重试。",
  ],
])("no review: %s", async (_, isBatchRunning, chapter, told) => {
  const outline = "# 雨夜\n\n## 第一卷 起\n\n### 第1章 开端 <!-- cid:aaaaaaaa -->\n\n### 甲\n\n### 乙\n\n### 丙\n";
  const book = await openBookAtWork({ files: { "outline.md": outline } });
  expect(await diagnoseChapter(book.context, isBatchRunning, "full", chapter)).toBe(false);
  expect(book.told()).toEqual([told]);
});

test("a chapter typed into the outline by hand isn't taken for the one whose file has its number", async () => {
  const outline = "# 雨夜\n\n### 开端 <!-- cid:aaaaaaaa -->\n\n### 夜宿\n\n### 追兵 <!-- cid:bbbbbbbb -->\n";
  const book = await openBookAtWork({ files: { "outline.md": outline } });
  await diagnoseChapter(book.context, idle, "pacing", { chapterIndex: 2 });
  expect(book.told()).toEqual(["第2章还没有正文，先写正文再体检。"]);
});

test("after a chapter was typed into the outline, every finding still stands with its own chapter", async () => {
  const book = await openBookAtWork({
    files: {
      "outline.md": BOOK["outline.md"].replace("### 第2章", "### 夜宿\n\n### 第2章"),
      "review.md": `## 第2章 追兵\n${remark("旧二", "正文二")}\n\n## 第3章 翻墙\n${remark("旧三", "正文三")}\n`,
    },
    replies: [remark("新二", "正文二")],
    answers: ["继续", "accept"],
  });
  await diagnoseChapter(book.context, idle, "pacing", { chapterId: "bbbbbbbb" });
  expect(issuesOf(book.read("review.md"))).toEqual({ 3: ["新二"], 4: ["旧三"] });
});

test.each([
  ["as reviews write them", oldReport],
  ["as the author writes them, without the chapter's id", oldReport.replace("<!-- cid:aaaaaaaa -->\n", "")],
])("clearing a chapter's findings also forgets which of them were dismissed: %s", async (_, report) => {
  const book = await openBookAtWork({ files: { "review.md": report }, answers: ["accept"] });
  const ignoredIssues = ["health:1:人设:abc123", "health:12:人设:abc123"];
  await saveProjectMeta(book.project, { ...book.project.meta, ignoredIssues });
  await clearReviewChapter(book.context, { chapterId: "aaaaaaaa" });
  expect(issuesOf(book.read("review.md"))).toEqual({});
  expect(book.project.meta.ignoredIssues).toEqual(["health:12:人设:abc123"]);
  expect(book.told()).toEqual(["已清除第1章的 3 条体检意见。"]);
  await clearReviewChapter(book.context, { chapterIndex: 1 });
  expect(book.told().at(-1)).toBe("该章在体检报告里没有条目，无需清除。");
});

test("a chapter that was moved in the outline's text is cleared of its own findings", async () => {
  const report = `## 第1章 开端\n<!-- cid:aaaaaaaa -->\n${remark("旧一", "正文一")}\n\n## 第2章 追兵\n<!-- cid:bbbbbbbb -->\n${remark("旧二", "正文二")}\n`;
  const outline = "# 雨夜\n\n### 追兵 <!-- cid:bbbbbbbb -->\n\n### 开端 <!-- cid:aaaaaaaa -->\n";
  const book = await openBookAtWork({ files: { "outline.md": outline, "review.md": report }, answers: ["accept"] });
  await clearReviewChapter(book.context, { chapterId: "bbbbbbbb" });
  expect(issuesOf(book.read("review.md"))).toEqual({ 1: ["旧一"] });
});
