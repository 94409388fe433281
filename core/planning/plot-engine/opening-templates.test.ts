import { expect, test } from "vitest";
import { bookFiles, openTestBook } from "../../../testing/written-book.ts";
import { pickOpeningTemplates } from "./opening-templates.ts";

const files = {
  "materials/templates/验货流.md": "# 开局模板\n\n## 可借鉴结构\n1. 当场验货：修好\n2. 门响：停住\n",
  "materials/templates/空.md": "# 开局模板\n",
};

test("templates with something to borrow are offered", async () => {
  const book = await openTestBook(bookFiles(files), ["验货流（2 条可借鉴结构）"], undefined);
  expect(await pickOpeningTemplates(book.context, book.project)).toBe(
    "参考开局模板《验货流》的可借鉴结构：\n- 当场验货：修好\n- 门响：停住",
  );
  expect(book.author.questions[0]).toMatchObject({
    text: "materials/templates/ 有 1 份开局模板；勾选要参考的模板，跳过也可",
    choices: ["验货流（2 条可借鉴结构）"],
  });
  expect(await pickOpeningTemplates(book.context, book.project)).toBeUndefined();
});

test("the chapters of another book aren't those of this one", async () => {
  const template = "## 可借鉴结构\n1. 换地图（第300章到第320章）：先丢船\n";
  const book = await openTestBook(bookFiles({ "materials/templates/远航.md": template }), ["远航（1 条可借鉴结构）"]);
  expect(await pickOpeningTemplates(book.context, book.project)).toMatch(
    /^下面括号里的章号是原书的：.*\n参考开局模板《远航》/,
  );
});

test("without any, nothing is asked", async () => {
  const book = await openTestBook(bookFiles({ "materials/templates/空.md": "# 空\n" }));
  expect(await pickOpeningTemplates(book.context, book.project)).toBeUndefined();
});
