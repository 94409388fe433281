/** A chapter from the press of a button to its place in the book, in the whole program. */
import { expect, test } from "vitest";
import { BIBLE } from "../testing/book-at-work.ts";
import { bookFiles } from "../testing/written-book.ts";
import { putBook } from "./book-kit.ts";
import { chapterReply } from "./book-model.ts";
import { DESKTOP } from "./browser.ts";
import { accept, diffOf, notice, press, studioOf, useShelf } from "./shelf-kit.ts";

const shelf = useShelf();

const BEATS = "- 节拍：翻墙｜目标：出城｜冲突：守军巡夜｜结果：翻了出去";
const PROSE = "他翻过了墙。\n\n墙外没有人。";

test("a chapter is planned, compared and read, and the author sees what his model was told", async () => {
  const page = await shelf.openWithKey(DESKTOP);
  await putBook(page, bookFiles({ ...BIBLE, "novel.json": "{}", "chapters/003-翻墙.md": undefined }));
  shelf.provider.answer([BEATS, chapterReply(PROSE, "林舟"), "林舟逃出了城。"]);

  await press(page, /^雨夜$/);
  const studio = studioOf(page);
  await studio.getByRole("button", { name: /^下一未写章/ }).click();
  await press(studio, "生成本章正文");
  await press(studio, "开始生成");
  // What it will cost.
  await press(page, "开始生成");
  await accept(page, "守军巡夜");
  await diffOf(page).getByText("墙外没有人。").waitFor();
  expect(await diffOf(page).locator("body").innerText()).not.toContain("前情提要");
  await accept(page);

  await notice(page, "第3章已生成（12 字）。");
  await studio.getByText("墙外没有人。").waitFor();
  await studio.getByText("本次生成上下文").click();
  await studio.getByText("最近 2 章").waitFor();
});

test("what had arrived when the connection broke and the credit ran out waits in the chapter's editor", async () => {
  const page = await shelf.openWithKey();
  await putBook(page, bookFiles({ ...BIBLE, "novel.json": "{}", "chapters/003-翻墙.md": undefined }));
  const broken = { text: PROSE, finishReason: null, cuts: [300], pauseMs: 200, ending: "break" } as const;
  shelf.provider.answer([BEATS, broken, { status: 402 }]);

  await press(page, /^雨夜$/);
  const studio = studioOf(page);
  await press(studio, /^下一未写章/);
  await press(studio, "生成本章正文");
  await press(studio, "开始生成");
  await press(page, "开始生成");
  await accept(page, "守军巡夜");
  await press(page, "接着写");
  await notice(page, "账户余额不足");
  await expect.poll(() => studio.locator(".chapter-paper").inputValue()).toContain("他翻过了墙。");
  await press(studio, /^保存$/);
  await studio.locator(".reader").getByText("他翻过了墙。").waitFor();
});
