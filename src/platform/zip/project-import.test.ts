/*
 * Packs books with `streamProjectBackup` or `buildZip`, imports them into a store in memory and
 * mostly compares the whole content of that store, so a file too many fails a test just as a
 * missing one does. `importFiles` serves the cases where only the outcome counts. Where timing or
 * failure matters, the tests hook into `beforeCall` or the callbacks of backup and import, to
 * delay, stop or break the work at a chosen moment.
 */
import { expect, test } from "vitest";
import type { StructureOp } from "../../../core/project/outline/structure-ops.ts";
import { applyStructureOp } from "../../../core/project/restructure/structure-commands.ts";
import { utf8Length } from "../../../core/text/word-count.ts";
import { runWithFaults } from "../../../testing/fault-loop.ts";
import { MemoryFileStore } from "../../../testing/memory-file-store.ts";
import { BOOK as BOOK_OF_THREE, bookFiles, openTestBook, ROOT } from "../../../testing/written-book.ts";
import { buildZip } from "../../../testing/zip-builder.ts";
import { zipBytes } from "../../../testing/zip-files.ts";
import { loadProject } from "../book/project-loader.ts";
import { streamProjectBackup } from "./project-backup.ts";
import { importProjectZip } from "./project-import.ts";

/**
 * Texts that a careless round trip would change: an empty file, a character that takes two UTF-16
 * units, and a CRLF line end.
 */
const BOOK = {
  "novel.json": '{"title":"书"}\n',
  "chapters/001-开端.md": "雨夜来客。",
  "chapters/trash/001-旧.md": "",
  ".novel/chapter-history/ab12cd34/1.md": "𠮷",
  "materials/词表.md": "一\r\n二",
};

function below(folder: string, files: Readonly<Record<string, string>>): Record<string, string> {
  return Object.fromEntries(Object.entries(files).map(([path, text]) => [`${folder}/${path}`, text]));
}

async function backUp(store: MemoryFileStore, root: string): Promise<Uint8Array<ArrayBuffer>> {
  const chunks: Blob[] = [];
  // The Blob copies the bytes before the sink answers. Keeping the arrays themselves would not do,
  // since the writer reuses their memory for later pieces.
  await streamProjectBackup(store, root, async (more) => void chunks.push(new Blob([...more])));
  return new Uint8Array(await new Blob(chunks).arrayBuffer());
}

/** Imports beside another book; answers what was written to "新". */
async function importFiles(zip: Uint8Array<ArrayBuffer>) {
  const store = new MemoryFileStore({ "旧书/novel.json": "{}" });
  // A failure becomes its message, so `result` is either the import's answer or a string to
  // compare.
  const result = await importProjectZip(store, zipBytes(zip), "新").catch((error: Error) => error.message);
  const { "旧书/novel.json": _other, ...files } = store.snapshot();
  return { result, files };
}

test("a backup brings back every file of the book, and nothing of its neighbours", async () => {
  // Both neighbours begin with the book's own name, so a listing by bare prefix, without the
  // slash, would pack them too.
  const store = new MemoryFileStore({ ...below("书", BOOK), "书-2/novel.json": "{}", "书签.md": "文" });
  const { result, files } = await importFiles(await backUp(store, "书"));
  expect(result).toEqual({ files: 5, notes: [] });
  expect(files).toEqual(below("新", BOOK));
});

