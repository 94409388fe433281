import { expect, test } from "vitest";
import {
  isChapterId,
  newChapterId,
  readChapterIdMarker,
  readHeadingChapterId,
  withChapterIdMarker,
  withHeadingChapterId,
} from "./chapter-id.ts";

test("an id is new, and drawing one ends when none is free", () => {
  const draws = [0, 0, 0, 0, 0, 0, 0, 0, 0.999, 0, 0, 0, 0, 0, 0, 0];
  expect(newChapterId(["aaaaaaaa"], () => draws.shift() ?? 0)).toBe("9aaaaaaa");
  expect(() => newChapterId(["aaaaaaaa"], () => 0)).toThrow("无法生成不冲突的章节 id：已用集合异常");
  expect(isChapterId(newChapterId())).toBe(true);
  expect(["ab12cd3", "ab12cd345", "AB12cd34", "ab12cd34\n"].filter(isChapterId)).toEqual([]);
});

test.each([
  ["after blank lines", "\uFEFF \t\r\n\n <!--  cid:ab12cd34--> \r\n正文", { id: "ab12cd34", body: "正文" }],
  ["alone", "<!-- cid:old_id-1 -->", { id: "old_id-1", body: "" }],
  ["after text", "正文\n<!-- cid:ab12cd34 -->", undefined],
  ["with text behind it", "<!-- cid:ab12cd34 -->正文", undefined],
  ["with a blank before the id", "<!-- cid: ab12cd34 -->\n正文", undefined],
])("a chapter file's marker: %s", (_, text, expected) => expect(readChapterIdMarker(text)).toEqual(expected));

test("a text has one marker line, however often it is set", () => {
  const once = withChapterIdMarker("ab12cd34", "\uFEFF\n\n<!-- cid:zz99zz99 -->\n \n　　正文");
  expect(once).toBe("<!-- cid:ab12cd34 -->\n　　正文");
  expect(withChapterIdMarker("ab12cd34", once)).toBe(once);
});

test("a heading's marker is replaced, never doubled", () => {
  expect(readHeadingChapterId("### 雨夜 <!--cid:old_id-1  -->\u3000")).toEqual({ text: "### 雨夜", id: "old_id-1" });
  expect(withHeadingChapterId("### 雨夜 <!-- cid:zz99zz99 -->", "ab12cd34")).toBe("### 雨夜 <!-- cid:ab12cd34 -->");
  const plain = "### 雨夜 <!-- cid: ab12cd34 -->";
  expect(readHeadingChapterId(plain)).toEqual({ text: plain, id: "" });
});
