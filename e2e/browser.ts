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

declare global {
  interface Window {
    /** What the program has told the author, as far as no test has asked for it. */
    notices: string[];
  }
}

/**
 * A fresh device on which the program is at work at once: without the boot screen, which stays a while, and without the
 * offline copy, which fetches everything. `stored` is what the program finds in its small storage.
 */
export async function newDevice(
  browser: Browser,
  options: BrowserContextOptions,
  stored: Readonly<Record<string, string>> = {},
): Promise<BrowserContext> {
  const context = await browser.newContext({ serviceWorkers: "block", ...options });
  await context.addInitScript((entries) => {
    if (window !== window.top || !location.protocol.startsWith("http")) return;
    for (const [key, value] of Object.entries(entries)) {
      if (localStorage.getItem(key) === null) localStorage.setItem(key, value);
    }
    window.notices = [];
    const observer = new MutationObserver((changes) => {
      document.getElementById("boot")?.remove();
      for (const node of changes.flatMap(({ addedNodes }) => [...addedNodes])) {
        if (node instanceof Element && node.matches(".ui-toast")) window.notices.push(node.textContent ?? "");
      }
    });
    observer.observe(document, { childList: true, subtree: true });
  }, stored);
  return context;
}

/**
 * One browser for a test file; `open` gives a page of a fresh device at the application's address. With `wholeStart` the
 * program starts as it does for an author.
 */
export function useBrowser({ wholeStart = false } = {}): {
  open: (device?: BrowserContextOptions, path?: string, stored?: Readonly<Record<string, string>>) => Promise<Page>;
} {
  let browser: Browser;
  beforeAll(async () => {
    browser = await launchChromium();
  });
  afterAll(() => browser.close());
  return {
    async open(device = DESKTOP, path = "", stored = {}) {
      const context = await (wholeStart ? browser.newContext(device) : newDevice(browser, device, stored));
      const page = await context.newPage();
      await page.goto(new URL(path, inject("appUrl")).href);
      return page;
    },
  };
}
