/** An author who types his book himself, and what he finds when he comes back to it. */
import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import { BOOK, bookFiles } from "../testing/written-book.ts";
import { putBook, stickAfter } from "./book-kit.ts";
import { accept, notice, press, studioOf, studioOpens, useShelf } from "./shelf-kit.ts";

const shelf = useShelf();
const paragraphs = Array.from(
  { length: 90 },
  (_, at) => `第${at + 1}段，雨还在下，${"他沿着墙根往前走。".repeat(at % 4)}`,
);

const editorOf = (page: Page) => studioOf(page).getByLabel("正文", { exact: true });

async function openChapter(page: Page, title: string): Promise<void> {
  const studio = studioOf(page);
  await studio.locator('.nav-item[data-view="shelf"]').click();
  await press(studio, new RegExp(title));
  await studio.getByRole("heading", { name: title }).waitFor();
}

async function openBook(changes: Record<string, string | undefined>): Promise<Page> {
  const page = await shelf.open();
  await putBook(page, bookFiles(changes));
  await press(page, /^雨夜$/);
  await studioOpens(page);
  return page;
}

/** The caret's distance from the upper and from the lower edge of what the editor shows. */
const roomAroundCaret = (editor: Locator) =>
  editor.evaluate((field: HTMLTextAreaElement) => {
    const copy = field.cloneNode() as HTMLTextAreaElement;
    copy.value = field.value.slice(0, field.selectionEnd);
    copy.style.cssText = `position: absolute; height: 0; min-height: 0; width: ${field.offsetWidth}px`;
    field.before(copy);
    const at = copy.scrollHeight;
    copy.remove();
    return [at - field.scrollTop, field.scrollTop + field.clientHeight + 1 - at];
  });

test.each([
  ["with", "\n\n"],
  ["without", "\n"],
])("a chapter %s blank lines opens where he stopped, read or written", async (_, between) => {
  const text = `${paragraphs.join(between)}\n`;
  const page = await openBook({ "chapters/001-开端.md": `<!-- cid:aaaaaaaa -->\n${text}` });
  await openChapter(page, "第1章 开端");
  const studio = studioOf(page);
  const reader = studio.locator(".reader");
  await reader.getByText("第1段").waitFor();
  /** How far below the upper edge the paragraph begins, in parts of the height. */
  const placeOf = (words: string) =>
    reader.evaluate((element, wanted) => {
      const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
      while (walker.nextNode() && !walker.currentNode.nodeValue?.includes(wanted));
      const range = document.createRange();
      range.selectNodeContents(walker.currentNode);
      const { top, height } = (element.parentElement as HTMLElement).getBoundingClientRect();
      return (range.getBoundingClientRect().top - top) / height;
    }, words);
  // It comes to stand at the lower edge: how much fits above it depends on the machine's letters.
  await reader.evaluate(
    ({ parentElement: page }, place) => page?.scrollBy(0, (place - 0.9) * page.clientHeight),
    await placeOf("第40段"),
  );
  const before = await placeOf("第40段");
  for (let visit = 0; visit < 3; visit++) {
    await page.reload();
    await reader.getByText("第1段").waitFor();
    await expect.poll(async () => Math.abs((await placeOf("第40段")) - before)).toBeLessThan(0.25);
  }
  // By way of the shelf, too.
  await studio.getByRole("button", { name: "返回书架" }).click();
  await page.reload();
  await reader.getByText("第1段").waitFor();
  await expect.poll(async () => Math.abs((await placeOf("第40段")) - before)).toBeLessThan(0.25);

  await studio.getByRole("button", { name: "编辑", exact: true }).click();
  const editor = editorOf(page);
  const caretAt = await editor.evaluate((field: HTMLTextAreaElement) => field.selectionEnd);
  expect(text.slice(caretAt)).toMatch(/^第4\d段/);
  expect(Math.min(...(await roomAroundCaret(editor)))).toBeGreaterThanOrEqual(0);

  await editor.press("Control+End");
  await page.keyboard.insertText("他到了。");
  await page.reload();
  await expect.poll(() => editor.inputValue()).toBe(`${text}他到了。`);
  expect(await editor.evaluate((field: HTMLTextAreaElement) => field.selectionEnd)).toBe(text.length + 4);
  expect(Math.min(...(await roomAroundCaret(editor)))).toBeGreaterThanOrEqual(0);
  await studio.getByRole("button", { name: "保存", exact: true }).click();
  await reader.getByText("他到了。").waitFor();
  await page.reload();
  await reader.getByText("第1段").waitFor();
  await expect.poll(() => placeOf("他到了。")).toBeLessThan(1);
});

