/*
 * Saves exports on a simulated phone and compares the files that are left in its storage with what
 * should be there. Each test launches the phone under the global name `quilleryDevice` before its
 * first save, since the save finds its device there. The texts of 400,000 characters are chosen to
 * be larger than one device call carries, so that a save is cut off, fails or is stopped with part
 * of it already written.
 */
import { afterEach, expect, test, vi } from "vitest";
import { MemoryFileStore } from "../../../testing/memory-file-store.ts";
import { SimulatedPhone } from "../../../testing/simulated-device.ts";
import { bookFiles, ROOT } from "../../../testing/written-book.ts";
import type { Bytes } from "../../platform/zip/zip-writer.ts";
import { runExport } from "./build-export.ts";
import { loadExportBook } from "./export-book.ts";
import { saveExportFile } from "./export-file.ts";

// Without this the next test would start with the phone of the one before.
afterEach(() => vi.unstubAllGlobals());

const bytes = (text: string): Bytes => new TextEncoder().encode(text);
/**
 * Each text becomes a part of its own within a single write, so the number of parts can be set
 * apart from their size.
 */
const save = (name: string, ...texts: string[]) =>
  saveExportFile(name, "application/zip", (write) => write(texts.map(bytes)));

function startPhone(): SimulatedPhone {
  const phone = new SimulatedPhone();
  vi.stubGlobal("quilleryDevice", phone.launch());
  return phone;
}

test("a backup goes beside the earlier one, in few calls", async () => {
  const phone = startPhone();
  expect(await save("雨夜.zip", "一", "", "二")).toEqual({
    name: "雨夜.zip",
    place: "文件管理器「文档/quillery/导出」",
  });
  // Each 灯 takes 3 bytes in UTF-8, so this is 1,200,000 bytes against the 1,048,576 of one call:
  // the draft needs a `writeFile` and then an `appendFile`.
  const long = "灯".repeat(400_000);
  // Only the calls of the next save count towards the limit.
  phone.calls.length = 0;
  // The fifty parts of 3 bytes gather in the buffer; a call for each of them would go far beyond
  // the limit.
  expect((await save("雨夜.zip", ...Array(50).fill("火"), long)).name).toBe("雨夜 2.zip");
  expect(phone.calls.length).toBeLessThan(8);
  // With nothing to write no flush has happened before `finish`, which must still create the file.
  expect(await save("空.txt")).toMatchObject({ name: "空.txt" });
  expect(phone.snapshot()).toEqual({
    "quillery/导出/空.txt": "",
    "quillery/导出/雨夜.zip": "一二",
    "quillery/导出/雨夜 2.zip": "火".repeat(50) + long,
  });
});

test("an app that ends half-way leaves the earlier backup, and nothing that passes for one", async () => {
  const phone = startPhone();
  await save("雨夜.zip", "昨天");
  phone.killHalfway();
  // Not awaited: the test goes on when the app has ended, whatever becomes of this promise.
  void save("雨夜.zip", "今天");
  await phone.ended;
  // The draft is called 雨夜.zip~tmp, so an unfinished one doesn't count as a zip here.
  const zips = Object.entries(phone.snapshot()).filter(([path]) => path.endsWith(".zip"));
  expect(zips).toEqual([["quillery/导出/雨夜.zip", "昨天"]]);

  // The same phone starts again with its storage kept. The new save writes over the old draft and
  // renames it, which is why the full snapshot below holds two files and no draft.
  vi.stubGlobal("quilleryDevice", phone.launch());
  await save("雨夜.zip", "明天");
  expect(phone.snapshot()).toEqual({ "quillery/导出/雨夜.zip": "昨天", "quillery/导出/雨夜 2.zip": "明天" });
});

test("a failed export is cleared away", async () => {
  const phone = startPhone();
  // The first megabyte goes through `writeFile` and succeeds, so a draft already exists when the
  // append fails. The empty snapshot below therefore shows that it was deleted.
  phone.beforeCall = ({ name }) => {
    if (name === "files.appendFile") throw new Error("No space left on device");
  };
  await expect(save("雨夜.zip", "灯".repeat(400_000))).rejects.toThrow("手机存储空间已满");
  expect(phone.snapshot()).toEqual({});
});

test("a backup counts what it has written, and one that the author stops leaves nothing", async () => {
  const phone = startPhone();
  // Two files of 1,200,000 bytes make about 2.3 MB, enough to pass the marks of 1 MB and 2 MB but
  // not a third.
  const volumes = ["一", "二"].map((name) => [`materials/${name}.md`, "灯".repeat(400_000)]);
  const book = await loadExportBook(new MemoryFileStore(bookFiles(Object.fromEntries(volumes))), ROOT);
  const backUp = async (stopAt: string) => {
    const stop = new AbortController();
    const reports: string[] = [];
    // Aborting from within a report stops the export at a known amount written.
    const report = async (message: string) => {
      reports.push(message);
      if (message.endsWith(stopAt)) stop.abort();
    };
    return { saved: await runExport(book, "backup", {}, report, stop.signal), reports };
  };
  const counts = ["", "已写入 1 MB", "已写入 2 MB"].map((count) => `正在保存 雨夜.zip…${count}`);
  expect(await backUp("1 MB")).toEqual({ saved: undefined, reports: counts.slice(0, 2) });
  expect(phone.snapshot()).toEqual({});
  // No report ends with "never", so this run completes. It gets the plain name without a number
  // because the stopped run left no file behind.
  expect(await backUp("never")).toMatchObject({ saved: { name: "雨夜.zip" }, reports: counts });
});
