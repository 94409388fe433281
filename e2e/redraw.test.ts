import type { Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import { DESKTOP, useBrowser } from "./browser.ts";
import { bundleForPage } from "./page-bundle.ts";

const browser = useBrowser();
let script: string;
beforeAll(async () => {
  script = await bundleForPage("e2e/pages/redraw-page.ts");
});

async function openRegion(): Promise<Page> {
  const page = await browser.open(DESKTOP, "download.html");
  await page.setContent("<!doctype html><body>");
  await page.addScriptTag({ content: script });
  return page;
}

const showCards = (page: Page, ...texts: string[]) =>
  page.evaluate((cards) => window.redrawKit.showCards(cards), texts);
const cards = (page: Page) => page.locator("button.prepared").allTextContents();

test("what didn't change stays: the field that is typed in, its undo history, and every other card", async () => {
  const page = await openRegion();
  await showCards(page, "甲", "乙", "丙", "丁");
  const field = page.locator("textarea");
  await field.fill("雨");
  await field.press("End");
  await page.keyboard.type("夜");
  await page.evaluate(() => {
    for (const card of document.querySelectorAll("details")) card.title = "kept";
  });
  await showCards(page, "新", "甲", "乙2", "丁", "尾");
  expect(await cards(page)).toEqual(["新", "甲", "乙2", "丁", "尾"]);
  expect(await page.locator("details").evaluateAll((all) => all.map((card) => (card as HTMLElement).title))).toEqual([
    "",
    "kept",
    "",
    "kept",
    "",
  ]);
  await page.keyboard.press("Control+z");
  expect(await field.inputValue()).toBe("雨");
});

test("a card that changes stays open, and the keyboard keeps its place in it", async () => {
  const page = await openRegion();
  await showCards(page, "甲1");
  await page.locator("summary").click();
  await page.keyboard.press("Tab");
  await showCards(page, "甲2");
  expect(await page.locator(":focus").textContent()).toBe("甲2");

  await page.evaluate(() => window.redrawKit.showFinder(1));
  await page.getByLabel("找").fill("林青");
  await page.keyboard.press("ArrowLeft");
  await page.evaluate(() => window.redrawKit.showFinder(2));
  await page.keyboard.type("小");
  expect(await page.getByLabel("找").inputValue()).toBe("林小青");
});

test("who has pressed a button by key goes on from it once it can be pressed again", async () => {
  const page = await openRegion();
  const show = (isUnderWay: boolean) => page.evaluate((state) => window.redrawKit.showRequest(state), isUnderWay);
  await show(false);
  await page.keyboard.press("Tab");
  await show(true);
  await show(false);
  expect(await page.locator(":focus").textContent()).toBe("问");
});

test("nothing is drawn while a character is being composed, and then only the newest", async () => {
  const page = await openRegion();
  const keyboard = await page.context().newCDPSession(page);
  await page.evaluate(() => window.redrawKit.showFinder(1));
  await page.getByLabel("找").focus();
  await keyboard.send("Input.imeSetComposition", { text: "lin", selectionStart: 3, selectionEnd: 3 });
  for (const count of [2, 3]) await page.evaluate((next) => window.redrawKit.showFinder(next), count);
  expect(await page.locator("output").textContent()).toBe("1");
  await keyboard.send("Input.insertText", { text: "林" });
  await expect.poll(() => page.locator("output").textContent()).toBe("3");
  expect(await page.getByLabel("找").inputValue()).toBe("林");

  // A field that goes while it is written into never tells that the composition has ended.
  await keyboard.send("Input.imeSetComposition", { text: "qing", selectionStart: 4, selectionEnd: 4 });
  await page.evaluate(() => document.querySelector("label")?.remove());
  await page.evaluate(() => window.redrawKit.showFinder(4));
  expect(await page.locator("output").textContent()).toBe("4");
});
