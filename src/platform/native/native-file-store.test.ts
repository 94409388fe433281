/*
 * Tests the file store on a simulated phone whose storage can replace files or refuse to, ignore
 * case, lock files and break off at a chosen call. The shared contract runs first on three kinds
 * of storage. Then `withMishaps` interrupts an operation at one device call after the other and
 * lets a freshly launched app look at what is left. The remaining tests count device calls and
 * check that errors, odd paths and leftovers of a save are never taken for a missing file or a
 * free place.
 */
import { expect, test } from "vitest";
import { testFileStoreContract } from "../../../testing/file-store-contract.ts";
import { SimulatedPhone } from "../../../testing/simulated-device.ts";
import { chapterFileName, uniquePath } from "../store-paths.ts";
import type { BatchTextReader } from "./device.ts";
import { NativeFileStore } from "./native-file-store.ts";

/**
 * Paths are given as the store sees them, while snapshots show them with `quillery/` in front. The
 * phone grants all files unless `settings` says otherwise.
 */
function phoneWith(files: Readonly<Record<string, string>> = {}, settings: Partial<SimulatedPhone> = {}) {
  const phone = Object.assign(new SimulatedPhone(), { access: "all files", ...settings });
  for (const [path, text] of Object.entries(files)) phone.copyIn(`quillery/${path}`, text);
  return phone;
}

/**
 * Launches the app anew; on a phone already in use this stands for a restart that finds the same
 * files.
 */
function openStore(phone: SimulatedPhone): NativeFileStore {
  return new NativeFileStore(phone.launch());
}

testFileStoreContract(async () => openStore(phoneWith()));
// Storage that never puts one file in the place of another, and reads that give bytes.
testFileStoreContract(async () => openStore(phoneWith({}, { replacesFiles: false, answersBlobs: true })));
testFileStoreContract(async () => openStore(phoneWith({}, { ignoresCase: true })));

/**
 * Runs the operation again and again: its first call of the device fails, then its second …, until one run passes
 * untouched; and each call likewise ends the app, before it or in the middle of it.
 */
async function withMishaps(
  files: Readonly<Record<string, string>>,
  settings: Partial<SimulatedPhone>,
  operation: (store: NativeFileStore) => Promise<unknown>,
  check: (afterwards: NativeFileStore, outcome: string) => Promise<void>,
): Promise<void> {
  // The first kind makes one call reject while the app lives on; the other two end the app, so the
  // store gets no chance to tidy up.
  const mishaps = {
    fails: () => {
      throw new Error("I/O error");
    },
    killed: (phone: SimulatedPhone) => phone.kill(),
    "killed halfway": (phone: SimulatedPhone) => phone.killHalfway(),
  };
  for (const [name, strike] of Object.entries(mishaps)) {
    // An operation of two calls takes three runs: calls 1 and 2 are struck, and in the third run
    // nothing is, which ends the loop after one check of the undisturbed result. Each run has a
    // new phone, so mishaps don't add up.
    for (let number = 1, struck = true; struck; number++) {
      struck = false;
      const phone = phoneWith(files, settings);
      const store = openStore(phone);
      let last = "";
      phone.beforeCall = (call) => {
        if (call.number !== number) return;
        struck = true;
        last = `${call.name} ${call.path}`;
        strike(phone);
      };
      // An app that was killed may leave its operation pending for good; `phone.ended` lets the
      // race finish all the same.
      const outcome = await Promise.race([
        operation(store).then(
          () => "done",
          () => "failed",
        ),
        phone.ended.then(() => "killed"),
      ]);
      // The check must run undisturbed, in a new launch on the same phone, as after a real
      // restart.
      phone.beforeCall = undefined;
      try {
        await check(openStore(phone), outcome);
      } catch (error) {
        // Without the number and name of the struck call, a failed check wouldn't tell which step
        // of the operation is to blame.
        throw new Error(`${name} at call ${number}, ${last}; ${outcome}: ${error}`, { cause: error });
      }
    }
  }
}

/**
 * Where a rename can't replace a file, a save needs more steps and has other moments at which it
 * can break off.
 */
const STORAGES = [
  ["storage that replaces files", { replacesFiles: true }],
  ["storage that refuses to", { replacesFiles: false }],
] as const;

