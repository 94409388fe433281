/** A real Chromium for the browser tests; every context is a fresh device with nothing stored. */
import { type Browser, type BrowserContextOptions, chromium, type Page } from "playwright-core";
import { afterAll, beforeAll, inject } from "vitest";
import { findChromium } from "../scripts/workshop.mjs";

export const PHONE: BrowserContextOptions = {
  viewport: { width: 360, height: 740 },
  deviceScaleFactor: 2,
  hasTouch: true,
  isMobile: true,
  locale: "zh-CN",
};
export const DESKTOP: BrowserContextOptions = { viewport: { width: 1280, height: 800 }, locale: "zh-CN" };

/** Without these the browser calls home at every start, which a closed network answers slowly. */
const QUIET = ["--disable-background-networking", "--disable-component-update", "--disable-sync", "--no-first-run"];

export function launchChromium(): Promise<Browser> {
  const executablePath = findChromium();
  if (!executablePath) throw new Error("no Chromium found: name one in QUILLERY_CHROMIUM");
  return chromium.launch({ executablePath, args: QUIET });
}

/** One browser for a test file; `open` gives a page of a fresh device at the application's address. */
export function useBrowser(): { open: (device?: BrowserContextOptions, path?: string) => Promise<Page> } {
  let browser: Browser;
  beforeAll(async () => {
    browser = await launchChromium();
  });
  afterAll(() => browser.close());
  return {
    async open(device = DESKTOP, path = "") {
      const context = await browser.newContext(device);
      const page = await context.newPage();
      await page.goto(new URL(path, inject("appUrl")).href);
      return page;
    },
  };
}
