/** What the author does while a task runs: he types, opens menus, and gives the next instruction. */
import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import { BIBLE } from "../testing/book-at-work.ts";
import { bookFiles } from "../testing/written-book.ts";
import { putBook } from "./book-kit.ts";
import { DESKTOP, PHONE } from "./browser.ts";
import { diffOf, holdAnswers, notice, press, studioOf, toShelf, useShelf } from "./shelf-kit.ts";

const shelf = useShelf();

const BEATS = "- 节拍：翻墙｜目标：出城｜冲突：守军巡夜｜结果：翻了出去";
const UNWRITTEN = { ...BIBLE, "novel.json": "{}", "chapters/003-翻墙.md": undefined };

/** What a search hit sends to the workbench. */
const jump = (page: Page, place: object) =>
  page.locator(".panel-frame--studio").evaluate((frame: HTMLIFrameElement, message) => {
    frame.contentWindow?.__deliver?.(message);
  }, place);
const openFirstChapter = (page: Page) =>
  jump(page, { type: "revealLocation", id: "", index: 1, line: 0, character: 0, length: 0 });

/** The model thinks about the next chapter until it is released, and the author writes at the end of the first. */
async function writeMeanwhile(page: Page) {
  await press(page, /^雨夜$/);
  const studio = studioOf(page);
  await studio.getByRole("button", { name: /^下一未写章/ }).click();
  await press(studio, "生成本章正文");
  await press(studio, "开始生成");
  const release = await holdAnswers(page);
  await press(page, "开始生成");
  await openFirstChapter(page);
  await press(studio, /^编辑$/);
  const paper = studio.locator(".chapter-paper");
  await paper.press("Control+End");
  return { paper, release };
}

test("a comparison that opens in the middle of a word takes no letter of it, and asks for no other version", async () => {
  const page = await shelf.openWithKey(DESKTOP);
  await putBook(page, bookFiles(UNWRITTEN));
  shelf.provider.answer(() => BEATS);
  const before = shelf.provider.requests.length;
  const sent = () => shelf.provider.requests.length - before;

  const { paper, release } = await writeMeanwhile(page);
  const keys = "ran hou ren zou le ";
  let typed = "";
  release();
  const comparison = diffOf(page).getByText("守军巡夜").first();
  for (let after = 0; after < 2 * keys.length; ) {
    const key = keys[typed.length % keys.length] ?? "";
    typed += key;
    await page.keyboard.press(key === " " ? "Space" : key);
    await page.waitForTimeout(60);
    if (await comparison.isVisible()) after++;
  }
  expect(await paper.inputValue()).toBe(`正文一\n${typed}`);
  expect(sent()).toBe(1);

  // A pause gives the keys to the comparison.
  const holder = () => page.evaluate(() => document.activeElement?.className);
  await expect.poll(holder).toContain("panel-frame--diff");
  await page.keyboard.type("ran hou ren", { delay: 30 });
  expect([await paper.inputValue(), sent()]).toEqual([`正文一\n${typed}`, 1]);
  await page.keyboard.type("rR");
  await expect.poll(sent).toBe(2);

  for (let step = 0; step < 12; step++) {
    await page.keyboard.press("Tab");
    expect(await page.evaluate(() => document.activeElement?.matches(".panel-frame--diff, body"))).toBe(true);
  }
  await press(diffOf(page), "放弃");
  await page.keyboard.type("x");
  await expect.poll(() => paper.inputValue()).toBe(`正文一\n${typed}x`);
});

test("who decides at once, or puts aside what a task shows, goes on writing where he was", async () => {
  const page = await shelf.openWithKey(DESKTOP);
  await putBook(page, bookFiles(UNWRITTEN));
  shelf.provider.answer(() => BEATS);
  const { paper, release } = await writeMeanwhile(page);
  release();
  await diffOf(page).getByText("守军巡夜").first().waitFor();
  await holdAnswers(page);
  await press(diffOf(page), "接受");
  await page.keyboard.type("a");
  await press(page, /^收起/);
  await page.keyboard.type("b");
  await press(page, "取消当前任务");
  await page.locator(".ui-toast", { hasText: "已取消生成。" }).click();
  await page.keyboard.type("c");
  expect(await paper.inputValue()).toBe("正文一\nabc");
});

test("his last line stays where it is when a task gives its room back", async () => {
  const page = await shelf.openWithKey(DESKTOP);
  await putBook(page, bookFiles({ ...UNWRITTEN, "chapters/001-开端.md": "他走在雨里。\n".repeat(99) }));
  shelf.provider.answer(() => BEATS);
  const { paper, release } = await writeMeanwhile(page);
  await page.keyboard.type("x");
  // The page gives way to the card a moment after it has come.
  const room = () => paper.evaluate((text) => getComputedStyle(text.closest(".content") ?? text).marginBottom);
  await expect.poll(room).not.toBe("0px");
  const [height, place] = await paper.evaluate(({ clientHeight, scrollTop }) => [clientHeight, scrollTop]);
  release();
  await expect.poll(() => paper.evaluate(({ clientHeight }) => clientHeight)).toBeGreaterThan(height ?? 0);
  expect(await paper.evaluate(({ scrollTop }) => scrollTop)).toBe(place);
});

/** On a phone, while a batch waits for the model. */
async function openAtBatch() {
  const page = await shelf.openWithKey(PHONE);
  // Else the reminder of a backup lies there for seconds.
  const backup = JSON.stringify({ lastExportAt: new Date().toISOString() });
  await putBook(page, bookFiles({ ...UNWRITTEN, ".novel/backup.json": backup }));
  await press(page, /^雨夜$/);
  const studio = studioOf(page);
  await holdAnswers(page);
  await press(studio, /^批量生成全部/);
  await press(page, /开始/);
  const card = page.locator(".ui-progress");
  await card.waitFor();
  return { page, studio, card };
}

