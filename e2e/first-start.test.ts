import { expect, test } from "vitest";
import { DESKTOP, PHONE, useBrowser } from "./browser.ts";

const { open } = useBrowser({ wholeStart: true });

test.each([
  ["a phone", PHONE],
  ["a desktop", DESKTOP],
])("a first start on %s ends at the empty bookshelf", async (_, device) => {
  const page = await open(device);
  const faults: string[] = [];
  page.on("pageerror", (error) => faults.push(error.message));
  await page.getByText("三步开始").waitFor();
  await page.locator("#boot").waitFor({ state: "detached" });
  expect(await page.getByText("我的项目").count()).toBe(0);
  const widerThanScreen = await page.evaluate(() => document.documentElement.scrollWidth > innerWidth);
  expect(widerThanScreen).toBe(false);
  expect(faults).toEqual([]);
});
