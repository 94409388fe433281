/** What every file store must do. Each store's own test runs this table against it. */
import { expect, test } from "vitest";
import type { FileStore, TextFile } from "../src/platform/file-store.ts";

/** `createEmpty` gives a store without any file or folder. */
export function testFileStoreContract(createEmpty: () => Promise<FileStore>): void {
  const names = async (store: FileStore, path: string) =>
    (await store.readDir(path)).map(({ name, isDirectory }) => (isDirectory ? `${name}/` : name));

  test("a written text comes back as it was, and replaces the one before", async () => {
    const store = await createEmpty();
    for (const text of ["第一稿\r\n𠮷\t末尾空行\n\n", "\ufeff短", ""]) {
      await store.writeFile("书/chapters/001-开端.md", text);
      expect(await store.readFile("/书/chapters/001-开端.md/")).toBe(text);
    }
  });

  test("writing a file makes its folders, and listings tell files from folders", async () => {
    const store = await createEmpty();
    expect(await names(store, "")).toEqual([]);
    await store.writeFile("a/b/c.md", "文");
    await store.writeFile("a/b.md", "文");
    await store.mkdir("a/空/里");
    await store.mkdir("a/空");
    expect(await names(store, "")).toEqual(["a/"]);
    expect(await names(store, "a")).toEqual(["空/", "b/", "b.md"]);
    expect(await names(store, "a/空")).toEqual(["里/"]);
    const there = await Promise.all(["a", "a/b", "a/b/c.md", "a/空/里", "a/c", "b"].map((path) => store.exists(path)));
    expect(there).toEqual([true, true, true, true, false, false]);
  });

  test("names asked for by their beginnings are there, whatever else comes along", async () => {
    const store = await createEmpty();
    for (const name of ["007-甲.md", "0007-乙.md", "1007-丙.md", "7-丁/里.md", "8.md"])
      await store.writeFile(`书/${name}`, "文");
    const found = await store.readDir("书", ["0", "7-"]);
    expect(found.map(({ name }) => name)).toEqual(expect.arrayContaining(["0007-乙.md", "007-甲.md", "7-丁"]));
    expect(new Set(found.map(({ name }) => name)).size).toBe(found.length);
    await expect(store.readDir("本", ["0"])).rejects.toThrow("目录不存在：本");
  });

  test("what is not there is named as the caller named it", async () => {
    const store = await createEmpty();
    await store.writeFile("a.md", "文");
    await expect(store.readFile("书/缺.md")).rejects.toThrow("文件不存在：书/缺.md");
    await expect(store.readDir("书")).rejects.toThrow("目录不存在：书");
    await expect(store.readDir("a.md")).rejects.toThrow("目录不存在：a.md");
    await expect(store.move("书", "本")).rejects.toThrow("路径不存在：书");
    await store.delete("书");
    expect(await names(store, "")).toEqual(["a.md"]);
  });

  test("a path that climbs is refused, and so is a text in the root's place", async () => {
    const store = await createEmpty();
    await expect(store.writeFile("/", "文")).rejects.toThrow("非法路径：/");
    await expect(store.readFile("书/../a.md")).rejects.toThrow("非法路径：书/../a.md");
    await expect(store.writeFile("../a.md", "文")).rejects.toThrow("非法路径：../a.md");
    await expect(store.mkdir("..")).rejects.toThrow("非法路径：..");
  });

  test("deleting a folder takes what lies in it, not what begins with its name", async () => {
    const store = await createEmpty();
    for (const path of ["书/a.md", "书/b/c.md", "书-2/a.md", "书签/a.md", "书0.md"]) await store.writeFile(path, "文");
    await store.delete("书");
    expect(await names(store, "")).toEqual(expect.arrayContaining(["书-2/", "书签/", "书0.md"]));
    expect(await store.exists("书/b/c.md")).toBe(false);
    await store.delete("");
    expect(await names(store, "")).toEqual([]);
  });

  test("moving a file makes the target's folders and replaces a file there", async () => {
    const store = await createEmpty();
    await store.writeFile("a.md", "新");
    await store.writeFile("书/trash/a.md", "旧");
    await store.move("a.md", "a.md");
    await store.move("", "b");
    expect(await store.readFile("a.md")).toBe("新");
    await store.move("a.md", "书/trash/a.md");
    await store.move("书/trash/a.md", "书/新/b.md");
    expect(await store.readFile("书/新/b.md")).toBe("新");
    expect(await names(store, "书/trash")).toEqual([]);
    expect(await store.exists("a.md")).toBe(false);
  });

  test("moving a folder takes everything in it", async () => {
    const store = await createEmpty();
    await store.writeFile("a/b/c.md", "文");
    await store.writeFile("ab.md", "邻居");
    await store.mkdir("a/空");
    await store.writeFile("新/处/旧.md", "旧");
    await store.move("a", "新/处");
    expect(await names(store, "")).toEqual(expect.arrayContaining(["ab.md", "新/"]));
    expect(await store.exists("a")).toBe(false);
    expect(await names(store, "新/处")).toEqual(["空/", "b/"]);
    expect(await store.readFile("新/处/b/c.md")).toBe("文");
  });

  test("no move loses what it moves", async () => {
    const store = await createEmpty();
    await store.writeFile("a/b/c.md", "文");
    await store.writeFile("d.md", "文");
    for (const [from, to] of [
      ["a", ""],
      ["d.md", ""],
      ["a", "a/b/e"],
      ["a/b", "a"],
      ["a/b/c.md", "a/b"],
      ["a", "A/b"],
    ] as const)
      await expect(store.move(from, to)).rejects.toThrow(`非法路径：${to}`);
    await store.mkdir("f/g");
    await expect(store.move("d.md", "f")).rejects.toThrow("非法路径：f");
    expect(await names(store, "f")).toEqual(["g/"]);
    await store.delete("f");
    // Some storage takes both names for one file.
    await store.move("d.md", "D.md");
    await store.move("a", "A");
    expect(await store.readFile("D.md")).toBe("文");
    expect(await store.readFile("A/b/c.md")).toBe("文");
    expect((await names(store, "")).sort()).toEqual(["A/", "D.md"]);
  });

  test("writes, deletions and moves of one path take effect in the order of the calls", async () => {
    const store = await createEmpty();
    const texts = Array.from({ length: 20 }, (_, index) => `第${index}稿`);
    await Promise.all(texts.map((text) => store.writeFile("novel.json", text)));
    expect(await store.readFile("novel.json")).toBe("第19稿");
    await Promise.all([store.delete("novel.json"), store.writeFile("novel.json", "后来")]);
    expect(await store.readFile("novel.json")).toBe("后来");
  });

  test("the shortcuts agree with the plain operations", async () => {
    const store = await createEmpty();
    for (const path of ["史/b/2.md", "史/b/1.md", "史/a/1.md", "史/a/深/1.md", "史/x.md"]) {
      await store.writeFile(path, path);
    }
    await store.mkdir("史/空");
    if (store.readTextMany) {
      expect(await store.readTextMany([])).toEqual([]);
      expect(await store.readTextMany(["史/x.md", "史/缺.md", "史/a/1.md"])).toEqual([
        "史/x.md",
        undefined,
        "史/a/1.md",
      ]);
    }
    if (store.moveFiles) {
      await store.moveFiles([
        { from: "史/b/1.md", to: "史/新/1.md" },
        { from: "史/b/2.md", to: "史/b/3.md" },
      ]);
      const move = { from: "史/新/1.md", to: "史/b/1.md" };
      for (const [other, failure] of [
        [{ from: "史/b/3.md", to: "史/x.md" }, "「史/x.md」已存在"],
        [{ from: "史/b/3.md", to: "史/空" }, "「史/空」已存在"],
        [{ from: "史/缺.md", to: "史/y.md" }, "路径不存在：史/缺.md"],
      ] as const)
        await expect(store.moveFiles([move, other])).rejects.toThrow(failure);
      await store.moveFiles([move, { from: "史/b/3.md", to: "史/b/2.md" }]);
      expect(await store.readFile("史/b/2.md")).toBe("史/b/2.md");
      await store.delete("史/新");
    }
    if (store.readNextBelow) {
      await store.writeFile("史-2/x.md", "邻居");
      const files: TextFile[] = [];
      for (let found = -1; found < files.length; ) {
        found = files.length;
        files.push(...(await store.readNextBelow("史", files.at(-1)?.path)));
      }
      const expected = ["史/a/1.md", "史/a/深/1.md", "史/b/1.md", "史/b/2.md", "史/x.md"];
      expect(files.sort((a, b) => (a.path < b.path ? -1 : 1))).toEqual(expected.map((path) => ({ path, text: path })));
    }
    if (store.listNames)
      expect(await store.listNames("史")).toEqual((await store.readDir("史")).map(({ name }) => name));
    if (store.listTree) {
      const tree = await store.listTree("史");
      expect(tree).toEqual(
        new Map([
          ["a", ["1.md", "深"]],
          ["b", ["1.md", "2.md"]],
          ["空", []],
        ]),
      );
    }
  });
}