/** What lies at points all over the control, in whichever frame: false for each that belongs to something else. */
async function isFree(page: Page, name: string): Promise<boolean> {
  const control = studioOf(page).getByRole("button", { name, exact: true }).filter({ visible: true }).last();
  const box = await control.boundingBox();
  if (!box) return false;
  return page.evaluate(({ x, y, width, height }) => {
    const parts = [0.02, 0.25, 0.5, 0.75, 0.98];
    return parts.every((across) =>
      parts.every((down) =>
        document.elementFromPoint(x + across * width, y + down * height)?.matches(".panel-frame--studio"),
      ),
    );
  }, box);
}

test("on a phone, what says that a batch runs lies on no button that the author needs", async () => {
  const { page, studio, card } = await openAtBatch();
  const bottom = async () => ((await card.boundingBox())?.y ?? 0) > 370;
  expect(await bottom()).toBe(true);
  await press(studio, "更多");
  await expect.poll(() => isFree(page, "写作数据")).toBe(true);
  await page.keyboard.press("Escape");
  await expect.poll(bottom).toBe(true);

  await press(studio, "大纲");
  await press(studio, /^卷灵感/);
  await page.setViewportSize({ width: 360, height: 440 });
  await expect.poll(() => isFree(page, "保存")).toBe(true);
  await page.keyboard.press("Escape");
  await page.setViewportSize({ width: 360, height: 740 });

  // Rewriting a passage waits for no other task.
  await openFirstChapter(page);
  await press(studio, /^编辑$/);
  await studio.locator(".chapter-paper").press("Control+a");
  await expect.poll(() => isFree(page, "改写选中的这段文字")).toBe(true);
});

test("on a phone, the page ends above what says that a task runs", async () => {
  const { page, studio, card } = await openAtBatch();
  const endsAbove = async (control: Locator) => {
    const [own, other] = [await control.boundingBox(), await card.boundingBox()];
    return own !== null && other !== null && own.y + own.height <= other.y;
  };
  await press(studio, "大纲");
  await studio.getByRole("button", { name: "本章操作" }).first().click();
  expect(await endsAbove(studio.getByRole("menuitem", { name: "删除本章" }))).toBe(true);
  await page.keyboard.press("Escape");

  await openFirstChapter(page);
  await press(studio, /^编辑$/);
  const paper = studio.locator(".chapter-paper");
  await expect.poll(() => endsAbove(paper)).toBe(true);
  await paper.focus();
  await page.setViewportSize({ width: 360, height: 440 });
  await expect.poll(() => endsAbove(paper)).toBe(true);
  // Most of what the keyboard leaves belongs to his text.
  await expect.poll(async () => (await paper.boundingBox())?.height).toBeGreaterThan(200);

  await page.setViewportSize({ width: 360, height: 740 });
  await page.evaluate(() => {
    location.hash = "#assistant";
  });
  await expect.poll(() => endsAbove(page.getByRole("button", { name: "发送" }))).toBe(true);
});

test("an instruction that another task turns away is not called handed in, and is there again", async () => {
  const page = await shelf.openWithKey(DESKTOP);
  await putBook(page, bookFiles(UNWRITTEN));
  await press(page, /^雨夜$/);
  await toShelf(page);
  await holdAnswers(page);
  await press(page, "更多操作");
  await press(page, /^改名/);
  await press(page, /^AI 推荐/);
  await page.locator(".ui-progress").waitFor();
  await press(page, /^雨夜$/);
  const studio = studioOf(page);
  await openFirstChapter(page);
  const instruct = async () => {
    await press(studio, "更多操作");
    await studio.getByRole("menuitem", { name: "AI 修改…" }).click();
    return studio.getByRole("dialog").getByRole("textbox");
  };
  const wish = "把雨写得再大一些。".repeat(30);
  await (await instruct()).fill(wish);
  await page.keyboard.press("Control+Enter");
  await notice(page, "另一个任务正在进行中，请等它结束后再试。");
  await expect.poll(() => studio.locator(".toast.show").count()).toBe(0);
  expect(await (await instruct()).inputValue()).toBe(wish);
});

test("a report's editor that a search hit has opened is gone when he comes back, unless he has typed in it", async () => {
  const page = await shelf.open(DESKTOP);
  const lineText = "总评：开头稳，第二章松。";
  await putBook(page, bookFiles({ ...UNWRITTEN, "contract-review.md": `# 签约评估报告\n\n${lineText}\n` }));
  await press(page, /^雨夜$/);
  const studio = studioOf(page);
  await studio.locator(".view-title").waitFor();
  const editor = studio.locator("[data-editor=contractReview]");
  const openHit = async () => {
    const target = { kind: "doc", docKind: "contractReview" };
    await jump(page, {
      type: "revealHit",
      target,
      line: 2,
      character: 3,
      length: 2,
      lineText,
      needle: "开头",
      anchor: "",
    });
    await editor.waitFor();
  };
  const leaveAndReturn = async () => {
    await press(studio, "大纲");
    await editor.waitFor({ state: "detached" });
    await press(studio, "检查中心");
    await studio.locator(".content[data-view=checks]").waitFor();
  };
  await openHit();
  await leaveAndReturn();
  expect(await editor.count()).toBe(0);
  await openHit();
  await press(studio, "检查中心");
  await editor.waitFor({ state: "detached" });
  await openHit();
  await editor.press("x");
  await leaveAndReturn();
  expect(await editor.count()).toBe(1);
});
