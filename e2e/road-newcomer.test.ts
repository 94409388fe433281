/** Somebody looks at the program for the first time: he has no key yet, and nothing that he tries asks for one. */
import type { Page } from "playwright-core";
import { expect, inject, test } from "vitest";
import { decodeTextBytes } from "../src/platform/decode-text.ts";
import { unpackZip } from "../testing/zip-files.ts";
import { PHONE, useBrowser } from "./browser.ts";
import { notice, press, studioOf } from "./shelf-kit.ts";

const browser = useBrowser();

async function openSample(page: Page) {
  await press(page, "先看看示例项目");
  const studio = studioOf(page);
  await studio.getByRole("button", { name: "跳过引导" }).tap();
  const section = (name: string) => studio.getByRole("navigation").getByRole("button", { name }).tap();
  const openChapter = async (title: string) => {
    await section("书架");
    await studio.getByRole("button", { name: title }).tap();
  };
  return { studio, section, openChapter };
}

/** The words that the page marks for a moment, when they can be seen. */
const markedInView = (studio: ReturnType<typeof studioOf>) =>
  studio.locator("body").evaluate(() => {
    const [range] = [...(CSS.highlights.get("hit") ?? [])] as Range[];
    const { top = -1, bottom = 0 } = range?.getBoundingClientRect() ?? {};
    return top > 0 && bottom < innerHeight ? String(range) : "";
  });

/** Presses the button, and reads the texts in the zip that it saves. */
async function savedBy(page: Page, name: RegExp): Promise<Map<string, string>> {
  const saving = page.waitForEvent("download");
  await press(page, name);
  const chunks: Buffer[] = [];
  for await (const chunk of await (await saving).createReadStream()) chunks.push(chunk);
  const entries = await unpackZip(new Uint8Array(Buffer.concat(chunks)));
  return new Map(entries.map(({ name, data }) => [name, decodeTextBytes(data)]));
}

test("from an empty shelf to a book on the reader, without a key or a request", async () => {
  const page = await browser.open(PHONE);
  const elsewhere: string[] = [];
  page.on("request", (request) => {
    const { protocol, origin } = new URL(request.url());
    if (protocol.startsWith("http") && origin !== new URL(inject("appUrl")).origin) elsewhere.push(request.url());
  });
  const { studio, section, openChapter } = await openSample(page);
  await openChapter("第1章 修灯人");
  await studio.getByText("灯市口三十七号没有招牌").waitFor();

  await studio.getByRole("button", { name: "更多操作" }).tap();
  await studio.getByRole("menuitem", { name: "全书检索" }).tap();
  await page.getByRole("textbox", { name: "全书检索关键词" }).fill("许南乔");
  await page.locator(".search-hit").first().tap();
  await expect.poll(() => markedInView(studio)).toBe("许南乔");

  // What he calls a cliché is found, and he sees it where he has written it down.
  await section("检查中心");
  await studio.getByRole("button", { name: "从模板创建词表" }).tap();
  const list = studio.getByRole("textbox", { name: "套话" });
  await list.fill((await list.inputValue()).replace("## 提示\n", "## 提示\n\n煤油灯"));
  await studio.getByRole("button", { name: "保存", exact: true }).tap();
  const place = studio.getByRole("button", { name: "第1章 · 第27行" });
  await place.waitFor();
  const { y = -1 } = (await place.boundingBox()) ?? {};
  expect(y).toBeGreaterThan(0);
  expect(y).toBeLessThan(740);
  await place.tap();
  await expect.poll(() => markedInView(studio)).toBe("煤油灯");

  await studio.getByRole("button", { name: "更多操作" }).tap();
  await studio.getByRole("menuitem", { name: "导出中心" }).tap();
  const epub = await savedBy(page, /^EPUB/);
  expect([...epub.values()].filter((text) => text.includes("灯市口三十七号没有招牌"))).toHaveLength(1);
  const backup = await savedBy(page, /^项目备份/);
  expect([...backup.keys()]).toEqual(expect.arrayContaining(["novel.json", "chapters/001-修灯人.md", "cliche.md"]));
  expect(elsewhere).toEqual([]);
});

test("what he typed outlives a full device and a page that is closed without warning", async () => {
  const page = await browser.open(PHONE);
  const { studio, openChapter } = await openSample(page);
  await openChapter("第1章 修灯人");
  await studio.getByRole("button", { name: "编辑", exact: true }).tap();
  const paper = studio.locator(".chapter-paper");
  const text = `雨下了一夜。\n\n${await paper.inputValue()}`;
  await paper.fill(text);
  await page.evaluate(() => {
    IDBObjectStore.prototype.put = () => {
      throw new DOMException("", "QuotaExceededError");
    };
  });
  await studio.getByRole("button", { name: "保存", exact: true }).tap();
  await notice(page, "浏览器存储空间已满：请先导出备份并删除旧项目，再重试写入。");
  expect(await paper.inputValue()).toBe(text);

  const again = await page.context().newPage();
  await page.close();
  await again.goto(inject("appUrl"));
  const reopened = studioOf(again);
  await expect.poll(() => reopened.locator(".chapter-paper").inputValue()).toBe(text);
  await reopened.getByRole("button", { name: "保存", exact: true }).tap();
  await reopened.locator(".reader").getByText("雨下了一夜。").waitFor();
});
