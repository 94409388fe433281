import { expect, test } from "vitest";
import { createBook, enterKey, holdAnswers, notice, press, studioOpens, toShelf, useShelf } from "./shelf-kit.ts";

const shelf = useShelf();

test("a provider that stays silent is a matter of the line, not of the browser's rules", async () => {
  const page = await shelf.openWithKey();
  await page.clock.install();
  await page.route(`${shelf.provider.baseUrl}/**`, () => {});
  await press(page, "测试连接");
  await page.getByText("正在测试 API 连接…").waitFor();
  await page.clock.runFor(15_000);
  await notice(page, "网络请求失败，请检查网络连接后重试。");
  expect(await page.getByRole("dialog").count()).toBe(0);
});

test("the connection check says what is wrong", async () => {
  const page = await shelf.openWithKey();
  for (const [status, text] of [
    [200, "API 直连可用，可以开始生成。"],
    [401, "API Key 无效（HTTP 401），请到设置页检查密钥。"],
    [500, "API 返回 HTTP 500，请检查设置页的 baseUrl。"],
  ] as const) {
    shelf.provider.keyStatus = status;
    await press(page, "测试连接");
    await notice(page, text);
  }
  shelf.provider.keyStatus = 200;
  // The site of the service, because the address lacks its last part.
  const site = `${shelf.provider.baseUrl}/**`;
  await page.route(site, (route) =>
    route.fulfill({ contentType: "text/html; charset=utf-8", body: "<title>API</title>" }),
  );
  await press(page, "测试连接");
  await notice(page, "API 返回的是网页，请检查设置页的 baseUrl。");
  await page.unroute(site);

  await page.context().setOffline(true);
  await press(page, "测试连接");
  await notice(page, "网络请求失败，请检查网络连接后重试。");
  expect(await page.getByRole("dialog").count()).toBe(0);
  await page.context().setOffline(false);
  // A typing error in the address is no reason to build a proxy.
  const { baseUrl } = shelf.provider;
  await page.route(`${baseUrl}/**`, (route) => route.abort());
  await press(page, "测试连接");
  await notice(page, `连不上 ${baseUrl}，请检查「API 基址」和网络。`);
  expect(await page.getByRole("dialog").count()).toBe(0);
  // A server that answers, but not to pages of another address.
  await page.route(`${baseUrl}/**`, (route) => {
    const isAllowed = route.request().headers().authorization === undefined;
    return isAllowed ? route.fulfill({ status: 200, body: "{}" }) : route.abort();
  });
  await press(page, "测试连接");
  await page.getByRole("dialog", { name: "CORS 代理配置指南" }).waitFor();
});

test("while a task runs, its book stays open and can't be deleted", async () => {
  const page = await shelf.open();
  await createBook(page, "长夜");
  await toShelf(page);
  await createBook(page, "雨夜");
  await toShelf(page);
  shelf.provider.answer(["1. 井中来信\n2. 灯下客"]);
  const release = await holdAnswers(page);
  await press(page, "《长夜》更多操作");
  await press(page, "改名");
  await press(page, "AI 推荐");
  await press(page, "现在配置");
  await enterKey(page);
  await page.getByText("AI 正在根据创作情况起名…").waitFor();

  await page.getByRole("button", { name: "长夜", exact: true }).click();
  const refusal = "有任务正在进行中（生成/批量/问答），请等它结束（或先停止）再切换项目。";
  await notice(page, refusal);
  await press(page, "新建项目");
  await notice(page, refusal);
  expect(await page.getByRole("dialog").count()).toBe(0);
  await press(page, "《雨夜》更多操作");
  await press(page, "删除");
  await notice(page, "有任务正在进行中（生成/批量/问答），请等它结束（或先停止）再删除。");
  await expect.poll(() => page.locator("article").count()).toBe(2);

  release();
  await press(page, "井中来信");
  await notice(page, "书名已改为《井中来信》（目录名不变）。");
  await page.getByRole("button", { name: "井中来信", exact: true }).click();
  await studioOpens(page);
});