test.each(STORAGES)(
  "a write that fails or dies anywhere leaves the old text or the new one, whole: %s",
  (_, settings) =>
    withMishaps(
      { "书/a.md": "旧稿".repeat(9) },
      settings,
      (store) => store.writeFile("书/a.md", "新稿".repeat(7)),
      async (store, outcome) => {
        // Leftovers of the save must not show up as files of their own.
        expect((await store.readDir("书")).map(({ name }) => name)).toEqual(["a.md"]);
        expect(await store.exists("书/a.md")).toBe(true);
        const [text] = await store.readTextMany(["书/a.md"]);
        // A failed or killed write may have done its work already, so both texts are allowed then.
        // They are 18 and 14 characters long: a cut or mixed text equals neither.
        expect(outcome === "done" ? ["新稿".repeat(7)] : ["旧稿".repeat(9), "新稿".repeat(7)]).toContain(text);
        expect(await store.readFile("书/a.md")).toBe(text);
        // Whatever the mishap left behind must not stand in the way of the next save, nor bring
        // the file back after a delete.
        await store.writeFile("书/a.md", "再稿");
        expect(await store.readFile("书/a.md")).toBe("再稿");
        await store.delete("书/a.md");
        expect(await store.exists("书/a.md")).toBe(false);
      },
    ),
);

test("a device that stumbles over one step after the other leaves no half a text", async () => {
  const device = phoneWith({ "书/a.md": "旧稿" }).launch();
  const { files } = device;
  let refusals = 2;
  let isBroken = false;
  const store = new NativeFileStore({
    ...device,
    files: {
      ...files,
      rename: async (request) => {
        // With `refusals` at 2, the first two renames throw and the third goes through.
        if (refusals-- > 0) throw new Error("I/O error");
        return files.rename(request);
      },
      writeFile: async (request) => {
        // Strikes once, at the first write to the file itself; names with an ending such as
        // `a.md~new` pass. One character lands in the file before the error, as in a write that
        // breaks off.
        if (isBroken || !request.path.endsWith("a.md")) return files.writeFile(request);
        isBroken = true;
        await files.writeFile({ ...request, data: request.data.slice(0, 1) });
        throw new Error("I/O error");
      },
    },
  });
  await expect(store.writeFile("书/a.md", "新稿")).rejects.toThrow("I/O error");
  // The save was reported as failed, but the whole new text must still be found, not the single
  // character in `a.md`.
  expect(await store.readFile("书/a.md")).toBe("新稿");
  expect((await store.readDir("书")).map(({ name }) => name)).toEqual(["a.md"]);
});

test.each(STORAGES)("a new file that never got whole is not there: %s", (_, settings) =>
  withMishaps(
    {},
    settings,
    (store) => store.writeFile("书/a.md", "新稿"),
    async (store, outcome) => {
      const text = await store.readFile("书/a.md").catch((error) => error.message);
      // Before the write is done, the file is either absent or whole; an empty or cut text would
      // fail here.
      expect(outcome === "done" ? ["新稿"] : ["文件不存在：书/a.md", "新稿"]).toContain(text);
    },
  ),
);

test.each(STORAGES)("a moved file is always at one of its places, whole: %s", (_, settings) =>
  withMishaps(
    { "a.md": "正文", "回收/a.md": "更早" },
    settings,
    (store) => store.move("a.md", "回收/a.md"),
    async (store) => {
      const texts = await store.readTextMany(["a.md", "回收/a.md"]);
      expect(texts).toContain("正文");
      // A missing file reads as `undefined`, so this also demands that the target, which held a
      // text before, is never empty.
      expect(["正文", "更早"]).toContain(texts[1]);
    },
  ),
);

test("a moved folder is always at one of its places, whole", () =>
  withMishaps(
    { "书/a.md": "甲", "书/b/c.md": "乙" },
    {},
    (store) => store.move("书", "新/书"),
    async (store) => {
      // If the old folder is still there it must hold both files, otherwise the new one must: a
      // book split over two places fails.
      const place = (await store.exists("书")) ? "书" : "新/书";
      expect(await store.readTextMany([`${place}/a.md`, `${place}/b/c.md`])).toEqual(["甲", "乙"]);
    },
  ));

test.each(STORAGES)("files that move together are always at one of their places, whole: %s", (_, settings) =>
  withMishaps(
    { "书/a.md": "甲", "书/b.md": "乙", "书/b.md~new": "更早", "书/c.md~new": "丙" },
    settings,
    (store) => store.moveFiles(["a", "b", "c"].map((name) => ({ from: `书/${name}.md`, to: `书/回收/${name}.md` }))),
    async (store, outcome) => {
      // `b.md~new` lies beside a whole `b.md` and must lose to it, while `c.md` exists only as
      // `c.md~new` and counts as the file.
      for (const [name, text] of Object.entries({ a: "甲", b: "乙", c: "丙" })) {
        const texts = await store.readTextMany([`书/${name}.md`, `书/回收/${name}.md`]);
        // With two places, the second pattern means that one holds the text and the other is
        // missing, so even a mishap leaves no file at both.
        expect(texts).toEqual(outcome === "done" ? [undefined, text] : expect.arrayContaining([text, undefined]));
      }
    },
  ),
);

