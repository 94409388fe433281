/** The bookshelf of a fresh device, and what an author does on it. */
import type { Locator, Page } from "playwright-core";
import { afterAll, beforeAll } from "vitest";
import { type ScriptedProvider, startScriptedProvider } from "../testing/scripted-provider.ts";
import { PHONE, useBrowser } from "./browser.ts";

/** `open` shows the shelf of a device whose AI provider is the scripted one. */
export function useShelf() {
  const browser = useBrowser();
  const shelf = {
    provider: undefined as unknown as ScriptedProvider,
    async open(device = PHONE): Promise<Page> {
      const page = await browser.open(device);
      await page.evaluate(
        (baseUrl) => localStorage.setItem("novel.config.v1", JSON.stringify({ baseUrl })),
        shelf.provider.baseUrl,
      );
      await page.reload();
      await page.getByText("三步开始：").waitFor();
      return page;
    },
  };
  beforeAll(async () => {
    shelf.provider = await startScriptedProvider();
  });
  afterAll(() => shelf.provider.dispose());
  return shelf;
}

export const press = (page: Page | Locator, name: string | RegExp) =>
  page.getByRole("button", { name }).first().click();
export const notice = (page: Page, text: string | RegExp) =>
  page.locator(".ui-toast").filter({ hasText: text }).waitFor();
/** The studio's page, which has a bar of its own. */
export const studioOf = (page: Page) => page.frameLocator(".panel-frame--studio");
const wayToShelf = (page: Page) => studioOf(page).getByRole("button", { name: "返回书架" });
export const studioOpens = (page: Page) => wayToShelf(page).waitFor();
export const toShelf = (page: Page) => wayToShelf(page).click();

export async function createBook(page: Page, title: string): Promise<void> {
  await press(page, "新建项目");
  await page.getByRole("textbox").fill(title);
  await page.keyboard.press("Enter");
  await press(page, "从空白开始");
  await studioOpens(page);
}

/** Enters a key where the shelf asks for one. */
export async function enterKey(page: Page): Promise<void> {
  await press(page, /DeepSeek/);
  await page.getByRole("dialog").getByRole("textbox").fill("sk-0123456789");
  await press(page, "确定");
}
