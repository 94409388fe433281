/** A real Chromium for the browser tests; every context is a fresh device with nothing stored. */
import { type Browser, type BrowserContext, type BrowserContextOptions, chromium, type Page } from "playwright-core";
import { inject, onTestFinished } from "vitest";
import { findChromium, NO_CHROMIUM } from "../scripts/workshop.mjs";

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

/** It serves all test files of its worker, and ends with it. */
let browser: Browser | undefined;

/** A fresh device. It goes with its test: an open page would work on, and slow the tests that follow. */
async function newContext(options: BrowserContextOptions): Promise<BrowserContext> {
  if (!browser?.isConnected()) {
    const executablePath = findChromium();
    if (!executablePath) throw new Error(NO_CHROMIUM);
    // On a machine that is set to no language, a browser has no Chinese file names.
    browser = await chromium.launch({ executablePath, args: QUIET, env: { ...process.env, LC_ALL: "C.UTF-8" } });
  }
  const context = await browser.newContext(options);
  onTestFinished(() => context.close());
  return context;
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
  options: BrowserContextOptions,
  stored: Readonly<Record<string, string>> = {},
): Promise<BrowserContext> {
  const context = await newContext({ serviceWorkers: "block", ...options });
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
    // While a view moves, the driver can't tell what lies on a panel in it, and would press a notice instead of the panel.
    const atRest = new CSSStyleSheet();
    atRest.replaceSync(".app-view-slot { animation: none !important }");
    document.adoptedStyleSheets = [atRest];
  }, stored);
  return context;
}

/** `open` gives a page of a fresh device at the program's address. With `wholeStart` it starts as it does for an author. */
export function useBrowser({ wholeStart = false } = {}): {
  open: (device?: BrowserContextOptions, path?: string, stored?: Readonly<Record<string, string>>) => Promise<Page>;
} {
  return {
    async open(device = DESKTOP, path = "", stored = {}) {
      const context = await (wholeStart ? newContext(device) : newDevice(device, stored));
      const page = await context.newPage();
      await page.goto(new URL(path, inject("appUrl")).href);
      return page;
    },
  };
}
