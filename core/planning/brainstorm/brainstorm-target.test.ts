import { expect, test } from "vitest";
import { BOOK, bookFiles, openTestBook } from "../../../testing/written-book.ts";
import { resolveBrainstormTarget } from "./brainstorm-target.ts";

const AIM = "细度：目的\n- 目的：当堂验锁\n\n- 节拍：验锁 ｜ 结果：锁是假的";

test("chapters that have nothing but their aim are told by it, and keep their scenes", async () => {
  const files = bookFiles({ "outline.md": BOOK["outline.md"].replace("翻墙而出。", AIM) });
  const { context, project } = await openTestBook(files, "本章…（本章梗概 + 已写正文）", "第3章 翻墙（第一卷 起）");
  const volume = await resolveBrainstormTarget(context, project, { volumeIndex: 0 });
  expect(volume?.material).toMatchObject({
    volume: { chapters: [{ summary: "林舟进城。" }, {}, { summary: "目的：当堂验锁" }] },
  });
  const chapter = await resolveBrainstormTarget(context, project, {});
  expect(chapter?.material).toMatchObject({
    chapter: { summary: "目的：当堂验锁\n- 节拍：验锁 ｜ 结果：锁是假的" },
  });
});
