import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { bookFiles } from "../testing/written-book.ts";
import { openBookPage } from "./book-kit.ts";
import { press, studioOpens, useShelf } from "./shelf-kit.ts";

const shelf = useShelf();

async function openSearch(
  files: Record<string, string>,
): Promise<{ page: Page; field: ReturnType<Page["getByRole"]> }> {
  const page = await shelf.open();
  await openBookPage(page, bookFiles(files), "全书检索");
  return { page, field: page.getByRole("textbox", { name: "全书检索关键词" }) };
}

test("a word is found while it is typed, and a hit leads to its place", async () => {
  const { page, field } = await openSearch({
    "chapters/001-开端.md": "沈清进城。\n".repeat(12),
    "chapters/002-追兵.md": "沈清出城。",
  });
  await field.fill("沈清");
  await page.getByText(/^找到 13 处 · 2 个来源/).waitFor();
  await press(page, "展开其余 9 处");
  expect(await page.locator(".search-hit").count()).toBe(13);
  expect(await page.locator("mark").first().innerText()).toBe("沈清");

  await page.getByRole("button", { name: /出城/ }).click();
  await studioOpens(page);
  await page.goBack();
  await page.getByText(/^找到 13 处/).waitFor();
  expect(await field.inputValue()).toBe("沈清");

  await press(page, "清空关键词");
  await page.getByText("一次搜完正文、设定、素材与报告；全部在本机完成，不花 token。").waitFor();
  expect(await page.locator(".search-hit").count()).toBe(0);
});

test("nothing is looked for while a character is being composed", async () => {
  const { page, field } = await openSearch({ "chapters/001-开端.md": "沈清进城。" });
  await page.clock.install();
  await field.dispatchEvent("compositionstart");
  await field.fill("shen");
  await field.press("Enter");
  await page.clock.runFor(1000);
  expect(await page.getByText("一次搜完正文、设定、素材与报告").count()).toBe(1);
  await field.fill("沈清");
  await field.dispatchEvent("compositionend");
  await page.getByText(/^找到 1 处/).waitFor();
});
