import { readFile } from "node:fs/promises";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { BOOK, bookFiles } from "../testing/written-book.ts";
import { openBookPage } from "./book-kit.ts";
import { DESKTOP, PHONE, useBrowser } from "./browser.ts";
import { notice, press, studioOf } from "./shelf-kit.ts";

const browser = useBrowser();

test("a book leaves as a text, and the shelf's reminder is quiet", async () => {
  const page = await browser.open(PHONE);
  await openBookPage(page, bookFiles(), "导出");
  await page.getByText("还没有导出过——导出一次，换机、清缓存都不怕丢稿").waitFor();
  // The whole book for the rows, the first three chapters for the package.
  await page.getByRole("group", { name: "导出范围" }).last().getByRole("button", { name: "前 1 万字" }).click();
  await press(page, /^修改导出文件名/);
  await page.getByRole("textbox").fill("剑/灯");
  await press(page, "确定");
  const row = page.getByRole("button", { name: /^TXT 合本/ });
  const download = page.waitForEvent("download");
  await row.click();
  expect((await download).suggestedFilename()).toBe("剑灯.txt");
  await notice(page, "已导出「剑灯.txt」到浏览器下载列表。");
  await page.getByText("今天导出过").waitFor();
  await expect.poll(() => row.evaluate((element) => element === document.activeElement)).toBe(true);

  // What was chosen is still so after a look elsewhere.
  await press(page, /^返回/);
  await page.getByText("我的项目").waitFor();
  expect(await page.getByRole("heading", { name: /导出/ }).count()).toBe(0);
  await page.evaluate(() => {
    location.hash = "#/export";
  });
  await page.getByRole("button", { name: "修改导出文件名，当前为 剑灯" }).waitFor();
  await expect.poll(() => page.getByRole("button", { name: "前 1 万字", pressed: true }).count()).toBe(1);
});

test("a book without a chapter has only its backup to export", async () => {
  const page = await browser.open(DESKTOP);
  await openBookPage(page, { "雨夜/novel.json": '{"title":"雨夜"}' }, "导出");
  await expect.poll(() => page.locator('[aria-disabled="true"]').count()).toBe(7);
  await page.getByRole("button", { name: /^EPUB/ }).click({ force: true });
  await notice(page, "这本书还没有已成章的正文：先写一章，或至少生成一次正文再导出。");
  const download = page.waitForEvent("download");
  await press(page, /^项目备份/);
  expect((await download).suggestedFilename()).toBe("雨夜.zip");
});

async function exported(page: Page, row: RegExp): Promise<string> {
  const download = page.waitForEvent("download");
  await press(page, row);
  return readFile(await (await download).path(), "utf8");
}

test("an export is the book as it is by now, and says what isn't saved yet", async () => {
  const page = await browser.open(DESKTOP);
  await page.evaluate(() => localStorage.setItem("novel.overviewGuide.v1", "1"));
  const outline = `${BOOK["outline.md"]}\n### 第4章 夜路 <!-- cid:dddddddd -->\n`;
  await openBookPage(page, bookFiles({ "outline.md": outline }), "导出");
  await page.getByText(/^已成章 3 章 .* 计划 4 章$/).waitFor();

  const there = await page.context().newPage();
  await there.goto(page.url().replace(/#.*/, ""));
  await press(there, /^雨夜$/);
  const studio = studioOf(there);
  await studio.getByRole("button", { name: /^书架/ }).first().click();
  await studio.getByRole("button", { name: /第4章/ }).first().click();
  await studio
    .getByRole("button", { name: /编辑|手写/ })
    .first()
    .click();
  const editor = studio.locator(".chapter-paper");
  await editor.fill("他写了一整夜。");
  await there.waitForFunction(() =>
    Object.entries(localStorage).some(([key, text]) => key.includes("studioDrafts") && text.includes("他写了一整夜。")),
  );

  const unsaved = "第4章有未保存的修改，没有导出进去：请先保存，再导出一次。";
  await exported(page, /^项目备份/);
  await notice(page, `已导出「雨夜.zip」到浏览器下载列表。${unsaved}`);
  await press(page.getByRole("group", { name: "导出范围" }).last(), "前 3 章");
  await exported(page, /^TXT 合本/);
  await notice(page, /已导出「雨夜.txt」到浏览器下载列表。$/);

  await editor.press("Control+s");
  await there.waitForFunction(() => !JSON.stringify(localStorage).includes("他写了一整夜。"));
  await press(page.getByRole("group", { name: "导出范围" }).last(), "全书");
  expect(await exported(page, /^TXT 合本/)).toMatch(/第4章 夜路\n\n他写了一整夜。\n$/);
  await page.getByText(/^已成章 4 章 [^计]*$/).waitFor();
});

test("a backup that the author stops half-way leaves no file, and doesn't count as one", async () => {
  const page = await browser.open(DESKTOP);
  const notes = ["一", "二", "三", "四"].map((name) => [`materials/${name}.md`, "灯".repeat(700_000)]);
  await openBookPage(page, bookFiles(Object.fromEntries(notes)), "导出");
  let downloads = 0;
  page.on("download", () => downloads++);
  // The writing takes less time than a hand.
  await page.evaluate(() => {
    new MutationObserver(() => {
      const card = document.querySelector(".ui-progress");
      if (card?.textContent?.includes("正在保存 雨夜.zip…已写入")) card.querySelector("button")?.click();
    }).observe(document.body, { subtree: true, childList: true, characterData: true });
  });
  await press(page, /^项目备份/);
  await notice(page, "已取消导出，没有留下文件。");
  await page.getByText("还没有导出过——导出一次，换机、清缓存都不怕丢稿").waitFor();
  expect(downloads).toBe(0);
  await exported(page, /^TXT 合本/);
});
