/** A real Chromium for the browser tests; every context is a fresh device with nothing stored. */
import { type Browser, type BrowserContext, type BrowserContextOptions, chromium, type Page } from "playwright-core";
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

/**
 * A fresh device on which the program is at work at once: without the boot screen, which stays a while, and without the
 * offline copy, which fetches everything.
 */
export async function newDevice(browser: Browser, options: BrowserContextOptions): Promise<BrowserContext> {
  const context = await browser.newContext({ serviceWorkers: "block", ...options });
  await context.addInitScript(() => {
    const observer = new MutationObserver(() => {
      const boot = document.getElementById("boot");
      if (!boot) return;
      boot.remove();
      observer.disconnect();
    });
    observer.observe(document, { childList: true, subtree: true });
  });
  return context;
}

/**
 * One browser for a test file; `open` gives a page of a fresh device at the application's address. With `wholeStart` the
 * program starts as it does for an author.
 */
export function useBrowser({ wholeStart = false } = {}): {
  open: (device?: BrowserContextOptions, path?: string) => Promise<Page>;
} {
  let browser: Browser;
  beforeAll(async () => {
    browser = await launchChromium();
  });
  afterAll(() => browser.close());
  return {
    async open(device = DESKTOP, path = "") {
      const context = await (wholeStart ? browser.newContext(device) : newDevice(browser, device));
      const page = await context.newPage();
      await page.goto(new URL(path, inject("appUrl")).href);
      return page;
    },
  };
}
