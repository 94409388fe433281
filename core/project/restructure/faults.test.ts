/*
 * Makes store calls fail in the middle of a change of structure and checks that the book ends up
 * either wholly changed or wholly as it was. A book in a memory store goes through
 * applyStructureOp, and its contents are compared with a snapshot taken before. Where the program
 * is supposed to have died, settleInterruptedRestructure plays the reopening, and the failing hook
 * has to be cleared first if that is meant to succeed. The last test starts from files that are
 * already stranded and has no record to go by.
 */
import { expect, test } from "vitest";
import { runWithFaults } from "../../../testing/fault-loop.ts";
import { MemoryFileStore } from "../../../testing/memory-file-store.ts";
import type { Question } from "../../../testing/scripted-author.ts";
import { BOOK, backupsIn, bookFiles, contentsOf, openTestBook, ROOT } from "../../../testing/written-book.ts";
import type { StructureOp } from "../outline/structure-ops.ts";
import { settleInterruptedRestructure } from "./interrupted-restructure.ts";
import { applyStructureOp } from "./structure-commands.ts";

/** Two chapters of one title, so that files wait under temporary names, and one file that has no marker yet. */
const FILES = bookFiles({
  "outline.md": BOOK["outline.md"].replace(/开端|追兵/g, "夜"),
  "timeline.md": "## 出城\n- 章：3\n",
  "review.md": "# 章节审稿\n\n## 第3章 翻墙\n<!-- cid:cccccccc -->\n\n### 太快\n",
  ".novel/knowledge.json": '{"v":1,"chapters":{"3":{"known":[],"unknown":[]}}}',
  "chapters/001-开端.md": undefined,
  "chapters/002-追兵.md": undefined,
  "chapters/001-夜.md": BOOK["chapters/001-开端.md"],
  "chapters/002-夜.md": "正文二\n",
  "chapters/trash/003-翻墙.md": "更早的正文",
});

/**
 * The flag "unwritten" is for the test alone: it leaves out the first chapter's file, so that one
 * of the two merged chapters has no text.
 */
const OPS: (StructureOp & { unwritten?: boolean })[] = [
  { kind: "insert", volumeIndex: 0, beforeId: "aaaaaaaa", title: "夜" },
  { kind: "move", id: "cccccccc", volumeIndex: 0, beforeId: "aaaaaaaa" },
  { kind: "remove", id: "aaaaaaaa" },
  { kind: "rename", id: "bbbbbbbb", title: "夜探" },
  { kind: "split", id: "aaaaaaaa", title: "夜" },
  { kind: "merge", id: "aaaaaaaa" },
  { kind: "merge", id: "aaaaaaaa", unwritten: true },
  { kind: "addVolume", title: "尾卷" },
  { kind: "ensureIds" },
];

const agree = ({ choices }: Question) => choices?.[0];

/**
 * A basic store moves files one at a time, so a failure can fall between two of them; the other
 * one can take many in a single step.
 */
const STORES = { browser: {}, phone: { basic: true, mtimes: true } };

/** Moves files one by one, as the phone's does. */
function phoneStore(files: Record<string, string>): MemoryFileStore {
  return new MemoryFileStore(files, STORES.phone);
}

/**
 * Two answers are scripted, each taking the first choice. The operation is cloned because the same
 * object serves many runs, and none may see what another did to it.
 */
async function run(store: MemoryFileStore, op: StructureOp): Promise<void> {
  const { context, project } = await openTestBook(store, agree, agree);
  await applyStructureOp(context, project, structuredClone(op));
}

/** The book as it stands, with one name for all ids that were drawn by chance. */
function bookIn(store: MemoryFileStore): Record<string, string> {
  // New ids differ from run to run and would spoil the comparison. The lookahead spares ids of
  // eight equal characters, which are those of the test book: "cid:aaaaaaaa" stays, "cid:k3x9q0ab"
  // becomes "cid:new". Going through JSON replaces them in names and texts alike.
  return JSON.parse(JSON.stringify(contentsOf(store)).replace(/cid:(?!(.)\1{7})\w{8}/g, "cid:new"));
}

/**
 * Nine operations on two stores make 18 cases.
 */
const CASES = OPS.flatMap((op) => Object.entries(STORES).map(([device, options]) => ({ device, options, op })));

test.each(CASES)(
  "$op.kind: whichever call fails, the $device's book is changed as a whole or not at all",
  async ({ op, options }) => {
    const { [`${ROOT}/chapters/001-夜.md`]: first, ...others } = FILES;
    const files = first && !op.unwritten ? FILES : others;
    const { store } = await openTestBook(files);
    // Taken after opening, so that whatever opening itself writes doesn't count as part of the
    // change.
    const before = bookIn(store);
    await run(store, op);
    const after = bookIn(store);
    // If the operation changed nothing, the comparison below would hold whatever happened.
    expect(after).not.toEqual(before);

    await runWithFaults(
      files,
      (failing) => run(failing, op),
      async ({ store: left, result, fault }) => {
        // What a dead program or a device out of reach left half-way is put back when the book is opened again.
        if (fault?.kind !== "once") await settleInterruptedRestructure({ fs: left, root: ROOT });
        // A change that reported success must be there in full, one that failed must have left no
        // trace. After a single failure nothing is settled first, so there the commit has to have
        // cleaned up by itself.
        expect(bookIn(left)).toEqual(result.ok ? after : before);
      },
      { ...options, kinds: ["once", "a while", "onwards"] },
    );
  },
);

