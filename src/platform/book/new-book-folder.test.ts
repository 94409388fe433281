import { afterEach, expect, test, vi } from "vitest";
import { runWithFaults } from "../../../testing/fault-loop.ts";
import { MemoryFileStore } from "../../../testing/memory-file-store.ts";
import { SimulatedPhone } from "../../../testing/simulated-device.ts";
import { createTestContext } from "../../../testing/test-context.ts";
import { NativeFileStore } from "../native/native-file-store.ts";
import { createProjectFiles } from "./book-creation.ts";
import { clearUnfinishedBooks, makeBook } from "./new-book-folder.ts";

const OTHERS = { "旧书/novel.json": "{}", "旧书/.novel/unfinished-book": "", "作者的文件夹/笔记.md": "不是书" };
const chapters = Array.from({ length: 70 }, (_, at) => ({ path: `chapters/${at}.md`, text: "正文" }));

afterEach(() => void vi.unstubAllGlobals());

async function makeWith(store: MemoryFileStore, name: string) {
  const { context } = await createTestContext({ files: store });
  return makeBook(context.adapter, name, (root) => createProjectFiles(store, root, name, undefined, chapters));
}

async function noticesOfNextStart(store: MemoryFileStore): Promise<string[]> {
  const { context, notices } = await createTestContext({ files: store });
  await clearUnfinishedBooks(context.adapter);
  return notices.map(({ text }) => text);
}

test("wherever the making of a book fails or the program dies, there is a whole book or, after the next start, nothing", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  await runWithFaults(
    OTHERS,
    (store) => makeWith(store, "雨夜"),
    async ({ store, result }) => {
      const isThere = store.text("雨夜/novel.json") !== undefined;
      expect(isThere).toBe(result.ok);
      const isLeft = Object.keys(store.snapshot()).some((path) => path.startsWith("雨夜/"));
      expect(await noticesOfNextStart(store)).toEqual(
        isLeft && !isThere ? ["上次退出时《雨夜》还没有建完，留下的部分已经清除，请重新导入或新建。"] : [],
      );
      const files = Object.keys(store.snapshot()).filter((path) => path.startsWith("雨夜/"));
      expect(files).toHaveLength(isThere ? chapters.length + 7 : 0);
      expect(store.snapshot()).toMatchObject({ "旧书/novel.json": "{}", "作者的文件夹/笔记.md": "不是书" });
    },
  );
});

test("a phone that ends the program at the first steps of a new book keeps no folder that nobody clears away", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  for (let survived = 0, isDead = true; isDead; survived++) {
    isDead = false;
    const phone = Object.assign(new SimulatedPhone(), { access: "all files" });
    const { context } = await createTestContext();
    const start = () => Object.assign(context.adapter, { fs: new NativeFileStore(phone.launch()) });
    phone.beforeCall = ({ number }) => {
      isDead ||= number > survived;
      if (isDead) throw new Error("（程序已退出）");
    };
    await makeBook(start(), "雨夜", () => Promise.reject(new Error("没有写完"))).catch(() => {});
    phone.beforeCall = undefined;
    await clearUnfinishedBooks(start());
    expect(phone.snapshot(), `${survived} calls`).toEqual({});
  }
});

test.each([
  ["pages can lock each other out", {}],
  ["there is only one page", { navigator: {} }],
])("two books made at once never share a folder, and neither is taken for a leftover: %s", async (_, globals) => {
  for (const [name, value] of Object.entries(globals)) vi.stubGlobal(name, value);
  const store = new MemoryFileStore();
  // Another start looks for leftovers when all but the record is written.
  store.beforeCall = async ({ operation, path }) => {
    if (operation === "writeFile" && path.endsWith("/novel.json")) await noticesOfNextStart(store);
  };
  const made = await Promise.all([makeWith(store, "雨夜"), makeWith(store, "雨夜")]);
  expect(made.map((book) => book?.root)).toEqual(["雨夜", "雨夜-2"]);
  for (const root of ["雨夜", "雨夜-2"]) expect(store.text(`${root}/chapters/69.md`)).toBe("正文");
});

test("a book never gets the folder of the phone's exports, which would go with it", async () => {
  expect((await makeWith(new MemoryFileStore(), "导出"))?.root).toBe("导出-2");
});
