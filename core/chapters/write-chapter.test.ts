/*
 * Runs whole chapter generations against a scripted provider and a scripted author, then looks at
 * the files, messages and requests that result. A run may ask for beats first, then prose, then
 * notes if none came with it, then a volume summary. Replies and answers are used up in order, so
 * each list must follow the sequence of requests and questions that its test provokes. Most tests
 * ask what survives when a run is cancelled, broken off, turned down or overtaken by an edit.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { writeProjectDoc } from "../../src/platform/book/project-docs.ts";
import type { ScriptedReply } from "../../testing/scripted-provider.ts";
import { CHAPTERS, openWritingDesk, type WritingDesk } from "../../testing/writing-desk.ts";
import { registerChapterDraftSender } from "../ai/host-registry.ts";
import { INLINE_LEDGER_SEPARATOR } from "./ledger/ledger-reply.ts";
import { type GenerateChapterArgs, generateChapter } from "./write-chapter.ts";

const BEATS = "- 节拍：翻墙｜目标：出城｜冲突：守军巡夜｜结果：翻了出去";
/**
 * The notes as they follow the prose in the same reply. The separator line marks where the chapter
 * ends, and nothing from there on may reach the chapter file.
 */
const LEDGER = [
  INLINE_LEDGER_SEPARATOR.text,
  "【前情提要】",
  "林舟出城。",
  "重要性：3",
  "【人物状态】",
  "## 新增：林舟",
  "- 位置：城外",
  "【知情边界】",
  "无",
].join("\n");
const PROSE = `他翻过了墙。\n${LEDGER}`;

/**
 * Gives back the chapter's number when it was saved, and undefined when it wasn't. The arguments
 * are spread last, so a test can override the defaults.
 */
const write = ({ context, batch }: WritingDesk, index = 3, args: GenerateChapterArgs = {}) =>
  generateChapter(context, batch, { chapterIndex: index, skipInboxPrompt: true, ...args });

test("a chapter is planned, written, shown, saved and noted for later ones", async () => {
  // The first answer accepts the beats, the second the prose. The last reply is the volume
  // summary, due because chapter 3 completes chapters 1 to 3 of the volume.
  const desk = await openWritingDesk({ answers: ["accept", "accept"], replies: [BEATS, PROSE, "林舟逃出了城。"] });
  expect(await write(desk)).toBe(3);
  expect(desk.provider.requests).toHaveLength(3);
  expect(desk.read("chapters/003-翻墙.md")).toBe("<!-- cid:cccccccc -->\n他翻过了墙。");
  expect(desk.read("outline.md")).toContain("- 节拍：翻墙 ｜ 目标：出城 ｜ 冲突：守军巡夜 ｜ 结果：翻了出去");
  // The three stars come from the importance of 3 in the notes.
  expect(desk.read("recap.md")).toContain("## 第3章 翻墙 ★★★");
  expect(desk.read("state.md")).toContain("## 林舟\n- 位置：城外");
  expect(desk.read("volume-summaries.md")).toContain("## 第1卷 起（第1~3章）");
  expect(desk.told()).toEqual(["第3章已生成（6 字）。"]);
  expect(desk.pendingCopies()).toEqual([]);
  // The prose is written from the beats, and from the chapters before in the order of the book.
  const { user } = desk.sent()[1] ?? { user: "" };
  expect(user).toContain("1. 翻墙——目标：出城；冲突：守军巡夜；结果：翻了出去");
  expect(user).toContain("## 前文节选\n【第1章】\n林舟在雨里进了城。\n\n---\n\n【第2章】\n身后的马蹄声近了。");
  expect(user).not.toContain("## 上一章结尾");
});

test("who cancels while the scenes are being planned gets no chapter, and pays for none", async () => {
  const desk = await openWritingDesk();
  // The reply is a function so that the cancellation falls while the planning request is under
  // way, not before it.
  desk.provider.answer(() => {
    desk.author.cancel();
    return { text: "", ending: "silence" };
  });
  expect(await write(desk)).toBeUndefined();
  expect(desk.provider.requests).toHaveLength(1);
  expect(desk.told()).toEqual(["已取消生成。"]);
});

test("the first paragraph is indented like the others", async () => {
  // The indent is made of ideographic spaces, which trim() removes as white space. Trimming the
  // whole reply would strip the first paragraph alone.
  const prose = "　　他翻过了墙。\n\n　　墙外有人。";
  const desk = await openWritingDesk({ answers: ["accept", "accept"], replies: [BEATS, `${prose}\n${LEDGER}`, "略"] });
  await write(desk);
  expect(desk.read("chapters/003-翻墙.md")).toBe(`<!-- cid:cccccccc -->\n${prose}`);
});

