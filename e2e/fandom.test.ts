/** From the name of a source work to the archive that binds the book, in the whole program. */
import { afterAll, beforeAll, expect, test } from "vitest";
import { fandomTemplate } from "../core/project/bible/new-book-documents.ts";
import { DRAGON_WORK, type SourceDatabases, startSourceDatabases } from "../testing/source-databases.ts";
import { bookFiles } from "../testing/written-book.ts";
import { putBook } from "./book-kit.ts";
import { PHONE } from "./browser.ts";
import { accept, notice, press, studioOf, useShelf } from "./shelf-kit.ts";

const shelf = useShelf();
let databases: SourceDatabases;
beforeAll(async () => {
  databases = await startSourceDatabases();
  databases.works = [DRAGON_WORK];
});
afterAll(() => databases.dispose());

const NAMES = DRAGON_WORK.people.map(({ name }) => name);
const BRIEF = `## 势力与阵营\n- 卡塞尔学院：${NAMES.join("、")}\n- 龙族：四大君主\n- 混血种：有龙血的人`;
const ROSTER = NAMES.map((name) => `- ${name}：《龙族》的人物`).join("\n");
const SETTINGS = "- 言灵：血统带来的力量\n\n## 原作关键事件\n- 自由一日：乱斗";
const REVIEW = "## 总体判断\n可靠\n\n## 遗漏人物\n无\n\n## 错误修正\n无\n\n## 误收条目\n无";

test("the author has his source work looked up, and its events completed", async () => {
  const page = await shelf.open(PHONE, { provider: "qwen", fandomWebSearch: true, ...databases.mirrors });
  const files = {
    "premise.md": "# 创作要求\n\n## 一句话简介\n\n路明非重来一次\n",
    "fandom.md": fandomTemplate().replace("- 名称：", "- 名称：《龙族》"),
  };
  await putBook(page, bookFiles(files));
  await page.getByRole("button", { name: "雨夜", exact: true }).click();
  const studio = studioOf(page);
  await studio.getByRole("button", { name: /^更多/ }).first().click();
  await studio.getByRole("button", { name: "设定", exact: true }).last().click();
  await press(studio, /^原作档案/);
  await press(studio, "重新生成");
  await press(page, /当前/);
  await page.getByRole("dialog").getByRole("textbox").fill("sk-0123456789");
  await press(page, "确定");
  await notice(page, "验证通过");

  // With the key there, it goes on by itself.
  shelf.provider.answer([BRIEF, ROSTER, SETTINGS, ROSTER, REVIEW]);
  await press(studio, "开始生成");
  await accept(page, "- 自由一日：乱斗");
  await studio.getByText("自由一日：乱斗").waitFor();

  shelf.provider.answer([REVIEW.replace("## 错误修正\n无", "## 错误修正\n- 事件｜三峡屠龙：诺顿陨落")]);
  await press(studio, "更多操作");
  await studio.getByRole("menuitem", { name: "补全原作事件…" }).click();
  await accept(page);
  await notice(page, "事件台账已更新（补 1、修正 0、删误收 0）。");
  await studio.getByText("三峡屠龙：诺顿陨落").waitFor();

  // What the program notes in the brief is nothing to read.
  await studio.getByRole("button", { name: "素材箱" }).first().click();
  await studio.getByText("原作检索底稿").first().click();
  await studio.getByText("四大君主").waitFor();
  expect(await studio.locator("body").innerText()).not.toContain("novel-research");
});
