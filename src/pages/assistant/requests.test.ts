import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { isTaskLockHeld, releaseTaskLock, tryAcquireTaskLock } from "../../../core/ai/task-lock.ts";
import { premiseTemplate } from "../../../core/project/bible/premise.ts";
import { SYNOPSIS_PLACEHOLDERS, storylineTemplate } from "../../../core/project/bible/storyline.ts";
import { type ScriptedProvider, startScriptedProvider } from "../../../testing/scripted-provider.ts";
import { createTestContext } from "../../../testing/test-context.ts";
import { bookFiles, ROOT } from "../../../testing/written-book.ts";
import type { HistoryTurn } from "./conversation.ts";
import { answerBookQuestion, listAssistantChapters, runAssistantBranches, runAssistantReview } from "./requests.ts";

let provider: ScriptedProvider;
beforeAll(async () => {
  provider = await startScriptedProvider();
});
afterAll(() => provider.dispose());

async function openBook(files = bookFiles(), { withKey = true, answers = [] as (string | undefined)[] } = {}) {
  provider.requests.length = 0;
  const device = await createTestContext({
    files,
    projectRoot: ROOT,
    answers,
    settings: { baseUrl: provider.baseUrl },
    secrets: withKey ? { "novel.apiKey.deepseek": "sk-0123456789" } : {},
    fetch,
  });
  const sent = () => provider.requests.at(-1)?.body.messages[1].content as string;
  return { ...device, sent };
}

const outlineOf = (count: number) =>
  [
    "# 雨夜",
    "",
    "## 第一卷",
    "",
    ...Array.from({ length: count }, (_, at) => `### 第${at + 1}章 夜路${at + 1}\n\n走第${at + 1}程。\n`),
  ].join("\n");
const chapterFiles = (count: number, text: string) =>
  Object.fromEntries(
    Array.from({ length: count }, (_, at) => [`chapters/${String(at + 1).padStart(3, "0")}-夜路.md`, text]),
  );
const NO_CHAPTERS = {
  "chapters/001-开端.md": undefined,
  "chapters/002-追兵.md": undefined,
  "chapters/003-翻墙.md": undefined,
};

test("an answer names its sources, opens them where the word stands, and says what it cost", async () => {
  const { context, store } = await openBook();
  provider.answer([{ text: "埋在第三章[3]。", usage: { prompt: 1200, completion: 350 } }]);
  const answer = await answerBookQuestion(context, ROOT, "玉佩在谁手里？");
  expect(answer.sources.map(({ index, label }) => `${index} ${label}`)).toEqual([
    "1 前情提要（逐章）",
    "2 大纲",
    "3 伏笔台账",
  ]);
  expect(answer.sources[2]).toMatchObject({
    line: 0,
    character: 6,
    length: 2,
    needle: "玉佩",
    lineText: "## 伏笔：玉佩",
  });
  expect(answer).toMatchObject({ terms: ["玉佩", "手里"], termMisses: ["手里"], aborted: false });
  expect(answer.costNote).toBe("本轮输入 1.2k token · 输出 350 字，约 ¥0.0011");
  expect(store.text(`${ROOT}/.novel/usage.json`)).toContain("创作助手");
});

test("what the author has written of a document is sent, and not what its template says of the rest", async () => {
  const synopsis = storylineTemplate().replace(SYNOPSIS_PLACEHOLDERS.ending, "最后一盏灯留给了师父。");
  const { context, sent } = await openBook(
    bookFiles({ "synopsis.md": synopsis, "premise.md": premiseTemplate({ summary: "修灯人的故事" }) }),
  );
  provider.answer(["留着。"]);
  const { sources } = await answerBookQuestion(context, ROOT, "结局是什么？");
  expect(sent()).toContain("## 结局\n\n最后一盏灯留给了师父。");
  expect(sent()).toContain("修灯人的故事");
  expect(sent()).not.toMatch(/（用一句话讲清|（主角的姓名|本文件是/);
  expect(sources.find(({ label }) => label === "故事主线")?.snippet).toBe("最后一盏灯留给了师父。");
});