test("a reply cut off in its bookkeeping is whole, and the notes are asked for once more", async () => {
  // Cuts after the separator, so the prose before it is complete although the reply ended for
  // length. The author is therefore not asked whether to go on.
  const cut = PROSE.slice(0, PROSE.indexOf("- 位置"));
  // The separate request for notes is answered without the separator line, since no prose precedes
  // them.
  const ledger = LEDGER.slice(LEDGER.indexOf("\n") + 1);
  const desk = await openWritingDesk({
    answers: ["accept", "accept"],
    replies: [BEATS, { text: cut, finishReason: "length" }, ledger, "林舟逃出了城。"],
  });
  await write(desk);
  expect(desk.read("chapters/003-翻墙.md")).toContain("他翻过了墙。");
  expect(desk.told()).toEqual(["第3章未随正文输出章后记账，已回退独立记账。", "第3章已生成（6 字）。"]);
  // Beats, prose, the notes once more, and the volume summary.
  expect(desk.provider.requests).toHaveLength(4);
  expect(desk.read("state.md")).toContain("- 位置：城外");
});

test("a connection that breaks in the bookkeeping costs no chapter", async () => {
  const cut = PROSE.slice(0, PROSE.indexOf("- 位置"));
  const notes = LEDGER.slice(LEDGER.indexOf("\n") + 1);
  // A null finish reason stands for a broken connection. There is no answer here for a question
  // about going on, because the break came after the prose.
  const desk = await openWritingDesk({
    answers: ["accept", "accept"],
    replies: [BEATS, { text: cut, finishReason: null }, notes, "林舟逃出了城。"],
  });
  expect(await write(desk)).toBe(3);
  expect(desk.read("chapters/003-翻墙.md")).toBe("<!-- cid:cccccccc -->\n他翻过了墙。");
  expect(desk.read("state.md")).toContain("- 位置：城外");
  expect(desk.pendingCopies()).toEqual([]);
});

const HARD_REVIEW = [1, 2].map((n) =>
  [`### ${n}. 年龄对不上`, "- 类型：一致性", "- 维度：人设", "- 严重度：高", "- 问题：前后不一", "- 建议：改"].join(
    "\n",
  ),
);

test("faults in chapter 1 hold up new chapters, and none that is there", async () => {
  const review = ["# 体检", "", "## 第1章 开端", "", ...HARD_REVIEW].join("\n");
  const desk = await openWritingDesk({ files: { "review.md": review }, answers: ["知道了"] });
  expect(await write(desk)).toBeUndefined();
  expect(desk.author.questions[0]?.text).toMatch(/^第 1 章体检还有 \d 条高严重度的设定\/一致性硬伤，暂不生成第 3 章。/);
  // The run stops before anything is sent, so the refusal costs no request.
  expect(desk.provider.requests).toEqual([]);
});

/**
 * With beats already in the summary, the planning request and the question about it fall away, and
 * the first reply is the prose.
 */
const PLANNED = CHAPTERS.map((chapter) => ({ ...chapter, summary: `${chapter.summary}\n${BEATS}` }));
/** Chapters that have their beats, and nothing asked for beside the prose: one request each. */
const plain = { chapters: PLANNED, settings: { ledgerInline: false } };
const NOTES = LEDGER.slice(LEDGER.indexOf("\n") + 1);
/**
 * Contradicts the other notes on purpose: a trace of the death in a saved file shows that the
 * notes of the wrong version were booked.
 */
const DEATH = LEDGER.replace("林舟出城。", "林舟死在墙下。").replace("- 位置：城外", "- 状态：已死");

