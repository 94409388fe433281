/** Opens the application with its dialogs and panels in reach of the test, as `window.kit`. */
import type { BrowserContextOptions, Page } from "playwright-core";
import { beforeAll } from "vitest";
import { PHONE, useBrowser } from "./browser.ts";
import { bundleForPage } from "./page-bundle.ts";

export function useKit(): { openKit: (device?: BrowserContextOptions) => Promise<Page> } {
  const browser = useBrowser();
  let script = "";
  beforeAll(async () => {
    script = await bundleForPage("e2e/pages/kit-page.ts");
  });
  return {
    async openKit(device = PHONE) {
      const page = await browser.open(device);
      await page.getByText("三步开始：").waitFor();
      await page.addScriptTag({ content: script });
      return page;
    },
  };
}
