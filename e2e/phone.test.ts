/** The finished build as the phone's web view runs it: on a simulated phone, in a real Chromium. */
import type { Page } from "playwright-core";
import { expect, inject, onTestFinished, test } from "vitest";
import { BIBLE } from "../testing/book-at-work.ts";
import { openApp, type PhoneEvent, remoteDevice } from "../testing/phone-bridge.ts";
import { REPLY_SAMPLES } from "../testing/reply-samples.ts";
import { startScriptedProvider } from "../testing/scripted-provider.ts";
import { SimulatedPhone } from "../testing/simulated-device.ts";
import { bookFiles } from "../testing/written-book.ts";
import { newDevice, PHONE } from "./browser.ts";
import { notice, studioOf } from "./shelf-kit.ts";

async function open(phone: SimulatedPhone, settings = {}): Promise<Page> {
  const page = await (await newDevice(PHONE)).newPage();
  await page.addInitScript((config) => {
    localStorage.setItem("novel.config.v1", JSON.stringify(config));
    localStorage.setItem("novel.overviewGuide.v1", "1");
  }, settings);
  const send = async (event: PhoneEvent) => {
    try {
      await page.evaluate(`receiveFromPhone(${JSON.stringify(event)})`);
    } catch (error) {
      // Back may end the program, which answers no more.
      if (!page.isClosed()) throw error;
    }
  };
  await page.exposeFunction("callPhone", openApp(phone, send));
  await page.addInitScript(
    `({ device: window.quilleryDevice, receive: window.receiveFromPhone } = (${remoteDevice})(callPhone));`,
  );
  await page.goto(inject("appUrl"));
  return page;
}

test("old books are back after a new installation, and stay whole when the permission is lost again", async () => {
  const phone = new SimulatedPhone();
  phone.copyIn("quillery/.owner-token", "another installation");
  phone.copyIn("quillery/雪夜/novel.json", '{ "title": "雪夜" }');
  phone.copyIn("quillery/雪夜/outline.md", "旧大纲");
  phone.inSettings = () => {
    phone.access = "all files";
  };
  const page = await open(phone);
  const grant = page.getByRole("button", { name: "去授权" });
  await grant.click();
  await page.getByRole("button", { name: "雪夜", exact: true }).waitFor();

  // A new book of the same name must not take the place of the one that can't be seen now.
  await page.getByRole("button", { name: "新建项目" }).first().click();
  await page.getByPlaceholder("请输入书名").fill("雪夜");
  // Whatever reads in the background may put the question before the new book does.
  await page.addLocatorHandler(grant, (button) => button.click());
  phone.access = "nothing";
  await page.getByRole("button", { name: "确定" }).click();
  await page.getByText("从空白开始").click();
  await expect.poll(() => phone.snapshot()["quillery/雪夜-2/novel.json"]).toContain("雪夜");
  expect(phone.snapshot()).toMatchObject({ "quillery/雪夜/outline.md": "旧大纲" });
});

test("without its permission the shelf asks for it, and never looks empty", async () => {
  const phone = new SimulatedPhone();
  phone.access = "all files";
  phone.copyIn("quillery/雪夜/novel.json", '{ "title": "雪夜" }');
  const page = await open(phone);
  const book = page.getByRole("button", { name: "雪夜", exact: true });
  await book.waitFor();

  phone.access = "nothing";
  // Whatever still reads in the background may put the question first, and then it covers both buttons.
  await page.getByRole("button", { name: "设置" }).dispatchEvent("click");
  await page.getByRole("button", { name: "返回书架" }).dispatchEvent("click");
  await page.getByRole("button", { name: "取消" }).click();
  await page.getByText("书架暂时读不出来，书稿原封不动，请稍后重试。").waitFor();
  expect(await page.getByText("三步开始：").count()).toBe(0);

  phone.access = "all files";
  await page.getByRole("button", { name: "重试" }).click();
  await book.waitFor();
});

test("a review that was paid for reaches the book, though the permission went while it was written", async () => {
  const provider = await startScriptedProvider();
  onTestFinished(() => provider.dispose());
  const phone = new SimulatedPhone();
  phone.access = "all files";
  for (const [path, text] of Object.entries(bookFiles({ ...BIBLE, "novel.json": "{}" }))) {
    phone.copyIn(`quillery/${path}`, text);
  }
  await phone.launch().secureStorage.set("novel.apiKey.deepseek", "sk-0123456789");
  const page = await open(phone, { baseUrl: provider.baseUrl });
  await page.getByRole("button", { name: "雨夜", exact: true }).click();
  const studio = studioOf(page);
  await studio.getByRole("button", { name: /^书架/ }).first().click();
  await studio.getByRole("button", { name: /第3章/ }).click();
  await studio.getByRole("button", { name: "更多操作" }).click();
  provider.answer(() => {
    phone.access = "nothing";
    return (
      REPLY_SAMPLES.find(({ name }) => name === "PACING_REVIEW_ROLE")?.reply.replace(/引文：.*/, "引文：正文三") ?? ""
    );
  });
  await studio.getByRole("menuitem", { name: "体检本章（节奏）" }).click();
  await page.getByRole("button", { name: "取消", exact: true }).last().click();
  await page.getByText(/没能写进书里/).waitFor();
  phone.access = "all files";
  await page.getByRole("button", { name: "再存一次" }).click();
  await page.frameLocator(".panel-frame--diff").getByRole("button", { name: "接受" }).click();
  await notice(page, /^节奏体检完成/);
  expect(phone.snapshot()["quillery/雨夜/review.md"]).toContain("正文三");
});

test("the phone's back button closes what is open, then the app", async () => {
  const phone = new SimulatedPhone();
  const page = await open(phone);
  await page.getByRole("button", { name: "新建项目" }).first().click();
  const title = page.getByPlaceholder("请输入书名");
  await title.waitFor();
  phone.pressBack();
  await title.waitFor({ state: "detached" });
  phone.pressBack();
  await phone.ended;
});

test("the back button ends no chapter that is being written without a word", async () => {
  const provider = await startScriptedProvider([{ text: "- 节拍：翻墙", finishReason: null, ending: "silence" }]);
  onTestFinished(() => provider.dispose());
  const phone = new SimulatedPhone();
  phone.access = "all files";
  const changes = { ...BIBLE, "novel.json": "{}", "chapters/003-翻墙.md": undefined };
  for (const [path, text] of Object.entries(bookFiles(changes))) phone.copyIn(`quillery/${path}`, text);
  await phone.launch().secureStorage.set("novel.apiKey.deepseek", "sk-0123456789");
  const page = await open(phone, { baseUrl: provider.baseUrl });
  await page.getByRole("button", { name: "雨夜", exact: true }).click();
  const studio = studioOf(page);
  await studio.getByRole("button", { name: /^下一未写章/ }).click();
  await studio.getByRole("button", { name: "生成本章正文" }).click();
  await studio.getByRole("button", { name: "开始生成" }).click();
  await page.getByRole("button", { name: "开始生成" }).click();
  await page.getByRole("button", { name: "取消当前任务" }).waitFor();

  phone.pressBack();
  await page.getByText("我的项目").waitFor();
  phone.pressBack();
  await notice(page, "还有任务正在进行");
  expect(phone.calls.some(({ name }) => name === "app.exit")).toBe(false);
  phone.pressBack();
  await phone.ended;
});
