/*
 * Sends "chapterDropped" messages to a studio opened over a test store and checks what lands among
 * the chapter's snapshots and in its file. Each test calls `open`, which keeps the studio in a
 * shared variable so that the hook after each test can dispose its controller. Snapshots are
 * listed by the program's own function, while file contents are taken straight from the store.
 * Failures and competing writes are staged through the store's `beforeCall` hook.
 */
import { afterEach, expect, test } from "vitest";
import { restoreHistoryVersion } from "../../../src/pages/history/restore-version.ts";
import { type ChapterSnapshot, listChapterSnapshots } from "../../../src/platform/book/chapter-history.ts";
import { loadProjectCached } from "../../../src/platform/book/project-loader.ts";
import { openTestStudio, type TestStudio } from "../../../testing/studio-desk.ts";
import { bookFiles, ROOT } from "../../../testing/written-book.ts";

let studio: TestStudio | undefined;

afterEach(() => studio?.controller.dispose());

async function open(changes: Record<string, string | undefined> = {}) {
  studio = await openTestStudio({ files: bookFiles(changes), projectRoot: ROOT });
  const { ask, store } = studio;
  return {
    ...studio,
    drop: (id: string, index: number, text: string) => ask({ type: "chapterDropped", id, index, text }),
    versions: (key: string) => listChapterSnapshots(store, ROOT, key),
    textOf: ({ dirKey, id }: ChapterSnapshot) => store.text(`${ROOT}/.novel/chapter-history/${dirKey}/${id}`),
    read: (path: string) => store.text(`${ROOT}/${path}`),
  };
}

test("what was given up is a version of its chapter, and the file stays as it is", async () => {
  const { drop, versions, textOf, read } = await open();
  const typed = `正文二\n${"雨".repeat(3000)}`;
  // The chapter has moved since the page was drawn.
  await drop("bbbbbbbb", 3, typed);
  // Collecting the rest makes the test fail if the saved text of the file became a second version.
  const [version, ...others] = await versions("bbbbbbbb");
  expect(others).toEqual([]);
  expect([version?.reason, version && textOf(version)]).toEqual(["manual", `<!-- cid:bbbbbbbb -->\n${typed}`]);
  expect(read("chapters/002-追兵.md")).toBe("<!-- cid:bbbbbbbb -->\n正文二\n");
});

test("a chapter that was never saved has its version listed, can take it, and still counts as unwritten", async () => {
  const { ask, author, context, drop, versions, read, state } = await open({ "chapters/003-翻墙.md": undefined });
  await drop("cccccccc", 3, "他翻过了墙。");
  // The file now holds its id line alone, because versions are listed and restored for a chapter
  // that has a file.
  expect(read("chapters/003-翻墙.md")?.trim()).toBe("<!-- cid:cccccccc -->");
  await ask({ type: "ready" });
  expect(state().volumes?.[0]?.chapters.map(({ written }) => written)).toEqual([true, true, false]);

  const project = await loadProjectCached(context);
  const [version] = await versions("cccccccc");
  if (!project || !version) throw new Error("Nothing to restore.");
  author.expect("accept");
  expect(await restoreHistoryVersion(context, project, version)).toBe(true);
  expect(read("chapters/003-翻墙.md")).toBe("<!-- cid:cccccccc -->\n他翻过了墙。");
});

test.each([
  ["nothing but blanks", "bbbbbbbb", "　\n"],
  ["for a chapter that is gone", "zzzzzzzz", "他走了。"],
  ["just as it was saved", "bbbbbbbb", "正文二\n"],
])("no version is made of a text %s", async (_, id, text) => {
  const { drop, store } = await open();
  // The book has a chapter 2, so the case of "zzzzzzzz" also shows that an unknown id does not
  // fall back to the number.
  await drop(id, 2, text);
  expect(Object.keys(store.snapshot()).filter((path) => path.includes("chapter-history"))).toEqual([]);
});

test("a file that can't be written, or that another window has just written, costs the text nothing", async () => {
  const path = "chapters/003-翻墙.md";
  const { drop, versions, store, read } = await open({ [path]: undefined });
  store.beforeCall = ({ operation, path }) => {
    // History paths contain "/chapter-history/", not "/chapters/", so the snapshot can still be
    // written while the chapter file can't.
    if (operation === "writeFile" && path.includes("/chapters/")) throw new Error("ENOSPC");
  };
  await drop("cccccccc", 3, "他翻过了墙。");
  expect([(await versions("cccccccc")).length, read(path)]).toEqual([1, undefined]);

  const theirs = "<!-- cid:cccccccc -->\n那边写的。";
  let looks = 0;
  store.beforeCall = async ({ operation, path: at }) => {
    // The first look finds no file; it is there when the empty one is about to be written.
    if (operation !== "readFile" || !at.endsWith("翻墙.md") || ++looks !== 2) return;
    // Taking the hook away first keeps `looks` at 2, however often the file is read afterwards.
    store.beforeCall = undefined;
    await store.writeFile(`${ROOT}/${path}`, theirs);
  };
  await drop("cccccccc", 3, "他又翻了回来。");
  // The second version joins the one from the first drop, and the other window's text is not
  // replaced by an empty file.
  expect([looks, (await versions("cccccccc")).length, read(path)]).toEqual([2, 2, theirs]);
});
