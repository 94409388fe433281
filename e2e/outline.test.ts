import { expect, test } from "vitest";
import { renderDriftReport } from "../core/checks/reports/drift-report.ts";
import { BIBLE } from "../testing/book-at-work.ts";
import { BOOK, bookFiles } from "../testing/written-book.ts";
import { putBook } from "./book-kit.ts";
import { DESKTOP } from "./browser.ts";
import { accept, diffOf, notice, press, studioOf, useShelf } from "./shelf-kit.ts";

const shelf = useShelf();

const PREMISE = "# 创作要求\n\n## 一句话简介\n\n逃出城的人\n";
const DRIFT = renderDriftReport({
  ...{ recapFrom: 1, checkedThrough: 1, upcomingCount: 2, totalPending: 2 },
  items: [{ chapterIndex: 2, kind: "冲突", detail: "城门早就开了", suggestion: "改成夜里偷开城门" }],
});

test("the author has more chapters planned, works a finding into the outline, and takes it back", async () => {
  const page = await shelf.openWithKey(DESKTOP, { outlineRecheckEnabled: false });
  await putBook(page, bookFiles({ ...BIBLE, "premise.md": PREMISE, "outline-drift.md": DRIFT }));
  await page.getByRole("button", { name: "雨夜", exact: true }).click();
  const studio = studioOf(page);
  const more = "### 渡口\n船没来。";
  const revised = BOOK["outline.md"].replace("城门落锁。", "夜里偷开城门。");
  shelf.provider.answer([more, `${revised}\n${more}`]);

  await studio.getByRole("button", { name: "大纲", exact: true }).first().click();
  await studio.getByRole("button", { name: "更多卷操作" }).click();
  await studio.getByRole("menuitem", { name: "续排后续章节…" }).click();
  await studio.getByRole("button", { name: "续排 5 章" }).click();
  await studio.getByRole("button", { name: "开始续排" }).click();
  await accept(page, "### 第4章 渡口");
  await studio.getByText("船没来。").waitFor();

  await studio.getByRole("button", { name: "检查中心" }).first().click();
  await studio.getByRole("button", { name: "回写大纲" }).click();
  await page.getByRole("checkbox").check();
  await press(page, "确定");
  await press(page, "开始回写");
  await accept(page);
  await studio.getByText("两路检测都没有待回写的提案（其余条目已忽略或判定正常）。").waitFor();

  await studio.getByRole("button", { name: /回写历史/ }).click();
  await studio.getByRole("button", { name: "查看快照" }).click();
  await diffOf(page).getByText("城门落锁。").waitFor();
  await press(diffOf(page), "关闭");
  await studio.getByRole("button", { name: "恢复此版本" }).click();
  await accept(page);
  await notice(page, "恢复前的原大纲已另存为");
  await studio.getByRole("button", { name: "大纲", exact: true }).first().click();
  await studio.getByText("城门落锁。").waitFor();
  expect(await studio.getByText("夜里偷开城门。").count()).toBe(0);
});