test("in a long book the latest chapters speak, and the outline goes on where the story stands", async () => {
  const recap = Array.from({ length: 30 }, (_, at) => `## 第${at + 1}章 夜路 ★\n\n走了第${at + 1}程。\n`).join("\n");
  const long = {
    "outline.md": outlineOf(300),
    "recap.md": recap,
    ...NO_CHAPTERS,
    ...chapterFiles(30, "玉佩在林舟手里。"),
  };
  const { context, sent } = await openBook(bookFiles(long));
  provider.answer(["在林舟手里。"]);
  const { sources } = await answerBookQuestion(context, ROOT, "玉佩在谁手里？");
  expect(
    sources.flatMap(({ group, target }) => (group === "chapter" && target.kind === "chapter" ? target.index : [])),
  ).toEqual([30, 29, 28, 27]);
  expect(sent()).toContain("### 第31章 夜路31\n\n走第31程。");
  expect(sent()).not.toContain("### 第1章 ");
});

test.each([
  ["玉佩在谁手里？", "玉佩给了周九。"],
  ["林舟把玉佩给了谁？", "玉佩给了周九。"],
  ["林舟怕什么？", "林舟也怕黑。"],
])(
  "of a book that is full of a question's other words, the line that answers it is sent: %s",
  async (question, line) => {
    const everywhere = chapterFiles(30, "林舟把刀握在手里。\n".repeat(20));
    const { context, sent } = await openBook(
      bookFiles({
        ...NO_CHAPTERS,
        ...everywhere,
        "characters.md": "# 人物设定\n\n## 林舟\n守夜人。\n",
        "chapters/011-夜路.md": `${everywhere["chapters/011-夜路.md"]}${line}`,
        "foreshadowing.md": undefined,
      }),
    );
    provider.answer(["写在第十一章。"]);
    const { sources } = await answerBookQuestion(context, ROOT, question);
    expect(sent()).toContain(`第 21 行：${line}`);
    expect(sources.find(({ group }) => group === "chapter")?.line).toBe(20);
  },
);

test("who is asked about has his own card in the request, however many speak of him", async () => {
  const card = (name: string) => `## ${name}\n\n- 身份：${"认得沈清。".repeat(40)}\n`;
  const cards = ["# 人物设定", "", ...Array.from({ length: 39 }, (_, at) => card(`路人${at}`)), card("沈清")].join(
    "\n",
  );
  const states = Array.from({ length: 300 }, (_, at) => `## 路人${at}\n- 位置：${"远方".repeat(8)}\n`).join("\n");
  const { context, sent } = await openBook(
    bookFiles({ "characters.md": cards, "state.md": `${states}\n## 沈清\n- 位置：渡口\n` }),
  );
  provider.answer(["沈清是渡口的人。"]);
  await answerBookQuestion(context, ROOT, "沈清是谁？");
  expect(sent()).toContain("## 沈清\n\n- 身份");
  expect(sent()).toContain("## 沈清\n- 位置：渡口");
});

test("the book is searched for the name of its hero, not for the word", async () => {
  const characters = "# 人物设定\n\n## 主角\n\n- 姓名：林舟\n\n## 主要配角\n\n- 姓名：沈清\n\n- 姓名：林青\n";
  const { context } = await openBook(
    bookFiles({ "characters.md": characters, "chapters/002-追兵.md": "林舟在渡口。" }),
  );
  provider.answer(["在渡口[5]。"]);
  const answer = await answerBookQuestion(context, ROOT, "主角现在在哪？");
  expect([answer.terms, answer.termMisses]).toEqual([["林舟"], []]);
});