test("no file that moves takes the place of one whose name the phone can't tell from its own", async () => {
  const phone = phoneWith({ "a.md": "甲", "b.md": "乙", "C.md": "丙" }, { ignoresCase: true });
  const store = openStore(phone);
  const before = phone.snapshot();
  await expect(store.moveFiles([{ from: "a.md", to: "c.md" }])).rejects.toThrow("「c.md」已存在");
  // Here the clash lies within the batch: `d.md` and `D.md` are both free, but on this phone they
  // are one place. The first file must not move either.
  const onOnePlace = ["a.md", "b.md"].map((from, at) => ({ from, to: ["d.md", "D.md"][at] ?? "" }));
  await expect(store.moveFiles(onOnePlace)).rejects.toThrow("「D.md」已存在");
  expect(phone.snapshot()).toEqual(before);
  // A file may still change the case of its own name, though the phone finds the target name
  // taken.
  await store.moveFiles([{ from: "C.md", to: "c.md" }]);
  expect(phone.snapshot()["quillery/c.md"]).toBe("丙");
});

test("the few names that are asked for spare the look at each file of a long folder", async () => {
  const names = Array.from({ length: 300 }, (_, at) => `${String(at + 1).padStart(3, "0")}-夜.md`);
  const phone = phoneWith(Object.fromEntries(names.map((name) => [`书/chapters/${name}`, "正文"])));
  const store = openStore(phone);
  // `0123-` matches nothing, because the names are padded to three digits.
  const [all, few] = [await store.readDir("书/chapters"), await store.readDir("书/chapters", ["123-", "0123-"])];
  expect(few).toEqual(all.filter(({ name }) => name === "123-夜.md"));
  // These are the calls of both listings together: a single file is looked at, not 300.
  expect(phone.calls.map(({ name }) => name)).toEqual(["files.readdir", "directories.list", "files.stat"]);
});

test("a save costs two calls of the device, a file that nobody sees yet one", async () => {
  const phone = phoneWith({ "书/chapters/001-开端.md": "旧" });
  const store = openStore(phone);
  await store.writeFile("书/chapters/001-开端.md", "新");
  // The text goes to another file first and is then renamed into place, so the old text stays
  // whole until the new one is.
  expect(phone.calls.map(({ name }) => name)).toEqual(["files.writeFile", "files.rename"]);
  await store.writeUnseenFile("新书/chapters/001-开端.md", "新");
  // The count includes the two calls of the save above, which leaves one for this file, its new
  // folder included.
  expect(phone.calls.length).toBe(3);
});

test("a book that the system has locked is neither gone nor a free place", async () => {
  const phone = phoneWith({ "雪夜/novel.json": "{}", "雪夜/outline.md": "大纲" });
  const store = openStore(phone);
  const before = phone.snapshot();
  // If a refusal were read as "not there", `uniquePath` would hand out the name of an existing
  // book and a template could replace its outline.
  phone.access = "nothing";
  const locked = /EACCES/;
  await expect(uniquePath(store, "雪夜")).rejects.toThrow(locked);
  await expect(store.delete("雪夜")).rejects.toThrow(locked);
  await expect(store.readDir("雪夜")).rejects.toThrow(locked);
  await expect(store.readDir("")).rejects.toThrow(locked);
  await expect(store.mkdir("雪夜")).rejects.toThrow(locked);
  await expect(store.move("雪夜", "b")).rejects.toThrow(locked);
  await expect(store.readFile("雪夜/outline.md")).rejects.toThrow(locked);
  await expect(store.writeFile("雪夜/outline.md", "模板")).rejects.toThrow(locked);
  expect(phone.snapshot()).toEqual(before);
});

test("a deleted file doesn't come back from what an interrupted save left beside it", async () => {
  // `a.md~new` left alone would count as `a.md` again, so the delete has to take both leftovers
  // along.
  const phone = phoneWith({ "书/a.md": "正文", "书/a.md~new": "更早", "书/a.md~tmp": "半" });
  const store = openStore(phone);
  await store.delete("书/a.md");
  expect(await store.exists("书/a.md")).toBe(false);
  expect(phone.snapshot()).toEqual({});
});

