/** Fan fiction goes on: a chapter that keeps to its source work, what it owes to that work's events, and the outline after it. */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { CHAPTER_BEATS_ROLE } from "../core/craft/prompts/chapter-plan-roles.ts";
import { DEVIATION_CHECK_ROLE } from "../core/craft/prompts/deviation-check.ts";
import { BIBLE } from "../testing/book-at-work.ts";
import { DEVIATION_REPLY } from "../testing/reply-samples/review-samples.ts";
import type { RecordedRequest, ScriptedReply } from "../testing/scripted-provider.ts";
import { type BookChanges, bookFiles } from "../testing/written-book.ts";
import { putBook } from "./book-kit.ts";
import { chapterReply, plays, sample } from "./book-model.ts";
import { PHONE } from "./browser.ts";
import { accept, button, diffOf, notice, press, studioOf, useShelf } from "./shelf-kit.ts";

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

function answer(request: RecordedRequest): ScriptedReply {
  if (plays(request, CHAPTER_BEATS_ROLE)) return sample("CHAPTER_BEATS_ROLE");
  if (plays(request, DEVIATION_CHECK_ROLE)) return REPORT;
  // It copies the other chapters, but not the scenes that they have by now.
  if (request.body.messages[0].content.includes("只输出需要修改或新增的卷"))
    return VOLUME.replace("众人归来。", CHANGE);
  return chapterReply(PROSE, "路明非");
}

async function openBook(files: BookChanges): Promise<Page> {
  shelf.provider.answer(answer);
  const page = await shelf.openWithKey(PHONE, { outlineRecheckEnabled: false });
  await putBook(page, bookFiles({ ...BOOK, ...files }));
  await press(page, /^雨夜$/);
  return page;
}

async function writeBack(page: Page): Promise<void> {
  await press(studioOf(page), "回写大纲");
  await page
    .getByRole("dialog")
    .getByText(/学院祭/)
    .click();
  await press(page, "确定");
  await press(page, "开始回写");
  await diffOf(page).getByText(CHANGE).waitFor();
}

test("a chapter keeps to the source work, and an event that it left out comes into the outline", async () => {
  const page = await openBook({ "chapters/003-翻墙.md": undefined });
  const studio = studioOf(page);
  await press(studio, /^下一未写章/);
  await press(studio, "生成本章正文");
  await press(studio, "开始生成");
  await press(page, "开始生成");
  await accept(page, /翻墙进祠堂/);
  await accept(page, /楚子航数到第30/);
  await notice(page, /^第3章已生成/);
  const asked = shelf.provider.requests.find(({ body }) => body.messages[0].content.includes("中文小说作者"));
  expect(JSON.stringify(asked?.body.messages)).toContain("从不讲笑话");

  await press(studio, /^检查中心/);
  await press(studio, "更多操作");
  await studio.getByRole("menuitem", { name: "主线偏差体检…" }).click();
  await accept(page, /主角提前撤走舞台/);
  // On a phone it stands several screens below the button.
  const finding = studio.locator(".cs-card").filter({ hasText: "学院祭" }).first();
  const isInSight = (y = -1) => y > 0 && y < 740;
  await expect.poll(async () => (await finding.boundingBox())?.y).toSatisfy(isInSight);
  await writeBack(page);
  await accept(page);
  await notice(page, "大纲已按你的要求修改。");
  await studio.getByText("两路检测都没有待回写的提案").waitFor();
  await press(studio, /^大纲/);
  await studio.getByText(CHANGE).waitFor();
  await studio.getByText(/^场景：翻墙进祠堂/).waitFor();
});

test("a page that dies while the new outline is compared leaves the old one, the finding and the paid text", async () => {
  const page = await openBook({ "canon-deviation.md": REPORT });
  await press(studioOf(page), /^检查中心/);
  await writeBack(page);
  const address = page.url();
  const next = await page.context().newPage();
  await page.close();

  await next.goto(address);
  await next.getByText(/^「AI 修改 · 大纲回写」有一份未落盘的 AI 生成/).waitFor();
  await press(next, "取消");
  await press(studioOf(next), /^大纲/);
  await studioOf(next).getByText("众人归来。").waitFor();
  await press(studioOf(next), /^检查中心/);
  await button(studioOf(next), "回写大纲").waitFor();
});