/** Two files wait under temporary names, and one of them can be placed before the program dies. */
const SAME_TITLES = bookFiles({
  "outline.md": BOOK["outline.md"].replace(/开端|追兵|翻墙/g, "夜"),
  "chapters/001-开端.md": undefined,
  "chapters/002-追兵.md": undefined,
  "chapters/003-翻墙.md": undefined,
  "chapters/001-夜.md": BOOK["chapters/001-开端.md"],
  "chapters/002-夜.md": BOOK["chapters/002-追兵.md"],
  "chapters/003-夜.md": BOOK["chapters/003-翻墙.md"],
});

test("a program that dies while it puts files back finishes that when the book is opened again", async () => {
  const before = bookIn((await openTestBook(SAME_TITLES)).store);
  // Each round lets the undoing make one more call before the program dies. The loop ends with the
  // first round in which no call was cut off, when the undoing got through to its end.
  for (let survived = 0, died = true; died; survived++) {
    const { store } = await openTestBook(phoneStore(SAME_TITLES));
    let callsLeft = Number.POSITIVE_INFINITY;
    died = false;
    // Until the file is to leave its second temporary name, callsLeft is infinite and everything
    // passes. That move fails and sets callsLeft to survived. With survived at 2, two more calls
    // pass, the third throws and sets died, and so does every one after it. The first condition
    // can't hold again, since callsLeft never exceeds survived from then on.
    store.beforeCall = ({ operation, path }) => {
      if (operation === "move" && path.includes("sid-tmp-2") && callsLeft > survived) callsLeft = survived;
      else if (--callsLeft >= 0) return;
      else died = true;
      throw new Error("文件被占用");
    };
    // The message begins the same way whether the undoing finished or was cut off, so one
    // expectation serves all rounds.
    await expect(run(store, OPS[0] as StructureOp)).rejects.toThrow("文件改名失败");
    store.beforeCall = undefined;
    await settleInterruptedRestructure({ fs: store, root: ROOT });
    expect(bookIn(store), `${survived} calls after the failure`).toEqual(before);
  }
});

test("files half-way are left alone while nobody can tell where they belong", async () => {
  const { store } = await openTestBook(phoneStore(SAME_TITLES));
  const before = bookIn(store);
  let isDead = false;
  // From the first move out of that temporary name on, every call fails. The commit can't undo
  // anything, and the record written before the moves stays as it is.
  store.beforeCall = ({ operation, path }) => {
    isDead ||= operation === "move" && path.includes("sid-tmp-2");
    if (isDead) throw new Error("存储故障");
  };
  await expect(run(store, OPS[0] as StructureOp)).rejects.toThrow("文件改名失败");
  const halfWay = bookIn(store);
  // Now only reading the record fails. Files could be moved, but without the record nothing tells
  // which of them are in their place.
  store.beforeCall = ({ operation, path }) => {
    if (operation === "readFile" && path.endsWith("unfinished.json")) throw new Error("存储故障");
  };
  // This swallows the error, but the record is read first, so the stranded files aren't touched
  // either.
  await settleInterruptedRestructure({ fs: store, root: ROOT });
  // Whoever wants to make another change gets the error itself, before anything is moved.
  await expect(run(store, OPS[0] as StructureOp)).rejects.toThrow("存储故障");
  expect(bookIn(store)).toEqual(halfWay);
  store.beforeCall = undefined;
  // The record has survived both attempts, so one readable look at it is enough to put everything
  // back.
  await settleInterruptedRestructure({ fs: store, root: ROOT });
  expect(bookIn(store)).toEqual(before);
});

/**
 * No other chapter has this title, so every new name is free (001-开端 becomes 002-开端) and no file
 * needs a temporary one.
 */
const INSERT: StructureOp = { kind: "insert", volumeIndex: 0, beforeId: "aaaaaaaa", title: "楔子" };

test("a change whose last step is reported as failed after the fact stands", async () => {
  const { store } = await openTestBook(bookFiles());
  const remove = store.delete.bind(store);
  // The hook runs before a call and could only prevent it. Here the record is really gone when the
  // error comes, and forgetRestructure has to notice that instead of starting an undoing.
  store.delete = async (path) => {
    await remove(path);
    if (path.endsWith("unfinished.json")) throw new Error("I/O error");
  };
  await run(store, INSERT);
  expect(store.text(`${ROOT}/outline.md`)).toContain("第1章 楔子");
  expect(store.text(`${ROOT}/chapters/002-开端.md`)).toContain("正文一");
});

