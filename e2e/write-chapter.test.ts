/** A chapter from the press of a button to its place in the book, in the whole program. */
import { expect, test } from "vitest";
import { BIBLE } from "../testing/book-at-work.ts";
import { bookFiles } from "../testing/written-book.ts";
import { putBook } from "./book-kit.ts";
import { DESKTOP, PHONE } from "./browser.ts";
import { enterKey, notice, press, studioOf, useShelf } from "./shelf-kit.ts";

const shelf = useShelf();

const BEATS = "- 节拍：翻墙｜目标：出城｜冲突：守军巡夜｜结果：翻了出去";
const PROSE = "他翻过了墙。\n\n墙外没有人。";
const LEDGER =
  "【——正文结束，以下为章后记账——】\n【前情提要】\n林舟出城。\n【人物状态】\n无\n【知情边界】\n无\n【伏笔台账】\n无";

test.each([
  ["a phone", PHONE],
  ["a desktop", DESKTOP],
])("a chapter is planned, compared and read on %s, and the author sees what his model was told", async (_, device) => {
  const page = await shelf.open(device);
  await press(page, "配置 Key");
  await enterKey(page);
  await notice(page, "DeepSeek API Key 已保存，验证通过。");
  await putBook(page, bookFiles({ ...BIBLE, "novel.json": "{}", "chapters/003-翻墙.md": undefined }));
  await page.evaluate(() => localStorage.setItem("novel.overviewGuide.v1", "1"));
  shelf.provider.answer([BEATS, `${PROSE}\n${LEDGER}`, "林舟逃出了城。"]);

  await press(page, /^雨夜$/);
  const studio = studioOf(page);
  await studio.getByRole("button", { name: /^下一未写章/ }).click();
  await press(studio.locator("body"), "生成本章正文");
  await press(studio.locator("body"), "开始生成");
  // What it will cost.
  await press(page, "开始生成");
  const diff = page.frameLocator(".panel-frame--diff");
  await diff.getByText("守军巡夜").waitFor();
  await press(diff.locator("body"), "接受");
  await diff.getByText("墙外没有人。").waitFor();
  expect(await diff.locator("body").innerText()).not.toContain("前情提要");
  await press(diff.locator("body"), "接受");

  await notice(page, "第3章已生成（12 字）。");
  await studio.getByText("墙外没有人。").waitFor();
  await studio.getByText("本次生成上下文").click();
  await studio.getByText("最近 2 章").waitFor();
});
