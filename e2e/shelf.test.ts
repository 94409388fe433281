import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import { decodeTextBytes } from "../src/platform/decode-text.ts";
import { createZipWriter } from "../src/platform/zip/zip-writer.ts";
import { unpackZip } from "../testing/zip-files.ts";
import { createBook, notice, press, studioOpens, toShelf, useShelf } from "./shelf-kit.ts";

const shelf = useShelf();

async function importFiles(page: Page, kind: string, files: Parameters<Locator["setInputFiles"]>[0]): Promise<void> {
  await press(page, /^导入/);
  const chooser = page.waitForEvent("filechooser");
  await press(page, kind);
  await (await chooser).setFiles(files);
}

const EMPTY_ZIP = Buffer.concat([Buffer.from("PK\x05\x06"), Buffer.alloc(18)]);
const textFile = (name: string, text: string) => ({ name, mimeType: "text/plain", buffer: Buffer.from(text) });

/** Saves the book that was opened last, on the way from the shelf's menu and back: the zip, and the files in it. */
async function saveBackup(page: Page) {
  await press(page.locator("article", { hasText: "上次写到这" }), "更多操作");
  await press(page, /^导出$/);
  const saving = page.waitForEvent("download");
  await press(page, /^项目备份/);
  const download = await saving;
  const chunks: Buffer[] = [];
  for await (const chunk of await download.createReadStream()) chunks.push(chunk);
  const zip = Buffer.concat(chunks);
  const files: Record<string, string> = {};
  for (const { name, data } of await unpackZip(new Uint8Array(zip))) files[name] = decodeTextBytes(data);
  await press(page, /^返回/);
  await page.getByText("我的项目").waitFor();
  return { name: download.suggestedFilename(), zip, files };
}

test("a new book opens, is open again after a reload, and keeps its place on the shelf", async () => {
  const page = await shelf.open();
  await createBook(page, "雨夜");
  expect(new URL(page.url()).hash).toBe("#/studio");
  await page.reload();
  await studioOpens(page);
  await toShelf(page);
  await page.getByText("我的项目").waitFor();
  expect(await page.locator("article").innerText()).toContain("上次写到这");
});

test("a backup brings the same book back, and a zip without a book leaves nothing", async () => {
  const page = await shelf.open();
  await createBook(page, "雨夜");
  await toShelf(page);
  const { name, zip, files } = await saveBackup(page);
  expect(name).toBe("雨夜.zip");
  expect(Object.keys(files)).toContain("novel.json");
  await notice(page, "已导出「雨夜.zip」到浏览器下载列表。");

  await importFiles(page, "zip 项目备份", { name: "长夜.ZIP", mimeType: "application/zip", buffer: zip });
  await notice(page, /已导入 \d+ 个文件到「长夜」。/);
  await studioOpens(page);
  await toShelf(page);
  await expect.poll(() => page.locator("article").count()).toBe(2);
  expect((await saveBackup(page)).files).toEqual(files);

  await importFiles(page, "zip 项目备份", { name: "空.zip", mimeType: "application/zip", buffer: EMPTY_ZIP });
  await page.getByRole("alert").waitFor();
  await expect.poll(() => page.locator("article").count()).toBe(2);
});

test("a book without a backup is mentioned until the author puts it off", async () => {
  const page = await shelf.open();
  const writer = createZipWriter();
  const zip = ["novel.json", "chapters/001-雨.md"].flatMap((name) =>
    writer.add({ name, data: new TextEncoder().encode(name === "novel.json" ? '{"title":"雨夜"}' : "夜深了。") }),
  );
  const buffer = Buffer.concat([...zip, ...writer.finish()]);
  await importFiles(page, "zip 项目备份", { name: "雨夜.zip", mimeType: "application/zip", buffer });
  await notice(page, /《雨夜》还没有导出过备份——/);
  await toShelf(page);
  await page.getByRole("heading", { name: "《雨夜》还没有导出过备份" }).waitFor();
  await press(page, "稍后再说");
  await notice(page, "3 天内不再提醒这本书；备份入口在「⋯ → 导出」里随时可用。");
  expect(await page.getByRole("heading", { name: "《雨夜》还没有导出过备份" }).count()).toBe(0);
});

test("settings come in from text files", async () => {
  const page = await shelf.open();
  await importFiles(page, "txt 设定文档", [textFile("人物设定.txt", "李雷，主角。")]);
  await page.getByText("· 人物设定：1 处 / 6 字（来源：人物设定.txt）").waitFor();
  await press(page, "确认，继续建项目");
  await page.getByRole("textbox").fill("雨夜");
  await press(page, "确定");
  await notice(page, "已从 1 个文件建立项目「雨夜」。");
  await toShelf(page);
  expect((await saveBackup(page)).files["characters.md"]).toBe("# 人物设定\n\n李雷，主角。\n");
});

test("a double tap on delete only asks", async () => {
  const page = await shelf.open();
  await createBook(page, "雨夜");
  await toShelf(page);
  await press(page, "更多操作");
  await page.getByRole("button", { name: "删除" }).dblclick();
  await page.getByText(/^删除项目《雨夜》？/).waitFor();
  await press(page, "确认删除");
  await notice(page, "《雨夜》已删除。");
});

test("settings that can't be fetched are said, not an empty page", async () => {
  const page = await shelf.open();
  await page.route("**/assets/settings-controller-*.js", (route) => route.abort());
  await press(page, "设置");
  await notice(page, "设置加载失败，请检查网络后重试。");
});
