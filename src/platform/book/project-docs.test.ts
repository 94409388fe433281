/*
 * Checks that a document's file and the loaded record change together or not at all. Apart from
 * the pure style-sample cases, the tests run the real loader and writers over an in-memory store
 * and compare what `project` shows with what the store holds. The last one repeats a save with
 * store faults, so its checks have to hold for saves that succeed and saves that fail.
 */
import { expect, test } from "vitest";
import { runWithFaults } from "../../../testing/fault-loop.ts";
import { MemoryFileStore } from "../../../testing/memory-file-store.ts";
import { cleanStyleSample, collectPersonaDocs, saveRecapEntry, writeProjectDoc } from "./project-docs.ts";
import { loadProject } from "./project-loader.ts";
import { updateTextFile } from "./text-files.ts";

test("a written document is current in the loaded book, and a failed write changes neither", async () => {
  const fs = new MemoryFileStore();
  const project = await loadProject(fs, "书");
  await writeProjectDoc(project, "foreshadowing", "## 伏笔：断剑\n- 状态：埋设\n");
  // The placeholder goes when `style` is read, not when it is written: `rawDocs.style` keeps all
  // three lines.
  await writeProjectDoc(project, "style", "# 样例\n（在此粘贴文风样例）\n他走了。");
  expect(project.foreshadow.map(({ title }) => title)).toEqual(["断剑"]);
  expect(project.rawDocs.foreshadowing).toBe(fs.text("书/foreshadowing.md"));
  expect(collectPersonaDocs(project).style).toBe("# 样例\n他走了。");
  expect(collectPersonaDocs(project, { includeStyle: false }).style).toBe("");

  fs.beforeCall = () => {
    throw new Error("存储已满");
  };
  // The record takes the text over only after the file write has resolved, so the one parsed entry
  // stays.
  await expect(writeProjectDoc(project, "foreshadowing", "")).rejects.toThrow("存储已满");
  expect(project.foreshadow).toHaveLength(1);
});

test("a document written during another change of its file is not undone by it", async () => {
  const fs = new MemoryFileStore({ "书/outline.md": "# 旧名\n" });
  const project = await loadProject(fs, "书");
  await Promise.all([
    updateTextFile(fs, "书/outline.md", (text) => text.replace("旧名", "新名")),
    writeProjectDoc(project, "outline", "# 旧名\n\n## 第一卷\n"),
  ]);
  // The old name shows that the full text landed last, and not a rename of what the file held
  // before.
  expect(fs.text("书/outline.md")).toBe("# 旧名\n\n## 第一卷\n");
});

// In the first row no line is prose, so nothing is left. In the second one prose line saves the
// note above it, and the wide space stays because only the ends of the joined text are trimmed.
test.each([
  ["# 文风\n\n（在此粘贴文风样例）\n> 说明", ""],
  ["> 说明\r\n　他走了。\r\n", "> 说明\n　他走了。"],
])("style sample of %j", (text, sample) => expect(cleanStyleSample(text)).toBe(sample));

test("a new recap joins the old ones and the author's notes, whatever read or write fails on the way", async () => {
  const recap = { index: 2, title: "雨夜", summary: "林青丢了密信。", weight: 3 };
  await runWithFaults(
    { "书/recap.md": "# 前情提要\n\n> 三星只给转折。\n\n## 第1章 开端 ★★\n\n林青进城。\n" },
    async (fs) => {
      // The fault belongs to saving: this book was loaded before it.
      const project = await loadProject(new MemoryFileStore(fs.snapshot()), "书");
      await saveRecapEntry({ ...project, fs }, recap);
    },
    ({ store, result }) => {
      expect(store.text("书/recap.md")).toMatch(/三星只给转折。\n\n## 第1章 开端 ★★\n\n林青进城。/);
      // The summary must be in the file exactly when the save reported success.
      expect(store.text("书/recap.md")?.includes("林青丢了密信。")).toBe(result.ok);
    },
  );
});
