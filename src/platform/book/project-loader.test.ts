/*
 * Exercises how a book is loaded, shared and forgotten: missing and unreadable files, changes of
 * structure that were cut off, and the one record kept for the open book. `loadProject` builds a
 * new record per call, while `loadProjectCached` and `loadProjectAt` go through a slot that lives
 * as long as the module. That slot is matched by store as well as by root, so a test with its own
 * store isn't served the book of an earlier one. Failures come in through `beforeCall`, and
 * `store.calls` shows what was really asked of the store.
 */
import { expect, test } from "vitest";
import { noteRestructureElsewhere } from "../../../core/project/restructure/interrupted-restructure.ts";
import { applyStructureOp } from "../../../core/project/restructure/structure-commands.ts";
import { fnv1a32 } from "../../../core/text/text-hash.ts";
import { MemoryFileStore } from "../../../testing/memory-file-store.ts";
import { createTestContext } from "../../../testing/test-context.ts";
import { bookFiles, contentsOf, ROOT } from "../../../testing/written-book.ts";
import { onProjectChanged } from "../change-notification.ts";
import { DOC_FILES } from "../project-layout.ts";
import { streamProjectBackup } from "../zip/project-backup.ts";
import { bookMemory } from "./book-memory.ts";
import { listChapters } from "./chapter-store.ts";
import type { Project } from "./project.ts";
import { writeProjectDoc } from "./project-docs.ts";
import { forgetBook, invalidateProjectCache, loadProject, loadProjectAt, loadProjectCached } from "./project-loader.ts";
import { saveProjectMeta } from "./project-meta.ts";

// An empty text is parsed as `{}` and counts as a sound record, so the flag stays unset. A lone
// brace makes the parser throw, and the defaults are taken with the flag set.
test.each([
  ["an empty record", "", undefined],
  ["a damaged record", "{", true],
])("a folder with nothing but %s is a book under its folder's name", async (_, record, metaCorrupt) => {
  const project = await loadProject(new MemoryFileStore({ "书/novel.json": record }), "书");
  expect(project.meta.title).toBe("书");
  expect(project.metaCorrupt).toBe(metaCorrupt);
  expect(project.outline.volumes).toEqual([]);
  expect(project.rawDocs).toEqual(Object.fromEntries(Object.keys(DOC_FILES).map((kind) => [kind, ""])));
});

test("a document that is there but can't be read fails the load, or the next save would empty it", async () => {
  const fs = new MemoryFileStore({ "书/novel.json": "{}", "书/state.md": "## 林青\n- 位置：渡口\n" }, { basic: true });
  // The error is not one of a missing file. A missing state.md would have been read as "" and the
  // load would have gone on.
  fs.beforeCall = ({ path }) => {
    if (path === "书/state.md") throw new Error("EIO");
  };
  await expect(loadProject(fs, "书")).rejects.toThrow("这本书的设定读不出来，请重试。");
});

const CURSORS = { canonSyncedThrough: 0, driftCheckedThrough: 0 };
/**
 * A change that had moved chapter 001 to 002 and replaced world.md, whose former text is kept
 * under `.novel/backup`. The hash is that of 新, the text `CUT_OFF` has in world.md.
 */
const UNFINISHED = JSON.stringify({
  clearing: [{ from: "chapters/001-开端.md", to: "chapters/002-开端.md" }],
  placing: [],
  isPlacing: false,
  chapters: [],
  documents: [{ path: "world.md", hash: fnv1a32("新"), saved: ".novel/backup/world.md" }],
  cursors: { old: CURSORS, now: CURSORS },
});
const RECORD = "书/.novel/structure-unfinished.json";
const CUT_OFF = {
  "书/novel.json": "{}",
  "书/world.md": "新",
  "书/chapters/002-开端.md": "正文",
  "书/.novel/backup/world.md": "旧",
  [RECORD]: UNFINISHED,
};
const UNDONE = "上次调整章节时中途退出，已恢复成调整前的样子；需要的话请再调整一次。";

test("a change of structure that was cut off is undone before the book is read, one under way is left alone", async () => {
  const fs = new MemoryFileStore(CUT_OFF);
  // Both loads start before either ends and wait for the same settlement. A second load that went
  // ahead could still read 新.
  const [project, other] = await Promise.all([loadProject(fs, "书"), loadProject(fs, "书")]);
  expect([project.world, other.world]).toEqual(["旧", "旧"]);
  expect((await listChapters(project)).map(({ path }) => path)).toEqual(["书/chapters/001-开端.md"]);

  // The settlement of this store and root is already kept, and nothing has marked the book as
  // half-way. A record that turns up now is therefore taken for a change under way, and the files
  // are read as they are.
  await fs.writeFile("书/world.md", "新");
  await fs.writeFile(RECORD, UNFINISHED);
  expect((await loadProject(fs, "书")).world).toBe("新");
});

