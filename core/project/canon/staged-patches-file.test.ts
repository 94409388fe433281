import { expect, test } from "vitest";
import { updateTextFile } from "../../../src/platform/book/text-files.ts";
import { bookFiles, openTestBook, ROOT } from "../../../testing/written-book.ts";
import { canonPatchStagePath, pendingCanonPatches, stageCanonPatch } from "./staged-patches-file.ts";

const FILE = "materials/设定补丁-暂存.md";
const sections = { people: ["苏瑶：位置 雁门关"], entities: [], timeline: [], foreshadow: [] };
const nothing = { ...sections, people: [] };

test("stages one block for each chapter, and counts as pending what was not merged yet", async () => {
  const { context, project, read } = await openTestBook(bookFiles());
  const stage = (index: number, change = {}) =>
    stageCanonPatch(context, project, { index, title: "开端", sections, manualText: "", ...change });
  expect(await stage(2, { sections: nothing, manualText: " " })).toBe(false);
  expect(read(FILE)).toBeUndefined();

  await Promise.all([stage(3), stage(1), stage(2)]);
  await stage(4, { sections: nothing, manualText: "没有格式的一段话" });
  project.meta.canonPatchThrough = 1;
  const pending = await pendingCanonPatches(project);
  expect(pending.blocks.map(({ chapter }) => chapter)).toEqual([2, 3]);
  expect(pending).toMatchObject({ maxChapter: 3, manual: 1 });
});

test("a chapter that brings nothing new takes away what its earlier version had, but none of the author's words", async () => {
  const { context, project, read } = await openTestBook(bookFiles());
  const stage = (index: number, change = {}) =>
    stageCanonPatch(context, project, { index, title: "开端", sections, manualText: "", ...change });
  await stage(3);
  await stage(4, { sections: nothing, manualText: "苏瑶受了伤" });
  await updateTextFile(project.fs, canonPatchStagePath(project), (text) => text.replace("### 人物", "问编辑。\n$&"));
  expect(await stage(3, { sections: nothing })).toBe(false);
  expect(await stage(4, { sections: nothing })).toBe(false);
  expect(await pendingCanonPatches(project)).toEqual({ blocks: [], maxChapter: 0, manual: 0 });
  expect(read(FILE)).toMatch(/\n\n## 备注：第3章 开端\n问编辑。\n$/);
});

test("a file that can't be read just now is not written over", async () => {
  const { context, project, store, notices, read } = await openTestBook(bookFiles({ [FILE]: "作者的字" }));
  store.beforeCall = ({ operation, path }) => {
    if (operation === "readFile" && path === `${ROOT}/${FILE}`) throw new Error("设备忙");
  };
  expect(await stageCanonPatch(context, project, { index: 3, title: "", sections, manualText: "" })).toBe(false);
  expect(read(FILE)).toBe("作者的字");
  expect(notices).toEqual([{ level: "warn", text: "第3章的设定补丁没能写进暂存文件（设备忙），本章补丁已丢弃。" }]);
});
