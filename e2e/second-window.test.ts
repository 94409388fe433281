/** The same book in two windows of one browser. */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { BIBLE } from "../testing/book-at-work.ts";
import { BOOK, bookFiles } from "../testing/written-book.ts";
import { putBook } from "./book-kit.ts";
import { chapterReply } from "./book-model.ts";
import { DESKTOP } from "./browser.ts";
import { accept, diffOf, holdAnswers, notice, press, studioOf, useShelf } from "./shelf-kit.ts";

const shelf = useShelf();

const MISSING = { ...BIBLE, "novel.json": "{}", "chapters/003-翻墙.md": undefined };

async function openWindow(page: Page): Promise<Page> {
  const opened = await page.context().newPage();
  await opened.goto(page.url());
  await studioOf(opened).getByRole("button", { name: "返回书架" }).waitFor();
  return opened;
}

/** The outline's board of the window inserts a chapter before that one, and the author agrees to what follows from it. */
async function insertBefore(page: Page, chapter: string, title: string): Promise<void> {
  await askToInsert(page, chapter, title);
  await press(page, "继续");
}

async function askToInsert(page: Page, chapter: string, title: string): Promise<void> {
  await button(page, /^大纲/).click();
  await studioOf(page).locator(".cc-card").filter({ hasText: chapter }).first().getByRole("button").last().click();
  await studioOf(page).getByText("在此之前插入").click();
  const dialog = studioOf(page).getByRole("dialog");
  await dialog.getByRole("textbox").fill(title);
  await dialog.getByRole("button", { name: "插入" }).click();
}

/** Not every test browser lets one window lie behind another. */
const setVisibility = (page: Page, state: DocumentVisibilityState) =>
  page.evaluate((wanted) => {
    Object.defineProperty(document, "visibilityState", { configurable: true, value: wanted });
    document.dispatchEvent(new Event("visibilitychange"));
  }, state);

const button = (page: Page, name: string | RegExp) => studioOf(page).getByRole("button", { name }).first();

