import { expect, test } from "vitest";
import { hasFandomArchive } from "./fandom-archive.ts";
import {
  charactersTemplate,
  countFilledSections,
  fandomTemplate,
  hasRealContent,
  stripObsoleteFandomHints,
  worldTemplate,
} from "./new-book-documents.ts";
import { storylineTemplate } from "./storyline.ts";

test("a new book's documents count as empty, and one line of prose as content", () => {
  for (const text of [charactersTemplate(), worldTemplate(), fandomTemplate(), "  - 姓名 : \r\n"]) {
    expect(hasRealContent(text)).toBe(false);
    expect(hasRealContent(`${text}\n她是医女。`)).toBe(true);
  }
  expect(hasRealContent(storylineTemplate())).toBe(true);
  expect(hasFandomArchive(fandomTemplate())).toBe(false);
});

test.each([
  ["a template", worldTemplate(), 0],
  ["a template that says what to write", storylineTemplate(), 0],
  [
    "what stands before the headings, and two of three sections",
    "引子\n## 甲\n- 名：某\n## 乙\n- 名：\n> 提示\n### 丙\n## 丁\n字",
    3,
  ],
])("how many sections say something: %s", (_, text, count) => expect(countFilledSections(text)).toBe(count));

test("a template's world replaces the usual sections only when it has its own", () => {
  const headings = (text: string) => text.match(/(?<=^## ).+/gm);
  expect(headings(worldTemplate(new Map([["地理", "北境"]])))).toEqual(["时代背景", "力量体系", "主要势力", "地理"]);
  expect(worldTemplate(new Map([["地理", "北境"]])).endsWith("## 地理\n\n北境\n")).toBe(true);
  expect(
    headings(
      worldTemplate(
        new Map([
          ["灵气", ""],
          ["地理", "北境"],
        ]),
      ),
    ),
  ).toEqual(["灵气", "地理"]);
});

test("the old guide lines go from an archive that nobody has filled in", () => {
  const hint =
    "> 「原作关键事件」登记名场面与关键剧情节点（初遇、第 N 次再见、学院祭对决、身份揭露等原作实际发生的节点），逐行「事件名：一句话剧情」，写正文与大纲时按本章/本次规划命中注入，未命中的以记忆为准。";
  const old = fandomTemplate().replace("\n", `\n\n ${hint}\n\n`).replaceAll("\n", "\r\n");
  expect(stripObsoleteFandomHints(old)).toEqual({ text: fandomTemplate().replaceAll("\n", "\r\n"), changed: true });
  for (const text of [`${old}北斗`, fandomTemplate(), ""]) {
    expect(stripObsoleteFandomHints(text)).toEqual({ text, changed: false });
  }
});
