/*
 * Runs whole batches on a writing desk with scripted model replies and scripted answers of the
 * author, then checks chapter files, kept copies, notices and the final report. The answers are
 * used in the order of the questions, and an undefined one closes a dialog without a choice.
 * Replies come either in the order of the requests or from a function that looks at the prompt.
 * The shared settings keep that order short, so a test that turns on beats or takes the ledger out
 * of the prose has to supply the additional replies in their place.
 */
import { expect, test } from "vitest";
import { updateProjectDoc } from "../../../src/platform/book/project-docs.ts";
import { eventually } from "../../../testing/eventually.ts";
import { openWritingDesk, type PlannedChapter, type WritingDesk } from "../../../testing/writing-desk.ts";
import { isTaskLockHeld } from "../../ai/task-lock.ts";
import { followOutlineText } from "../../project/restructure/follow-outline-text.ts";
import { settleDueNotes } from "../ledger/due-notes.ts";
import { batchGenerate, stopBatch } from "./batch-commands.ts";
import { runBatch } from "./run-batch.ts";

/**
 * The first chapters, as many as written says, have text and the rest are pending: chapters(5, 2)
 * gives ids aaaaaa01 to aaaaaa05 and leaves 3, 4 and 5 to the batch.
 */
const chapters = (count: number, written: number): PlannedChapter[] =>
  Array.from({ length: count }, (_, at) => ({
    title: `旧事${at + 1}`,
    id: `aaaaaa${String(at + 1).padStart(2, "0")}`,
    summary: `第${at + 1}件事。`,
    ...(at < written && { text: `正文${at + 1}。` }),
  }));
/**
 * With the ledger inline, the notes come at the end of the chapter's own reply and need no request
 * of their own.
 */
const unattended = {
  autoAcceptBatch: true,
  beatsRollingGenerate: false,
  ledgerInline: true,
  driftDetectEnabled: false,
};
/**
 * The first line divides prose from notes. Tests with ledgerInline off cut it away and send the
 * rest as a separate reply.
 */
const LEDGER = "【——正文结束，以下为章后记账——】\n【前情提要】\n走了。\n【人物状态】\n无\n【知情边界】\n无";
/** The chapter that a request is for. */
const chapterOf = (user: string) => /## 本章梗概（第(\d+)章/.exec(user)?.[1];
/**
 * A prompt without the chapter heading is taken for the request for a volume summary. For chapter
 * 3 the reply is "他走了3里。" with the ledger behind it.
 */
const proseFor = (user: string) => (chapterOf(user) ? `他走了${chapterOf(user)}里。\n${LEDGER}` : "卷摘要");
/**
 * Requests that belong to no chapter drop out; a chapter asked for twice appears twice.
 */
const written = ({ sent }: WritingDesk) => sent().flatMap(({ user }) => chapterOf(user) ?? []);
const START = "开始生成";

test("what the author writes himself while a batch runs stays, and counts", async () => {
  const desk = await openWritingDesk({
    chapters: chapters(5, 2),
    settings: unattended,
    answers: [START, undefined],
    run: runBatch,
  });
  desk.provider.answer(({ body }) => {
    const user = body.messages[1].content;
    // Chapter 4 gets its text while chapter 3 is being written, after the batch has begun but
    // before 4 has its turn.
    if (chapterOf(user) === "3") desk.store.writeFile("雨夜/chapters/004-旧事4.md", "<!-- cid:aaaaaa04 -->\n我写的。");
    return proseFor(user);
  });
  await batchGenerate(desk.context, desk.batch);
  // No request goes out for chapter 4, yet the report counts it: two written before, two by the
  // batch and one by the author make 5/5.
  expect(written(desk)).toEqual(["3", "5"]);
  expect(desk.read("chapters/004-旧事4.md")).toContain("我写的。");
  expect(desk.author.questions.at(-1)?.text).toMatch(/^批量生成完成，共 5\/5 章。/);
  expect(desk.pendingCopies()).toEqual([]);
  expect(JSON.parse(desk.read("novel.json") ?? "").batch).toEqual({ status: "idle" });
});