test("each sees what the other has done to the book, and none deletes it under the other's hands", async () => {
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
  await insertBefore(there, "追兵", "墙外");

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

test("what a closed window left unsaved is in the other one's editor, where a refusal sends the author", async () => {
  const here = await shelf.open(DESKTOP);
  await putBook(here, bookFiles({ ...BIBLE, "novel.json": "{}", "chapters/003-翻墙.md": "他翻过了墙," }));
  await press(here, /^雨夜$/);
  await button(here, /^书架/).click();
  const type = async (page: Page, text: string) => {
    await button(page, /^书架/).click();
    await button(page, /第3章/).click();
    await button(page, "编辑").click();
    await studioOf(page).locator(".chapter-paper").fill(text);
    await page.waitForFunction((typed) => localStorage["novel.kv:novel.studioDrafts:雨夜"]?.includes(typed), text);
  };
  await here.evaluate(() => location.assign("#/proofread"));
  await press(here, "重新扫描");
  const there = await openWindow(here);
  await type(there, "他在那边写了一句。");
  await there.close();

  await press(here, /^修复全书/);
  await notice(here, "第3章有未保存的修改：请先保存或取消，再点一次。");
  await here.goBack();
  await studioOf(here).getByText("已恢复 1 份上次未保存的草稿。").waitFor();
  // He stays where he was, and is shown where to look.
  await studioOf(here).locator(".chapter-row:has(.nav-dirty)", { hasText: "翻墙" }).click();
  expect(await studioOf(here).locator(".chapter-paper").inputValue()).toBe("他在那边写了一句。");
  await button(here, /^保存$/).click();
  await expect.poll(() => here.evaluate(() => localStorage["novel.kv:novel.studioDrafts:雨夜"])).toBeUndefined();

  // A window that is only loaded anew goes on with its text itself, however long that takes: the other one lies behind it.
  const again = await openWindow(here);
  await type(again, "他又写了一句。");
  await setVisibility(here, "hidden");
  await again.reload();
  await studioOf(again).locator(".chapter-paper").fill("他又写了两句。");
  await setVisibility(here, "visible");
  await button(again, /^保存$/).click();
  await studioOf(here).getByText("他又写了两句。").waitFor();
  expect(await studioOf(here).locator(".nav-dirty").count()).toBe(0);

  // He types in the same chapter in both windows.
  await type(again, "那边的另一句。");
  await type(here, "这边的一句。");
  await again.close();
  await studioOf(here).getByText("第3章另有一份没保存的文字，和这里的不同，已存进素材箱。").waitFor();
  expect(await studioOf(here).locator(".chapter-paper").inputValue()).toBe("这边的一句。");
  await button(here, /^素材箱/).click();
  await button(here, /未保存草稿 第3章/).click();
  await studioOf(here).getByText("那边的另一句。").waitFor();
});

test("the chapters that a dying window has left half-moved are back at once in the other one", async () => {
  const here = await shelf.open(DESKTOP);
  const titles = Object.fromEntries([1, 2].map((number) => [`chapters/00${number}-夜.md`, `正文${number}`]));
  const outline = BOOK["outline.md"].replace(/开端|追兵/g, "夜");
  const unnamed = { "chapters/001-开端.md": undefined, "chapters/002-追兵.md": undefined };
  await putBook(here, bookFiles({ ...MISSING, ...unnamed, ...titles, "outline.md": outline }));
  await press(here, /^雨夜$/);
  const there = await openWindow(here);
  // As soon as chapters are on their way, nothing moves any more.
  await there.evaluate(() => {
    const { put } = IDBObjectStore.prototype;
    IDBObjectStore.prototype.put = function (value, key) {
      if (String(key).includes("/.sid-tmp-")) {
        const silence = new Proxy({}, { get: () => () => ({}) });
        IDBDatabase.prototype.transaction = () => {
          document.title = "stuck";
          return { objectStore: () => silence } as unknown as IDBTransaction;
        };
      }
      return put.call(this, value, key);
    };
  });
  await insertBefore(there, "夜", "夜");
  await there.waitForFunction(() => document.title === "stuck");
  await there.close();

  await notice(here, "上次调整章节时中途退出，已恢复成调整前的样子；需要的话请再调整一次。");
  await button(here, /^书架/).click();
  await button(here, /第2章/).click();
  await studioOf(here).getByText("正文2").waitFor();
  await button(here, /^概览/).click();
  await button(here, /第3章/).waitFor();
});

test("a revised outline that arrives while the other window moves chapters leaves each its text", async () => {
  const here = await shelf.openWithKey(DESKTOP, { candidateCount: 1, outlineRecheckEnabled: false });
  await putBook(here, bookFiles({ ...BIBLE, "novel.json": "{}" }));
  await press(here, /^雨夜$/);
  const there = await openWindow(here);
  await askToInsert(there, "第2章", "墙外");
  await there.getByRole("button", { name: "继续" }).waitFor();

  const release = await holdAnswers(here);
  shelf.provider.answer(["## 第一卷 起\n### 开端\n林舟出城。\n### 追兵\n城门大开。\n### 翻墙\n他没有翻墙。"]);
  await button(here, /^大纲/).click();
  await button(here, "更多操作").click();
  await studioOf(here).getByRole("menuitem", { name: "AI 修改" }).click();
  await studioOf(here).getByRole("dialog").getByRole("textbox").fill("没有人追他");
  await here.keyboard.press("Control+Enter");

  // Both want to change the book now, the other window first.
  const turn = "file: 雨夜/structure turn";
  const begin = await there.evaluateHandle((name) => {
    let letGo = () => {};
    navigator.locks.request(name, () => new Promise<void>((resolve) => (letGo = resolve)));
    return () => letGo();
  }, turn);
  const areWaiting = (count: number) =>
    expect
      .poll(() => there.evaluate(async () => (await navigator.locks.query()).pending?.map(({ name }) => name)))
      .toEqual(Array(count).fill(turn));
  await press(there, "继续");
  await areWaiting(1);
  release();
  await areWaiting(2);
  await begin.evaluate((letGo) => letGo());

  await accept(here, "他没有翻墙。");
  await notice(here, "大纲已按你的要求修改。");
  await button(here, /^书架/).click();
  // The reply didn't know of the inserted chapter: it stays.
  await expect.poll(() => studioOf(here).locator(".chapter-row").count()).toBe(4);
  await button(here, /第4章/).click();
  await studioOf(here).getByText("正文三").waitFor();
});

test("a text that one window compares is no leftover in the other, and no batch writes the same chapters twice", async () => {
  const here = await shelf.openWithKey(DESKTOP, { beatsRollingGenerate: false });
  await putBook(here, bookFiles(MISSING));
  shelf.provider.answer([chapterReply("他翻过了墙。", "林舟")]);
  await press(here, /^雨夜$/);
  const startBatch = async (page: Page) => {
    await button(page, "批量生成全部").click();
    await press(page, "开始生成");
  };
  await startBatch(here);
  await diffOf(here).getByText("他翻过了墙。").waitFor();

  const requests = shelf.provider.requests.length;
  const there = await openWindow(here);
  await startBatch(there);
  await notice(there, "另一个任务正在进行（AI 生成或结构调整），请等它结束后再启动批量。");
  await insertBefore(there, "追兵", "墙外");
  await studioOf(there).getByText("墙外").first().waitFor();
  expect([await there.getByText("未落盘的 AI 生成").count(), shelf.provider.requests.length]).toEqual([0, requests]);

  await here.close();
  await there.reload();
  await there.getByText(/第3章 翻墙.*有一份未落盘的 AI 生成/).waitFor();
});
