import type { FrameLocator, Page } from "playwright-core";
import { expect, test } from "vitest";
import { rankingReply } from "../testing/ranking-replies.ts";
import { PHONE } from "./browser.ts";
import { createBook, deskOf, holdAnswers, notice, press, studioOf, useShelf } from "./shelf-kit.ts";

const shelf = useShelf();

/** The shelf of an author whose provider can search the web. */
async function openShelf(): Promise<{ page: Page; desk: FrameLocator }> {
  shelf.provider.answer(rankingReply);
  shelf.provider.search = () => [{ title: "甲书 番茄女频榜", url: "https://x.test/a", summary: "甲书领跑" }];
  const page = await shelf.openWithKey(PHONE, { fandomWebSearch: true });
  return { page, desk: deskOf(page) };
}

const tap = (desk: FrameLocator, name: string) => desk.getByRole("button", { name, exact: true }).first().click();

test("an author goes from the hot list to a new book", async () => {
  const { page, desk } = await openShelf();
  await press(page, /选题台/);
  await tap(desk, "扫热榜");
  await tap(desk, "拆这本");
  await desk.getByText("报告就绪").waitFor();
  await tap(desk, "去选题开发");
  await tap(desk, "标准");
  await tap(desk, "生成 3 个故事引擎");
  await tap(desk, "选这个引擎");
  await tap(desk, "用这个引擎生成创作要求");
  await desk.getByText("完整创作要求").waitFor();
  // One tap does away with nothing that was paid for.
  await tap(desk, "返回候选");
  await desk.getByRole("button", { name: "再点一次确认（人物、世界和创作要求会清空）" }).waitFor();
  // A stage may run while it is folded away, and before a red team has read the premise: what it brings is in view.
  await tap(desk, "质量优先");
  await desk.locator("[data-anchor=stage-4] [data-action=run-stage]").click();
  await desk.getByText("读者会不会追").waitFor();
  await tap(desk, "重新扫榜");
  await desk.getByRole("button", { name: "再点一次确认（选题会清空）" }).waitFor();
  await tap(desk, "就开这本书");
  await page.getByRole("textbox").fill("夜行方");
  await page.keyboard.press("Enter");
  await notice(page, /^已开书《夜行方》：创作要求已写进新书；/);
  const summary = studioOf(page).getByLabel("一句话简介");
  await expect.poll(() => summary.inputValue()).toContain("医女林青");
});

test("a look elsewhere costs nothing: neither what was typed nor what is on its way", async () => {
  const { page, desk } = await openShelf();
  await press(page, /选题台/);
  await tap(desk, "扫热榜");
  await tap(desk, "拆这本");
  await tap(desk, "编辑");
  await desk.getByLabel("编辑拆书报告").fill("改到一半");
  await desk.getByRole("tab", { name: /选题/ }).click();
  await desk.getByLabel("作者补充约束", { exact: true }).fill("不要系统");
  const release = await holdAnswers(page);
  await tap(desk, "生成 3 个故事引擎");
  await desk.getByText("生成引擎中…").waitFor();
  // First the text that is being written goes aside.
  await page.locator(".ui-preview").waitFor();
  await page.goBack();
  await page.locator(".ui-preview").waitFor({ state: "hidden" });
  await page.goBack();
  await page.getByText("三步开始：").waitFor();

  await press(page, /选题台/);
  await desk.getByText("生成引擎中…").waitFor();
  release();
  await desk.getByRole("heading", { name: "候选 1 · 夜行方" }).waitFor();
  expect(await desk.getByLabel("作者补充约束", { exact: true }).inputValue()).toBe("不要系统");
  await tap(desk, "选这个引擎");
  await desk.getByText("微调引擎字段").click();
  await desk.getByLabel("暂定名").fill("夜行方子");
  await tap(desk, "编辑评审（约 1 次调用）");
  await desk.getByText("编辑推荐：").waitFor();
  expect(await desk.getByLabel("暂定名").inputValue()).toBe("夜行方子");
  await tap(desk, "应用修改");
  await desk.getByRole("heading", { name: "候选 1 · 夜行方子" }).waitFor();
  await desk.getByRole("tab", { name: /拆书/ }).click();
  expect(await desk.getByLabel("编辑拆书报告").inputValue()).toBe("改到一半");
  await tap(desk, "保存修改");
  await notice(page, "拆书灵感已存入素材箱（全局）：拆书·《甲书》.md。");
  await desk.getByText("改到一半").waitFor();
  await tap(desk, "复制全文");
  await desk.getByRole("button", { name: "已复制 ✓" }).waitFor();
});

test("a second window takes the desk over instead of writing over its work", async () => {
  const { page, desk } = await openShelf();
  await press(page, /选题台/);
  await tap(desk, "扫热榜");
  await tap(desk, "拆这本");
  await desk.getByText("报告就绪").waitFor();
  const other = await page.context().newPage();
  await other.goto(page.url().replace(/#.*/, ""));
  await press(other, /选题台/);
  await press(other, "在这里接着用");
  await other.frameLocator(".panel-frame--rankscan").getByText("2 本热门书、1 份拆书报告").waitFor();
  await notice(page, "选题台已转到另一个窗口，这边关上了。");
});

test("on a phone every part fits, and is within a finger's reach", async () => {
  const { page, desk } = await openShelf();
  await createBook(page, "雨夜");
  for (const name of ["大纲", "更多大纲操作"]) await press(studioOf(page).locator("body"), name);
  await studioOf(page).getByRole("menuitem", { name: "扫热榜拆书" }).click();
  await tap(desk, "扫热榜");
  await tap(desk, "拆这本");
  await desk.getByText("报告就绪").waitFor();
  const faults: string[] = [];
  const look = async (zone: string) => {
    await desk.getByRole("tab", { name: zone }).click();
    const found = await desk.locator("body").evaluate((body) => {
      for (const fold of body.querySelectorAll("details")) fold.open = true;
      const small = [
        ...body.querySelectorAll<HTMLElement>("button, select, summary, input[type=text], textarea"),
      ].filter(
        (control) => control.offsetHeight > 0 && control.offsetHeight < 44 && !control.matches(".r-library, .seg-item"),
      );
      const wide = [...body.querySelectorAll(".r-body, .r-dock, .r-top")].filter(
        (region) => region.scrollWidth > region.clientWidth,
      );
      return [...small, ...wide].map((element) => `${element.className} ${element.textContent?.slice(0, 20)}`);
    });
    faults.push(...found);
  };
  for (const zone of ["榜单", "拆书", "选题"]) await look(zone);
  await tap(desk, "生成 3 个故事引擎");
  await tap(desk, "选这个引擎");
  for (const stage of [2, 3, 4]) {
    await desk.locator(`[data-anchor=stage-${stage}] [data-action=run-stage]`).click();
    await desk.getByText(`阶段 ${stage} ·`).waitFor();
    if (stage > 2) continue;
    // With blockers in the pack the next stage would stop.
    await tap(desk, "根据红队修改（约 1 次调用）");
    await desk.getByText("已按红队修改开发包").waitFor();
  }
  await look("选题");
  expect(faults).toEqual([]);
  expect(await desk.locator(".r-failure, .r-broken").count()).toBe(0);

  // Closing leads back to where he came from, and says where everything has gone.
  await tap(desk, "关闭面板");
  await notice(page, "未存入素材箱的 1 份拆书报告和选题开发包已留在这本书的工作区");
  await studioOf(page).getByRole("button", { name: "更多大纲操作" }).waitFor();
});
