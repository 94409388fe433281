/** One author on one phone, from an idea in a line to the package for his editor; and what a dead page leaves him. */
import { expect, test } from "vitest";
import { PREMISE_ROLE } from "../core/craft/prompts/bible-roles.ts";
import { PACING_REVIEW_ROLE } from "../core/craft/prompts/chapter-review.ts";
import { POLISH_ROLE } from "../core/craft/prompts/writing-roles.ts";
import { BIBLE } from "../testing/book-at-work.ts";
import type { RecordedRequest, ScriptedReply } from "../testing/scripted-provider.ts";
import { bookFiles } from "../testing/written-book.ts";
import { putBook } from "./book-kit.ts";
import { chapterReply, planningReply, plays, sample } from "./book-model.ts";
import { PHONE } from "./browser.ts";
import { accept, candidatesOf, createBook, diffOf, notice, press, studioOf, useShelf } from "./shelf-kit.ts";

const shelf = useShelf();

const TITLES = ["空着的那一页", "三叔的灯", "认罪书", "二伯的账", "落款的日子"];

/** No line of it repeats another, which a chapter would be stopped for. */
function prose(chapter: number): string {
  const who = ["林舟", "三叔", "二伯", "苏瑶", "守桥的老人"];
  const act = [
    "把灯往下压了压",
    "数了数台阶",
    "把账本翻到背面",
    "听着瓦上的雨",
    "摸到那块松砖",
    "系紧了鞋带",
    "朝河边看",
  ];
  const then = ["没有开口", "忽然笑了一声", "手却在抖", "等着对面先说话", "闻见一股焦味", "心里空了一块"];
  const line = (at: number) => `${who[at % 5]}${act[at % 7]}，${then[at % 6]}。`;
  return Array.from({ length: 40 }, (_, at) => line(chapter * 41 + at)).join("\n\n");
}

function answer(request: RecordedRequest): ScriptedReply {
  if (plays(request, PREMISE_ROLE)) return sample("PREMISE_ROLE").replace("120", "5");
  if (plays(request, PACING_REVIEW_ROLE)) {
    const [quote = ""] = /^.+把灯往下压了压，.+。$/m.exec(request.body.messages[1].content) ?? [];
    return sample("PACING_REVIEW_ROLE").replace(/引文：.*/, `引文：${quote}`);
  }
  if (plays(request, POLISH_ROLE)) return "灯往下一压，谁也没有开口。";
  const chapter = () => chapterReply(prose(shelf.provider.requests.length), "林舟");
  return planningReply(request, "旧祠", TITLES) ?? chapter();
}

