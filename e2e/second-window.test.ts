/** The same book in two windows of one browser. */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { BIBLE } from "../testing/book-at-work.ts";
import { bookFiles } from "../testing/written-book.ts";
import { putBook } from "./book-kit.ts";
import { notice, press, studioOf, useShelf } from "./shelf-kit.ts";

const shelf = useShelf();

const button = (page: Page, name: string | RegExp) => studioOf(page).getByRole("button", { name }).first();

test("each sees what the other has done to the book, and none deletes it under the other's hands", {
  timeout: 120_000,
}, async () => {
  const here = await shelf.open();
  await here.evaluate(() => localStorage.setItem("novel.overviewGuide.v1", "1"));
  await putBook(here, bookFiles({ ...BIBLE, "novel.json": "{}" }));
  await press(here, /^雨夜$/);
  await button(here, /^书架/).click();
  await button(here, /第3章/).click();
  await button(here, "编辑").click();
  await studioOf(here).locator(".chapter-paper").fill("他在这边写了一句。");

  // The other window opens where this one has noted that it is.
  await here.waitForFunction(() => JSON.stringify(localStorage).includes("他在这边写了一句。"));
  const there = await here.context().newPage();
  await there.goto(here.url());
  await studioOf(there).getByRole("heading", { name: "第3章 翻墙" }).waitFor();
  await button(there, /^大纲/).click();
  await studioOf(there).locator(".cc-card").filter({ hasText: "追兵" }).getByRole("button").last().click();
  await studioOf(there).getByText("在此之前插入").click();
  const dialog = studioOf(there).getByRole("dialog");
  await dialog.getByRole("textbox").fill("墙外");
  await dialog.getByRole("button", { name: "插入" }).click();
  await press(there, "继续");

  // The chapter that he is writing has moved on by one.
  await studioOf(here).getByRole("heading", { name: "第4章 翻墙" }).waitFor();
  await button(here, /^保存$/).click();
  await button(there, /^书架/).click();
  await button(there, /第4章 翻墙/).click();
  await studioOf(there).getByText("他在这边写了一句。").waitFor();

  const deleteThere = async () => {
    await press(there, "更多操作");
    await there.getByRole("button", { name: "删除", exact: true }).click();
  };
  await button(there, "返回书架").click();
  await deleteThere();
  await notice(there, "《雨夜》还开在另一个窗口里");
  await here.close();
  // The browser takes a moment to let go of what a closed window held.
  await there.waitForFunction(async () => (await navigator.locks.query()).held?.length === 1);
  await deleteThere();
  await press(there, "确认删除");
  await notice(there, "《雨夜》已删除。");
  expect(await there.getByRole("button", { name: "雨夜", exact: true }).count()).toBe(0);
});
