import type { Page } from "playwright-core";
import { expect, inject, test } from "vitest";
import { DESKTOP, PHONE, useBrowser } from "./browser.ts";

const browser = useBrowser({ wholeStart: true });

/** A fresh device on which something is wrong before the program starts. */
async function start(prepare: (page: Page) => Promise<unknown>): Promise<Page> {
  const page = await browser.open(DESKTOP, "download.html");
  await prepare(page);
  await page.goto(inject("appUrl"));
  return page;
}

test.each([
  ["a phone", PHONE],
  ["a desktop", DESKTOP],
])("a first start on %s ends at the empty bookshelf", async (_, device) => {
  const page = await browser.open(device);
  const faults: string[] = [];
  page.on("pageerror", (error) => faults.push(error.message));
  await page.getByText("三步开始").waitFor();
  await page.locator("#boot").waitFor({ state: "detached" });
  expect(await page.getByText("我的项目").count()).toBe(0);
  const widerThanScreen = await page.evaluate(() => document.documentElement.scrollWidth > innerWidth);
  expect(widerThanScreen).toBe(false);
  expect(faults).toEqual([]);
});

test("the boot screen is there long enough to be read", async () => {
  const page = await start((fresh) =>
    fresh.addInitScript(() => {
      const observer = new MutationObserver(() => {
        if (!document.querySelector("#boot.is-out")) return;
        document.documentElement.dataset.fadedAt = String(performance.now());
        observer.disconnect();
      });
      observer.observe(document, { subtree: true, attributes: true, childList: true });
    }),
  );
  await page.getByText("三步开始：").waitFor();
  await page.locator("#boot").waitFor({ state: "detached" });
  const fadedAt = await page.evaluate(() => Number(document.documentElement.dataset.fadedAt));
  expect(fadedAt).toBeGreaterThanOrEqual(900);
});

test("a program that never comes leaves a way to try again", async () => {
  const page = await start(async (fresh) => {
    await fresh.route("**/assets/*.js", (route) => route.abort());
    await fresh.clock.install();
  });
  const reload = page.getByRole("link", { name: "重新载入" });
  expect(await reload.isVisible()).toBe(false);
  await page.clock.runFor(15_000);
  await reload.waitFor();
  expect(await page.getByText("启动时间较长").isVisible()).toBe(true);
});

test("without storage the author reads what to do, not a boot screen", async () => {
  const page = await start((fresh) =>
    fresh.addInitScript(() => {
      Object.defineProperty(window, "localStorage", {
        get() {
          throw new Error("storage is blocked");
        },
      });
    }),
  );
  await page.getByText("应用启动失败。请检查是否处于隐私/无痕模式或存储被禁用，然后刷新重试。").waitFor();
  expect(await page.locator("pre").textContent()).toContain("storage is blocked");
  expect(await page.getByRole("button", { name: "重新载入" }).isVisible()).toBe(true);
  await page.locator("#boot").waitFor({ state: "detached" });
});

test("a lost word list costs a warning, not the books, and comes with the next start", async () => {
  const page = await start((fresh) => fresh.route("**/assets/word-lists-*.js", (route) => route.abort()));
  await page.getByText(/内置资源播种失败，本次仍可继续使用/).waitFor();
  await page.getByText("三步开始：").waitFor();
  await page.unroute("**/assets/word-lists-*.js");
  const loaded = page.waitForResponse(/word-lists-/);
  await page.reload();
  await loaded;
});
