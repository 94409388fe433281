/*
 * Sends "save" messages through an opened studio and compares the answer to the page with the text
 * in the files and the words counted for author and model. `open` takes changed files and the
 * scripted answers to dialogs, and keeps the studio in a shared variable for the hook that cleans
 * up after each test. Drafts of a model come in through the controller, and the page's view of
 * them through "syncDrafts" messages. The order of these calls matters, because the word counts
 * depend on which draft was known when a save arrived.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { Question, ScriptedAnswer } from "../../../testing/scripted-author.ts";
import { openTestStudio, type TestStudio } from "../../../testing/studio-desk.ts";
import { bookFiles, ROOT } from "../../../testing/written-book.ts";
import { releaseTaskLock, tryAcquireTaskLock } from "../../ai/task-lock.ts";

let studio: TestStudio | undefined;

afterEach(() => {
  studio?.controller.dispose();
  // One test takes the task lock and leaves it held; without this release, a later save of a
  // document would stop to ask.
  releaseTaskLock();
  vi.restoreAllMocks();
});

async function open(changes: Record<string, string | undefined> = {}, ...answers: ScriptedAnswer[]) {
  studio = await openTestStudio({ files: bookFiles(changes), projectRoot: ROOT, answers });
  const { ask, store } = studio;
  return {
    ...studio,
    save: async (message: object) => (await ask({ type: "save", ...message }))[0],
    read: (path: string) => store.text(`${ROOT}/${path}`),
  };
}

test("a document that changed meanwhile is shown to the author before anything is written over", async () => {
  const { save, read } = await open({ "world.md": "旧改" });
  // The file holds "旧改", which is neither the baseline "旧" nor the new text "新", so the plain save
  // is a conflict. Once the forced save has written "新", the same message finds its own text and
  // passes.
  const message = { kind: "world", baseline: "旧", text: "新" };
  const conflict = { type: "saved", kind: "world", ok: false, reason: "conflict", serverText: "旧改" };
  expect(await save(message)).toEqual(conflict);
  expect(read("world.md")).toBe("旧改");
  expect(await save({ ...message, force: true })).toEqual({ type: "saved", kind: "world", ok: true });
  expect(read("world.md")).toBe("新");
  // The second tap on the same button.
  expect(await save(message)).toMatchObject({ ok: true });
});

test.each([
  ["types over its heading in the outline, id and all", "夜袭", "夜袭"],
  ["notes something behind its id there", "追兵 <!-- cid:bbbbbbbb -->（已发）", "追兵（已发）"],
])("a chapter keeps its text when the author %s", async (_, heading, title) => {
  const { save, read, ask } = await open({}, ...Array(2).fill(({ choices }: Question) => choices?.[0]));
  const outline = read("outline.md") ?? "";
  // The first case removes the id from the heading altogether; the second leaves it in the middle
  // of the line with words behind it.
  const typed = outline.replace("追兵 <!-- cid:bbbbbbbb -->", heading);
  expect(await save({ kind: "outline", text: typed, baseline: outline })).toMatchObject({ ok: true });
  // He goes on from what he typed, not from what the file says now.
  const next = typed.replace("城门落锁。", "城门大开。");
  // The file may hold an id that `typed` lacks. Ids are left out of the comparison for an outline,
  // so this baseline still matches and no conflict arises.
  expect(await save({ kind: "outline", text: next, baseline: typed })).toMatchObject({ ok: true });
  // A new first chapter pushes this one from 2 to 3. Its old text turns up under the new number
  // and title only if the chapter kept its id through both saves.
  await ask({ type: "structure", op: { kind: "insert", volumeIndex: 0, beforeId: "aaaaaaaa", title: "楔子" } });
  expect(read(`chapters/003-${title}.md`)).toContain("正文二");
});

test("a chapter's edit goes to that chapter, wherever it stands now", async () => {
  const { save, read, store } = await open();
  // The outline was made anew without the chapter that is being edited.
  const lost = { kind: "chapter", id: "dddddddd", index: 2, text: "新", baseline: "正文二" };
  expect(await save(lost)).toMatchObject({ ok: false, reason: "badRequest" });
  expect(await save({ ...lost, force: true })).toMatchObject({ ok: false, reason: "badRequest" });
  expect(read("chapters/002-追兵.md")).toContain("正文二");
  // The index is out of date on purpose: the id decides, and the answer carries the chapter's
  // present number, 2. The baseline differs from the file in its line ending alone, which is no
  // conflict.
  const kept = { kind: "chapter", id: "bbbbbbbb", index: 3 };
  expect(await save({ ...kept, text: "城门开了", baseline: "正文二\r\n" })).toEqual({
    type: "saved",
    kind: "chapter",
    index: 2,
    ok: true,
  });
  expect(read("chapters/002-追兵.md")).toBe("<!-- cid:bbbbbbbb -->\n城门开了");
  // The two refused saves leave no version behind; only the one that wrote does.
  expect(Object.keys(store.snapshot()).filter((path) => path.includes("chapter-history"))).toHaveLength(1);
});

test("saving what stands there already writes nothing, blank lines at the top aside", async () => {
  const { save, store } = await open();
  const writes = vi.spyOn(store, "writeFile");
  const chapter = { kind: "chapter", id: "aaaaaaaa", index: 1 };
  // The baseline matches nothing, but without its leading blank lines the text equals the file,
  // and that is enough for a successful answer.
  expect(await save({ ...chapter, text: "\n\n正文一\n", baseline: "更早的" })).toMatchObject({ ok: true });
  expect(writes).not.toHaveBeenCalled();
});

test("two saves on each other's heels are no conflict, and their words count once", async () => {
  const { ask, posted, save, read, state } = await open();
  const chapter = { kind: "chapter", id: "bbbbbbbb", index: 2 };
  // The page knows what it sent last: the second save begins with that.
  await Promise.all([
    save({ ...chapter, text: "城门落锁", baseline: "正文二\n" }),
    save({ ...chapter, text: "城门落锁了", baseline: "城门落锁" }),
  ]);
  expect(posted).toMatchObject([{ ok: true }, { ok: true }]);
  expect(read("chapters/002-追兵.md")).toContain("城门落锁了");
  await ask({ type: "ready" });
  // 正文二 has three characters and the final text five. The saves add one each, which makes 2;
  // counting the whole gain again for the second save would give 3.
  expect(state().writing?.today).toBe(2);
});

test("what a model wrote counts as its own, though the author saves it from the editor", async () => {
  const { ask, controller, save, read } = await open();
  const chapter = { id: "bbbbbbbb", index: 2 };
  const words = () => {
    const [day] = Object.values(JSON.parse(read(".novel/stats.json") ?? "").days);
    return day;
  };
  // Tells the page's present drafts to the studio. Called without a text it sends an empty list,
  // which means that the chapter has no draft.
  const type = (...current: string[]) => {
    const chapters = current.map((text) => ({ ...chapter, current: text, baseline: "正文二\n" }));
    return ask({ type: "syncDrafts", drafts: { docs: {}, chapters, materials: [] } });
  };
  const written = `正文二${"雨".repeat(2900)}`;
  await controller.sendChapterDraft({ ...chapter, current: written, baseline: "正文二\n" });
  // 取消, and 恢复 behind it.
  await type(written);
  await type();
  await type(written);
  const longer = written + "灯".repeat(100);
  await type(longer);
  // This save is a conflict, as neither its baseline nor its text matches the file. It must not
  // use up the model's words, which the next save still has to count.
  await save({ kind: "chapter", ...chapter, text: "我的", baseline: "别的" });
  expect(await save({ kind: "chapter", ...chapter, text: longer, baseline: "正文二\n" })).toMatchObject({ ok: true });
  // The saved text is 3 old characters, 2900 from the model and 100 typed behind them, so the gain
  // of 3000 is split into 2900 and 100.
  expect(words()).toMatchObject({ ai: 2900, manual: 100 });
  // He writes on without a pause: the page never says that there is no draft.
  await type(`${longer}他走了`);
  await save({ kind: "chapter", ...chapter, text: `${longer}他走了`, baseline: longer });
  // The three characters of 他走了 go to the author, and the model's 2900 are not counted a second
  // time.
  expect(words()).toMatchObject({ ai: 2900, manual: 103 });
});

test("a draft of a model that the author gave up leaves nothing behind", async () => {
  const { ask, controller, save, state } = await open();
  const chapter = { id: "bbbbbbbb", index: 2 };
  const draft = { ...chapter, current: "雨".repeat(50), baseline: "正文二" };
  await controller.sendChapterDraft(draft);
  // The first message reports the draft, the second an empty list, which is how the page says that
  // it was given up.
  for (const chapters of [[draft], []])
    await ask({ type: "syncDrafts", drafts: { docs: {}, chapters, materials: [] } });
  await save({ kind: "chapter", ...chapter, text: "正文二，他自己写的", baseline: "正文二\n" });
  await ask({ type: "ready" });
  // The new text has nine characters, the comma included, and the old one three, so all 6 are the
  // author's.
  expect(state().writing).toMatchObject({ todayManual: 6, todayAi: 0 });
});

test("a first text makes the chapter's file", async () => {
  const { save, read } = await open({ "chapters/003-翻墙.md": undefined });
  // With no file the current text counts as empty, which equals the baseline, so a first save is
  // no conflict.
  expect(await save({ kind: "chapter", id: "cccccccc", index: 3, text: "他翻过了墙。", baseline: "" })).toMatchObject({
    ok: true,
  });
  expect(read("chapters/003-翻墙.md")).toBe("<!-- cid:cccccccc -->\n他翻过了墙。");
});

test("a material that can't be read is not an empty one", async () => {
  const { save, read, notices, store } = await open({ "materials/人物.md": "旧的人物" });
  // The original method is taken before the spy replaces it, so that reads of other files still
  // work.
  const readFile = store.readFile.bind(store);
  vi.spyOn(store, "readFile").mockImplementation((path) =>
    path.endsWith("人物.md") ? Promise.reject(new Error("EIO")) : readFile(path),
  );
  // The baseline is empty on purpose: if the failed read passed for an empty text, it would match,
  // and the old material would be overwritten.
  const message = { kind: "material", name: "人物.md", text: "新", baseline: "" };
  expect(await save(message)).toEqual({
    type: "saved",
    kind: "material",
    name: "人物.md",
    ok: false,
    reason: "cancelled",
  });
  expect(notices).toMatchObject([{ level: "error" }]);
  expect(read("materials/人物.md")).toBe("旧的人物");
});

test("a task that may write the same document is a reason to ask, but not for chapters and materials", async () => {
  // The answers are used in order: the first save is called off, the second goes ahead.
  const { save, read, author } = await open({ "world.md": "旧" }, "取消", "仍要保存");
  tryAcquireTaskLock();
  const message = { kind: "world", text: "新", baseline: "旧" };
  expect(await save(message)).toEqual({ type: "saved", kind: "world", ok: false, reason: "cancelled" });
  expect(read("world.md")).toBe("旧");
  expect(await save(message)).toMatchObject({ ok: true });
  await save({ kind: "chapter", id: "aaaaaaaa", index: 1, text: "新", baseline: "正文一" });
  expect(await save({ kind: "material", name: "甲.md", scope: "global", text: "新", baseline: "" })).toMatchObject({
    scope: "global",
    ok: true,
  });
  // The lock is still held during the last two saves, so a count of two shows that neither of them
  // asked.
  expect(author.questions).toHaveLength(2);
});

// The cases are a kind that plain objects inherit as a property name, a missing text, a chapter
// with neither id nor index, and a material name that leads out of its folder.
test.each([
  [{ kind: "constructor", text: "新" }],
  [{ kind: "world" }],
  [{ kind: "chapter", text: "新" }],
  [{ kind: "material", name: "../novel.json", text: "新" }],
])("%o is no save", async (message) => {
  const { save } = await open();
  expect(await save(message)).toMatchObject({ type: "saved", ok: false, reason: "badRequest" });
});
