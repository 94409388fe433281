import type { Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import { DESKTOP, useBrowser } from "./browser.ts";
import { bundleForPage } from "./page-bundle.ts";

const browser = useBrowser();
let script: string;
beforeAll(async () => {
  script = await bundleForPage("e2e/pages/router-page.ts");
});

async function openRouter(): Promise<Page> {
  // A page of the site on which the program itself does not run.
  const page = await browser.open(DESKTOP, "download.html");
  await page.addScriptTag({ content: script });
  await page.getByText("我的项目").waitFor();
  return page;
}

const hash = (page: Page) => new URL(page.url()).hash;
const back = (page: Page) => page.getByRole("button", { name: /^返回/ });

test("a page that can't be fetched offers another try, and still knows what was asked of it", async () => {
  const page = await openRouter();
  await page.evaluate(() => {
    window.router.online = false;
    void window.router.shell.openSearch("甲", " 井 ");
  });
  await page.getByRole("alert").filter({ hasText: "检索页加载失败，请检查网络后重试。" }).waitFor();
  await page.evaluate(() => {
    window.router.online = true;
  });
  await page.getByRole("button", { name: "重新加载" }).click();
  await page.getByText("在《甲》里找「井」").waitFor();
  expect(await back(page).textContent()).toBe("书架");
});

test("a page that arrives late doesn't draw over the view that the author went to meanwhile", async () => {
  const page = await openRouter();
  await page.evaluate(() => {
    const { router } = window;
    router.fetched = new Promise((resolve) => Object.assign(window, { arrive: resolve }));
    void router.shell.openSearch("甲", "井");
  });
  await page.getByRole("heading", { name: "全书检索" }).waitFor();
  await back(page).click();
  await page.getByText("我的项目").waitFor();
  await page.evaluate(async () => {
    (window as unknown as { arrive(): void }).arrive();
    await new Promise((resolve) => setTimeout(resolve));
  });
  expect(await page.getByText("在《甲》里找", { exact: false }).count()).toBe(0);
});

test("after a change of view the focus is on its heading, and the title names it", async () => {
  const page = await openRouter();
  const place = async () => [await page.title(), await page.evaluate(() => document.activeElement?.textContent)];
  await page.getByRole("button", { name: "设置" }).click();
  await expect.poll(place).toEqual(["设置 · 墨灯", "设置"]);
  await back(page).click();
  await expect.poll(place).toEqual(["墨灯", "书架"]);
});

test("back leads to where the view was opened from", async () => {
  const page = await openRouter();
  await page.evaluate(() => window.router.shell.openProject("甲"));
  expect(await page.locator(".app-topbar").isVisible()).toBe(false);
  await page.evaluate(() => window.router.shell.openSearchCurrent("井"));
  await page.getByText("在《甲》里找「井」").waitFor();
  expect(await back(page).textContent()).toBe("工作台");
  await back(page).click();
  await expect.poll(() => hash(page)).toBe("#/studio");

  await page.evaluate(() => window.router.shell.openSettings("studio"));
  await page.getByRole("heading", { name: "设置" }).waitFor();
  await page.evaluate(() => window.router.shell.book.projectRemoved("甲"));
  await back(page).click();
  await page.getByText("我的项目").waitFor();
});

test("a shelf that can't be read is no empty one, and is back at the next try", async () => {
  const page = await openRouter();
  await page.evaluate(() => {
    window.router.store.beforeCall = () => {
      throw new Error("EIO");
    };
    return window.router.shell.render();
  });
  await page.getByText("书架暂时读不出来，书稿原封不动，请稍后重试。").waitFor();
  expect(await page.getByText(/三步开始|我的项目/).count()).toBe(0);
  await page.evaluate(() => {
    window.router.store.beforeCall = undefined;
  });
  await page.getByRole("button", { name: "重试" }).click();
  await page.getByText("我的项目").waitFor();
});

test("the studio's page goes before the book changes, whoever changed it", async () => {
  const page = await openRouter();
  const log = await page.evaluate(async () => {
    const { shell, ctx, log } = window.router;
    await shell.openProject("甲");
    await shell.openProject("乙");
    // A book that is created becomes the open one before the router hears of it.
    ctx.projectRoot = "甲";
    await shell.openProject("甲");
    return log.filter((entry) => /^(?:drop|mount)/.test(entry));
  });
  expect(log).toEqual([
    "mount studio 甲",
    "drop studio of 甲, open: 甲",
    "mount studio 乙",
    "drop studio of 乙, open: 甲",
    "mount studio 甲",
  ]);
});

test("a topic desk that was not opened leads back, and can be opened again", async () => {
  const page = await openRouter();
  const topic = page.getByRole("button", { name: "选题台" });
  const mounted = () => page.evaluate(() => window.router.log.filter((entry) => entry === "mount rankscan").length);
  const open = (allowed: boolean) =>
    page.evaluate((answer) => {
      window.router.allowSearch = answer;
    }, allowed);
  await open(true);
  await topic.click();
  await expect.poll(mounted).toBeGreaterThan(0);
  await expect.poll(() => hash(page)).toBe("#/topic");
  await page.evaluate(() => window.router.closeTopic());
  await topic.waitFor();

  const before = await mounted();
  await open(false);
  await topic.click();
  await expect.poll(() => hash(page)).toBe("#/");
  await topic.waitFor();
  expect(await mounted()).toBe(before);
});

test("a studio that can't be shown leaves the bar with its way out", async () => {
  const page = await openRouter();
  await page.evaluate(() => {
    window.router.online = false;
    void window.router.shell.openProject("甲");
  });
  await page.getByRole("alert").filter({ hasText: "面板资源加载失败，请检查网络后重试。" }).waitFor();
  await back(page).click();
  await page.getByText("我的项目").waitFor();
});

test("the browser's back takes back the author's steps, never the program's", async () => {
  const page = await openRouter();
  const ask = () => page.evaluate(() => void window.router.ask());
  // A book that opens by itself, as after an import, while the author has a menu open.
  await ask();
  await page.evaluate(() => window.router.shell.openProject("甲"));
  await expect.poll(() => hash(page)).toBe("#/studio");
  expect(await page.getByRole("dialog").count()).toBe(0);

  await page.evaluate(() => window.router.shell.openSearchCurrent("井"));
  const search = page.getByText("在《甲》里找「井」");
  await search.waitFor();
  // What was typed on the page stays when back only closes a sheet.
  await search.evaluate((slot) => slot.append("，还没找完"));
  await ask();
  await page.goBack();
  await page.getByRole("dialog").waitFor({ state: "detached" });
  await expect.poll(() => hash(page)).toBe("#/search");
  await page.getByText("在《甲》里找「井」，还没找完").waitFor();
  await page.goBack();
  await expect.poll(() => hash(page)).toBe("#/studio");
});