test("of what a long book names everywhere, the latest is told", async () => {
  const event = (at: number) => `## 旧事${at}\n- 章：${at}\n- 事件：玉佩换了主人，第${at}回。\n`;
  const clue = (at: number) => `## 伏笔：玉佩${at}\n- 状态：${at % 2 ? "回收" : "埋设"}\n- 埋设章：${at}\n`;
  const all = (line: (at: number) => string) => Array.from({ length: 400 }, (_, at) => line(at + 1)).join("\n");
  const { context, sent } = await openBook(bookFiles({ "timeline.md": all(event), "foreshadowing.md": all(clue) }));
  provider.answer(["第400回。"]);
  await answerBookQuestion(context, ROOT, "玉佩在谁手里？");
  expect(sent()).toMatch(/第399回。\n\n## 旧事400/);
  expect(sent()).toContain("## 伏笔：玉佩400");
  expect(sent()).not.toMatch(/## 伏笔：玉佩(?:1|399)\n/);
});

test("open clues come before settled ones when there is no room for all", async () => {
  const clue = (at: number) =>
    `## 伏笔：旧物${at}\n- 状态：${at === 900 ? "埋设" : "回收"}\n- 埋设章：1\n- 内容：${"旧".repeat(20)}\n`;
  const ledger = Array.from({ length: 1000 }, (_, at) => clue(at)).join("\n");
  const { context, sent } = await openBook(bookFiles({ "foreshadowing.md": ledger }));
  provider.answer(["旧物900。"]);
  await answerBookQuestion(context, ROOT, "有哪些伏笔还没回收？");
  expect(sent()).toContain("「旧物900」");
});

test("what the assistant guessed before is no source, nor is its guess for another book's report", async () => {
  const materials = { "materials/剧情推演.md": "分类：剧情推演\n\n林青叛变。\n", "materials/林青.md": "林青守灯。\n" };
  const { context } = await openBook(bookFiles(materials));
  provider.answer(["林青守灯。"]);
  const { sources } = await answerBookQuestion(context, ROOT, "林青在哪？");
  expect(sources.map(({ label }) => label)).toContain("林青");
  expect(sources.map(({ label }) => label)).not.toContain("剧情推演");
});

test("a material without line breaks doesn't fill the conversation", async () => {
  const { context } = await openBook(
    bookFiles({ "materials/灯市.md": `${"远".repeat(5000)}当铺${"近".repeat(5000)}` }),
  );
  provider.answer(["在灯市。"]);
  const { sources } = await answerBookQuestion(context, ROOT, "「当铺」在哪？");
  const { lineText = "" } = sources.find(({ label }) => label === "灯市") ?? {};
  expect([lineText.length, lineText.includes("远当铺近")]).toEqual([300, true]);
});

test("a passage opens at its own place, with the rest of the search about the earlier question", async () => {
  const { context, sent } = await openBook(bookFiles({ "chapters/002-追兵.md": "第一行。\n\n他接着说玉佩。\n" }));
  provider.answer(["好。"]);
  const attachment = { label: "第 2 章 · 追兵 · 圈选片段", text: "说玉佩", chapter: { index: 2, id: "" } };
  const { sources, terms } = await answerBookQuestion(context, ROOT, "接着说", { attachment, about: "玉佩？" });
  expect(terms).toEqual(["玉佩"]);
  expect(sources[0]).toMatchObject({ index: 1, line: 2, character: 3, length: 3, needle: "说玉佩" });
  expect(sent()).toContain("[1] 第 2 章 · 追兵 · 圈选片段（正文）\n说玉佩");
});

test("whoever asks about a passage gets what the book has on it, and not the passage again", async () => {
  const passage = "他把铜钥匙压在桌角。";
  const { context, sent } = await openBook(
    bookFiles({
      "chapters/001-开端.md": "雨下了一夜。\n\n铜钥匙是老门房给的。",
      "chapters/002-追兵.md": `${passage}\n\n桌角缺了一块。`,
    }),
  );
  provider.answer(["老门房。"]);
  const attachment = { label: "圈选片段", text: passage, excerpt: passage, chapter: { index: 2, id: "" } };
  await answerBookQuestion(context, ROOT, "这是谁给的？", { attachment });
  expect(sent().split(passage)).toHaveLength(2);
  expect(sent()).toContain("铜钥匙是老门房给的。");
});

test("question words alone search for nothing, unless something was said before", async () => {
  const { context } = await openBook(bookFiles({ "chapters/002-追兵.md": "现在怎么样了？\n\n渡口的船沉了。" }));
  const chaptersFor = async (history: HistoryTurn[]) => {
    provider.answer(["沉了。"]);
    const { sources } = await answerBookQuestion(context, ROOT, "现在怎么样了？", { history });
    return sources.flatMap(({ group, needle }) => (group === "chapter" ? needle : []));
  };
  expect(await chaptersFor([])).toEqual([]);
  const before: HistoryTurn[] = [
    { role: "user", text: "渡口有船吗？" },
    { role: "assistant", text: "有一条[2]。" },
  ];
  expect(await chaptersFor(before)).toEqual(["渡口"]);
});

test("in fan fiction, what the book changes is told before what happens in its source work", async () => {
  const section = (title: string, text: string) => `## ${title}\n\n${text}\n`;
  const archive = [
    section("原著名称", "- 名称：旧城记"),
    section("原作关键事件", "- 断桥：沈清死在桥上。\n".repeat(200)),
    section("原作红线", "- 红线：沈清不入官场"),
    section("改编说明", "- 偏离：沈清没有死"),
  ].join("\n");
  const { context, sent } = await openBook(bookFiles({ "fandom.md": archive }));
  provider.answer(["没有死。"]);
  await answerBookQuestion(context, ROOT, "沈清后来怎么样了？");
  expect(sent()).toMatch(/原作档案（设定）\n## 改编说明\n\n- 偏离：沈清没有死\n\n## 原作红线\n[\s\S]*沈清死在桥上/);
});

test("a book that says nothing yet is answered without a key", async () => {
  const empty = bookFiles({
    ...NO_CHAPTERS,
    "outline.md": undefined,
    "recap.md": undefined,
    "foreshadowing.md": undefined,
  });
  const { context } = await openBook(empty, { withKey: false });
  const answer = await answerBookQuestion(context, ROOT, "谁？");
  expect(answer).toMatchObject({
    noSources: true,
    costNote: "",
    text: expect.stringMatching(/^《雨夜》还没有可用的设定或正文。/),
  });
  await expect(runAssistantBranches(context, ROOT, "")).rejects.toThrow(
    "这本书还没有可用的设定或正文，先写一点再推演/评审。",
  );
  await expect(runAssistantReview(context, ROOT, { index: 1 })).rejects.toThrow("这一章没有正文，先写一点再评审。");
});

test("whoever leaves while the book is searched is asked for no key and pays nothing", async () => {
  const { context, store } = await openBook(undefined, { withKey: false });
  const left = new AbortController();
  store.beforeCall = () => left.abort();
  const answer = await answerBookQuestion(context, ROOT, "玉佩？", { signal: left.signal });
  expect(answer).toMatchObject({ aborted: true, text: "", costNote: "" });
  expect(provider.requests).toEqual([]);
  expect(store.text(`${ROOT}/.novel/usage.json`)).toBeUndefined();
});

test("a stopped answer keeps what had come, and is paid for", async () => {
  const { context, store } = await openBook();
  const stop = new AbortController();
  provider.answer([{ text: "埋在第三章。".repeat(9), cuts: [250], pauseMs: 100, ending: "silence" }]);
  const onDelta = vi.fn(() => stop.abort());
  const answer = await answerBookQuestion(context, ROOT, "玉佩？", { signal: stop.signal, onDelta });
  expect(answer).toMatchObject({
    aborted: true,
    text: expect.stringMatching(/^埋在/),
    costNote: expect.stringContaining("约 ¥"),
  });
  expect(store.text(`${ROOT}/.novel/usage.json`)).toContain("创作助手（中断）");
  expect(isTaskLockHeld()).toBe(false);
});

test.each([
  [
    "an empty answer was paid for",
    { text: " ", usage: { prompt: 900, completion: 1 } },
    "这次没有生成内容，请重试。",
    true,
  ],
  ["a refusal was not", { status: 402 }, "账户余额不足（402），请充值后重试", false],
])("failures: %s", async (_, reply, message, isBooked) => {
  const { context, store } = await openBook();
  provider.answer([reply]);
  await expect(answerBookQuestion(context, ROOT, "玉佩？")).rejects.toThrow(message);
  expect(store.text(`${ROOT}/.novel/usage.json`) !== undefined).toBe(isBooked);
  expect(isTaskLockHeld()).toBe(false);
});

test("while another task runs nothing is asked", async () => {
  const { context } = await openBook();
  tryAcquireTaskLock();
  try {
    await expect(answerBookQuestion(context, ROOT, "玉佩？")).rejects.toThrow(
      "另一个任务正在进行中，请等它结束后再提问。",
    );
  } finally {
    releaseTaskLock();
  }
  expect(provider.requests).toEqual([]);
});

test("three readers get the chapter, its beginning when it is long, and the author's limit holds", async () => {
  const { context, sent } = await openBook(bookFiles({ "chapters/001-开端.md": "雨下了一夜。\n".repeat(1500) }));
  await context.adapter.config.update({ maxOutputTokens: 1000 });
  provider.answer(["## 编辑视角\n- 好"]);
  const { sources } = await runAssistantReview(context, ROOT, { index: 1 });
  expect(sources.map(({ index, label }) => `${index} ${label}`).slice(0, 2)).toEqual([
    "1 第 1 章 · 开端",
    "2 前情提要（逐章）",
  ]);
  expect(sent()).toContain("\n[2] 前情提要（逐章）（设定）\n");
  expect(sent()).toMatch(/## 待评审正文：第 1 章 · 开端\n雨下了一夜。[\s\S]*本章后面还有正文/);
  expect(provider.requests[0]?.body.max_tokens).toBe(1000);
});

test("an early chapter is not held against what happens later", async () => {
  const later = {
    "state.md": "## 林舟\n- 位置：城外\n",
    "timeline.md": "## 进城\n- 章：1\n- 事件：进城\n\n## 出城\n- 章：3\n- 事件：翻墙\n",
  };
  const { context, sent } = await openBook(bookFiles(later));
  provider.answer(["## 编辑视角\n- 好", "## 编辑视角\n- 好"]);
  await runAssistantReview(context, ROOT, { index: 1 });
  expect(sent()).toContain("第1章 开端：进城。");
  expect(sent()).not.toMatch(/出城|位置：城外/);
  await runAssistantReview(context, ROOT, { index: 3 });
  expect(sent()).toMatch(/出城[\s\S]*位置：城外/);
});

test("chapters are offered in their order; a folder that can't be read is no book without chapters", async () => {
  const { context, store } = await openBook(bookFiles({ "chapters/002-追兵.md": " " }));
  const chapters = await listAssistantChapters(context, ROOT);
  expect(chapters.map(({ label, words }) => [label, words])).toEqual([
    ["第 1 章 · 开端", 3],
    ["第 2 章 · 追兵", 0],
    ["第 3 章 · 翻墙", 3],
  ]);
  store.beforeCall = ({ path }) => {
    if (path.includes("chapters")) throw new Error("EACCES");
  };
  await expect(listAssistantChapters(context, ROOT)).rejects.toThrow("读取章节目录失败");
});

test("a question about a chapter is answered from that chapter", async () => {
  const { context, sent } = await openBook();
  provider.answer(["他进了城。"]);
  const { sources, termMisses } = await answerBookQuestion(context, ROOT, "第二章讲了什么？");
  expect(sources[0]).toMatchObject({ label: "第 2 章 · 追兵", target: { kind: "chapter", index: 2 } });
  expect(sent()).toContain("正文二");
  expect(termMisses).toEqual([]);
});
