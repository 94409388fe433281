import { expect, test } from "vitest";
import { bookFiles } from "../testing/written-book.ts";
import { openBookPage } from "./book-kit.ts";
import { PHONE, useBrowser } from "./browser.ts";
import { notice, press } from "./shelf-kit.ts";

const browser = useBrowser();

const ROUGH = bookFiles({
  "chapters/001-开端.md": "<!-- cid:aaaaaaaa -->\n他来了,又走了.",
  "chapters/002-追兵.md": "<!-- cid:bbbbbbbb -->\n他以经走了。\n\n\n求月票",
  "chapters/003-翻墙.md": "<!-- cid:cccccccc -->\n　　他走了,",
});

test("a chapter is fixed where the author is, then the whole book is typeset", async () => {
  const page = await browser.open(PHONE);
  await openBookPage(page, ROUGH, "校对与排版");
  const block = (title: string) => page.locator("details", { hasText: title });
  const openBlocks = () => page.locator("details[open] summary strong").allInnerTexts();
  await block("第1章").waitFor();
  expect(await openBlocks()).toEqual(["第1章 开端"]);
  await block("第2章").locator("summary").click();
  await block("第2章").getByRole("button", { name: "修复本章" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "修复本章" }).click();
  await notice(page, "第2章已修复 1 处。");
  // What can't be fixed is still listed, and nothing that was open has closed.
  await expect.poll(() => block("第2章").locator("summary").innerText()).not.toContain("可修");
  expect(await openBlocks()).toEqual(["第1章 开端", "第2章 追兵"]);
  expect(await page.evaluate(() => document.activeElement?.textContent)).toContain("第2章 追兵");
  await press(page, /^作者附言 1/);
  await expect.poll(openBlocks).toEqual(["第2章 追兵"]);

  await press(page, "生成预览");
  await notice(page, "排版预览已生成：3 章有改动，共 5 处。");
  await page.getByRole("checkbox", { name: /去行首缩进/ }).uncheck();
  expect(await page.getByRole("button", { name: "应用排版" }).count()).toBe(0);
  await press(page, "生成预览");
  await press(page, "应用排版");
  await page.getByRole("dialog").getByRole("button", { name: "应用排版" }).click();
  await notice(page, "已排版 3 章。");
  await expect.poll(() => page.getByText(/^共 \d+ 字 · 正文问题 1 处（可修 0 处）/).count()).toBe(1);
});

test("what stands below the findings of a long book stays within reach", async () => {
  const page = await browser.open(PHONE);
  const rough = Array.from({ length: 40 }, (_, at) => [`chapters/${at + 101}-夜路.md`, "他来了,又走了."]);
  await openBookPage(page, bookFiles(Object.fromEntries(rough)), "校对与排版");
  const blocks = page.locator(".proof-list details");
  await expect.poll(() => blocks.count()).toBe(30);
  await press(page, "再看其余 10 章");
  expect(await blocks.count()).toBe(40);
  expect(await page.evaluate(() => document.activeElement?.textContent)).toContain("第131章");
});