test("the author is told once that his change of structure was undone", async () => {
  const { context, notices } = await createTestContext({ files: CUT_OFF, projectRoot: "书" });
  for (const _ of [1, 2]) {
    // This drops the open book but not its settlement, and the first notice has already taken the
    // root out of `untold`.
    invalidateProjectCache();
    await loadProjectCached(context);
  }
  expect(notices.map(({ text }) => text)).toEqual([UNDONE]);
});

test("what a dead window has left half-moved is put back before the open book is used again, and the author is told", async () => {
  // The book is first opened without the record, so that load finds nothing to undo although the
  // files are half-moved. The record arrives only once the book is open.
  const { [RECORD]: record, ...cutOff } = CUT_OFF;
  const { context, store, notices } = await createTestContext({ files: cutOff, projectRoot: "书" });
  const project = (await loadProjectCached(context)) as Project;
  await store.writeFile(RECORD, record);
  noteRestructureElsewhere(store, RECORD);
  // Both calls find the book half-way and pass over the settlement kept from the first load. There
  // is still one notice, because telling removes the root from `untold`.
  await Promise.all([loadProjectCached(context), loadProjectCached(context)]);
  expect((await listChapters(project)).map(({ path }) => path)).toEqual(["书/chapters/001-开端.md"]);
  expect(notices.map(({ text }) => text)).toEqual([UNDONE]);

  // Another window's change that got to its end leaves nothing to look for.
  noteRestructureElsewhere(store, RECORD);
  await loadProjectCached(context);
  // The call before has looked for a record, found none and cleared the mark. From here on the
  // open book must be served without touching the store.
  store.calls.length = 0;
  await loadProjectCached(context);
  expect([store.calls, notices.length]).toEqual([[], 1]);
});

test("a change of structure that this run could not take back is taken back before the book is used again", async () => {
  const store = new MemoryFileStore(bookFiles(), { basic: true });
  const { context } = await createTestContext({ files: store, projectRoot: ROOT, answers: ["继续"] });
  const project = await loadProjectCached(context);
  const before = contentsOf(store);
  let moves = 0;
  store.beforeCall = ({ operation }) => {
    // The first move succeeds and each later one fails, those that would take it back included, so
    // the chapters are stuck half-way.
    if (operation === "move" && ++moves > 1) throw new Error("文件被占用");
  };
  const insert = { kind: "insert", volumeIndex: 0, beforeId: "aaaaaaaa", title: "楔子" } as const;
  await expect(applyStructureOp(context, project as Project, insert)).rejects.toThrow("未能还原");
  store.beforeCall = undefined;
  expect(contentsOf(store)).not.toEqual(before);
  // The same object comes back: the files are restored underneath the record, which still
  // describes the book as it was before the change.
  expect(await loadProjectCached(context)).toBe(project);
  expect(contentsOf(store)).toEqual(before);
});

test("a book opens while its backup is being packed", async () => {
  const fs = new MemoryFileStore(bookFiles());
  let finish = () => {};
  // Stays pending until `finish` is called, so the backup is still at work during the load. A load
  // that waited for the backup's turn would never get to `finish`.
  const packing = new Promise<void>((resolve) => {
    finish = resolve;
  });
  const backup = streamProjectBackup(fs, ROOT, () => packing);
  expect((await loadProject(fs, ROOT)).meta.title).toBe(ROOT);
  finish();
  await backup;
});

test("old guide lines leave an archive that nobody filled in, and only that", async () => {
  const hint =
    "> 「原作关键事件」登记名场面与关键剧情节点（初遇、第 N 次再见、学院祭对决、身份揭露等原作实际发生的节点），逐行「事件名：一句话剧情」，写正文与大纲时按本章/本次规划命中注入，未命中的以记忆为准。";
  // 甲 has only a heading beside the guide line, so the line leaves both the record and the file.
  // The one entry in 乙 is enough to keep its line.
  const fs = new MemoryFileStore({ "甲/fandom.md": `# 原作档案\n${hint}\n`, "乙/fandom.md": `${hint}\n- 名称：长河` });
  expect((await loadProject(fs, "甲")).fandom).toBe("# 原作档案\n");
  expect(fs.text("甲/fandom.md")).toBe("# 原作档案\n");
  await loadProject(fs, "乙");
  expect(fs.text("乙/fandom.md")).toContain(hint);
});

