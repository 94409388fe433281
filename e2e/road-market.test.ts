/** From a hot list to a book of its own, its outline and first chapter, and whether the first volume keeps what was promised. */
import type { FrameLocator, Page } from "playwright-core";
import { expect, test } from "vitest";
import { CHARACTER_CARD_ROLE, CHARACTERS_ROSTER_ROLE, SYNOPSIS_ROLE } from "../core/craft/prompts/bible-roles.ts";
import { CHAPTER_BEATS_ROLE } from "../core/craft/prompts/chapter-plan-roles.ts";
import { FULL_REVIEW_ROLE } from "../core/craft/prompts/chapter-review.ts";
import { OUTLINE_SKELETON_ROLE, outlineVolumeRollingRole } from "../core/craft/prompts/outline-roles.ts";
import { WORLD_ROLE_LINES } from "../core/craft/prompts/world-role.ts";
import { rankingReply } from "../testing/ranking-replies.ts";
import { REPLY_SAMPLES } from "../testing/reply-samples.ts";
import type { RecordedRequest, ScriptedReply } from "../testing/scripted-provider.ts";
import { enterKey, notice, press, studioOf, useShelf } from "./shelf-kit.ts";

const shelf = useShelf();

const LEDGER = `【——正文结束，以下为章后记账——】
【前情提要】
林青验出一张假方子。
【人物状态】
## 新增：林青
- 位置：药铺
【知情边界】
无
【伏笔台账】
无`;
const ACTS = ["推开药铺的门", "把方子对着灯", "数了数药屉", "听见更鼓", "合上脉案", "擦掉墨迹", "看向窗外"];
const TURNS = ["没有开口", "忽然笑了", "手却在抖", "等着对面说话", "闻见焦味", "心里一空"];
const PROSE = Array.from({ length: 40 }, (_, at) => `林青${ACTS[at % 7]}，${TURNS[at % 6]}。`).join("\n\n");

const sample = (name: string) => REPLY_SAMPLES.find((one) => one.name === name)?.reply ?? "";

function answer(request: RecordedRequest): ScriptedReply {
  const [system = "", user = ""] = request.body.messages.map(({ content }: { content: string }) => content);
  const asked = (role: string) => system.startsWith(role.split("\n")[0] ?? "");
  if (asked(WORLD_ROLE_LINES.header[0])) return sample("buildWorldRole");
  if (asked(CHARACTERS_ROSTER_ROLE)) return sample("CHARACTERS_ROSTER_ROLE");
  if (asked(CHARACTER_CARD_ROLE)) {
    const name = /请直接输出 `## (.+?)`/.exec(user)?.[1] ?? "";
    return sample("CHARACTER_CARD_ROLE").replace("## 林舟", `## ${name}`);
  }
  if (asked(SYNOPSIS_ROLE)) return sample("SYNOPSIS_ROLE");
  if (asked(OUTLINE_SKELETON_ROLE)) return "## 第一卷 假方\n林青验方。\n建议章数：3\n节奏相位：高潮";
  if (asked(outlineVolumeRollingRole())) {
    return ["假方", "封铺", "翻案"].map((title) => `### ${title}\n林青为「${title}」又验了一次方子。`).join("\n\n");
  }
  if (asked(CHAPTER_BEATS_ROLE)) return sample("CHAPTER_BEATS_ROLE");
  if (asked(FULL_REVIEW_ROLE)) return "无问题";
  if (system.startsWith("你是专业的中文小说作者")) return `${PROSE}\n${LEDGER}`;
  return rankingReply(request);
}

const button = (root: Page | FrameLocator, name: string | RegExp) => root.getByRole("button", { name }).first();

test("a book made of a hot list is planned, tried and held against its promises", { timeout: 240_000 }, async () => {
  shelf.provider.answer(answer);
  shelf.provider.search = () => [{ title: "甲书 番茄女频榜", url: "https://x.test/a", summary: "甲书领跑" }];
  const page = await shelf.open();
  await page.evaluate((baseUrl) => {
    localStorage.setItem(
      "novel.config.v1",
      JSON.stringify({
        baseUrl,
        fandomWebSearch: true,
        autoAcceptBatch: true,
        outlineEditorReview: false,
        outlineRecheckEnabled: false,
        plotSequencePlanning: false,
      }),
    );
    localStorage.setItem("novel.overviewGuide.v1", "1");
  }, shelf.provider.baseUrl);
  await page.reload();
  await press(page, "配置 Key");
  await enterKey(page);
  const desk = page.frameLocator(".panel-frame--rankscan");
  const studio = studioOf(page);
  const diff = page.frameLocator(".panel-frame--diff");
  const candidates = page.frameLocator(".panel-frame--candidates");
  const tap = (name: string | RegExp) => button(desk, name).click();
  const accept = async (text: string | RegExp) => {
    await diff.getByText(text).first().waitFor();
    await button(diff, "接受").click();
  };
  const generate = async (name: string | RegExp) => {
    await button(studio, name).click();
    await button(studio, "开始生成").click();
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
  await button(studio, /^概览/).click();
  await generate("生成世界观设定");
  await accept("夜里不过桥。");
  await generate("生成人物设定");
  await accept(/外号老账房/);
  await accept("## 林远山");
  await generate("生成故事主线");
  await button(candidates, "采用此候选").click();
  await generate("生成大纲");
  await button(candidates, "采用此候选").click();
  await accept(/翻案/);
  await notice(page, /^大纲已更新/);

  // The desk has come along into the book: the first chapter on trial, then what the volume was to keep.
  await button(studio, /^大纲/).click();
  await button(studio, "更多大纲操作").click();
  await studio.getByRole("menuitem", { name: "扫热榜拆书" }).click();
  await desk.getByRole("tab", { name: /选题/ }).click();
  await desk.locator("[data-key=stage-4] summary").first().click();
  await tap("红队评审并修订");
  await tap(/^试写第 1 章/);
  await button(page, "开始生成").click();
  await accept(/翻墙进祠堂/);
  await accept(/心里一空/);
  await accept("# 体检报告");
  await notice(page, /^第 1 章试写完成/);
  await desk.locator("[data-key=stage-payoff] summary").first().click();
  await tap(/^开始核对/);
  await desk.getByText("核对结论").waitFor();
  expect(await desk.locator("body").innerText()).toContain("已写 1/3 章");
});
