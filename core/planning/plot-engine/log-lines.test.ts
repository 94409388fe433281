import { expect, test } from "vitest";
import { MemoryFileStore } from "../../../testing/memory-file-store.ts";
import { appendLogLine } from "./log-lines.ts";

test.each([
  ["a new file begins with its header", undefined, "# 记录\n\n> 说明\n- 新\n"],
  ["so does one that was emptied", " \n", "# 记录\n\n> 说明\n- 新\n"],
  ["what stands there stays", "# 记录\n- 旧\n\n", "# 记录\n- 旧\n- 新\n"],
])("a line for the log: %s", async (_, before, after) => {
  const fs = new MemoryFileStore(before === undefined ? {} : { "书/记录.md": before });
  expect(await appendLogLine({ fs, root: "书" }, "书/记录.md", "# 记录\n\n> 说明\n", "- 新")).toBe(after);
  expect(fs.text("书/记录.md")).toBe(after);
});

test("a log that can't be read is left alone", async () => {
  const fs = new MemoryFileStore({ "书/记录.md": "- 旧\n" });
  fs.beforeCall = () => {
    throw new Error("device busy");
  };
  await expect(appendLogLine({ fs, root: "书" }, "书/记录.md", "# 记录", "- 新")).rejects.toThrow("device busy");
  expect(fs.text("书/记录.md")).toBe("- 旧\n");
});