test.each<[string, string[], string[], Record<string, string>]>([
  ["gives it up: it is in a file", ["放弃"], [], { "chapter-3": "雨".repeat(200) }],
  ["goes on: the chapter holds it once", ["接着写", "accept"], ["停了。", NOTES, "卷摘要"], {}],
  ["goes on, and turns the whole down", ["接着写", "reject"], ["停了。"], { "chapter-3": `${"雨".repeat(200)}停了。` }],
])("a text that broke off, and the author %s", async (_, answers, replies, kept) => {
  const opening = "雨".repeat(200);
  const desk = await openWritingDesk({
    ...plain,
    answers,
    replies: [{ text: opening, finishReason: null }, ...replies],
  });
  await write(desk);
  expect(desk.author.questions[0]?.text).toBe(
    "生成因网络错误中断，已生成的部分内容可以保留。要基于已生成的部分接着写吗？",
  );
  // Looks at the raw copies in the whole store, archived and pending. After acceptance none may be
  // left, as the chapter itself holds the text.
  const files = Object.entries(desk.store.snapshot()).filter(([path]) => path.endsWith(".raw.md"));
  expect(files.map(([, text]) => text)).toEqual(Object.values(kept));
  // Only the accepted case has more than one further reply, for the notes and the summary, so the
  // length tells whether a chapter is expected.
  expect(desk.read("chapters/003-翻墙.md")).toBe(
    replies.length > 1 ? `<!-- cid:cccccccc -->\n${opening}停了。` : undefined,
  );
  if (answers[0] === "放弃")
    expect(desk.told()[0]).toMatch(/^已生成的 200 字已存档到 雨夜\/chapter-3-.*，导出项目备份后可从中取回。$/);
});

test.each([
  ["turned down is kept in a file alone", "reject", "停了。", []],
  ["broken off again is in the editor, too", "放弃", { text: "停了", finishReason: null }, ["停了"]],
])("a text that he goes on with and that is %s", async (_, answer, reply, expected) => {
  const drafts: string[] = [];
  // Keeps the last two characters of each draft. push() returns the new length, so the comparison
  // is true and the draft counts as received.
  registerChapterDraftSender(async ({ current }) => drafts.push(current.slice(-2)) > 0);
  // The sender is registered for the whole module and would otherwise stay in place for later
  // tests.
  onTestFinished(() => registerChapterDraftSender(async () => false));
  const replies = [{ text: "雨".repeat(200), finishReason: null }, reply];
  const desk = await openWritingDesk({ ...plain, answers: ["接着写", answer], replies });
  await write(desk);
  expect(drafts).toEqual(expected);
});

test("whoever is asked to go on with a text that was refused reads why", async () => {
  const refused = { text: "雨".repeat(117), finishReason: "content_filter" };
  const desk = await openWritingDesk({ ...plain, answers: ["放弃"], replies: [refused] });
  await write(desk);
  expect(desk.author.questions[0]?.text).toBe(
    "响应中断：服务端中止了生成，已接收 117 字。 服务端信息：content_filter，内容没有通过供应商的审核，请换个写法或换个模型再试。已生成的部分内容可以保留。要基于已生成的部分接着写吗？",
  );
});

test("notes that came with a version he turned down are not booked for the next", async () => {
  const desk = await openWritingDesk({
    chapters: PLANNED,
    answers: ["接着写", "regenerate", "accept"],
    replies: [{ text: "他跑到墙下，", finishReason: null }, `中箭倒下。\n${DEATH}`, "翻过去，走了。", NOTES, "卷摘要"],
  });
  await write(desk);
  // Regenerating replaced the continuation alone: the opening that he chose to keep is still in
  // front.
  expect(desk.read("chapters/003-翻墙.md")).toBe("<!-- cid:cccccccc -->\n他跑到墙下，翻过去，走了。");
  expect(desk.told()).toContain("第3章未随正文输出章后记账，已回退独立记账。");
  expect([desk.read("recap.md"), desk.read("state.md")].join("\n")).not.toContain("死");
  expect(desk.read("recap.md")).toContain("林舟出城。");
});

test("a version that he goes back to has its own notes", async () => {
  const desk = await openWritingDesk({
    chapters: PLANNED,
    answers: ["regenerate", "", "accept"],
    replies: [PROSE, DEATH, "卷摘要"],
  });
  await write(desk);
  expect(desk.told()).toEqual([expect.stringContaining("模型没有返回任何内容"), "第3章已生成（6 字）。"]);
  expect(desk.read("recap.md")).toContain("林舟出城。");
});

test("what the author wrote in the chapter while he compared stays, and the new text is offered later", async () => {
  const desk = await openWritingDesk({ ...plain, replies: ["追兵到了。"] });
  // An answer may be a function. This one changes the file while the question is open, between the
  // making of the text and its saving.
  const edit = async () => {
    await desk.store.writeFile("雨夜/chapters/002-追兵.md", "<!-- cid:bbbbbbbb -->\n我自己写的。");
    return "accept";
  };
  desk.author.expect(edit, "放弃");
  expect(await write(desk, 2)).toBeUndefined();
  expect(desk.author.questions[1]?.text).toBe("第2章在你确认期间被改动过。继续写入会覆盖这些改动。");
  expect(desk.read("chapters/002-追兵.md")).toBe("<!-- cid:bbbbbbbb -->\n我自己写的。");
  expect(desk.pendingCopies()).toEqual(["pending-第2章 追兵.raw.md"]);
});