test("a chapter that the author writes while the batch has it written stays his, and the other text is in a file", async () => {
  const desk = await openWritingDesk({
    chapters: chapters(2, 1),
    settings: unattended,
    answers: [START, undefined],
    run: runBatch,
  });
  desk.provider.answer(({ body }) => {
    // The text appears in the very chapter that is being requested, so it is found only by the
    // fresh look at the file right before saving.
    desk.store.writeFile("雨夜/chapters/002-旧事2.md", "<!-- cid:aaaaaa02 -->\n我写的。");
    return proseFor(body.messages[1].content);
  });
  await batchGenerate(desk.context, desk.batch);
  expect(desk.read("chapters/002-旧事2.md")).toContain("我写的。");
  expect(desk.told()[0]).toMatch(/^第2章在生成期间有了正文，你写的保持不变；生成稿已存档到 雨夜\/chapter-2-/);
  expect(desk.leftovers()).toEqual([expect.stringMatching(/^chapter-2-/)]);
});

test("a chapter that the outline's text names without an id never takes the place of one that was moved there", async () => {
  const outline = (...chapters: string[]) =>
    ["## 第一卷 起", ...chapters.map((title, at) => `### 第${at + 1}章 ${title}\n\n有事。`)].join("\n\n");
  const written = "旧事1 <!-- cid:aaaaaa01 -->";
  const desk = await openWritingDesk({
    chapters: chapters(1, 1),
    files: { "outline.md": outline(written, "新事") },
    settings: unattended,
    answers: [START, "先停下"],
    run: runBatch,
  });
  let moved: Promise<unknown> = Promise.resolve();
  desk.provider.answer(({ body }) => {
    // Swaps the two chapters while 新事 is being written. Number 2 now belongs to 旧事1, and 新事 has no
    // id by which it could be found again, so saving by number would hit the wrong chapter.
    moved = updateProjectDoc(desk.project, "outline", () => outline("新事", written));
    return proseFor(body.messages[1].content);
  });
  await batchGenerate(desk.context, desk.batch);
  // The callback doesn't wait for the outline update, so it is awaited here before the files are
  // checked.
  await moved;
  expect(desk.read("chapters/001-旧事1.md")).toContain("正文1。");
  expect(desk.leftovers()).toEqual([expect.stringMatching(/^chapter-2-/)]);
});