test("a backup made while chapters move and versions expire holds every text once", async () => {
  const versions = [1, 2, 3, 4, 5, 6, 7].map(
    (n) => `.novel/chapter-history/aaaaaaaa/170000000000${n}-0123456789abcdef-save-2.md`,
  );
  // With one title for all three chapters, their file names differ by number alone. A chapter that
  // moves up then takes the very path its neighbour had, where a backup could read one text twice
  // and miss another.
  const { context, store, project } = await openTestBook(
    bookFiles({
      // Read before the chapters, so that these come in two portions.
      ...Object.fromEntries(versions.map((path) => [path, "初稿"])),
      "outline.md": BOOK_OF_THREE["outline.md"].replace(/开端|追兵|翻墙/g, "夜"),
    }),
    "继续",
    "继续",
  );
  const rearrange = (op: StructureOp) => applyStructureOp(context, project, op);
  await rearrange({ kind: "ensureIds" });
  let insertion: Promise<unknown> | undefined;
  const chunks: Blob[] = [];
  await streamProjectBackup(store, ROOT, async (more) => {
    chunks.push(new Blob([...more]));
    // Started once, at the first piece, and not awaited here: the backup waits for the sink, so if
    // the insertion waits for the backup, neither would ever go on.
    insertion ??= rearrange({ kind: "insert", volumeIndex: 0, beforeId: "aaaaaaaa", title: "夜" });
    // A version that vanishes during the backup is left out; `readFiles` ends the backup only for
    // files that aren't transient.
    await store.delete(`${ROOT}/${versions[0]}`);
    await new Promise((resolve) => setTimeout(resolve, 5));
  });
  await insertion;
  const { files } = await importFiles(new Uint8Array(await new Blob(chunks).arrayBuffer()));
  const chapters = Object.entries(files).filter(([path]) => path.startsWith("新/chapters/"));
  // The second line of each chapter is its body. Three bodies in the old order show that the
  // insertion left no trace in the zip.
  expect(chapters.map(([, text]) => text.split("\n")[1])).toEqual(["正文一", "正文二", "正文三"]);
});

test("a record of moves that comes with a zip is carried out once, and moves nothing that is written later", async () => {
  const move = (from: string, to: string) => ({ from: `chapters/${from}.md`, to: `chapters/${to}.md` });
  // The zip holds the first chapter at the `to` of its move, and settling brings it back to
  // `from`. At neither end of the second move is there a file until the author writes 003 after
  // the import; a record still in force when the project loads would move that one as well.
  const record = {
    clearing: [move("001-开端", "002-开端"), move("trash/003-雨夜", "003-雨夜")],
    placing: [],
    isPlacing: false,
    chapters: [],
    documents: [],
    cursors: { old: {}, now: {} },
  };
  const zip = buildZip([
    { name: "novel.json", data: "{}" },
    { name: "chapters/002-开端.md", data: "雨夜来客。" },
    { name: ".novel/structure-unfinished.json", data: JSON.stringify(record) },
  ]);
  const fs = new MemoryFileStore();
  await importProjectZip(fs, zipBytes(zip), "新");
  await fs.writeFile("新/chapters/003-雨夜.md", "作者后来写的。");
  await loadProject(fs, "新");
  const chapters = { "chapters/001-开端.md": "雨夜来客。", "chapters/003-雨夜.md": "作者后来写的。" };
  expect(fs.snapshot()).toEqual(below("新", { "novel.json": "{}", ...chapters }));
});

test("a record with more moves than the book has files is no record", async () => {
  // Seven moves against the three files of the zip. The chapter stays at 002, so none was carried
  // out, and yet the record is gone.
  const moves = Array.from({ length: 7 }, () => ({ from: "chapters/001-开端.md", to: "chapters/002-开端.md" }));
  const record = { clearing: moves, placing: [], chapters: [], documents: [], cursors: { old: {}, now: {} } };
  const zip = buildZip([
    { name: "novel.json", data: "{}" },
    { name: "chapters/002-开端.md", data: "雨夜来客。" },
    { name: ".novel/structure-unfinished.json", data: JSON.stringify(record) },
  ]);
  const { files } = await importFiles(zip);
  expect(files).toEqual(below("新", { "novel.json": "{}", "chapters/002-开端.md": "雨夜来客。" }));
});

test("a backup that can't read a file says so instead of leaving it out", async () => {
  await runWithFaults(
    below("书", BOOK),
    (store) => backUp(store, "书"),
    async ({ fault, result }) => {
      // A backup may succeed in spite of a fault, but then it has to be whole; it may fail only if
      // there was a fault.
      if (result.ok) expect((await importFiles(result.value)).files).toEqual(below("新", BOOK));
      else expect(fault).toBeDefined();
    },
  );
});

