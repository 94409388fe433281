import { expect, test } from "vitest";
import { BIBLE } from "../testing/book-at-work.ts";
import { bookFiles } from "../testing/written-book.ts";
import { putBook } from "./book-kit.ts";
import { accept, candidatesOf, notice, press, studioOf, useShelf } from "./shelf-kit.ts";

const shelf = useShelf();

const REMARK = `### **开头太慢**
- **类型**：章节体检
- **维度**：节奏与信息密度
- **严重度**：高
- **引文**：「他推开门」
- **问题**：三句都在推门
- **建议**：从门开了写起`;
/** It names no sentence, so none can be missing. */
const REMARK_ON_ALL = REMARK.replace("开头太慢", "通章太静").replace("「他推开门」", "（无）");

test("what a review finds leads to its sentence, and from there to a better one", async () => {
  const page = await shelf.openWithKey();
  const text = "<!-- cid:aaaaaaaa -->\n雨停了。\n他推开门，又推开一扇门。\n";
  await putBook(page, bookFiles({ ...BIBLE, "chapters/001-开端.md": text }));
  await page.getByRole("button", { name: "雨夜", exact: true }).click();
  const studio = studioOf(page);
  await studio.getByRole("button", { name: "检查中心" }).first().click();

  shelf.provider.answer([`${REMARK}\n\n${REMARK_ON_ALL}`]);
  await studio.getByRole("button", { name: "开始体检" }).first().click();
  await press(page, /^节奏体检/);
  await page.getByText("第1章 开端（林舟进城。）").click();
  await press(page, "确定");
  await accept(page);
  await notice(page, "节奏体检完成：1 章共 2 条意见");
  await studio.getByRole("heading", { name: "开头太慢" }).waitFor();

  shelf.provider.answer(() => "雨停了。\n门开了，他又推开一扇门。");
  await studio.getByRole("button", { name: "让 AI 按此条修改" }).first().click();
  await studio.getByRole("dialog").getByRole("button", { name: "提交修改" }).click();
  await candidatesOf(page).getByText("候选 1").click();
  await press(candidatesOf(page), "采用此候选");
  await notice(page, "第1章已按你的要求修改。");
  await studio.getByText("引文已定位不到（正文可能已改）").waitFor();
  expect(shelf.provider.requests.some(({ body }) => body.messages[1].content.includes("从门开了写起"))).toBe(true);
});