/** Takes a version, and leaves his own edit in the chapter after all. */
const turnToOwnEdit = ({ author, store }: WritingDesk) => {
  const edit = async () => {
    await store.writeFile("雨夜/chapters/002-追兵.md", "<!-- cid:bbbbbbbb -->\n我自己写的。");
    return "accept";
  };
  // The second answer declines to overwrite the edit, which leaves the new text as a pending copy.
  author.expect(edit, "放弃");
};
const copies = (desk: WritingDesk) => desk.pendingCopies().map(desk.read);

test("a version that he was promised outlives the next one, which broke off and was gone on with", async () => {
  const desk = await openWritingDesk(plain);
  turnToOwnEdit(desk);
  desk.author.expect("接着写", "accept");
  // The first reply serves the first run, the others the second. The second run must clear up its
  // own copies without touching the one left by the first.
  desk.provider.answer(["第一稿。", { text: "第二稿写到", finishReason: null }, "一半。", NOTES, "卷摘要"]);
  await write(desk, 2);
  await write(desk, 2);
  expect(desk.read("chapters/002-追兵.md")).toBe("<!-- cid:bbbbbbbb -->\n第二稿写到一半。");
  expect(copies(desk)).toEqual(["第一稿。"]);
});

test.each<[string, (desk: WritingDesk) => ScriptedReply]>([
  [
    "cancelled before its first character",
    ({ author }) => {
      author.cancel();
      return { text: "", ending: "silence" };
    },
  ],
  ["answered with nothing", () => ""],
  ["refused", () => ({ status: 402 })],
])("half a chapter that a dead page has left is still there after a request that was %s", async (_, reply) => {
  // None of the three requests yields any text, so there is nothing that could replace this copy.
  const files = { "pending-chapter-3.raw.md": "上次写到一半。" };
  const desk = await openWritingDesk({ ...plain, files });
  desk.provider.answer(() => reply(desk));
  expect(await write(desk)).toBeUndefined();
  expect(copies(desk)).toEqual(["上次写到一半。"]);
});

test("on a full device the copy of an earlier version doesn't pass for that of the accepted one", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  onTestFinished(() => void vi.restoreAllMocks());
  const desk = await openWritingDesk({ ...plain, replies: ["第一稿。", "第二稿。"] });
  // Runs at the first question, so writing fails for copies made from then on. The chapter path
  // lacks "pending-", and the author's edit still gets through.
  const fillDisk = () => {
    desk.store.beforeCall = ({ operation, path }) => {
      if (operation === "writeFile" && path.includes("pending-")) throw new Error("磁盘已满");
    };
    return "regenerate";
  };
  desk.author.expect(fillDisk, "");
  turnToOwnEdit(desk);
  // With no copy of the second version on the device, the run offers the clipboard, and fails with
  // a message instead of ending quietly.
  desk.author.expect("复制全文");
  await expect(write(desk, 2)).rejects.toThrow("全文已复制");
  expect(desk.author.copied).toEqual(["第二稿。"]);
});

test("a text that repeats itself is saved only when the author insists", async () => {
  const desk = await openWritingDesk({ ...plain, answers: ["accept", "返回修改（先不存）"] });
  desk.provider.answer([Array(7).fill("雨一直下到天亮才停。").join("\n")]);
  await write(desk);
  const lines = desk.author.questions[1]?.text.split("\n") ?? [];
  expect(lines[0]).toBe("第3章命中 6 处退化硬伤（复读/截断/占位/工程词），建议先改再存：");
  expect(lines[1]).toBe("· 第2行 相邻行重复：雨一直下到天亮才停。");
  expect(lines[5]).toBe("…另有 2 处");
  expect(desk.read("chapters/003-翻墙.md")).toBeUndefined();
  expect(desk.pendingCopies()).toHaveLength(1);
});