test("a backup from which a chapter vanished while it was packed is none", async () => {
  const store = new MemoryFileStore(below("书", BOOK), { basic: true });
  // The folder still lists the chapter and only reading it fails, as when it is deleted between
  // the two.
  store.beforeCall = ({ operation, path }) => {
    if (operation === "readFile" && path === "书/chapters/001-开端.md") throw new Error(`文件不存在：${path}`);
  };
  await expect(backUp(store, "书")).rejects.toThrow("文件不存在：书/chapters/001-开端.md");
});

/** A folder packed on a computer by an ordinary program, with the extra files that some systems add. */
const ORDINARY_ZIP = [
  "UEsDBAoAAAAAAJATIV4AAAAAAAAAAAAAAAAHAAAATXlCb29rL1BLAwQKAAIAAACQEyFeYX/UPRUAAAAVAAAAEQAAAE15Qm9vay9ub3ZlbC5qc2",
  "9ueyJ0aXRsZSI6IuaIkeeahOS5piJ9UEsDBAoAAAAAAJATIV4AAAAAAAAAAAAAAAAQAAAATXlCb29rL2NoYXB0ZXJzL1BLAwQUAAIACACQEyFe",
  "1TkPOBoAAADuAgAAHQAAAE15Qm9vay9jaGFwdGVycy8wMDEt5byA56uvLm1kezl7xdMlc57NXfp03aLHDU0vR7mj3OHLBQBQSwMECgAAAAAAkB",
  "MhXgAAAAAAAAAAAAAAAAkAAABfX01BQ09TWC9QSwMECgAAAAAAkBMhXgAAAAAAAAAAAAAAABAAAABfX01BQ09TWC9NeUJvb2svUEsDBAoAAgAA",
  "AJATIV6DFtyMAQAAAAEAAAAcAAAAX19NQUNPU1gvTXlCb29rLy5fbm92ZWwuanNvbnhQSwECHgMKAAAAAACQEyFeAAAAAAAAAAAAAAAABwAAAA",
  "AAAAAAABAA7UEAAAAATXlCb29rL1BLAQIeAwoAAgAAAJATIV5hf9Q9FQAAABUAAAARAAAAAAAAAAEAAACkgSUAAABNeUJvb2svbm92ZWwuanNv",
  "blBLAQIeAwoAAAAAAJATIV4AAAAAAAAAAAAAAAAQAAAAAAAAAAAAEADtQWkAAABNeUJvb2svY2hhcHRlcnMvUEsBAh4DFAACAAgAkBMhXtU5Dz",
  "gaAAAA7gIAAB0AAAAAAAAAAQAAAKSBlwAAAE15Qm9vay9jaGFwdGVycy8wMDEt5byA56uvLm1kUEsBAh4DCgAAAAAAkBMhXgAAAAAAAAAAAAAA",
  "AAkAAAAAAAAAAAAQAO1B7AAAAF9fTUFDT1NYL1BLAQIeAwoAAAAAAJATIV4AAAAAAAAAAAAAAAAQAAAAAAAAAAAAEADtQRMBAABfX01BQ09TWC",
  "9NeUJvb2svUEsBAh4DCgACAAAAkBMhXoMW3IwBAAAAAQAAABwAAAAAAAAAAQAAAKSBQQEAAF9fTUFDT1NYL015Qm9vay8uX25vdmVsLmpzb25Q",
  "SwUGAAAAAAcABwC8AQAAfAEAAAAA",
].join("");

test("a folder packed by an ordinary program is a book", async () => {
  const { result, files } = await importFiles(new Uint8Array(Buffer.from(ORDINARY_ZIP, "base64")));
  // Two, because entries for folders and those below `__MACOSX/` are skipped and not counted.
  expect(result).toEqual({ files: 2, notes: [] });
  expect(files).toEqual({ "新/novel.json": '{"title":"我的书"}', "新/chapters/001-开端.md": "雨夜来客。".repeat(50) });
});

const META = { name: "novel.json", data: "{}" };

