import { expect, onTestFinished, test, vi } from "vitest";
import { CHAPTERS, openWritingDesk } from "../../testing/writing-desk.ts";
import { continueChapter } from "./continue-chapter.ts";

const NOTES = "【前情提要】\n走了。\n【人物状态】\n无\n【知情边界】\n无";
const SECOND = { chapterId: "bbbbbbbb" };
const chapter = (text: string) => `<!-- cid:bbbbbbbb -->\n${text}`;
const cut = (text: string) => ({ text, finishReason: "length" });

test("a sentence that the model broke off goes on where it stopped, and nothing is left over", async () => {
  const desk = await openWritingDesk({
    settings: { autoContinueOnTruncate: false },
    answers: ["accept", "接着写", "accept", "接着写", "accept"],
    replies: [cut("他推开了"), cut("门，又"), "关上。", NOTES],
  });
  await continueChapter(desk.context, SECOND);
  expect(desk.read("chapters/002-追兵.md")).toBe(chapter("身后的马蹄声近了。\n他推开了门，又关上。\n"));
  expect(desk.told()).toEqual(["已续写 3 轮，共新增 11 字。"]);
  expect(desk.pendingCopies()).toEqual([]);
  expect(desk.read("recap.md")).toContain("## 第2章 追兵");
});

test("a part that was cut off between two paragraphs leaves no blank lines behind it", async () => {
  const replies = [cut("他推开了门。\n\n"), NOTES];
  const desk = await openWritingDesk({
    settings: { autoContinueOnTruncate: false },
    answers: ["accept", "就这样"],
    replies,
  });
  await continueChapter(desk.context, SECOND);
  expect(desk.read("chapters/002-追兵.md")).toMatch(/他推开了门。\n$/);
});

test("what is written on is indented from its first paragraph", async () => {
  const desk = await openWritingDesk({ answers: ["accept"], replies: ["　　他推开了门。\n　　屋里没人。", NOTES] });
  await continueChapter(desk.context, SECOND);
  expect(desk.read("chapters/002-追兵.md")).toContain("\n　　他推开了门。\n　　屋里没人。");
});

test("what the model repeats of the text before doesn't stand there twice", async () => {
  const text = chapter("　　天黑了。\n　　雨停了。\n　　身后的马蹄声越来越近了。\n　　他推开了门。\n");
  const files = { "chapters/002-追兵.md": text };
  const replies = ["身后的马蹄声越来越近了。\n\n他推开了门。\n\n屋里没人。\n\n（未完待续）", NOTES];
  const desk = await openWritingDesk({ files, answers: ["accept"], replies });
  await continueChapter(desk.context, SECOND);
  expect(desk.read("chapters/002-追兵.md")).toBe(`${text}　　屋里没人。\n`);
});

test("a reply that only repeats the end is neither filled up nor compared nor noted", async () => {
  const settings = { wordCountTolerance: 30, interactiveShortLength: "autoContinue" } as const;
  const desk = await openWritingDesk({ settings, replies: [CHAPTERS[1]?.text ?? ""] });
  await continueChapter(desk.context, SECOND);
  expect(desk.told()).toEqual(["这次续写没有写出新的内容，本章保持不变。"]);
  expect([desk.sent().length, desk.pendingCopies()]).toEqual([1, []]);
});

test.each([
  ["他推开门，屋里", "他推开门，屋里没有人。", "他推开门，屋里没有人。"],
  ["他推开门", "他推开门，屋里没有人。", "他推开门，屋里没有人。"],
  ["他推开门", "，屋里没有人。", "他推开门，屋里没有人。"],
  ["他推开门，屋里", "屋里没有人。", "他推开门，屋里没有人。"],
  ["第二天清晨", "屋里没有人。", "第二天清晨\n\n屋里没有人。"],
  ["“走。”", "“走。”他也说。", "“走。”\n\n“走。”他也说。"],
])("a half sentence is finished, though the model begins it again: %s + %s", async (end, reply, finished) => {
  const files = { "chapters/002-追兵.md": chapter(`天黑了。\n\n${end}`) };
  const desk = await openWritingDesk({ files, answers: ["accept"], replies: [reply, NOTES] });
  await continueChapter(desk.context, SECOND);
  expect(desk.read("chapters/002-追兵.md")).toBe(chapter(`天黑了。\n\n${finished}\n`));
});

