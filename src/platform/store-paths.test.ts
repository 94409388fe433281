import { expect, test } from "vitest";
import { utf8Length } from "../../core/text/word-count.ts";
import {
  baseName,
  chapterFileName,
  chapterIndexFromFileName,
  childPath,
  joinPath,
  pathKey,
  sanitizeFolderName,
  uniquePath,
} from "./store-paths.ts";

test.each([
  [["书", "chapters", "", "./001-a.md"], "书/chapters/001-a.md"],
  [["a", "\\", "b", "../c"], "a/c"],
  [["..", "x"], "x"],
  [["/", "/"], ""],
])("joining %j", (parts, path) => expect(joinPath(...parts)).toBe(path));

test("a single name can't point anywhere else", () => {
  expect(childPath("global-materials", "词表.md")).toBe("global-materials/词表.md");
  for (const name of ["", ".", "..", "a/b", "..\\b", "/"]) {
    expect(() => childPath("global-materials", name)).toThrow(`非法路径：${name}`);
  }
});

test.each([
  [7, " 雨夜 来客 ", "007-雨夜来客.md"],
  [12, "a/b:c", "012-abc.md"],
  [3, "??", "003-未命名.md"],
  [5, "雨\u0007夜\u007f", "005-雨夜.md"],
  [1234, "x", "1234-x.md"],
])("chapter %i titled %j is the file %s, and back", (index, title, name) => {
  expect(chapterFileName(index, title)).toBe(name);
  expect(chapterIndexFromFileName(name)).toBe(index);
});

test.each([
  ["12-a.md", undefined],
  ["012-a.txt", undefined],
  ["012-.md", undefined],
  ["x012-a.md", undefined],
  ["0001-x.md", 1],
])("the file %s is chapter %s", (name, index) => expect(chapterIndexFromFileName(name)).toBe(index));

test.each([
  ["  ..我的书..  ", "我的书"],
  ["a/b?c", "abc"],
  ["...", "未命名项目"],
  ["\u3000.书", "书"],
  ["书\u0007\n", "书"],
])("the folder for %j is %s", (title, folder) => expect(sanitizeFolderName(title)).toBe(folder));

test.each([
  ["书/NPC.md", "书/npc.md", true],
  ["书/Rene\u0301.md", "书/Ren\u00e9.md", true],
  ["书/a.md", "书/b.md", false],
])("%s and %s are one file for some device: %s", (a, b, same) => expect(pathKey(a) === pathKey(b)).toBe(same));

test("a long title makes a name that the phone can store, without half a character", () => {
  const title = "𠮷野家".repeat(60);
  const chapter = chapterFileName(12, title);
  const folder = sanitizeFolderName(title);
  expect([utf8Length(chapter) <= 240, utf8Length(folder) <= 200]).toEqual([true, true]);
  expect(utf8Length(chapterFileName(12, title, "k3x9m2ab"))).toBeLessThanOrEqual(240);
  expect(chapter.endsWith(".md")).toBe(true);
  expect([chapter, folder].map((name) => Buffer.from(name).toString())).toEqual([chapter, folder]);
});

test("a new book goes where nothing is", async () => {
  const there = new Set(["书", "书-2"]);
  const fs = { exists: async (path: string) => there.has(path) };
  expect(await uniquePath(fs, "书")).toBe("书-3");
  expect(await uniquePath(fs, "新")).toBe("新");
});

test("the base name of a path", () => {
  expect([baseName("书/chapters/001-a.md"), baseName("novel.json")]).toEqual(["001-a.md", "novel.json"]);
});
