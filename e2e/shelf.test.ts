import type { Locator, Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { decodeTextBytes } from "../src/platform/decode-text.ts";
import { readZip } from "../src/platform/zip/zip-reader.ts";
import { createZipWriter } from "../src/platform/zip/zip-writer.ts";
import { type ScriptedProvider, startScriptedProvider } from "../testing/scripted-provider.ts";
import { DESKTOP, PHONE, useBrowser } from "./browser.ts";

const browser = useBrowser();
let provider: ScriptedProvider;
beforeAll(async () => {
  provider = await startScriptedProvider();
});
afterAll(() => provider.dispose());

/** The shelf of a fresh device whose AI provider is the scripted one. */
async function openShelf(device = PHONE): Promise<Page> {
  const page = await browser.open(device);
  await page.evaluate(
    (baseUrl) => localStorage.setItem("novel.config.v1", JSON.stringify({ baseUrl })),
    provider.baseUrl,
  );
  await page.reload();
  await page.locator("#boot").waitFor({ state: "detached" });
  return page;
}

const press = (page: Page | Locator, name: string | RegExp) => page.getByRole("button", { name }).first().click();
const notice = (page: Page, text: string | RegExp) => page.locator(".ui-toast").filter({ hasText: text }).waitFor();
const toShelf = (page: Page) => press(page, "返回书架");

async function createBook(page: Page, title: string): Promise<void> {
  await press(page, "新建项目");
  await page.getByRole("textbox").fill(title);
  await page.keyboard.press("Enter");
  await press(page, "从空白开始");
  await page.getByRole("heading", { name: title }).waitFor();
}

async function importFiles(page: Page, kind: string, files: Parameters<Locator["setInputFiles"]>[0]): Promise<void> {
  await press(page, /^导入/);
  const chooser = page.waitForEvent("filechooser");
  await press(page, kind);
  await (await chooser).setFiles(files);
}

const EMPTY_ZIP = Buffer.concat([Buffer.from("PK\x05\x06"), Buffer.alloc(18)]);
const textFile = (name: string, text: string) => ({ name, mimeType: "text/plain", buffer: Buffer.from(text) });

/** Saves the book that was opened last, from the shelf's menu: the zip, and the files in it. */
async function saveBackup(page: Page) {
  await press(page.locator("article", { hasText: "上次写到这" }), "更多操作");
  const saving = page.waitForEvent("download");
  await press(page, "导出");
  const download = await saving;
  const chunks: Buffer[] = [];
  for await (const chunk of await download.createReadStream()) chunks.push(chunk);
  const zip = Buffer.concat(chunks);
  const files: Record<string, string> = {};
  for (const entry of await readZip(new Uint8Array(zip))) files[entry.name] = decodeTextBytes(await entry.read());
  return { name: download.suggestedFilename(), zip, files };
}

test("a new book opens, is open again after a reload, and keeps its place on the shelf", async () => {
  const page = await openShelf();
  await createBook(page, "雨夜");
  expect(new URL(page.url()).hash).toBe("#/studio");
  await page.reload();
  await page.getByRole("heading", { name: "雨夜" }).waitFor();
  await toShelf(page);
  await page.getByText("我的项目").waitFor();
  expect(await page.locator("article").innerText()).toContain("上次写到这");
});

test("a backup brings the same book back, and a zip without a book leaves nothing", async () => {
  const page = await openShelf();
  await createBook(page, "雨夜");
  await toShelf(page);
  const { name, zip, files } = await saveBackup(page);
  expect(name).toBe("雨夜.zip");
  expect(Object.keys(files)).toContain("novel.json");
  await notice(page, "已导出「雨夜.zip」到浏览器下载列表。");

  await importFiles(page, "zip 项目备份", { name: "长夜.ZIP", mimeType: "application/zip", buffer: zip });
  await notice(page, /已导入 \d+ 个文件到「长夜」。/);
  await page.getByRole("heading", { name: "雨夜" }).waitFor();
  await toShelf(page);
  await expect.poll(() => page.locator("article").count()).toBe(2);
  expect((await saveBackup(page)).files).toEqual(files);

  await importFiles(page, "zip 项目备份", { name: "空.zip", mimeType: "application/zip", buffer: EMPTY_ZIP });
  await page.getByRole("alert").waitFor();
  await expect.poll(() => page.locator("article").count()).toBe(2);
});

test("a book without a backup is mentioned until the author puts it off", async () => {
  const page = await openShelf();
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
  const page = await openShelf();
  await importFiles(page, "txt 设定文档", [textFile("人物设定.txt", "李雷，主角。")]);
  await page.getByText("· 人物设定：1 处 / 6 字（来源：人物设定.txt）").waitFor();
  await press(page, "确认，继续建项目");
  await page.getByRole("textbox").fill("雨夜");
  await press(page, "确定");
  await notice(page, "已从 1 个文件建立项目「雨夜」。");
  await toShelf(page);
  expect((await saveBackup(page)).files["characters.md"]).toBe("# 人物设定\n\n李雷，主角。\n");
});

test("back closes what is open first, then leaves the view", async () => {
  const page = await openShelf(DESKTOP);
  const hash = () => new URL(page.url()).hash;
  await press(page, "设置");
  const settings = page.frameLocator("iframe");
  await settings.getByRole("button", { name: "现在设置" }).click();
  await page.getByRole("dialog").waitFor();
  await page.goBack();
  await page.getByRole("dialog").waitFor({ state: "detached" });
  expect(hash()).toBe("#/settings");
  expect(await settings.getByText("接口与模型").first().isVisible()).toBe(true);
  await page.goBack();
  await page.getByText("三步开始：").waitFor();
  expect(hash()).toBe("#/");
});

test("back closes a dialog on the very first page too, and then leaves the program", async () => {
  const page = await openShelf();
  const start = page.url();
  await page.goto(new URL("download.html", start).href);
  await page.goto(start);
  for (const _ of ["once", "and again"]) {
    await press(page, "新建项目");
    await page.getByRole("textbox").fill("雨夜");
    await page.goBack();
    await page.getByRole("dialog").waitFor({ state: "detached" });
    expect(page.url()).toBe(start);
  }
  await press(page, "新建项目");
  await press(page, "取消");
  await page.goBack();
  await page.waitForURL("**/download.html");
});

test("a double tap on delete only asks", async () => {
  const page = await openShelf();
  await createBook(page, "雨夜");
  await toShelf(page);
  await press(page, "更多操作");
  await page.getByRole("button", { name: "删除" }).dblclick();
  await page.getByText(/^删除项目《雨夜》？/).waitFor();
  await press(page, "确认删除");
  await notice(page, "《雨夜》已删除。");
});

test("the way back on the screen leaves no trail for the browser's back button", async () => {
  const page = await openShelf();
  await page.goto(new URL("download.html", page.url()).href);
  await page.getByRole("link", { name: "在线使用" }).click();
  await createBook(page, "雨夜");
  await toShelf(page);
  await page.locator("article").click();
  await page.getByRole("heading", { name: "雨夜" }).waitFor();
  await toShelf(page);
  await page.getByText("我的项目").waitFor();
  await page.goBack();
  await page.waitForURL("**/download.html");
});

async function enterKey(page: Page): Promise<void> {
  await press(page, "配置 Key");
  await press(page, /DeepSeek/);
  await page.getByRole("textbox").fill("sk-0123456789");
  await press(page, "确定");
  await notice(page, "DeepSeek API Key 已保存，验证通过。");
}

test("a provider that stays silent is a matter of the line, not of the browser's rules", async () => {
  const page = await openShelf();
  await enterKey(page);
  await page.clock.install();
  await page.route(`${provider.baseUrl}/**`, () => {});
  await press(page, "测试连接");
  await page.getByText("正在测试 API 连接…").waitFor();
  await page.clock.runFor(15_000);
  await notice(page, "网络请求失败，请检查网络连接后重试。");
  expect(await page.getByRole("dialog").count()).toBe(0);
});

test("the connection check says what is wrong", async () => {
  const page = await openShelf();
  await enterKey(page);
  for (const [status, text] of [
    [200, "API 直连可用，可以开始生成。"],
    [401, "API Key 无效（HTTP 401），请到设置页检查密钥。"],
    [500, "API 返回 HTTP 500，请检查设置页的 baseUrl。"],
  ] as const) {
    provider.keyStatus = status;
    await press(page, "测试连接");
    await notice(page, text);
  }
  provider.keyStatus = 200;

  await page.context().setOffline(true);
  await press(page, "测试连接");
  await notice(page, "网络请求失败，请检查网络连接后重试。");
  expect(await page.getByRole("dialog").count()).toBe(0);
  await page.context().setOffline(false);
  await page.route(`${provider.baseUrl}/**`, (route) => route.abort());
  await press(page, "测试连接");
  await page.getByRole("dialog", { name: "CORS 代理配置指南" }).waitFor();
});

test("while a task runs, its book stays open and can't be deleted", async () => {
  const page = await openShelf();
  await createBook(page, "长夜");
  await toShelf(page);
  await createBook(page, "雨夜");
  await toShelf(page);
  provider.answer([{ text: "1. 井中来信\n2. 灯下客", headersAfterMs: 4000 }]);
  await press(page, "《长夜》更多操作");
  await press(page, "改名");
  await press(page, "AI 推荐");
  await press(page, "现在配置");
  await press(page, /DeepSeek/);
  await page.getByRole("textbox").fill("sk-0123456789");
  await press(page, "确定");
  await page.getByText("AI 正在根据创作情况起名…").waitFor();

  await page.getByRole("button", { name: "长夜", exact: true }).click();
  const refusal = "有任务正在进行中（生成/批量/问答），请等它结束（或先停止）再切换项目。";
  await notice(page, refusal);
  await page.locator(".ui-toast").filter({ hasText: refusal }).click();
  await press(page, "新建项目");
  await notice(page, refusal);
  expect(await page.getByRole("dialog").count()).toBe(0);
  await press(page, "《雨夜》更多操作");
  await press(page, "删除");
  await notice(page, "有任务正在进行中（生成/批量/问答），请等它结束（或先停止）再删除。");
  await expect.poll(() => page.locator("article").count()).toBe(2);

  await press(page, "井中来信");
  await notice(page, "书名已改为《井中来信》（目录名不变）。");
  await page.getByRole("button", { name: "井中来信", exact: true }).click();
  await page.getByRole("heading", { name: "井中来信" }).waitFor();
});
