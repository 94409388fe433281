import { test } from "vitest";
import { TEARDOWN_PREVIEW_REPLY, TEARDOWN_REPLY } from "../testing/reply-samples/report-samples.ts";
import { putBook } from "./book-kit.ts";
import { accept, notice, press, studioOf, useShelf } from "./shelf-kit.ts";

const shelf = useShelf();
const CHAPTERS = "长夜/materials/benchmarks/夜航/chapters";

test("an author has a book taken apart whose text he has, and finds the report among his materials", async () => {
  shelf.provider.answer([TEARDOWN_PREVIEW_REPLY, TEARDOWN_REPLY]);
  const page = await shelf.openWithKey();
  await putBook(page, {
    "长夜/novel.json": '{"title":"长夜"}',
    [`${CHAPTERS}/1.md`]: "# 修灯人\n灯芯里有人名。",
    [`${CHAPTERS}/2.md`]: "# 验货\n当着对手修好。",
  });
  await page.getByRole("button", { name: "长夜", exact: true }).click();
  const studio = studioOf(page);
  await studio.getByRole("button", { name: "素材箱" }).first().click();
  // Before the book has been read, the menu knows of none.
  await studio.getByText("灵感速记").waitFor();
  await studio.getByRole("button", { name: "拆书" }).first().click();
  await studio.getByText("拆解对标书…").click();
  for (const choice of ["夜航（2 章 · 未拆）", /^开始拆书（/, /^开始拆书：/, /^继续拆完/]) await press(page, choice);
  await accept(page);
  await notice(page, "拆书完成，已写入 materials/benchmarks/夜航/teardown-report.md。");
  await press(page, "跳过");
  await studio.getByText("拆书报告 · 夜航").click();
  await studio.getByText("开篇值得学，中段注水。").waitFor();
});
