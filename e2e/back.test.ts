import { expect, test } from "vitest";
import { DESKTOP } from "./browser.ts";
import { createBook, press, studioOpens, toShelf, useShelf } from "./shelf-kit.ts";

const shelf = useShelf();

test("back closes what is open first, then leaves the view", async () => {
  const page = await shelf.open(DESKTOP);
  const hash = () => new URL(page.url()).hash;
  await press(page, "设置");
  const settings = page.frameLocator("iframe");
  await settings.getByRole("button", { name: "现在设置" }).click();
  await page.getByRole("dialog").waitFor();
  await page.goBack();
  await page.getByRole("dialog").waitFor({ state: "detached" });
  await expect.poll(hash).toBe("#/settings");
  expect(await settings.getByText("接口与模型").first().isVisible()).toBe(true);
  await page.goBack();
  await page.getByText("三步开始：").waitFor();
  await expect.poll(hash).toBe("#/");
});

test("back closes a dialog on the very first page too, and then leaves the program", async () => {
  const page = await shelf.open();
  const start = page.url();
  await page.goto(new URL("download.html", start).href);
  await page.goto(start);
  for (const _ of ["once", "and again"]) {
    await press(page, "新建项目");
    await page.getByRole("textbox").fill("雨夜");
    await page.goBack();
    await page.getByRole("dialog").waitFor({ state: "detached" });
    expect(page.url()).toBe(start);
  }
  await press(page, "新建项目");
  await press(page, "取消");
  await page.goBack();
  await page.waitForURL("**/download.html");
});

test("the way back on the screen leaves no trail for the browser's back button", async () => {
  const page = await shelf.open();
  await page.goto(new URL("download.html", page.url()).href);
  await page.getByRole("link", { name: "在线使用" }).click();
  await createBook(page, "雨夜");
  await toShelf(page);
  await page.locator("article").click();
  await studioOpens(page);
  await toShelf(page);
  await page.getByText("我的项目").waitFor();
  await page.goBack();
  await page.waitForURL("**/download.html");
});

test("back closes a dialog of a book that was opened by its own address", async () => {
  const page = await shelf.open();
  await createBook(page, "雨夜");
  const studio = page.url();
  await page.goto(new URL("download.html", studio).href);
  await page.goto(studio);
  await studioOpens(page);
  const frame = page.frameLocator(".panel-frame--studio");
  await frame.getByRole("button", { name: "更多操作" }).click();
  await frame.getByRole("menuitem", { name: "全书检索" }).waitFor();
  await page.goBack();
  await frame.getByRole("menuitem", { name: "全书检索" }).waitFor({ state: "hidden" });
  expect(page.url()).toBe(studio);
  await page.goBack();
  await page.getByText("我的项目").waitFor();
  await page.goBack();
  await page.waitForURL("**/download.html");
});

test("an address into a book leads to the shelf where there is none, and back leaves the program", async () => {
  const page = await shelf.open();
  const start = page.url();
  await page.goto(new URL("download.html", start).href);
  await page.goto(new URL("#/search", start).href);
  await page.getByText("三步开始：").waitFor();
  await page.goBack();
  await page.waitForURL("**/download.html");
});

test("a topic desk that he declines leaves no trail either", async () => {
  const page = await shelf.open();
  await page.goto(new URL("download.html", page.url()).href);
  await page.getByRole("link", { name: "在线使用" }).click();
  await press(page, "选题台");
  await press(page.getByRole("dialog"), "取消");
  await page.getByText("三步开始：").waitFor();
  await page.goBack();
  await page.waitForURL("**/download.html");
});
