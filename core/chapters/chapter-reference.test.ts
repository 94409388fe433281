/*
 * Checks how a chapter reference leads to an outline chapter and its file, against a small project
 * in which outline order and file numbers disagree. It also checks which parts of a reference from
 * outside survive sanitizing.
 */
import { expect, test } from "vitest";
import { loadProjectAt } from "../../src/platform/book/project-loader.ts";
import { createTestContext } from "../../testing/test-context.ts";
import { resolveOutlineChapter, sanitizeChapterRef } from "./chapter-reference.ts";

test("a chapter is found by its id, and by its number only where the id leads nowhere", async () => {
  const { context } = await createTestContext({
    files: {
      "书/novel.json": "{}",
      "书/outline.md":
        "# 书\n\n## 卷一\n\n### 第1章 雨夜 <!-- cid:aaaa1111 -->\n\n### 第2章 灯塔 <!-- cid:bbbb2222 -->\n",
      // The second chapter was written when it was the first, and the one that is first now has no text yet.
      "书/chapters/001-灯塔.md": "<!-- cid:bbbb2222 -->\n灯灭了。",
    },
  });
  const project = await loadProjectAt(context, "书");
  const found = async (id: string | undefined, index?: number) => {
    const { chapter, file } = await resolveOutlineChapter(project, { ...(id && { id }), ...(index && { index }) });
    return [chapter.title, file?.content];
  };
  // The id outweighs the number: 1 now means 雨夜, yet the result is 灯塔 with the text filed under
  // 001.
  expect(await found("bbbb2222", 1)).toEqual(["灯塔", "灯灭了。"]);
  // No chapter has this id, so number 1 decides. File 001 carries the id of 灯塔, which the outline
  // still holds, so 雨夜 gets no file rather than another chapter's text.
  expect(await found("cccc3333", 1)).toEqual(["雨夜", undefined]);
  await expect(found("cccc3333")).rejects.toThrow("badRequest");
  await expect(found("constructor")).rejects.toThrow("badRequest");
});

// Each half is judged alone: 3.5 is dropped but its id stays, the capitals cost the id but not the
// 3. With neither left the answer is undefined, not an empty object.
test.each([
  ["ab12cd34", 3.5, { id: "ab12cd34" }],
  ["AB12CD34", 3, { index: 3 }],
  [undefined, 0, undefined],
])("of the reference %s, %s stays what is valid", (id, index, reference) => {
  expect(sanitizeChapterRef(id, index)).toEqual(reference);
});