test("what he gave up is among the versions, and no page writes over what he is typing", async () => {
  const page = await openBook({
    "outline.md": `${BOOK["outline.md"]}\n### 第4章 夜路 <!-- cid:dddddddd -->\n`,
    "chapters/002-追兵.md": "<!-- cid:bbbbbbbb -->\n他以经走了。",
    "chapters/003-翻墙.md": "<!-- cid:cccccccc -->\n他以经走了。",
  });
  const studio = studioOf(page);
  const openPage = async (entry: string) => {
    await studio.getByRole("button", { name: "返回书架" }).click();
    await press(page, "更多操作");
    await page.getByRole("button", { name: entry, exact: true }).click();
  };
  const backToStudio = async () => {
    await press(page, /^返回/);
    await press(page, /^雨夜$/);
    await studioOpens(page);
  };
  const evening = "他写了一整夜。".repeat(400);
  await openChapter(page, "第4章 夜路");
  await studio.getByRole("button", { name: "手写本章" }).click();
  await editorOf(page).fill(evening);
  await page.waitForFunction(() => JSON.stringify(localStorage).includes("他写了一整夜。"));
  await studio.getByRole("button", { name: "取消", exact: true }).click();
  await studio.getByText("没保存的修改已放弃。").waitFor();
  await studio.getByText("本章还没有正文").waitFor();
  // By now it is among the versions.
  await page.waitForFunction(() => !JSON.stringify(localStorage).includes("他写了一整夜。"));

  await openChapter(page, "第3章 翻墙");
  await studio.getByRole("button", { name: "编辑", exact: true }).click();
  await editorOf(page).press("Control+End");
  await page.keyboard.insertText("雨停了。");

  await openPage("校对与排版");
  await page.getByText("第3章有未保存的修改，这里看的是已保存的正文。").waitFor();
  await press(page, /^修复全书/);
  const refusal = "第3章有未保存的修改：请先保存或取消，再点一次。";
  await notice(page, refusal);
  expect(await page.getByRole("dialog").count()).toBe(0);
  await page.locator("details", { hasText: "第2章" }).getByRole("button", { name: "修复本章" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "修复本章" }).click();
  await notice(page, "第2章已修复 1 处。");
  await backToStudio();

  await openPage("全书检索");
  await page.getByRole("textbox", { name: "全书检索关键词" }).fill("雨停了");
  await page.getByText("「雨停了」在这个范围没有命中").waitFor();
  await page.getByText("第3章有未保存的修改，这里看的是已保存的正文。").waitFor();
  await backToStudio();

  await openPage("创作助手");
  await press(page, "评审本章");
  await page.getByRole("dialog").getByRole("button", { name: "第 3 章 · 翻墙" }).click();
  await notice(page, "第3章有未保存的修改，AI 只看得到已保存的正文：请先保存，再点一次。");
  expect(await page.locator(".assistant-msg").count()).toBe(0);
  await backToStudio();

  await openPage("历史版本");
  await press(page, /^第4章 夜路/);
  await page.getByText("2,800 字").waitFor();
  await press(page, "恢复此版本");
  await accept(page);
  await notice(page, "已恢复第4章 夜路到");
  await backToStudio();
  await openChapter(page, "第4章 夜路");
  await studio.locator(".reader").getByText(evening).waitFor();

  // He reads chapter 4, and chapter 3 still has its unsaved line.
  await page.reload();
  await studio.getByText("已恢复 1 份上次未保存的草稿。").waitFor();
  await studio.locator(".reader").getByText(evening).waitFor();
  expect(await studio.locator(".view-title").textContent()).toContain("第4章");
});

test("a text that he gave up comes back when the page ends before it is among the versions", async () => {
  const page = await openBook({});
  await openChapter(page, "第3章 翻墙");
  const studio = studioOf(page);
  await studio.getByRole("button", { name: "编辑", exact: true }).click();
  await editorOf(page).fill("他写了一整夜。");
  // The draft is stored.
  await page.waitForFunction(() => JSON.stringify(localStorage).includes("他写了一整夜。"));
  await stickAfter(page, 0);
  await studio.getByRole("button", { name: "取消", exact: true }).click();
  await studio.locator(".reader").getByText("正文三").waitFor();
  await page.reload();
  await studio.getByText("已恢复 1 份上次未保存的草稿。").waitFor();
  expect(await editorOf(page).inputValue()).toBe("他写了一整夜。");

  await studio.getByRole("button", { name: "取消", exact: true }).click();
  await studio.locator(".reader").getByText("正文三").waitFor();
  await page.waitForFunction(() => !JSON.stringify(localStorage).includes("他写了一整夜。"));
});
