/*
 * Checks which failure messages reach the author as they are and which give way to the caller's
 * words.
 */
import { expect, test } from "vitest";
import { failureClause, failureText } from "./failure-text.ts";

// The device message contains Chinese characters from its path, but `EIO (I` matches the device
// pattern, and that decides.
test.each([
  ["the program's own sentence stands", new Error("磁盘已满：请先导出备份。"), "磁盘已满：请先导出备份。"],
  ["so does one that was thrown bare", "坏了", "坏了"],
  ["a browser's English gives way", new TypeError("Failed to fetch"), "未知错误"],
  ["a device's too, though the book's name is Chinese", new Error("雨夜/a.md: EIO (I/O error)"), "未知错误"],
  ["and so does silence", new Error(""), "未知错误"],
])("for the author: %s", (_, error, text) => expect(failureText(error, "未知错误")).toBe(text));

test("a failure in the middle of a sentence doesn't end it", () => {
  expect(`没有保存（${failureClause(new Error("磁盘已满：请先导出备份。"))}），稍后再试。`).toBe(
    "没有保存（磁盘已满：请先导出备份），稍后再试。",
  );
});
