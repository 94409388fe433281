/** From a hot list to a book of its own, its outline and first chapter, and whether the first volume keeps what was promised. */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { FULL_REVIEW_ROLE } from "../core/craft/prompts/chapter-review.ts";
import { rankingReply } from "../testing/ranking-replies.ts";
import type { RecordedRequest, ScriptedReply } from "../testing/scripted-provider.ts";
import { chapterReply, planningReply, plays } from "./book-model.ts";
import { PHONE } from "./browser.ts";
import { accept, candidatesOf, deskOf, notice, press, studioOf, useShelf } from "./shelf-kit.ts";

const shelf = useShelf();

const ACTS = ["推开药铺的门", "把方子对着灯", "数了数药屉", "听见更鼓", "合上脉案", "擦掉墨迹", "看向窗外"];
const TURNS = ["没有开口", "忽然笑了", "手却在抖", "等着对面说话", "闻见焦味", "心里一空"];
const PROSE = Array.from({ length: 40 }, (_, at) => `林青${ACTS[at % 7]}，${TURNS[at % 6]}。`).join("\n\n");

function answer(request: RecordedRequest): ScriptedReply {
  if (plays(request, FULL_REVIEW_ROLE)) return "无问题";
  if (plays(request, "你是专业的中文小说作者")) return chapterReply(PROSE, "林青");
  return planningReply(request, "假方", ["假方", "封铺", "翻案"]) ?? rankingReply(request);
}

/** The shelf of an author whose provider can search the web. */
async function openShelf(): Promise<Page> {
  shelf.provider.answer(answer);
  shelf.provider.search = () => [{ title: "甲书 番茄女频榜", url: "https://x.test/a", summary: "甲书领跑" }];
  const page = await shelf.openWithKey(PHONE, {
    fandomWebSearch: true,
    autoAcceptBatch: true,
    outlineEditorReview: false,
    outlineRecheckEnabled: false,
    plotSequencePlanning: false,
  });
  return page;
}

test("a book made of a hot list is planned, tried and held against its promises", async () => {
  const page = await openShelf();
  const desk = deskOf(page);
  const studio = studioOf(page);
  const tap = (name: string | RegExp) => press(desk, name);
  const generate = async (name: string | RegExp) => {
    await press(studio, name);
    await press(studio, "开始生成");
  };

  // From the hot list to the book.
  await press(page, /选题台/);
  await tap("扫热榜");
  await tap("拆这本");
  await desk.getByText("报告就绪").waitFor();
  await tap("去选题开发");
  await tap("生成 3 个故事引擎");
  await tap("选这个引擎");
  await desk.locator("[data-anchor=stage-2] [data-action=run-stage]").click();
  await desk.getByText("阶段 2 ·").waitFor();
  await tap("根据红队修改（约 1 次调用）");
  await desk.getByText("已按红队修改开发包").waitFor();
  await desk.locator("[data-anchor=stage-3] [data-action=run-stage]").click();
  await desk.getByText("阶段 3 ·").waitFor();
  await tap("就开这本书");
  await page.getByRole("textbox").fill("夜行方");
  await page.keyboard.press("Enter");
  await notice(page, /^已开书《夜行方》/);

  // Its bible and its outline.
  await press(studio, /^概览/);
  await generate("生成世界观设定");
  await accept(page, "夜里不过桥。");
  await generate("生成人物设定");
  await accept(page, /外号老账房/);
  await accept(page, "## 林远山");
  await generate("生成故事主线");
  await press(candidatesOf(page), "采用此候选");
  await generate("生成大纲");
  await press(candidatesOf(page), "采用此候选");
  await accept(page, /翻案/);
  await notice(page, /^大纲已更新/);

  // The desk has come along into the book: the first chapter on trial, then what the volume was to keep.
  await press(studio, /^大纲/);
  await press(studio, "更多大纲操作");
  await studio.getByRole("menuitem", { name: "扫热榜拆书" }).click();
  await desk.getByRole("tab", { name: /选题/ }).click();
  // What was reviewed before there was a book isn't to be paid for again.
  await desk.getByText("红队结论：需修订").waitFor();
  await tap(/^试写第 1 章/);
  await press(page, "开始生成");
  await accept(page, /翻墙进祠堂/);
  await accept(page, /心里一空/);
  await accept(page, "没有发现问题。");
  await notice(page, /^第 1 章试写完成/);
  await desk.locator("[data-key=stage-payoff] summary").first().click();
  await tap(/^开始核对/);
  await desk.getByText("核对结论").waitFor();
  expect(await desk.locator("body").innerText()).toContain("已写 1/3 章");
});

/** Waits until the page has stored a file that holds this. */
const stored = (page: Page, text: string) =>
  page.evaluate(
    (wanted) =>
      new Promise<void>((resolve) => {
        const put = IDBObjectStore.prototype.put;
        IDBObjectStore.prototype.put = function (value, key) {
          if (JSON.stringify(value).includes(wanted)) this.transaction.addEventListener("complete", () => resolve());
          return put.call(this, value, key);
        };
      }),
    text,
  );

test("a page that dies at the desk takes nothing along that was paid for", async () => {
  const page = await openShelf();
  const desk = deskOf(page);
  await press(page, /选题台/);
  await press(desk, "扫热榜");
  await press(desk, "拆这本");
  await desk.getByText("报告就绪").waitFor();
  await press(desk, "继续拆下一本");
  shelf.provider.answer([
    { text: "## 题材定位与差异化\n- 赛道与标签：规则怪谈", finishReason: null, ending: "silence" },
  ]);
  const isKept = stored(page, "赛道与标签：规则怪谈");
  await press(desk, "拆这本");
  await isKept;
  await page.close();

  const again = await page.context().newPage();
  await again.goto(page.url().replace(/#.*/, ""));
  await press(again, /选题台/);
  const found = deskOf(again);
  await found.getByText("上次《乙书》拆到一半页面就关了：已写出的部分留在参考报告里，可以重拆一次。").waitFor();
  await found.getByRole("tab", { name: /榜单/ }).click();
  expect(await found.getByRole("button", { name: "看报告" }).count()).toBe(2);
  await found.getByRole("button", { name: "看报告" }).last().click();
  await found.getByText("规则怪谈").waitFor();
  await found.getByRole("button", { name: "重拆一次" }).waitFor();
});

test("without web search the author is taken to the setting that stands in the way", async () => {
  const page = await shelf.openWithKey();
  await press(page, /选题台/);
  await press(page, "去设置");
  const setting = page.frameLocator(".panel-frame--settings").getByLabel(/^联网检索/);
  await expect.poll(() => setting.evaluate((control) => control === document.activeElement)).toBe(true);
  await expect.poll(() => setting.evaluate((control) => control.getBoundingClientRect().top > 64)).toBe(true);
  expect(await setting.evaluate((control) => control.getBoundingClientRect().bottom < innerHeight)).toBe(true);
});
