/** Fan fiction goes on: a chapter that keeps to its source work, what it owes to that work's events, and the outline after it. */
import type { FrameLocator, Page } from "playwright-core";
import { expect, test } from "vitest";
import { CHAPTER_BEATS_ROLE } from "../core/craft/prompts/chapter-plan-roles.ts";
import { DEVIATION_CHECK_ROLE } from "../core/craft/prompts/deviation-check.ts";
import { BIBLE } from "../testing/book-at-work.ts";
import { DEVIATION_REPLY } from "../testing/reply-samples/review-samples.ts";
import { REPLY_SAMPLES } from "../testing/reply-samples.ts";
import type { RecordedRequest, ScriptedReply } from "../testing/scripted-provider.ts";
import { type BookChanges, bookFiles } from "../testing/written-book.ts";
import { putBook } from "./book-kit.ts";
import { enterKey, notice, press, studioOf, useShelf } from "./shelf-kit.ts";

const shelf = useShelf();

const ARCHIVE = `# 原作档案

## 原著名称

- 名称：《龙族》

## 原作人物名单

- 路明非：卡塞尔学院的新生
- 楚子航：狮心会会长

## 原作关键事件

- 自由一日：学院乱斗
- 学院祭：诺诺登台

## 原作红线

- 楚子航：从不讲笑话
`;
const VOLUME = `## 第一卷 起

### 开端
林舟进城。

### 追兵
城门落锁。

### 翻墙
路明非和楚子航翻墙而出。

### 归来
众人归来。
`;
const CHANGE = "舞台早已撤走，学院祭改期。";
const REPORT = DEVIATION_REPLY.replace("第5章、第7~9章", "第3章");
const BOOK = { ...BIBLE, "novel.json": "{}", "fandom.md": ARCHIVE, "outline.md": `# 雨夜\n\n${VOLUME}` };

const PLACES = ["墙下", "树后", "雨里"];
const PROSE = Array.from(
  { length: 30 },
  (_, at) => `楚子航数到第${at + 1}块砖，路明非在${PLACES[at % 3]}想起了第${at * 7 + 3}件事。`,
).join("\n\n");
const LEDGER = `【——正文结束，以下为章后记账——】
【前情提要】
路明非和楚子航翻墙而出。
【人物状态】
## 新增：路明非
- 位置：城外
【知情边界】
无
【伏笔台账】
无`;

function answer({ body }: RecordedRequest): ScriptedReply {
  const system: string = body.messages[0].content;
  const asked = (role: string) => system.startsWith(role.split("\n")[0] ?? "");
  if (asked(CHAPTER_BEATS_ROLE)) return REPLY_SAMPLES.find(({ name }) => name === "CHAPTER_BEATS_ROLE")?.reply ?? "";
  if (asked(DEVIATION_CHECK_ROLE)) return REPORT;
  // It copies the other chapters, but not the scenes that they have by now.
  if (system.includes("只输出需要修改或新增的卷")) return VOLUME.replace("众人归来。", CHANGE);
  return `${PROSE}\n${LEDGER}`;
}

const button = (root: Page | FrameLocator, name: string | RegExp) => root.getByRole("button", { name }).first();
const diffOf = (page: Page) => page.frameLocator(".panel-frame--diff");

async function openBook(files: BookChanges): Promise<Page> {
  shelf.provider.answer(answer);
  const page = await shelf.open();
  await page.evaluate((baseUrl) => {
    localStorage.setItem("novel.config.v1", JSON.stringify({ baseUrl, outlineRecheckEnabled: false }));
    localStorage.setItem("novel.overviewGuide.v1", "1");
  }, shelf.provider.baseUrl);
  await press(page, "配置 Key");
  await enterKey(page);
  await notice(page, "验证通过");
  await putBook(page, bookFiles({ ...BOOK, ...files }));
  await press(page, /^雨夜$/);
  return page;
}

async function writeBack(page: Page): Promise<void> {
  await button(studioOf(page), "回写大纲").click();
  await page
    .getByRole("dialog")
    .getByText(/学院祭/)
    .click();
  await button(page, "确定").click();
  await button(page, "开始回写").click();
  await diffOf(page).getByText(CHANGE).waitFor();
}

test("a chapter keeps to the source work, and an event that it left out comes into the outline", {
  timeout: 120_000,
}, async () => {
  const page = await openBook({ "chapters/003-翻墙.md": undefined });
  const studio = studioOf(page);
  const accept = async (text: RegExp) => {
    await diffOf(page).getByText(text).first().waitFor();
    await button(diffOf(page), "接受").click();
  };
  await button(studio, /^下一未写章/).click();
  await button(studio, "生成本章正文").click();
  await button(studio, "开始生成").click();
  await button(page, "开始生成").click();
  await accept(/翻墙进祠堂/);
  await accept(/楚子航数到第30/);
  await notice(page, /^第3章已生成/);
  const asked = shelf.provider.requests.find(({ body }) => body.messages[0].content.includes("中文小说作者"));
  expect(JSON.stringify(asked?.body.messages)).toContain("从不讲笑话");

  await button(studio, /^检查中心/).click();
  await button(studio, "更多操作").click();
  await studio.getByRole("menuitem", { name: "主线偏差体检…" }).click();
  await accept(/主角提前撤走舞台/);
  await writeBack(page);
  await button(diffOf(page), "接受").click();
  await notice(page, "大纲已按你的要求修改。");
  await studio.getByText("两路检测都没有待回写的提案").waitFor();
  await button(studio, /^大纲/).click();
  await studio.getByText(CHANGE).waitFor();
  await studio.getByText(/^场景：翻墙进祠堂/).waitFor();
});

test("a page that dies while the new outline is compared leaves the old one, the finding and the paid text", async () => {
  const page = await openBook({ "canon-deviation.md": REPORT });
  await button(studioOf(page), /^检查中心/).click();
  await writeBack(page);
  const address = page.url();
  const next = await page.context().newPage();
  await page.close();

  await next.goto(address);
  await next.getByText(/^「AI 修改 · 大纲回写」有一份未落盘的 AI 生成/).waitFor();
  await press(next, "取消");
  await button(studioOf(next), /^大纲/).click();
  await studioOf(next).getByText("众人归来。").waitFor();
  await button(studioOf(next), /^检查中心/).click();
  await button(studioOf(next), "回写大纲").waitFor();
});
