import { expect, test } from "vitest";
import { bookFiles } from "../testing/written-book.ts";
import { openBookPage } from "./book-kit.ts";
import { PHONE, useBrowser } from "./browser.ts";
import { notice } from "./shelf-kit.ts";

const browser = useBrowser();

test("an earlier version comes back, and the text that it replaced is a version itself", async () => {
  const page = await browser.open(PHONE);
  const kept = { ".novel/chapter-history/bbbbbbbb/1700000000000-0123456789abcdef-manual-4.md": "旧正文二\n" };
  await openBookPage(page, bookFiles(kept), "历史版本");
  await page.getByRole("button", { name: /^第2章 追兵/ }).click();
  await page.getByText("手写保存").waitFor();
  await page.getByRole("button", { name: "恢复此版本" }).click();
  const review = page.frameLocator("iframe[data-overlay-panel]");
  await review.getByText("旧正文二").waitFor();
  expect(await review.getByRole("button", { name: "重新生成" }).count()).toBe(0);
  await review.getByRole("button", { name: "接受" }).click();
  await notice(page, "已恢复第2章 追兵到");
  // Its chapter is open again, with the focus, and the new version stands on top.
  await expect.poll(() => page.getByRole("listitem").count()).toBe(2);
  expect(await page.getByRole("listitem").first().innerText()).toContain("恢复前");
  expect(await page.evaluate(() => document.activeElement?.textContent)).toContain("第2章 追兵2 个版本");
});
