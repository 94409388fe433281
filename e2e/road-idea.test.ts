/** One author on one phone, from an idea in a line to the package for his editor; and what a dead page leaves him. */
import type { FrameLocator, Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import {
  CHARACTER_CARD_ROLE,
  CHARACTERS_ROSTER_ROLE,
  PREMISE_ROLE,
  SYNOPSIS_ROLE,
} from "../core/craft/prompts/bible-roles.ts";
import { CHAPTER_BEATS_ROLE } from "../core/craft/prompts/chapter-plan-roles.ts";
import { PACING_REVIEW_ROLE } from "../core/craft/prompts/chapter-review.ts";
import { OUTLINE_SKELETON_ROLE, outlineVolumeRollingRole } from "../core/craft/prompts/outline-roles.ts";
import { WORLD_ROLE_LINES } from "../core/craft/prompts/world-role.ts";
import { POLISH_ROLE } from "../core/craft/prompts/writing-roles.ts";
import { BIBLE } from "../testing/book-at-work.ts";
import { REPLY_SAMPLES } from "../testing/reply-samples.ts";
import type { RecordedRequest, ScriptedReply } from "../testing/scripted-provider.ts";
import { bookFiles } from "../testing/written-book.ts";
import { putBook } from "./book-kit.ts";
import { PHONE } from "./browser.ts";
import { createBook, enterKey, notice, press, studioOf, useShelf } from "./shelf-kit.ts";

const shelf = useShelf();

const TITLES = ["空着的那一页", "三叔的灯", "认罪书", "二伯的账", "落款的日子"];
const LEDGER = `【——正文结束，以下为章后记账——】
【前情提要】
林舟翻进祠堂，族谱上没有他。
【人物状态】
## 新增：林舟
- 位置：祠堂
【知情边界】
无
【伏笔台账】
无`;

const sample = (name: string) => REPLY_SAMPLES.find((one) => one.name === name)?.reply ?? "";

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

/** A model that follows its prompts. */
function answer({ body }: RecordedRequest): ScriptedReply {
  const [system = "", user = ""] = body.messages.map(({ content }: { content: string }) => content);
  const asked = (role: string) => system.startsWith(role.split("\n")[0] ?? "");
  if (asked(PREMISE_ROLE)) return sample("PREMISE_ROLE").replace("120", "5");
  if (asked(WORLD_ROLE_LINES.header[0])) return sample("buildWorldRole");
  if (asked(CHARACTERS_ROSTER_ROLE)) return sample("CHARACTERS_ROSTER_ROLE");
  if (asked(CHARACTER_CARD_ROLE)) {
    const name = /请直接输出 `## (.+?)`/.exec(user)?.[1] ?? "";
    return sample("CHARACTER_CARD_ROLE").replace("## 林舟", `## ${name}`);
  }
  if (asked(SYNOPSIS_ROLE)) return sample("SYNOPSIS_ROLE");
  if (asked(OUTLINE_SKELETON_ROLE)) return "## 第一卷 旧祠\n林舟回乡查族谱。\n建议章数：5\n节奏相位：高潮";
  if (asked(outlineVolumeRollingRole())) {
    return TITLES.map((title) => `### ${title}\n林舟为「${title}」又进了一次祠堂。`).join("\n\n");
  }
  if (asked(CHAPTER_BEATS_ROLE)) return sample("CHAPTER_BEATS_ROLE");
  if (asked(PACING_REVIEW_ROLE)) {
    const [quote = ""] = /^.+把灯往下压了压，.+。$/m.exec(user) ?? [];
    return sample("PACING_REVIEW_ROLE").replace(/引文：.*/, `引文：${quote}`);
  }
  if (asked(POLISH_ROLE)) return "灯往下一压，谁也没有开口。";
  return `${prose(shelf.provider.requests.length)}\n${LEDGER}`;
}

async function openDevice(settings: object): Promise<Page> {
  shelf.provider.answer(answer);
  const page = await shelf.open(PHONE);
  await page.evaluate(
    (config) => {
      localStorage.setItem("novel.config.v1", JSON.stringify(config));
      localStorage.setItem("novel.overviewGuide.v1", "1");
    },
    { baseUrl: shelf.provider.baseUrl, ...settings },
  );
  await page.reload();
  await press(page, "配置 Key");
  await enterKey(page);
  await notice(page, "DeepSeek API Key 已保存，验证通过。");
  return page;
}

const button = (root: Page | FrameLocator | Locator, name: string | RegExp) =>
  root.getByRole("button", { name }).first();
const diffOf = (page: Page) => page.frameLocator(".panel-frame--diff");
const candidatesOf = (page: Page) => page.frameLocator(".panel-frame--candidates");
/** Once the comparison shows that text. */
async function accept(page: Page, text: string | RegExp): Promise<void> {
  await diffOf(page).getByText(text).first().waitFor();
  await button(diffOf(page), "接受").click();
}

test("an idea becomes a planned book, its first chapters and the package for an editor", {
  timeout: 240_000,
}, async () => {
  const page = await openDevice({
    autoAcceptBatch: true,
    outlineEditorReview: false,
    outlineRecheckEnabled: false,
    plotSequencePlanning: false,
  });
  const studio = studioOf(page);
  const generate = async (name: string | RegExp) => {
    await button(studio, name).click();
    await button(studio, "开始生成").click();
  };

  // The brief. What he has typed of his idea goes along.
  await createBook(page, "无名谱");
  await studio.getByLabel("一句话简介").fill("族谱上没有他");
  await button(studio, "AI 帮写").click();
  const idea = page.getByRole("dialog").getByRole("textbox");
  expect(await idea.inputValue()).toBe("族谱上没有他");
  await button(page, "确定").click();
  await button(page, "不限定题材").click();
  await button(page, "原创作品").click();
  await button(studio, "采用草稿").click();
  await studio.locator('[data-action="premise-save"]').click();

  // The story bible and the outline.
  await button(studio, /^概览/).click();
  await generate("生成世界观设定");
  await accept(page, "夜里不过桥。");
  await generate("生成人物设定");
  await accept(page, /外号老账房/);
  await accept(page, "## 林远山");
  await generate("生成故事主线");
  await button(candidatesOf(page), "采用此候选").click();
  await generate("生成大纲");
  await button(candidatesOf(page), "采用此候选").click();
  await accept(page, /落款的日子/);
  await notice(page, "大纲已更新：1 卷，共 5 章。");

  // Chapter 1, what a review finds in it, and one passage in other words.
  await button(studio, /^下一未写章/).click();
  await generate("生成本章正文");
  await button(page, "开始生成").click();
  await accept(page, /翻墙进祠堂/);
  await accept(page, /心里空了一块/);
  await notice(page, /^第1章已生成/);
  await button(studio, "更多操作").click();
  await studio.getByRole("menuitem", { name: "体检本章（节奏）" }).click();
  await accept(page, "三叔一开口就把底牌掀了");
  await notice(page, /^节奏体检完成：1 章共 1 条意见/);
  await button(studio, "编辑").click();
  const first = await studio.getByLabel("正文", { exact: true }).evaluate((editor: HTMLTextAreaElement) => {
    editor.focus();
    editor.setSelectionRange(0, editor.value.indexOf("\n"));
    return editor.value.slice(0, editor.selectionEnd);
  });
  await studio.getByText("改写这段").tap();
  await button(page, "润色").click();
  await button(candidatesOf(page), /^候选 1/).click();
  await button(candidatesOf(page), "采用此候选").click();
  await notice(page, "润色选中段落完成。");
  await button(studio, "取消").click();
  await studio.getByText("灯往下一压，谁也没有开口。").waitFor();
  expect(await studio.locator(".reader").innerText()).not.toContain(first);

  // Chapter 2 and its ledgers; the other three while he is away.
  await button(studio, /^下一章/).click();
  await generate("生成本章正文");
  await accept(page, /翻墙进祠堂/);
  await accept(page, /心里空了一块/);
  await notice(page, /^第2章已生成/);
  await button(studio, /^概览/).click();
  await button(studio, "批量生成全部章节").click();
  await button(page, "开始生成").click();
  await page.getByText("批量生成完成，共 5/5 章。").waitFor({ timeout: 60_000 });
  await button(page.getByRole("dialog"), "取消").click();

  // He sees that the story needs another chapter before the second, and sends off what there is.
  await button(studio, /^大纲/).click();
  await studio.locator(".cc-card").filter({ hasText: TITLES[1] }).getByRole("button").last().click();
  await studio.getByText("在此之前插入").click();
  await studio.getByRole("dialog").getByRole("textbox").fill("墙外");
  await button(studio.getByRole("dialog"), "插入").click();
  await button(page, "继续").click();
  await studio.getByText("已插入新章。").waitFor();
  await button(studio, "更多操作").click();
  await studio.getByRole("menuitem", { name: "导出中心" }).click();
  await page.getByText("3 章 · 缺第 2 章").waitFor();
  const download = page.waitForEvent("download");
  await button(page, "生成投稿包").click();
  expect((await download).suggestedFilename()).toBe("无名谱-投稿包.zip");
});

test("a page that dies while a chapter is compared leaves its prose, once, for the author to take along", {
  timeout: 120_000,
}, async () => {
  const page = await openDevice({});
  await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  await putBook(page, bookFiles({ ...BIBLE, "novel.json": "{}", "chapters/003-翻墙.md": undefined }));
  await press(page, /^雨夜$/);
  await button(studioOf(page), /^下一未写章/).click();
  await button(studioOf(page), "生成本章正文").click();
  await button(studioOf(page), "开始生成").click();
  await button(page, "开始生成").click();
  await accept(page, /翻墙进祠堂/);
  await diffOf(page)
    .getByText(/心里空了一块/)
    .first()
    .waitFor();
  const address = page.url();
  const next = await page.context().newPage();
  await page.close();

  await next.goto(address);
  await next.getByText(/^「第3章 .*有一份未落盘的 AI 生成/).waitFor();
  await button(next, "复制全文并删除存档").click();
  await notice(next, /的生成内容已复制到剪贴板。$/);
  expect(await next.getByRole("dialog").count()).toBe(0);
  await button(studioOf(next), "手写本章").click();
  await studioOf(next).getByLabel("正文", { exact: true }).press("Control+V");
  await button(studioOf(next), /^保存$/).click();
  await studioOf(next)
    .getByText(/心里空了一块/)
    .first()
    .waitFor();
  expect(await studioOf(next).locator(".reader").innerText()).not.toContain("记账");
});