test.each([
  [true, ["accept"]],
  [false, ["accept", "接着写", "accept"]],
])("a later part may begin the half sentence again, too, by itself or not: %s", async (isByItself, answers) => {
  const desk = await openWritingDesk({
    settings: { autoContinueOnTruncate: isByItself },
    answers,
    replies: [cut("门开了。他推开"), "他推开那只手。", NOTES],
  });
  await continueChapter(desk.context, SECOND);
  expect(desk.read("chapters/002-追兵.md")).toBe(chapter("身后的马蹄声近了。\n门开了。他推开那只手。\n"));
});

test("what is written on stands as the author sets his paragraphs", async () => {
  const text = chapter("　　甲走了。\n　　乙来了。\n　　丙笑了。\n　　丁哭了。\n");
  const files = { "chapters/002-追兵.md": text };
  const desk = await openWritingDesk({ files, answers: ["accept"], replies: ["他推开了门。\n\n屋里没人。", NOTES] });
  await continueChapter(desk.context, SECOND);
  expect(desk.read("chapters/002-追兵.md")).toBe(`${text}　　他推开了门。\n　　屋里没人。\n`);
});

test.each([
  ["by itself", true, ["accept"], "屋里没人。\n\n", "他坐下。"],
  ["behind a break", false, ["accept", "接着写", "accept"], "屋里没人。\n\n", "他坐下。"],
  ["before a break", false, ["accept", "接着写", "accept"], "屋里没人。", "\n\n他坐下。"],
  ["within a sentence", false, ["accept", "接着写", "accept"], "屋里没", "人。\n\n他坐下。"],
])("so do parts that go on %s, and none runs into another", async (_, autoContinueOnTruncate, answers, end, start) => {
  const text = chapter("　　甲走了。\n　　乙来了。\n　　丙笑了。\n　　丁哭了。\n");
  const desk = await openWritingDesk({
    files: { "chapters/002-追兵.md": text },
    settings: { autoContinueOnTruncate },
    answers,
    replies: [cut(`他推开了门。\n\n${end}`), `${start}\n\n天亮了。`, NOTES],
  });
  await continueChapter(desk.context, SECOND);
  expect(desk.read("chapters/002-追兵.md")).toBe(
    `${text}　　他推开了门。\n　　屋里没人。\n　　他坐下。\n　　天亮了。\n`,
  );
});

test("parts that were accepted are saved though the next one fails", async () => {
  const desk = await openWritingDesk({
    settings: { autoContinueOnTruncate: false },
    answers: ["accept", "接着写", "仍然存入"],
    replies: [cut("他推开了"), { status: 400 }, { status: 400 }, NOTES],
  });
  await continueChapter(desk.context, SECOND);
  expect(desk.read("chapters/002-追兵.md")).toContain("他推开了");
  expect(desk.told()).toHaveLength(2);
});

test("every part that was accepted outlives a full disk, and is asked for once", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  onTestFinished(() => void vi.restoreAllMocks());
  const desk = await openWritingDesk({
    settings: { autoContinueOnTruncate: false },
    replies: [cut("他推开了"), cut("门，又"), NOTES],
  });
  const fillDisk = () => {
    desk.store.beforeCall = ({ operation }) => {
      if (operation === "writeFile") throw new Error("磁盘已满");
    };
    return "accept";
  };
  const makeRoom = () => {
    desk.store.beforeCall = undefined;
    return "再存一次";
  };
  desk.author.expect("accept", "接着写", fillDisk, "就这样", "仍然存入", makeRoom, "仍然存入");
  await continueChapter(desk.context, SECOND);
  expect(desk.read("chapters/002-追兵.md")).toBe(chapter("身后的马蹄声近了。\n他推开了门，又\n"));
  expect(desk.told()).toEqual(["已续写 2 轮，共新增 8 字。"]);
  expect(desk.author.unused).toBe(0);
});

