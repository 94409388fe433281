import type { Frame, Page } from "playwright-core";
import { expect, test } from "vitest";
import type { BrainstormOptions, BrainstormPanel } from "../core/planning/brainstorm/brainstorm-protocol.ts";
import { DESKTOP, PHONE } from "./browser.ts";
import { useKit } from "./kit.ts";

declare global {
  interface Window {
    ideas: BrainstormPanel;
    /** What the author did, in order. */
    done: string[];
  }
}

const { openKit } = useKit();
const IDEAS = Array.from({ length: 8 }, (_, i) => ({
  text: `第 ${i + 1} 条 <b>雨夜</b>\n他们在渡口等到天亮，船没有来，来的是三年前死在井里的那个人。`,
  pros: "来得快，读者不用等",
  cons: "船家认得他",
}));

async function openPanel(device = DESKTOP, options: Partial<BrainstormOptions> = {}) {
  const page = await openKit(device);
  await page.evaluate((wanted) => {
    window.done = [];
    const note = (name: string) => (index?: number) =>
      void window.done.push(index === undefined ? name : `${name} ${index}`);
    window.ideas = window.kit.openBrainstorm(
      { label: "头脑风暴：情节走向 · 第一卷 起", allowVolumeAdopt: true, withProsCons: true, ...wanted },
      { onAdoptVolume: note("adopt"), onInject: note("inject"), onCopy: note("copy"), onReroll: note("reroll") },
    );
  }, options);
  const element = await page.locator(".panel-frame--brainstorm").elementHandle();
  const panel = (await element?.contentFrame()) as Frame;
  await panel.locator(".b-title").waitFor();
  return { page, panel, done: () => page.evaluate(() => window.done) };
}

const finish = (page: Page) => page.evaluate((items) => window.ideas.setItems(items, false), IDEAS);

test("a reader stays where he is, whatever he does with an idea, and a failed press can be repeated", async () => {
  const { page, panel, done } = await openPanel();
  await finish(page);
  const last = panel.locator(".b-card").last();
  await last.getByRole("button", { name: "采纳为卷灵感" }).click();
  const scrolled = () => panel.locator(".b-body").evaluate((body) => body.scrollTop);
  const place = await scrolled();
  expect(place).toBeGreaterThan(0);
  await page.evaluate(() => window.ideas.releaseButtons());
  await last.getByRole("button", { name: "采纳为卷灵感" }).click();
  await page.evaluate(() => window.ideas.markExported(7, "adopted"));
  const marked = last.getByRole("button", { name: "已采纳为卷灵感 ✓" });
  await marked.waitFor();
  await page.evaluate(() => window.ideas.releaseButtons());
  expect(await marked.isDisabled()).toBe(true);
  expect(await scrolled()).toBe(place);
  // What couldn't be copied must not go on saying that it was.
  await last.getByRole("button", { name: "复制" }).click();
  await page.evaluate(() => window.ideas.releaseButtons());
  await last.getByRole("button", { name: "复制", exact: true }).waitFor();
  expect(await done()).toEqual(["adopt 7", "adopt 7", "copy 7"]);
  expect(await last.locator(".b-text").textContent()).toContain("<b>雨夜</b>");
});

test("a refused batch leaves the ideas that are there", async () => {
  const { page, panel, done } = await openPanel(PHONE);
  await finish(page);
  await page.evaluate(() => window.ideas.markExported(0, "injected"));
  const reroll = panel.locator('[data-action="reroll"]');
  await reroll.tap();
  expect(await reroll.textContent()).toBe("确认换一批？当前清单将被丢弃");
  await reroll.tap();
  await page.evaluate(() => window.ideas.fail("另一个任务正在进行中，请等它结束后再「换一批」。"));
  await panel.getByText("生成失败：另一个任务正在进行中").waitFor();
  expect(await panel.locator(".b-card").count()).toBe(8);
  expect(await panel.getByRole("button", { name: "已注入 ✓" }).count()).toBe(1);
  await panel.locator(".b-card").first().getByRole("button", { name: "复制" }).tap();
  expect(await done()).toEqual(["reroll", "copy 0"]);
});

test("text streams in for whoever reads its end", async () => {
  const { page, panel } = await openPanel();
  const write = (text: string) =>
    page.evaluate((piece) => {
      window.ideas.appendDelta(piece);
    }, text);
  await page.evaluate(() => window.ideas.setStreaming());
  await write("1. 雨夜\n".repeat(80));
  const body = panel.locator(".b-body");
  const left = () => body.evaluate((element) => element.scrollHeight - element.scrollTop - element.clientHeight);
  await expect.poll(() => panel.locator(".b-stream").textContent()).toContain("雨夜");
  await expect.poll(left).toBeLessThan(2);
  await body.evaluate((element) => {
    element.scrollTop = 0;
  });
  await write("2. 灯下\n".repeat(80));
  await expect.poll(() => panel.locator(".b-stream").textContent()).toContain("灯下");
  expect(await left()).toBeGreaterThan(1000);
});