test("each opinion on a draft counts in all further versions, and only the first repeats the draft", async () => {
  const drafts = ["他推门。\n门外没有人。", "他又推门。\n门外没有人。", "他走了。"];
  const desk = await openWritingDesk({
    ...plain,
    answers: ["regenerate", "太温", "regenerate", "「门外没有人」这句换掉", "reject"],
    replies: drafts,
  });
  await write(desk);
  // Each new version raises the temperature by 0.1. Rounding hides the floating-point remainder of
  // the sums.
  expect(desk.provider.requests.map(({ body }) => Number(body.temperature.toFixed(1)))).toEqual([0.9, 1, 1.1]);
  const [, second, third] = desk.sent().map(({ user }) => user.slice(user.indexOf("## 重写要求")));
  expect(second).toContain(`### 被否决的上一稿（仅供定位问题，不要复述其句子）\n${drafts[0]}`);
  // The third request quotes numbered paragraphs of the second draft, so that the phrase in the
  // opinion can be traced to paragraph 2.
  expect(third).toContain("- 第1段：他又推门。\n- 第2段：门外没有人。");
  expect(third).toContain("- 意见2「门外没有人」→ 第2段：门外没有人。");
  expect(third).toContain("1. 太温\n2. 「门外没有人」这句换掉");
});

test("beats that the author turned down serve this version only", async () => {
  const another = "- 节拍：钻狗洞｜目标：出城｜冲突：狗叫｜结果：钻了出去";
  const desk = await openWritingDesk({
    settings: { ledgerInline: false },
    answers: ["reject", "reject", "accept", "reject"],
    replies: [BEATS, "一稿", another, "二稿"],
  });
  await write(desk);
  expect(desk.sent()[1]?.user).toContain("1. 翻墙——");
  expect(desk.read("outline.md")).not.toContain("节拍");
  await write(desk);
  expect(desk.sent()[3]?.user).toContain("1. 钻狗洞——");
  // Accepted beats stay in the outline even though the prose written from them was rejected.
  expect(desk.read("outline.md")).toContain("- 节拍：钻狗洞");
});

test("an early chapter that is written anew neither begins with the latest state nor changes it", async () => {
  const state = "# 人物当前状态\n\n## 林舟\n- 状态：断了一臂\n";
  const desk = await openWritingDesk({
    chapters: PLANNED,
    files: { "state.md": state },
    answers: ["accept"],
    replies: [PROSE],
  });
  await write(desk, 1);
  expect(desk.sent()[0]?.user).not.toContain("断了一臂");
  expect(desk.sent()[0]?.user).not.toContain("## 更新：姓名");
  expect(desk.provider.requests).toHaveLength(1);
  // The notes in the reply are used in part: the recap takes the chapter's entry, while the state
  // file stays as it was.
  expect([desk.read("state.md"), desk.read("recap.md")]).toEqual([state, expect.stringContaining("林舟出城。")]);
});

test("a chapter that left the outline while it was written is not saved under a neighbour's number", async () => {
  const desk = await openWritingDesk({ ...plain, replies: ["他翻过了墙。"] });
  const remove = async () => {
    const outline = desk.read("outline.md") ?? "";
    // Cuts the outline from chapter 3 on while the question is open, so the number must be looked
    // up again before saving.
    await writeProjectDoc(desk.project, "outline", outline.slice(0, outline.indexOf("### 第3章")));
    return "accept";
  };
  desk.author.expect(remove);
  expect(await write(desk)).toBeUndefined();
  expect(desk.told()[0]).toMatch(/^「翻墙」已经不在大纲里，本次没有写入。/);
  expect(desk.pendingCopies()).toHaveLength(1);
});

test("of the people only those whom the chapter names are told in full", async () => {
  const names = ["沈清", "林舟", "老周"];
  const characters = ["# 人物设定", ...names.map((name) => `## ${name}\n\n${name}的来历。`)].join("\n\n");
  // Replaces the summaries and texts so that 林舟 is named nowhere in them. Chapter 3 has no text
  // and must stay without one, hence the conditional spread.
  const chapters = CHAPTERS.map((chapter, at) => ({
    ...chapter,
    summary: at === 2 ? `老周开门。\n${BEATS}` : "城门落锁。",
    ...(chapter.text && { text: "雨一直在下。" }),
  }));
  const desk = await openWritingDesk({
    ...plain,
    chapters,
    files: { "characters.md": characters },
    answers: ["accept"],
    replies: ["门开了。", NOTES, "卷摘要"],
  });
  await write(desk);
  const [{ system, user } = { system: "", user: "" }] = desk.sent();
  // The first character goes into the system prompt regardless. 老周 is named by the summary and
  // goes into the user prompt instead.
  expect(names.map((name) => system.includes(`${name}的来历。`))).toEqual([true, false, false]);
  expect(user).toContain("### 老周\n\n老周的来历。");
  expect(JSON.parse(desk.read(".novel/canon-injection.json") ?? "").chapters[3]).toMatchObject({
    always: ["沈清"],
    hit: ["老周"],
  });
});