test("a text that broke off and was given up is in a file", async () => {
  const desk = await openWritingDesk({ answers: ["放弃"], replies: [{ text: "他推开了门", finishReason: null }] });
  await continueChapter(desk.context, SECOND);
  const files = Object.entries(desk.store.snapshot()).filter(([path]) => path.endsWith(".raw.md"));
  expect(files).toEqual([[expect.stringContaining("雨夜/chapter-2-"), "他推开了门"]]);
  expect(desk.read("chapters/002-追兵.md")).toBe(chapter("身后的马蹄声近了。\n"));
});

test("a part that he was promised outlives the next ones, of which he turns one down and one breaks off", async () => {
  const desk = await openWritingDesk({
    replies: ["第一稿。", "没人要的一稿。", { text: "第二稿写到", finishReason: null }, "一半。", NOTES],
  });
  const edit = async () => {
    await desk.store.writeFile("雨夜/chapters/002-追兵.md", chapter("我自己写的。\n"));
    return "accept";
  };
  desk.author.expect(edit, "放弃", "regenerate", "接着写", "accept");
  await continueChapter(desk.context, SECOND);
  await continueChapter(desk.context, SECOND);
  expect(desk.read("chapters/002-追兵.md")).toBe(chapter("我自己写的。\n第二稿写到一半。\n"));
  expect(desk.pendingCopies().map(desk.read)).toEqual(["身后的马蹄声近了。\n第一稿。"]);
});

test("an empty chapter begins where the one before it ended", async () => {
  const chapters = CHAPTERS.map((planned, at) => (at === 2 ? { ...planned, text: "" } : planned));
  const desk = await openWritingDesk({ chapters, answers: ["accept"], replies: ["他翻过了墙。", NOTES, "卷摘要"] });
  await continueChapter(desk.context, { chapterIndex: 3 });
  expect(desk.sent()[0]?.user).toContain("## 本章已有正文的结尾\n身后的马蹄声近了。");
  expect(desk.read("chapters/003-翻墙.md")?.trimEnd()).toBe("<!-- cid:cccccccc -->\n他翻过了墙。");
});

test.each([
  ["甲", "乙", "甲\n\n乙\n"],
  ["甲\n", "乙", "甲\n乙\n"],
  ["甲\n\n甲\n", "乙", "甲\n\n甲\n\n乙\n"],
  ["甲\n", "乙\n\n乙", "甲\n\n乙\n\n乙\n"],
  ["甲\n\n", "乙", "甲\n\n乙\n"],
  ["甲。\n\n甲，甲\n", "乙。\n\n　　乙。", "甲。\n\n甲，甲乙。\n\n　　乙。\n"],
  ["甲。\n\n***\n", "乙。", "甲。\n\n***\n\n乙。\n"],
  ["　　甲。\n　　", "　　乙。\n　　乙。", "　　甲。\n　　乙。\n　　乙。\n"],
])("the new text begins a paragraph as the others do: %j", async (text, next, whole) => {
  const files = { "chapters/002-追兵.md": chapter(text) };
  const desk = await openWritingDesk({ files, answers: ["accept", "仍然存入"], replies: [next, NOTES] });
  await continueChapter(desk.context, SECOND);
  expect(desk.read("chapters/002-追兵.md")).toBe(chapter(whole));
});

test("a chapter typed into a file by hand, without its id, is gone on with", async () => {
  const files = { "chapters/002-追兵.md": "身后的马蹄声近了。\n" };
  const desk = await openWritingDesk({ files, answers: ["accept"], replies: ["他没有回头。", NOTES] });
  await continueChapter(desk.context, SECOND);
  expect(desk.read("chapters/002-追兵.md")).toBe(chapter("身后的马蹄声近了。\n他没有回头。\n"));
});

test("an id that is gone doesn't lead to the chapter that has its number now", async () => {
  const desk = await openWritingDesk();
  await continueChapter(desk.context, { chapterId: "zzzzzzzz", chapterIndex: 2 });
  expect(desk.told()).toEqual(["请指定要续写的章节（chapterId 或 chapterIndex）。"]);
});