test("a file that the device can't reach just now is neither missing nor deleted", async () => {
  const phone = phoneWith({ "书/a.md": "正文" });
  const store = openStore(phone);
  phone.beforeCall = ({ name }) => {
    if (name === "files.stat") throw new Error("EIO: I/O error");
  };
  // An error in the look at a file must reach the caller: `exists` may not answer false, and
  // `move` may not take the target for free.
  for (const call of [
    store.exists("书/a.md"),
    store.delete("书/a.md"),
    store.move("b.md", "书/a.md"),
    uniquePath(store, "书"),
  ])
    await expect(call).rejects.toThrow("EIO");
  expect(phone.snapshot()).toEqual({ "quillery/书/a.md": "正文" });
});

test("a full phone says so in the author's words", async () => {
  const phone = phoneWith({ "雨夜/a.md": "旧稿" });
  const store = openStore(phone);
  phone.beforeCall = ({ name, path }) => {
    // The device's message names the path and an error code; the store must recognise the code and
    // put its own words in place.
    if (name === "files.writeFile") throw new Error(`${path}: write failed: ENOSPC (No space left on device)`);
  };
  await expect(store.writeFile("雨夜/a.md", "新稿")).rejects.toThrow("手机存储空间已满");
  expect(await store.readFile("雨夜/a.md")).toBe("旧稿");
});

test("a file of another installation keeps its text when this one may not write it", async () => {
  const phone = phoneWith({ "书/a.md": "旧稿" }, { access: "own files" });
  const store = openStore(phone);
  await expect(store.writeFile("书/a.md", "新稿")).rejects.toThrow(/Permission denied/);
  expect(phone.snapshot()["quillery/书/a.md"]).toBe("旧稿");
  phone.access = "all files";
  await store.writeFile("书/a.md", "新稿");
  // No leftover of the refused save may remain beside the file either.
  expect(phone.snapshot()).toEqual({ "quillery/书/a.md": "新稿" });
});

test("many texts come in few calls, in the order asked for", async () => {
  // Each file holds its own path as text, so a swapped or shifted answer shows at once.
  const paths = Array.from({ length: 200 }, (_, index) => `书/chapters/${index}.md`);
  const phone = phoneWith(Object.fromEntries(paths.map((path) => [path, path])));
  expect(await openStore(phone).readTextMany(paths)).toEqual(paths);
  expect(phone.calls.length).toBeLessThan(5);
});

test.each<[string, BatchTextReader["readTexts"]]>([
  ["fails", () => Promise.reject(new Error("out of memory"))],
  ["answers too little", async () => ({ texts: ["甲"], missing: [] })],
  ["answers nonsense", async () => ({}) as Awaited<ReturnType<BatchTextReader["readTexts"]>>],
])("texts are read one by one when the batch %s", async (_, readTexts) => {
  const device = phoneWith({ "a.md": "甲", "b.md": "乙" }).launch();
  const store = new NativeFileStore({ ...device, texts: { readTexts } });
  // One text for several paths can't be matched to them: taken as it came, `甲` would land on
  // `b.md`. A missing file and a climbing path give `undefined` in their place.
  expect(await store.readTextMany(["b.md", "缺.md", "../a.md", "a.md"])).toEqual(["乙", undefined, undefined, "甲"]);
});

test("a path that climbs leads nowhere", async () => {
  const phone = phoneWith({ "a.md": "文" });
  const store = openStore(phone);
  expect(await store.exists("../quillery/a.md")).toBe(false);
  await store.delete("..");
  await expect(store.readDir("..")).rejects.toThrow("目录不存在：..");
  await expect(store.move("../quillery/a.md", "b.md")).rejects.toThrow("路径不存在：../quillery/a.md");
  await expect(store.move("a.md", "../b.md")).rejects.toThrow("非法路径：../b.md");
  // These paths are settled before the device is asked, even though `../quillery/a.md` would lead
  // back to an existing file.
  expect(phone.calls).toEqual([]);
});

test("the longest title still finds room on the device, leftovers of a save included", async () => {
  // The title has 200 characters, 600 bytes in UTF-8, far above the 255 bytes that common file
  // systems allow for a name. The shortened name must leave room for the ending of a leftover too.
  const path = `书/chapters/${chapterFileName(12, "很长的章名".repeat(40))}`;
  const phone = phoneWith({}, { replacesFiles: false });
  const store = openStore(phone);
  await store.writeFile(path, "旧");
  await store.writeFile(path, "新");
  expect(phone.snapshot()).toEqual({ [`quillery/${path}`]: "新" });
});