// Some cases lie just past a limit: thirty folders and a file make 31 levels where 30 are allowed,
// the long name has 1005 characters where 1000 are, and 9,000,000 bytes exceed the 8,388,608 of a
// record. The messages quote the first 60 characters of a path, hence "a/" thirty times, or "a/"
// and 58 more. `Novel.json/a.md` is refused because names are compared without regard to case.
test.each([
  ["no book", [{ name: "a.md" }, { name: "a/b/novel.json" }], "zip 里找不到小说项目（缺少 novel.json）。"],
  [
    "two books",
    [{ name: "a/novel.json" }, { name: "b/novel.json" }],
    "zip 里有多个小说项目（多个 novel.json），请一次只导入一个。",
  ],
  ["a name that climbs out", [META, { name: "../evil.md" }], "zip 含不安全路径（../evil.md），已中止导入。"],
  [
    "the same with other separators",
    [META, { name: "a\\..\\..\\evil.md" }],
    "zip 含不安全路径（a\\..\\..\\evil.md），已中止导入。",
  ],
  ["a name from the root", [META, { name: "/etc/evil.md" }], "zip 含不安全路径（/etc/evil.md），已中止导入。"],
  [
    "a file below the book's record",
    [META, { name: "Novel.json/a.md" }],
    "zip 含不安全路径（Novel.json/a.md），已中止导入。",
  ],
  [
    "folders without end",
    [META, { name: `${"a/".repeat(30)}a.md` }],
    `zip 里有的路径太长或层级太深（${"a/".repeat(30)}…），已中止导入。请缩短名称后重新打包。`,
  ],
  [
    "a name without end",
    [META, { name: `a/${"长".repeat(1000)}.md` }],
    `zip 里有的路径太长或层级太深（a/${"长".repeat(58)}…），已中止导入。请缩短名称后重新打包。`,
  ],
  [
    "a record that would hang the shelf",
    [{ ...META, data: " ".repeat(9_000_000), deflate: true }],
    "zip 解压后过大（条目 novel.json），无法读取。请删去过大的文件后重新打包。",
  ],
  [
    "one damaged file",
    [META, { name: "a.md", data: "文", claims: { crc: 1 } }],
    "zip 条目 a.md 校验失败（文件可能已损坏）。",
  ],
])("refused, and nothing is written: %s", async (_, entries, message) => {
  expect(await importFiles(buildZip(entries))).toEqual({ result: message, files: {} });
});

test("names are made fit for every device, and no two files end on one", async () => {
  // 303 bytes in UTF-8, at three for each of the hundred characters.
  const long = `${"长".repeat(100)}.md`;
  // Names that needed no cleaning are placed first: `是谁.md` keeps its name though `是谁?.md` comes
  // before it, and the two cleaned ones get -2 and -3. `x` must yield because another entry needs
  // a folder of that name. Nothing is left of `???`, so its file is dropped, and 13 entries make
  // 12 files.
  const names = [
    "Novel.json",
    "materials/是谁?.md",
    "materials/是谁.md",
    "materials/是谁*.md",
    "materials/NPC.md",
    "materials/npc.md",
    "chapters/CON.md",
    "./a:b.md",
    "x//尾. .md ",
    "???/丢.md",
    "x",
    long,
  ];
  // Each file contains its own original name, which shows where it ended up. `META` comes last and
  // still gets `novel.json`, ahead of `Novel.json`.
  const { result, files } = await importFiles(buildZip([...names.map((name) => ({ name, data: name })), META]));
  const [short = ""] = Object.keys(files).filter((path) => path.includes("长"));
  expect(utf8Length(short)).toBeLessThan(250);
  expect(files).toEqual({
    "新/novel.json": "{}",
    "新/Novel-2.json": "Novel.json",
    "新/materials/是谁.md": "materials/是谁.md",
    "新/materials/是谁-2.md": "materials/是谁?.md",
    "新/materials/是谁-3.md": "materials/是谁*.md",
    "新/materials/NPC.md": "materials/NPC.md",
    "新/materials/npc-2.md": "materials/npc.md",
    "新/chapters/_CON.md": "chapters/CON.md",
    "新/ab.md": "./a:b.md",
    "新/x/尾. .md": "x//尾. .md ",
    "新/x-2": "x",
    [short]: long,
  });
  expect(result).toMatchObject({
    files: 12,
    notes: expect.arrayContaining([
      "是谁?.md → 是谁-2.md（重名）",
      "CON.md → _CON.md（Windows 保留名）",
      "a:b.md → ab.md（条目名含非法字符/尾部点空格）",
    ]),
  });
});