test("an idea becomes a planned book, its first chapters and the package for an editor", async () => {
  shelf.provider.answer(answer);
  const page = await shelf.openWithKey(PHONE, {
    autoAcceptBatch: true,
    outlineEditorReview: false,
    outlineRecheckEnabled: false,
    plotSequencePlanning: false,
  });
  const studio = studioOf(page);
  const generate = async (name: string | RegExp) => {
    await press(studio, name);
    await press(studio, "开始生成");
  };

  // The brief. What he has typed of his idea goes along.
  await createBook(page, "无名谱");
  await studio.getByLabel("一句话简介").fill("族谱上没有他");
  await studio.getByLabel("基调").fill("冷里带一点笑");
  await press(studio, "AI 帮写");
  const idea = page.getByRole("dialog").getByRole("textbox");
  expect(await idea.inputValue()).toBe("族谱上没有他");
  await press(page, "确定");
  await press(page, "不限定题材");
  await press(page, "原创作品");
  await studio.getByText("原来：冷里带一点笑").waitFor();
  expect(JSON.stringify(shelf.provider.requests[0]?.body)).toContain("- 基调：冷里带一点笑");
  await press(studio, "采用草稿");
  await studio.locator('[data-action="premise-save"]').click();
  // Once it is saved.
  await studio.locator('.content[data-view="overview"]').waitFor();

  // The story bible and the outline.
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
  await accept(page, /落款的日子/);
  await notice(page, "大纲已更新：1 卷，共 5 章。");

  // Chapter 1, what a review finds in it, and one passage in other words.
  await press(studio, /^下一未写章/);
  await generate("生成本章正文");
  await press(page, "开始生成");
  await accept(page, /翻墙进祠堂/);
  await accept(page, /心里空了一块/);
  await notice(page, /^第1章已生成/);
  await press(studio, "更多操作");
  await studio.getByRole("menuitem", { name: "体检本章（节奏）" }).click();
  await accept(page, "三叔一开口就把底牌掀了");
  await notice(page, /^节奏体检完成：1 章共 1 条意见/);
  await press(studio, "编辑");
  const first = await studio.getByLabel("正文", { exact: true }).evaluate((editor: HTMLTextAreaElement) => {
    editor.focus();
    editor.setSelectionRange(0, editor.value.indexOf("\n"));
    return editor.value.slice(0, editor.selectionEnd);
  });
  await studio.getByText("改写这段").tap();
  await press(page, "润色");
  await press(candidatesOf(page), /^候选 1/);
  await press(candidatesOf(page), "采用此候选");
  await notice(page, "润色选中段落完成。");
  await press(studio, "取消");
  await studio.getByText("灯往下一压，谁也没有开口。").waitFor();
  expect(await studio.locator(".reader").innerText()).not.toContain(first);

  // Chapter 2 and its ledgers; the other three while he is away.
  await press(studio, /^下一章/);
  await generate("生成本章正文");
  await accept(page, /翻墙进祠堂/);
  await accept(page, /心里空了一块/);
  await notice(page, /^第2章已生成/);
  await press(studio, /^概览/);
  await press(studio, "批量生成全部章节");
  await press(page, "开始生成");
  await page.getByText("批量生成完成，共 5/5 章。").waitFor({ timeout: 60_000 });
  await press(page.getByRole("dialog"), "取消");

  // He sees that the story needs another chapter before the second, and sends off what there is.
  await press(studio, /^大纲/);
  await studio.locator(".cc-card").filter({ hasText: TITLES[1] }).getByRole("button").last().click();
  await studio.getByText("在此之前插入").click();
  await studio.getByRole("dialog").getByRole("textbox").fill("墙外");
  await press(studio.getByRole("dialog"), "插入");
  await press(page, "继续");
  await studio.getByText("已插入新章。").waitFor();
  await press(studio, "更多操作");
  await studio.getByRole("menuitem", { name: "导出中心" }).click();
  await page.getByText("3 章 · 缺第 2 章").waitFor();
  const download = page.waitForEvent("download");
  await press(page, "生成投稿包");
  expect((await download).suggestedFilename()).toBe("无名谱-投稿包.zip");
});

test("a page that dies while a chapter is compared leaves its prose, once, for the author to take along", async () => {
  shelf.provider.answer(answer);
  const page = await shelf.openWithKey();
  await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  await putBook(page, bookFiles({ ...BIBLE, "novel.json": "{}", "chapters/003-翻墙.md": undefined }));
  await press(page, /^雨夜$/);
  await press(studioOf(page), /^下一未写章/);
  await press(studioOf(page), "生成本章正文");
  await press(studioOf(page), "开始生成");
  await press(page, "开始生成");
  await accept(page, /翻墙进祠堂/);
  await diffOf(page)
    .getByText(/心里空了一块/)
    .first()
    .waitFor();
  const address = page.url();
  const next = await page.context().newPage();
  // On a busy machine a press can miss the question while it slides in, and would dismiss it.
  await next.emulateMedia({ reducedMotion: "reduce" });
  await page.close();

  await next.goto(address);
  await next.getByText(/^「第3章 .*有一份未落盘的 AI 生成/).waitFor();
  await press(next, "复制全文并删除存档");
  await notice(next, /的生成内容已复制到剪贴板。$/);
  expect(await next.getByRole("dialog").count()).toBe(0);
  await press(studioOf(next), "手写本章");
  await studioOf(next).getByLabel("正文", { exact: true }).press("Control+V");
  await press(studioOf(next), /^保存$/);
  await studioOf(next)
    .getByText(/心里空了一块/)
    .first()
    .waitFor();
  expect(await studioOf(next).locator(".reader").innerText()).not.toContain("记账");
});
