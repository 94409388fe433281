import { expect, test } from "vitest";
import { CHAPTERS, openWritingDesk } from "../../../testing/writing-desk.ts";
import { regenChapterBeats } from "./chapter-beats.ts";

const OLD = "- 节拍：翻墙｜目标：出城｜冲突：守军｜结果：出去了";
const NEW = "- 节拍：钻狗洞｜目标：出城｜冲突：狗叫｜结果：钻了出去";
const planned = (summary: string) =>
  CHAPTERS.map((chapter) => (chapter.id === "cccccccc" ? { ...chapter, summary } : chapter));
const THIRD = { chapterId: "cccccccc" };

test("new beats take the place of the old ones, and the rest of the plan stays", async () => {
  const header = "细度：成稿\n- 目的：逼他表态\n- 钩子：信息反转｜玉佩是假的";
  const desk = await openWritingDesk({
    chapters: planned(`${header}\n\n翻墙而出。\n- 伏笔：埋玉佩\n${OLD}`),
    answers: ["accept"],
    replies: [NEW],
  });
  await regenChapterBeats(desk.context, THIRD);
  expect(desk.read("outline.md")).toContain(
    `${header}\n\n翻墙而出。\n- 伏笔：埋玉佩\n- 节拍：钻狗洞 ｜ 目标：出城 ｜ 冲突：狗叫 ｜ 结果：钻了出去\n`,
  );
  expect(desk.read("outline.md")).not.toContain("守军");
  const { user } = desk.sent()[0] ?? { user: "" };
  expect(user).toContain("## 本章梗概（第3章 翻墙）\n- 目的：逼他表态\n- 钩子：信息反转｜玉佩是假的\n翻墙而出。");
  expect(user).toContain("## 上一章结尾（本章第一拍要无缝承接）\n身后的马蹄声近了。");
  expect(desk.told()).toEqual(["第3章节拍已重新生成。"]);
  expect(desk.pendingCopies()).toEqual([]);
});

test("what the author writes into the summary while beats are planned stays", async () => {
  const desk = await openWritingDesk({ chapters: planned(`翻墙而出。\n${OLD}`), answers: ["accept"] });
  desk.provider.answer(() => {
    const outline = desk.read("outline.md") ?? "";
    desk.store.writeFile("雨夜/outline.md", outline.replace("翻墙而出。", "翻墙而出，丢了玉佩。"));
    return NEW;
  });
  await regenChapterBeats(desk.context, THIRD);
  expect(desk.read("outline.md")).toContain("\n翻墙而出，丢了玉佩。\n- 节拍：钻狗洞");
  expect(desk.read("outline.md")).not.toContain("守军");
});

test("a chapter without a summary gets none from its beats", async () => {
  const desk = await openWritingDesk({ chapters: planned(""), answers: ["accept"], replies: [NEW] });
  await regenChapterBeats(desk.context, THIRD);
  expect(desk.sent()[0]?.user).toContain("（暂无梗概，请依据前文自然推进）");
  expect(desk.read("outline.md")).not.toContain("暂无梗概");
});

test("when another version fails, the author decides on the last one", async () => {
  const desk = await openWritingDesk({
    chapters: planned("翻墙而出。"),
    answers: ["regenerate", "accept"],
    replies: [NEW, "我想不出来。"],
  });
  await regenChapterBeats(desk.context, THIRD);
  expect(desk.told()).toEqual(["第3章模型未给出有效节拍，大纲未改动。", "第3章节拍已重新生成。"]);
  expect(desk.read("outline.md")).toContain("钻狗洞");
});

test.each([
  ["who is dead by then isn't planned into the chapter", 2, true],
  ["who dies later is still alive in a chapter that is planned anew", 3, false],
])("%s", async (_, deathChapter, isTold) => {
  const desk = await openWritingDesk({
    chapters: planned("韩七带路，翻墙而出。"),
    files: { "entities.md": `## 韩七\n- 类型：人物\n- 状态：死亡\n- 死亡章：${deathChapter}\n` },
    replies: [NEW],
    answers: ["reject"],
  });
  await regenChapterBeats(desk.context, THIRD);
  expect(desk.sent()[0]?.user.includes("\n- 韩七（第2章死亡）\n")).toBe(isTold);
});

test("in a long book a chapter is planned with the people whom it names", async () => {
  const card = (name: string) => `## ${name}\n- 性格：${`${name}不爱说话。`.repeat(20)}\n`;
  const cast = ["林舟", "沈青", "顾远"].map(card).join("\n");
  const request = async (contextTokenBudget: number) => {
    const desk = await openWritingDesk({
      chapters: planned("沈青带路，翻墙而出。"),
      files: { "characters.md": `# 人物设定\n\n${cast}` },
      settings: { contextTokenBudget },
      answers: ["accept"],
      replies: [NEW],
    });
    await regenChapterBeats(desk.context, THIRD);
    const { system = "", user = "" } = desk.sent()[0] ?? {};
    return { system, user, people: (system + user).match(/^###? (?:林舟|沈青|顾远)$/gm) };
  };
  expect((await request(40_000)).people).toEqual(["## 林舟", "## 沈青", "## 顾远"]);
  // The protagonist always stays.
  expect((await request(1000)).people).toEqual(["## 林舟", "### 沈青"]);
});