test("of two entries with one name the later counts", async () => {
  const { result, files } = await importFiles(
    buildZip([META, { name: "a.md", data: "旧" }, { name: "a.md", data: "新" }]),
  );
  expect([result, files["新/a.md"]]).toEqual([{ files: 2, notes: [] }, "新"]);
});

test("a folder becomes a book only when all of it is there", async () => {
  const store = new MemoryFileStore({}, { basic: true });
  const files = Object.entries(BOOK).map(([name, data]) => ({ name, data }));
  // The delay holds back the other files, so a `novel.json` written alongside them would find
  // fewer than four in the store.
  store.beforeCall = async ({ path }) => {
    if (path === "新/novel.json") expect(Object.keys(store.snapshot())).toHaveLength(files.length - 1);
    else await new Promise((resolve) => setTimeout(resolve, 5));
  };
  await importProjectZip(store, zipBytes(buildZip(files)), "新");
});

test("an import that the author stops leaves nothing", async () => {
  const store = new MemoryFileStore();
  const zip = buildZip([META, ...Array.from({ length: 600 }, (_, at) => ({ name: `chapters/${at}.md`, data: "文" }))]);
  const told: string[] = [];
  const stopped = importProjectZip(store, zipBytes(zip), "书", (files, ofAll) => {
    told.push(`${files}/${ofAll}`);
    if (files > 0) throw new Error("停");
  });
  await expect(stopped).rejects.toThrow("停");
  // The first call comes while the first portion is being written, the second once its 512 files
  // are stored. By then the last 88 are on their way too, and the import waits for them before it
  // deletes the folder.
  expect(told).toEqual(["0/601", "512/601"]);
  expect(store.snapshot()).toEqual({});
});

test("many small files are written at once, but only few large ones", async () => {
  const store = new MemoryFileStore();
  const sizes = [...Array<number>(40).fill(10), 3 * 2 ** 20, 3 * 2 ** 20, 9 * 2 ** 20];
  const files = sizes.map((size, at) => ({ name: `${at}.md`, data: new Uint8Array(size), deflate: true }));
  await importProjectZip(store, zipBytes(buildZip([META, ...files])), "新");
  // The forty small files and the first of 3 MiB stay below the 4 MiB of a portion; the next 3 MiB
  // would exceed it and go alone. The file of 9 MiB is larger than a portion and still gets one,
  // since an empty portion takes any file. The last call is `novel.json`.
  expect(store.calls.map(({ path }) => path.split(", ").length)).toEqual([41, 1, 1, 1]);
});

test.each([
  ["file by file", true],
  ["in groups", false],
])("an import that fails halfway leaves no half book (%s)", async (_, basic) => {
  const zip = buildZip(Object.entries(BOOK).map(([name, data]) => ({ name, data })));
  await runWithFaults(
    { "旧书/novel.json": "{}" },
    (store) => {
      // The hook that is already there brings the fault, so the delay wraps it instead of
      // replacing it.
      const fail = store.beforeCall;
      store.beforeCall = async (call) => {
        // Writes that start later take longer: none may land after the clean-up.
        await new Promise((resolve) => setTimeout(resolve, call.number));
        await fail?.(call);
      };
      return importProjectZip(store, zipBytes(zip), "新");
    },
    async ({ fault, store, result }) => {
      // Leaves time for a write that outlived the import to show up in the store.
      await new Promise((resolve) => setTimeout(resolve, 10));
      expect(result.ok).toBe(fault === undefined);
      // A fault that comes once leaves the clean-up working, so nothing may remain. Otherwise
      // deleting may fail as well, and all that is asked is that no `novel.json` makes the rest a
      // book.
      if (fault?.kind === "once") expect(store.snapshot()).toEqual({ "旧书/novel.json": "{}" });
      if (fault) expect(store.text("新/novel.json")).toBeUndefined();
    },
    { basic },
  );
});