test("a chapter that was moved while it was being written is saved where it stands now, and noted once the ledgers follow", async () => {
  const desk = await openWritingDesk({
    chapters: chapters(2, 1),
    files: { "recap.md": "# 前情提要\n\n## 第1章 旧事1 ★★\n\n进城。\n" },
    settings: unattended,
    answers: [START, undefined, "继续"],
    run: runBatch,
  });
  desk.provider.answer(({ body }) => {
    const user = body.messages[1].content;
    // Swaps on chapter requests only: a second swap, during the request for the volume summary,
    // would restore the old order.
    if (chapterOf(user)) {
      void updateProjectDoc(desk.project, "outline", (text) => {
        // The lookahead splits before each chapter heading and keeps it with its chapter, so the
        // pieces are the volume head, 旧事1 and 旧事2, put back together with the last two exchanged.
        const [head = "", first = "", second = ""] = text.split(/(?=^### )/m);
        return `${head}${second.trimEnd()}\n\n${first}`;
      });
    }
    return proseFor(user);
  });
  await batchGenerate(desk.context, desk.batch);
  // The file has the new number 1, while the prose still says 2, because it was requested as
  // chapter 2. The id is what ties the two together.
  expect(desk.read("chapters/001-旧事2.md")).toBe("<!-- cid:aaaaaa02 -->\n他走了2里。");

  await followOutlineText(desk.context, desk.project);
  // Index 3 lies behind both chapters, so the notes kept for the moved chapter are due. Its recap
  // then stands before the one of 旧事1, with "走了。" from the ledger.
  await settleDueNotes(desk.context, desk.project, { index: 3 });
  expect(desk.project.recap.map(({ title, summary }) => [title, summary])).toEqual([
    ["旧事2", "走了。"],
    ["旧事1", "进城。"],
  ]);
});

test("a chapter that the author turned down stops the run, and he may go on from there", async () => {
  const accept = Array<string>(4).fill("accept");
  const desk = await openWritingDesk({
    chapters: chapters(10, 0),
    settings: { ...unattended, autoAcceptBatch: false },
    answers: [START, ...accept, "reject", "接着生成", "accept", "reject", "先停下"],
    replies: proseFor,
    run: runBatch,
  });
  await batchGenerate(desk.context, desk.batch);
  expect(desk.told()).toContain("批量生成中断：第5章被你拒绝。");
  // Leaves out the comparisons; the slice below then drops the question that started the batch.
  const questions = desk.author.questions.filter(({ kind }) => kind === "confirm").map(({ text }) => text);
  expect(questions.slice(1)).toEqual([
    "批量生成中断（已完成 4/10 章）。要接着生成剩余 6 章吗？",
    "批量生成中断（已完成 5/10 章）。要接着生成剩余 5 章吗？",
  ]);
  // Chapter 5 is there twice: the version turned down isn't used again, so the next run has to
  // request a new one.
  expect(written(desk)).toEqual(["1", "2", "3", "4", "5", "5", "6"]);
});

test("what was wrong with chapters of an earlier run is told at the end, too", async () => {
  const cut = (text: string) => ({ text, finishReason: "length" });
  const desk = await openWritingDesk({
    chapters: chapters(3, 1),
    settings: { ...unattended, ledgerInline: false, autoContinueOnTruncate: false },
    answers: [START, "接着生成", undefined],
    run: runBatch,
  });
  const notes = LEDGER.slice(LEDGER.indexOf("\n") + 1);
  const bad = { status: 400 };
  // In order: chapter 2 cut off at the limit, its notes, two failures that end the run at chapter
  // 3, then after resuming its prose, its notes and the volume summary.
  desk.provider.answer([cut("他走到一半"), notes, bad, bad, "他走了。", notes, "卷摘要"]);
  await batchGenerate(desk.context, desk.batch);
  const lines = desk.author.questions.at(-1)?.text.split("\n\n");
  // The cut happened in the first run and the last run has no findings, so this line is there only
  // because the lists of all runs are united.
  expect(lines).toEqual([
    "批量生成完成，共 3/3 章。",
    "第 2 章达到了单次输出上限，内容可能不完整。可以对这些章节单独执行「续写本章」接着写。",
  ]);
});

test("what went wrong with a chapter that was not saved is no news of the one that was", async () => {
  const desk = await openWritingDesk({
    chapters: chapters(2, 1),
    settings: { ...unattended, beatsRollingGenerate: true },
    answers: [START, "接着生成", undefined],
    run: runBatch,
  });
  const bad = { status: 400 };
  // The beats fail, and then the prose.
  desk.provider.answer([bad, bad, bad, bad, "- 节拍：出门｜目标：出城", `他走了。\n${LEDGER}`, "卷摘要"]);
  await batchGenerate(desk.context, desk.batch);
  // An exact match: the missing beats of the failed attempt must not add a line, since findings
  // are passed on only once a chapter is saved.
  expect(desk.author.questions.at(-1)?.text).toBe("批量生成完成，共 2/2 章。");
});

test("a run that goes on where the last one broke off has that chapter's beats already", async () => {
  const desk = await openWritingDesk({
    chapters: chapters(2, 1),
    settings: { ...unattended, beatsRollingGenerate: true },
    answers: [START, "接着生成", undefined],
    replies: ["- 节拍：出门｜目标：出城", { text: "他走到一半", finishReason: null }, `他走了。\n${LEDGER}`, "卷摘要"],
    run: runBatch,
  });
  await batchGenerate(desk.context, desk.batch);
  expect(desk.author.questions.at(-1)?.text).toBe("批量生成完成，共 2/2 章。");
  // The third request is the first of the second run. It is already the prose and carries the
  // beats from the first reply, so they weren't paid for twice.
  expect(desk.sent()[2]?.user).toContain("1. 出门——目标：出城");
});

test("a refusal is no chapter: nothing is saved or written on from it, and the beats are kept", async () => {
  const desk = await openWritingDesk({
    chapters: chapters(4, 2),
    settings: { ...unattended, beatsRollingGenerate: true },
    answers: [START, "接着生成", "先停下"],
    replies: [
      "- 节拍：出门｜目标：出城",
      "I'm sorry, but I can't help with that.",
      "抱歉，我无法续写这一章。\n\n你可以换个方向。",
    ],
    run: runBatch,
  });
  await batchGenerate(desk.context, desk.batch);
  // The second refusal has two paragraphs, and the notice quotes just the first.
  expect(desk.told()).toEqual([
    "批量生成中断：第3章生成失败：模型拒绝了这次请求：「I'm sorry, but I can't help with that.」",
    "批量生成中断：第3章生成失败：模型拒绝了这次请求：「抱歉，我无法续写这一章。」",
  ]);
  expect(desk.author.questions.at(-1)?.text).toBe("批量生成中断（已完成 2/4 章）。要接着生成剩余 2 章吗？");
  // One request for beats and two refused ones for prose. The beats outlast both runs, and chapter
  // 4 is never begun.
  expect(desk.sent()).toHaveLength(3);
  expect(desk.sent()[2]?.user).toContain("1. 出门——目标：出城");
  expect(Object.keys(desk.store.snapshot()).filter((path) => /chapters\/00[34]/.test(path))).toEqual([]);
  // Unlike a broken-off chapter, a refusal isn't kept in a file either: there is no prose in it to
  // save.
  expect(desk.leftovers()).toEqual([]);
});

test("a character may refuse in a chapter's first line", async () => {
  const desk = await openWritingDesk({
    chapters: chapters(2, 1),
    settings: unattended,
    answers: [START, undefined],
    // The words of refusal are dialogue in quotation marks with narration behind them, so the
    // batch must take this for a chapter.
    replies: (user) => (chapterOf(user) ? `“抱歉，我不能走。”\n他说。\n${LEDGER}` : "卷摘要"),
    run: runBatch,
  });
  await batchGenerate(desk.context, desk.batch);
  expect(desk.read("chapters/002-旧事2.md")).toContain("我不能走");
});

test("a half-written chapter is in a file when its request fails", async () => {
  const desk = await openWritingDesk({
    chapters: chapters(2, 1),
    settings: unattended,
    answers: [START, "先停下"],
    replies: [{ text: "他走到一半", finishReason: null }],
    run: runBatch,
  });
  await batchGenerate(desk.context, desk.batch);
  // "他走到一半" has five characters, hence the 5 in the notice.
  expect(desk.told()[0]).toMatch(/^第2章生成中断，已生成的 5 字已存档到 雨夜\/chapter-2-/);
  // The text was handed over with its slot, chapter-2, so no pending copy may remain beside the
  // file.
  expect(desk.pendingCopies()).toEqual([]);
});

test("what had arrived of a chapter is in a file, too, when he stops it behind the output limit", async () => {
  const desk = await openWritingDesk({
    chapters: chapters(3, 1),
    settings: unattended,
    answers: [START],
    run: runBatch,
  });
  desk.provider.answer((_, at) => {
    // Ending at the limit brings a second request to continue the text. The author cancels during
    // that one, which would otherwise stay silent, and the five characters of the first must
    // survive.
    if (at === 0) return { text: "他走到一半", finishReason: "length" };
    desk.author.cancel();
    return { text: "", ending: "silence" };
  });
  await batchGenerate(desk.context, desk.batch);
  expect(desk.told()).toEqual([expect.stringMatching(/^第2章生成中断，已生成的 5 字已存档到 雨夜\/chapter-2-/)]);
  expect(desk.leftovers()).toEqual([expect.stringMatching(/^chapter-2-/)]);
  expect(desk.batch.last()).toMatchObject({ status: "stopped", stopReason: "cancelled" });
  // A lock still held here would keep every later batch from starting.
  expect(isTaskLockHeld()).toBe(false);
});

test("a full disk costs no text, and the run stops", async () => {
  const faulty = Array(7).fill("雨一直下到天亮才停。").join("\n");
  const desk = await openWritingDesk({
    chapters: chapters(3, 1),
    settings: unattended,
    answers: [START, "先停下"],
    replies: () => `${faulty}\n${LEDGER}`,
    run: runBatch,
  });
  desk.store.beforeCall = ({ operation, path }) => {
    // Only writes below a chapters folder fail. The rescued copy lies outside it and so still gets
    // through.
    if (operation === "writeFile" && path.includes("/chapters/")) throw new Error("磁盘已满");
  };
  await batchGenerate(desk.context, desk.batch);
  const files = Object.entries(desk.store.snapshot()).filter(([path]) => path.endsWith(".raw.md"));
  expect(files.map(([, text]) => text)).toEqual([faulty]);
  expect(desk.told()).toContain("批量生成中断：磁盘已满");
  // That notice says that the chapter was saved in spite of its faults, so it may follow only a
  // save that succeeded. Here the save throws before it is reached.
  expect(desk.told().join()).not.toContain("已照常落盘");
});

test("a stop cancels the request under way and asks for no resumption", async () => {
  const desk = await openWritingDesk({
    chapters: chapters(3, 1),
    settings: unattended,
    answers: [START],
    replies: [{ text: "他走", finishReason: null, ending: "silence" }],
    run: runBatch,
  });
  // Not awaited, because the reply never ends by itself; the preview shows when the request is
  // under way.
  const done = batchGenerate(desk.context, desk.batch);
  await eventually(() => expect(desk.author.previews[0]?.text).toBe("他走"));
  // The second start meets the held lock and gives up before any question, which is why there is a
  // single question at the end.
  await batchGenerate(desk.context, desk.batch);
  stopBatch(desk.context, desk.batch);
  await done;
  expect(desk.told()).toEqual(["已有批量生成任务在运行，请先停止。", "已请求停止，正在生成的章节随即中止。"]);
  expect(desk.author.questions).toHaveLength(1);
  // The 1 is the chapter that had text beforehand; the cancelled one doesn't count.
  expect(desk.batch.last()).toMatchObject({ status: "stopped", stopReason: "cancelled", completed: 1 });
});

test.each([
  ["before it is saved", true, [START, undefined]],
  ["before the author compares it", false, [START, "accept", undefined]],
])("a chapter that came out too long is condensed %s", async (_, autoAcceptBatch, answers) => {
  const desk = await openWritingDesk({
    chapters: chapters(2, 1),
    settings: {
      ...unattended,
      autoAcceptBatch,
      ledgerInline: false,
      wordCountTolerance: 30,
      batchOverLength: "autoCondense",
    },
    answers,
    run: runBatch,
  });
  // Each line has five characters with its full stop and begins with a different one, so 4000
  // gives 800 lines and none repeats another.
  const words = (count: number) =>
    Array.from({ length: count / 5 }, (_, n) => `${String.fromCodePoint(0x4e00 + n)}走了很。`).join("\n");
  const notes = LEDGER.slice(LEDGER.indexOf("\n") + 1);
  // The first reply is over the word band and the second is its condensed form, which fits; notes
  // and volume summary follow.
  desk.provider.answer([words(4000), words(3000), notes, "卷摘要"]);
  await batchGenerate(desk.context, desk.batch);
  expect(desk.batch.last()?.condensed).toEqual([2]);
  expect(desk.read("chapters/002-旧事2.md")).toBe(`<!-- cid:aaaaaa02 -->\n${words(3000)}`);
  // With automatic acceptance nothing is compared. Otherwise the comparison already holds the
  // condensed text, so the author judges what will be saved and never sees the long version.
  const compared = desk.author.questions.flatMap(({ diff }) => diff?.modified ?? []);
  expect(compared).toEqual(autoAcceptBatch ? [] : [words(3000)]);
});
