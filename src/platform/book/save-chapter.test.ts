/*
 * Saves chapters into a test book and checks what goes along with the text: the day's words, the
 * id line, the change notice, and the tie between a file and its place in the outline.
 */
import { expect, test, vi } from "vitest";
import { todayStats } from "../../../core/project/stats/writing-stats.ts";
import { readWritingStats } from "../../../core/project/stats/writing-stats-file.ts";
import { openTestBook } from "../../../testing/written-book.ts";
import { onProjectChanged } from "../change-notification.ts";
import { readChapterText } from "./chapter-store.ts";
import { updateProjectDoc } from "./project-docs.ts";
import { saveChapter, saveGeneratedChapter } from "./save-chapter.ts";

const FILES = {
  "雨夜/novel.json": "{}",
  "雨夜/outline.md": "## 第一卷\n\n### 第1章 夜探 <!-- cid:ab12cd34 -->",
  "雨夜/chapters/001-夜探.md": "<!-- cid:ab12cd34 -->\n旧稿十个字还不到。",
};

test("an accepted chapter counts as the model's words, what the author cuts from it as his", async () => {
  const { context, project } = await openTestBook(FILES);
  const draft = "夜".repeat(3009);
  await saveGeneratedChapter(project, 1, "夜探", draft);
  const cut = { index: 1, title: "夜探" };
  // The old text counts 9, so the draft added 3009 - 9 = 3000 for the model. The first cut gives
  // 2969 - 3009 = -40; the second save, of the same text, gives 0 and is no event.
  for (const text of [draft.slice(40), draft.slice(40)]) await saveChapter(project, cut, text, { countAs: "manual" });
  const record = await readWritingStats(context);
  expect(record && todayStats(record)).toEqual({ net: 2960, events: 2, ai: 3000, manual: -40 });
});

test("a restored text is nobody's writing today, but the views hear of it", async () => {
  const { project, read } = await openTestBook(FILES);
  const heard = vi.fn();
  const listening = onProjectChanged(heard);
  await saveChapter(project, { index: 1, title: "夜探" }, "更早的稿", { reason: "restore" });
  listening.dispose();
  expect(read("chapters/001-夜探.md")).toBe("<!-- cid:ab12cd34 -->\n更早的稿");
  // Without `countAs` no delta is recorded, so the stats file isn't even created.
  expect(read(".novel/stats.json")).toBeUndefined();
  expect(heard).toHaveBeenCalledOnce();
});

const ID = " <!-- cid:ab12cd34 -->";

test.each([
  ["in an outline pasted whole", ["进城", "夜探"]],
  ["in a copied block", [`夜探${ID}`, `夜探${ID}`]],
])("what is written %s stays with its chapter when another is put in front", async (_, titles) => {
  const outline = `## 第一卷\n\n${titles.map((title) => `### ${title}\n`).join("\n")}`;
  const { project } = await openTestBook({ "雨夜/novel.json": "{}", "雨夜/outline.md": outline });
  // The save must give the second heading an id of its own: it has none, or shares that of the
  // heading before.
  await saveChapter(project, { index: 2, title: "夜探" }, "他翻过了墙。", {});
  // Only the first match is replaced: 楔子 becomes chapter 1 and the saved chapter moves from 2 to
  // 3. Found by its number, the text would turn up at 2.
  await updateProjectDoc(project, "outline", (text) => text.replace("### ", "### 楔子\n\n### "));
  const texts = await Promise.all([1, 2, 3].map((index) => readChapterText(project, index)));
  expect(texts).toEqual([undefined, undefined, "他翻过了墙。"]);
});