test("everybody shares the open book's record until it is dropped", async () => {
  const { context, store } = await createTestContext({
    files: { "书/novel.json": "{}", "空/x.md": "" },
    projectRoot: "书",
  });
  const [first, second] = await Promise.all([loadProjectCached(context), loadProjectCached(context)]);
  expect(first).toBe(second);
  expect(await loadProjectAt(context, "书")).toBe(first);
  // Written past the record, which goes on showing an empty world. Dropping a book of another root
  // leaves the slot alone; only the call without a root makes the next load read the file.
  await store.writeFile("书/world.md", "新世界");
  invalidateProjectCache("别的书");
  expect((await loadProjectCached(context))?.world).toBe("");
  invalidateProjectCache();
  expect((await loadProjectCached(context))?.world).toBe("新世界");
  // This folder has a file but no novel.json, and without that it is no book.
  context.projectRoot = "空";
  expect(await loadProjectCached(context)).toBeUndefined();
});

test("what the record says of a document follows its text, whether anybody has asked before or not", async () => {
  const project = await loadProject(new MemoryFileStore(bookFiles({ "timeline.md": "## 进城\n" })), ROOT);
  // The first title is written before anybody has asked for `timeline`, the second after its value
  // was kept. A getter that didn't compare the text would answer 出城 both times.
  for (const title of ["出城", "归乡"]) {
    await writeProjectDoc(project, "timeline", `## ${title}\n`);
    expect(project.timeline.map((event) => event.title)).toEqual([title]);
  }
});

test("the texts of a book that was left don't fill the phone", async () => {
  const store = new MemoryFileStore({ ...bookFiles(), "短篇/novel.json": "{}" });
  const { context } = await createTestContext({ files: store, projectRoot: ROOT });
  const readChapters = async () => {
    store.calls.length = 0;
    await listChapters((await loadProjectCached(context)) as Project);
    return store.calls.filter(({ path }) => path.includes("/chapters/")).length;
  };
  // The second listing is answered from the cache. Opening the other book drops the texts of the
  // one that was left, so coming back costs a read again.
  expect([await readChapters(), await readChapters()]).toEqual([1, 0]);
  context.projectRoot = "短篇";
  await loadProjectCached(context);
  context.projectRoot = ROOT;
  expect(await readChapters()).toBe(1);
});

test("a load that fails once, or finds no book, is tried again", async () => {
  const { context, store } = await createTestContext({ projectRoot: "书" });
  // A load that ends without a book empties the slot, so the record written next is found without
  // any call to invalidate.
  expect(await loadProjectCached(context)).toBeUndefined();
  await store.writeFile("书/novel.json", "{}");
  store.beforeCall = () => {
    throw new Error("EIO");
  };
  await expect(loadProjectCached(context)).rejects.toThrow("这本书的设定读不出来，请重试。");
  // `loadProjectAt` swallows the failure of the shared load and tries once more by itself; the
  // error seen here is that of its own attempt.
  await expect(loadProjectAt(context, "书")).rejects.toThrow("这本书的设定读不出来，请重试。");
  store.beforeCall = undefined;
  expect(await loadProjectCached(context)).toBeDefined();
});

test("a book restored into the folder of a deleted one shows nothing of the old", async () => {
  const files = (words: string) => ({
    "书/novel.json": JSON.stringify({ title: words }),
    "书/world.md": words,
    "书/chapters/001-a.md": words,
  });
  const { context, store } = await createTestContext({ files: files("旧"), projectRoot: "书" });
  await context.adapter.kv.set("novel.studioDrafts:书", { docs: {} });
  const old = await loadProjectAt(context, "书");
  await listChapters(old);

  // A memory kept per book, with an entry for a second book to show that only the forgotten root
  // is cleared.
  const choices = bookMemory<string>();
  choices.set("书", "旧").set("别的书", "旧");
  await store.delete("书");
  let changes = 0;
  const listening = onProjectChanged(() => void changes++);
  await forgetBook(context.adapter, "书");
  listening.dispose();
  expect(changes).toBe(1);
  for (const [path, text] of Object.entries(files("新"))) await store.writeFile(path, text);

  const restored = await loadProjectAt(context, "书");
  // The world comes from the project record and the chapter from the chapter cache, two places
  // that could each still hand out 旧.
  expect([restored.world, (await listChapters(restored))[0]?.content]).toEqual(["新", "新"]);
  // A save that touches one cursor must not carry the old book's title back into the file.
  await saveProjectMeta(restored, { ...restored.meta, driftCheckedThrough: 3 });
  expect(JSON.parse(store.text("书/novel.json") ?? "")).toMatchObject({ title: "新", driftCheckedThrough: 3 });
  expect(context.adapter.kv.get("novel.studioDrafts:书")).toBeUndefined();
  expect([...choices.keys()]).toEqual(["别的书"]);
});
