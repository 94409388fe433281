/** Commands that no page can send. */
import { expect, test } from "vitest";
import { openBookAtWork } from "../../../testing/book-at-work.ts";
import { openTestStudio } from "../../../testing/studio-desk.ts";
import { createTestContext } from "../../../testing/test-context.ts";
import { localDayKey } from "../../text/dates.ts";
import { createCommandService } from "./command-service.ts";
import type { CommandHost } from "./command-table.ts";

// In each row the answers stand in the order of the questions. An undefined answer drops the whole
// entry without a word, while a blank second part ends it with a warning. A blank last answer is
// allowed and leaves out the 时效词 part. The bar in "返乡|议事" comes out as "／", and the two words
// after the comma in the last answer become one.
test.each([
  [
    "whole",
    ["全职儿女", "自嘲", "返乡|议事", "2 周", "啃老新解、梗，啃老新解"],
    "## 全职儿女\n情绪：自嘲｜可化用场景：返乡／议事｜保质期：2 周｜时效词：啃老新解、梗\n",
    ["已记入 materials/hotspots.md：全职儿女。字段齐全的条目会注入大纲与头脑风暴提示词。"],
  ],
  [
    "without words that date",
    ["内卷", "累", "加班", "长期", " "],
    "## 内卷\n情绪：累｜可化用场景：加班｜保质期：长期\n",
    ["已记入 materials/hotspots.md：内卷。字段齐全的条目会注入大纲与头脑风暴提示词。"],
  ],
  ["given up at the third question", ["内卷", "累", undefined], undefined, []],
  ["without its second part", ["内卷", " "], undefined, ["内容不能为空（取消即放弃整条记录）。"]],
])("a mood of the day, %s", async (_, answers, entry, told) => {
  const book = await openBookAtWork({ answers });
  await createCommandService({ ctx: book.context } as CommandHost)("captureHotspot");
  // The last piece between blank lines is the new entry. Where nothing was written the expected
  // value is undefined, which a missing file gives too.
  expect(book.read("materials/hotspots.md")?.split("\n\n").at(-1)).toBe(entry);
  // Zero unused answers shows that the command asked at least as often as the row provides for.
  expect([book.told(), book.author.unused]).toEqual([told, 0]);
});

test("an idea becomes one line of the inbox, cut to its length", async () => {
  const book = await openBookAtWork({ answers: [`${"灯".repeat(300)}\n${"雨".repeat(300)}`, "  "] });
  const run = createCommandService({ ctx: book.context } as CommandHost);
  await run("captureIdea");
  await run("captureIdea");
  // The limit counts the idea alone, not the checkbox and the date: 300 characters, one space in
  // place of the line break and 199 more make 500.
  const line = `- [ ] ${localDayKey(Date.now())} ${"灯".repeat(300)} ${"雨".repeat(199)}`;
  // The second run had a blank answer, so the heading and the single line must be all there is.
  expect(book.read("inbox.md")).toBe(`# 灵感速记\n\n${line}\n`);
  expect(book.told()).toEqual(["已记入 inbox.md。", "内容不能为空。"]);
});

test("a note that can't be written is no success", async () => {
  const book = await openBookAtWork({ answers: ["夜雨"] });
  // The failure hits writes alone, so the command gets through its question before it breaks.
  book.store.beforeCall = ({ operation }) => {
    if (operation === "writeFile") throw new Error("磁盘已满。");
  };
  await createCommandService({ ctx: book.context } as CommandHost)("captureIdea");
  expect(book.told()).toEqual(["灵感没有记下来：磁盘已满。"]);
});

test("notes need an open book", async () => {
  const { context, notices, author } = await createTestContext();
  const run = createCommandService({ ctx: context } as CommandHost);
  await run("captureIdea");
  await run("captureHotspot");
  expect(notices.map(({ text }) => text)).toEqual(["请先打开小说项目。", "请先打开小说项目。"]);
  // The check for a book comes before the first question, so that no author types a note that has
  // nowhere to go.
  expect(author.questions).toEqual([]);
});

test("a passage is polished without a menu, and no passage is nothing to do", async () => {
  const file = "chapters/001-开端.md";
  const book = await openBookAtWork({ files: { [file]: "他走了。" }, replies: ["他转身走了。"] });
  const run = createCommandService({ ctx: book.context, openCandidates: book.openCandidates } as CommandHost);
  await run("polishSelection");
  expect(book.told()).toEqual([]);
  // The range 0 to 4 covers all four characters of the file, so the reply replaces the whole text.
  await run("polishSelection", { selection: { file, text: "他走了。", start: 0, end: 4 } });
  expect(book.read(file)).toBe("他转身走了。");
  expect([book.told(), book.author.questions]).toEqual([["润色选中段落完成。"], []]);
});

test("the page can't send them", async () => {
  const studio = await openTestStudio();
  const answers = await studio.ask({ type: "command", command: "novel.captureHotspot" });
  expect(answers).toMatchObject([{ message: "宿主不认识命令 novel.captureHotspot。若刚更新过代码，请刷新页面再试。" }]);
  studio.controller.dispose();
});