test("a document that can't be written takes everything back, and the backup stays", async () => {
  const book = await openTestBook(bookFiles(), agree);
  const before = contentsOf(book.store);
  // The failure lasts through the undoing as well. recap.md still has its old text by then, so it
  // must not count as a file that couldn't be restored.
  book.store.beforeCall = ({ operation, path }) => {
    if (operation === "writeFile" && path === `${ROOT}/recap.md`) throw new Error("磁盘已满");
  };
  // The expected message contains the backup's name, which is known only afterwards, so the
  // message is caught and compared later.
  const failure = await applyStructureOp(book.context, book.project, INSERT).catch((error) => error.message);
  const [backup] = backupsIn(book.store);
  expect(failure).toBe(`写入联动文件失败，已回滚到调整前状态：磁盘已满。备份保留在 ${ROOT}/.novel/${backup}`);
  expect(backup).toBeDefined();
  expect(contentsOf(book.store)).toEqual(before);
  // The open project holds this number in memory, which comparing files doesn't cover.
  expect(book.project.meta.canonSyncedThrough).toBe(3);
});

test("a file held open sends all others back, a half-made copy included", async () => {
  const book = await openTestBook(phoneStore(bookFiles()), agree);
  const before = contentsOf(book.store);
  // Acts once, on the move from 003 to 004, and clears itself so that the undoing works. Writing
  // the target before throwing imitates a store that copies first and then fails to delete: both
  // names exist with equal texts, and undoMove has to delete the copy.
  book.store.beforeCall = async ({ operation, path }) => {
    if (operation !== "move" || !path.endsWith("003-翻墙.md")) return;
    book.store.beforeCall = undefined;
    await book.store.writeFile(`${ROOT}/chapters/004-翻墙.md`, BOOK["chapters/003-翻墙.md"]);
    throw new Error("文件被占用");
  };
  await expect(applyStructureOp(book.context, book.project, INSERT)).rejects.toThrow(
    "文件改名失败（可能有文件被占用），本次调整已取消并还原：文件被占用",
  );
  expect(contentsOf(book.store)).toEqual(before);
  // Everything is back in place, so no backup is kept.
  expect(backupsIn(book.store)).toEqual([]);
});

test("what can't be put back is counted, and put back when the book is opened again", async () => {
  const book = await openTestBook(phoneStore(bookFiles()), agree);
  const before = contentsOf(book.store);
  let moves = 0;
  // The first move succeeds and all later ones fail, those of the undoing included. So exactly one
  // file is left under its new name, which is the 1 in the message.
  book.store.beforeCall = ({ operation }) => {
    if (operation === "move" && ++moves > 1) throw new Error("文件被占用");
  };
  await expect(applyStructureOp(book.context, book.project, INSERT)).rejects.toThrow(
    /，但有 1 个文件未能还原，之后会自动再试。备份保留在 雨夜\/\.novel\/structure-backup-/,
  );
  book.store.beforeCall = undefined;
  // The author writes on in the file while it still has its new name. Putting it back must take
  // the new words along, not bring the old text back.
  await book.store.writeFile(`${ROOT}/chapters/002-开端.md`, "<!-- cid:aaaaaaaa -->\n正文一，改过\n");
  await settleInterruptedRestructure(book.project);
  expect(contentsOf(book.store)).toEqual({
    ...before,
    "chapters/001-开端.md": "<!-- cid:aaaaaaaa -->\n正文一，改过\n",
  });
});

test("chapters stranded under temporary names come back under their old ones, or in the trash", async () => {
  const journal = (renames: object[]) => JSON.stringify({ renames });
  const store = new MemoryFileStore(
    bookFiles({
      "chapters/.sid-tmp-1.md": "四",
      "chapters/.sid-tmp-2.md": "五",
      "chapters/.sid-tmp-3.md": "六",
      "chapters/trash/003-翻墙.md": "旧",
      ".novel/structure-backup-20300101-000000-000/journal.json": journal([
        { from: "009-旧.md", tmp: ".sid-tmp-1.md" },
      ]),
      ".novel/structure-backup-20300102-000000-000/journal.json": journal([
        { from: "004-夜.md", tmp: ".sid-tmp-1.md" },
        { from: "003-翻墙.md", tmp: ".sid-tmp-2.md" },
      ]),
    }),
  );
  // Two backups name .sid-tmp-1.md, and the later one wins: 004-夜.md. The old name of the second
  // file is in use in the folder and in the trash, so it gets the tag. No journal knows the third,
  // which becomes 未命名.md.
  expect(await settleInterruptedRestructure({ fs: store, root: ROOT })).toBe(true);
  const chapters = Object.entries(contentsOf(store)).filter(([path]) => !(path in BOOK));
  expect(Object.fromEntries(chapters)).toEqual({
    "chapters/004-夜.md": "四",
    "chapters/trash/003-翻墙-待认领.md": "五",
    "chapters/trash/未命名.md": "六",
    "chapters/trash/003-翻墙.md": "旧",
  });
  // Nothing is stranded any more, so a second call finds nothing to do.
  expect(await settleInterruptedRestructure({ fs: store, root: ROOT })).toBe(false);
});
