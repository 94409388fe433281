import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { notice, press, studioOpens, useShelf } from "./shelf-kit.ts";

const shelf = useShelf();
const SEARCH_PAUSE_MS = 220;

/** A book of chapters that were written elsewhere, with the search page open. */
async function openSearch(text: string): Promise<{ page: Page; field: ReturnType<Page["getByRole"]> }> {
  const page = await shelf.open();
  await press(page, /^导入/);
  const chooser = page.waitForEvent("filechooser");
  await press(page, "已有正文（写好的章节）");
  await (await chooser).setFiles([{ name: "旧城.txt", mimeType: "text/plain", buffer: Buffer.from(text) }]);
  await press(page, /^确认，导入 \d+ 章$/);
  await press(page, "确定");
  await notice(page, /^已导入 \d+ 章/);
  await studioOpens(page);
  await page.evaluate(() => {
    location.hash = "#/search";
  });
  return { page, field: page.getByRole("textbox", { name: "全书检索关键词" }) };
}

const chapters = (...texts: string[]) => texts.map((text, at) => `第${at + 1}章 夜路\n${text}`).join("\n");

test("a word is found while it is typed, and a hit leads to its place", async () => {
  const { page, field } = await openSearch(chapters("林舟进城。\n".repeat(12), "林舟出城。", "没有人。"));
  await field.fill("林舟");
  await page.getByText(/^找到 13 处 · 2 个来源/).waitFor();
  await press(page, "展开其余 9 处");
  expect(await page.locator(".search-hit").count()).toBe(13);
  expect(await page.locator("mark").first().innerText()).toBe("林舟");

  await page.getByRole("button", { name: /出城/ }).click();
  await studioOpens(page);
  await page.goBack();
  await page.getByText(/^找到 13 处/).waitFor();
  expect(await field.inputValue()).toBe("林舟");

  await press(page, "清空关键词");
  await page.getByText("一次搜完正文、设定、素材与报告；全部在手机本地完成，不花 token。").waitFor();
  expect(await page.locator(".search-hit").count()).toBe(0);
});

test("nothing is looked for while a character is being composed", async () => {
  const { page, field } = await openSearch(chapters("林舟进城。"));
  await field.dispatchEvent("compositionstart");
  await field.fill("lin");
  await field.press("Enter");
  await page.waitForTimeout(2 * SEARCH_PAUSE_MS);
  expect(await page.getByText("没有命中").count()).toBe(0);
  await field.fill("林舟");
  await field.dispatchEvent("compositionend");
  await page.getByText(/^找到 1 处/).waitFor();
});
