/** An author who writes on a phone never has to look for the place where he was. */
import { expect, test } from "vitest";
import { openChapter, outline, STUDIO_PHONE, useStudio } from "./studio-kit.ts";

const { openStudio } = useStudio();
const paragraphs = Array.from({ length: 90 }, (_, at) => `第${at + 1}段，雨还在下。`);

test.each([
  ["with", "\n\n"],
  ["without", "\n"],
])("a chapter %s blank lines is edited where it was read, and read where it was written", async (_, between) => {
  const text = paragraphs.join(between);
  const book = await openStudio({ state: { volumes: outline(2) }, texts: { 1: text } }, STUDIO_PHONE);
  const { studio, view } = book;
  await openChapter(book, 1);
  const content = studio.locator(".content");
  await content.locator(".reader").evaluate((reader) => {
    const words = document.createTreeWalker(reader, NodeFilter.SHOW_TEXT);
    while (words.nextNode() && !words.currentNode.nodeValue?.includes("第40段"));
    const range = document.createRange();
    range.selectNodeContents(words.currentNode);
    const parent = reader.parentElement as HTMLElement;
    parent.scrollTop += range.getBoundingClientRect().top - parent.getBoundingClientRect().top - 10;
  });
  await studio.getByRole("button", { name: "编辑", exact: true }).click();
  const editor = studio.getByLabel("正文", { exact: true });
  const placeInEditor = () =>
    editor.evaluate((field: HTMLTextAreaElement) => [field.selectionEnd, Math.round(field.scrollTop)] as const);
  const [caret, scrolled] = await placeInEditor();
  expect(text.slice(caret)).toMatch(/^第4[01]段/);
  expect(scrolled).toBeGreaterThan(0);

  await editor.press("Control+End");
  await editor.pressSequentially("他到了。");
  const [end] = await placeInEditor();
  await view("outline");
  await openChapter(book, 1);
  const [again, scrolledAgain] = await placeInEditor();
  expect(again).toBe(end);
  expect(scrolledAgain).toBeGreaterThan(scrolled);

  await studio.getByRole("button", { name: "取消", exact: true }).click();
  const gap = await content.evaluate((element) => element.scrollHeight - element.clientHeight - element.scrollTop);
  expect(gap).toBeLessThan(300);
});

test("whoever has read to the end of a chapter writes on there", async () => {
  const text = `${paragraphs.join("\n\n")}\n\n`;
  const book = await openStudio({ state: { volumes: outline(1) }, texts: { 1: text } }, STUDIO_PHONE);
  const { page, studio } = book;
  await openChapter(book, 1);
  await studio.locator(".reader").getByText("第90段").scrollIntoViewIfNeeded();
  await studio.getByRole("button", { name: "编辑", exact: true }).click();
  const editor = studio.getByLabel("正文", { exact: true });
  const below = await editor.evaluate((field) => field.scrollHeight - field.clientHeight - field.scrollTop);
  expect(below).toBeLessThan(20);
  await page.keyboard.insertText("他到了。");
  expect(await editor.inputValue()).toBe(`${text}他到了。`);
});

test("the outline stays where it is when the volume in use gets another name", async () => {
  const volumes = outline(30);
  const { studio, say } = await openStudio({ state: { volumes } }, STUDIO_PHONE);
  await say({ type: "focusView", view: "outline" });
  const content = studio.locator(".content");
  await studio.getByRole("button", { name: "更多卷操作" }).focus();
  await content.evaluate((element) => element.scrollTo(0, 300));
  await say({ type: "state", data: { volumes: volumes.map((volume) => ({ ...volume, title: "第一卷 旧祠" })) } });
  await studio.getByText("第一卷 旧祠").waitFor();
  expect(await content.evaluate((element) => element.scrollTop)).toBe(300);
});
