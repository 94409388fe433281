/** A person's card, changed by a model that writes one line of it, in the whole program. */
import { expect, test } from "vitest";
import { BIBLE } from "../testing/book-at-work.ts";
import { bookFiles } from "../testing/written-book.ts";
import { putBook } from "./book-kit.ts";
import { accept, candidatesOf, notice, press, studioOf, useShelf } from "./shelf-kit.ts";

const shelf = useShelf();

test("what the author keeps of a card is compared once more, and nothing waits for him afterwards", async () => {
  const page = await shelf.openWithKey(undefined, { candidateCount: 1 });
  const card = "- 身份：守夜人\n- 目标：带妹妹出城\n\n### 外貌\n\n瘦，左耳缺了一块。";
  const people = `# 人物设定\n\n## 人物总览\n\n- 林舟：逃犯\n\n## 林舟\n\n${card}\n`;
  await putBook(page, bookFiles({ ...BIBLE, "novel.json": "{}", "characters.md": people }));
  shelf.provider.answer(["## 更新：林舟\n\n- 目标：还钱"]);
  await press(page, /^雨夜$/);
  const studio = studioOf(page);
  await studio.locator(".nav-item").last().click();
  await studio.locator('[data-view="docs"]').last().click();
  await studio
    .getByText(/^人物设定/)
    .first()
    .click();
  await press(studio, "更多操作");
  await studio.getByRole("menuitem", { name: /^AI 修改/ }).click();
  await studio.getByRole("dialog").getByRole("textbox").fill("他只想还钱");
  await page.keyboard.press("Control+Enter");

  await press(candidatesOf(page), /^候选 1/);
  await press(candidatesOf(page), "采用此候选");
  await page.getByText("AI 写的是 6 字。没写到的旧内容要留着，还是去掉？").waitFor();
  await press(page, "留着");
  await accept(page, "还钱");
  await notice(page, "人物设定已按你的要求修改。");
  await studio.getByText("目标：还钱").waitFor();
  await studio.getByText("瘦，左耳缺了一块。").waitFor();
  const files = await page.evaluate(
    () =>
      new Promise<string[]>((resolve, reject) => {
        const opening = indexedDB.open("quillery");
        opening.onerror = reject;
        opening.onsuccess = () => {
          const keys = opening.result.transaction("entries").objectStore("entries").getAllKeys();
          keys.onsuccess = () => resolve(keys.result.map(String));
        };
      }),
  );
  expect(files.filter((path) => path.includes("pending-"))).toEqual([]);
});
