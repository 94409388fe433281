/** The bookshelf of a fresh device, and what an author does on it. */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect } from "vitest";
import type { Settings } from "../core/ai/settings/settings-model.ts";
import { type ScriptedProvider, startScriptedProvider } from "../testing/scripted-provider.ts";
import { PHONE, useBrowser } from "./browser.ts";

/** The empty shelf of an author who knows the studio's tour, and whose AI provider is the scripted one. */
export function useShelf() {
  const browser = useBrowser();
  const shelf = {
    provider: undefined as unknown as ScriptedProvider,
    async open(device = PHONE, settings: Partial<Settings> = {}): Promise<Page> {
      const config = JSON.stringify({ baseUrl: shelf.provider.baseUrl, ...settings });
      const page = await browser.open(device, "", { "novel.config.v1": config, "novel.overviewGuide.v1": "1" });
      await page.getByText("三步开始：").waitFor();
      return page;
    },
    async openWithKey(device = PHONE, settings: Partial<Settings> = {}): Promise<Page> {
      const page = await shelf.open(device, settings);
      await press(page, "配置 Key");
      await enterKey(page);
      await notice(page, "DeepSeek API Key 已保存，验证通过。");
      return page;
    },
  };
  beforeAll(async () => {
    shelf.provider = await startScriptedProvider();
  });
  afterAll(() => shelf.provider.dispose());
  return shelf;
}

/** The page itself, or a panel or dialog on it. */
type Root = Pick<Page, "getByRole">;
export const button = (root: Root, name: string | RegExp) => root.getByRole("button", { name }).first();
export const press = (root: Root, name: string | RegExp) => button(root, name).click();

/**
 * Waits for something that the program tells the author. A notice stays for a few seconds, and a busy machine may look too
 * late: one that is gone again counts as well. Each is found once.
 */
export async function notice(page: Page, text: string | RegExp): Promise<void> {
  const wanted = typeof text === "string" ? { text, pattern: "" } : { text: "", pattern: text.source };
  const take = () =>
    page.evaluate(({ text, pattern }) => {
      const at = window.notices.findIndex((told) => (pattern ? new RegExp(pattern).test(told) : told.includes(text)));
      return at < 0 ? window.notices : window.notices.splice(at, 1).length;
    }, wanted);
  await expect.poll(take, { message: `notice ${text}` }).toBe(1);
}

/** Keeps the model's answers on their way until the function that it returns is called. */
export async function holdAnswers(page: Page): Promise<() => void> {
  let release = () => {};
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  await page.route("**/chat/completions", async (route) => {
    await released;
    await route.continue();
  });
  return release;
}

export const diffOf = (page: Page) => page.frameLocator(".panel-frame--diff");
/** Takes what is compared, once the comparison shows that text. */
export async function accept(page: Page, text?: string | RegExp): Promise<void> {
  if (text) await diffOf(page).getByText(text).first().waitFor();
  await press(diffOf(page), "接受");
}

export const candidatesOf = (page: Page) => page.frameLocator(".panel-frame--candidates");
export const deskOf = (page: Page) => page.frameLocator(".panel-frame--rankscan");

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
