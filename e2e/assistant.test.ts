import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { bookFiles } from "../testing/written-book.ts";
import { openBookPage } from "./book-kit.ts";
import { enterKey, notice, press, studioOpens, useShelf } from "./shelf-kit.ts";

const shelf = useShelf();

async function openAssistant(): Promise<{ page: Page; field: ReturnType<Page["getByRole"]> }> {
  const page = await shelf.open();
  await openBookPage(page, bookFiles(), "创作助手");
  await press(page, "现在配置");
  await enterKey(page);
  return { page, field: page.getByRole("textbox", { name: "向创作助手提问" }) };
}

test("an answer leads to its place in the book, and what was half typed is still there afterwards", async () => {
  const { page, field } = await openAssistant();
  shelf.provider.answer(["埋在第三章[3]，**还没回收**[9]。"]);
  await field.fill("玉佩在谁手里？");
  await field.press("Control+Enter");
  await page.getByText("约 ¥").waitFor();
  expect(await page.locator(".assistant-msg__bubble").last().innerText()).toBe("埋在第三章[3]，还没回收[9]。");
  await page.getByText("正文没有搜到「手里」，以下只有设定资料").waitFor();
  await press(page, "存素材");
  await notice(page, "问答已存入素材箱：materials/创作助手问答.md。");
  await field.fill("那林舟");
  await press(page, "[3]：跳到原文");
  await studioOpens(page);
  await page.goBack();
  expect(await field.inputValue()).toBe("那林舟");
  expect(await page.locator(".assistant-msg").count()).toBe(2);
});

test("leaving the page stops the answer, and what had come of it stays", async () => {
  const { page, field } = await openAssistant();
  shelf.provider.answer([{ text: "在渡口。".repeat(30), finishReason: null, ending: "silence" }]);
  await field.fill("玉佩在哪？");
  await press(page, "发送");
  await page.getByText("在渡口。").waitFor();
  await press(page, "返回书架");
  await page.getByText("我的项目").waitFor();
  await press(page, "更多操作");
  await page.getByRole("button", { name: "创作助手", exact: true }).click();
  await page.getByText("已停止（已生成的内容保留在上面；本轮按估算入账）").waitFor();
  expect(await page.getByRole("button", { name: "发送" }).count()).toBe(1);
});

test("three readers look at the chapter that the author picks", async () => {
  const { page } = await openAssistant();
  shelf.provider.answer(["## 编辑视角\n- 进城太顺。\n## 最该改的三件事\n1. 少一句。"]);
  await press(page, "评审本章");
  await page.getByRole("dialog", { name: "选一章" }).waitFor();
  await page.keyboard.press("Escape");
  await page.getByRole("dialog").waitFor({ state: "detached" });
  await press(page, "评审本章");
  await page.getByRole("dialog").getByRole("button", { name: "第 2 章 · 追兵" }).click();
  await page.getByRole("heading", { name: "编辑视角" }).waitFor();
  expect(shelf.provider.requests.at(-1)?.body.messages[1].content).toContain("## 待评审正文：第 2 章 · 追兵\n正文二");
  await press(page, "清空对话");
  await press(page.getByRole("dialog"), "清空");
  await page.getByText("先问一个书里的事实").waitFor();
});

test("above the keyboard of a phone on its side, he can start what he has typed", async () => {
  const { page } = await openAssistant();
  shelf.provider.answer(["1. 船没有来。"]);
  await press(page, "推演剧情");
  await page.setViewportSize({ width: 740, height: 200 });
  await page.getByRole("textbox", { name: "推演方向" }).fill("黑化");
  await press(page, "开始推演");
  await page.getByText("推演剧情：黑化").waitFor();
});
