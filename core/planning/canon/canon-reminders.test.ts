import { expect, test, vi } from "vitest";
import { bookFiles, openTestBook } from "../../../testing/written-book.ts";
import { registerHostCommands } from "../../ai/host-registry.ts";
import { stageCanonPatch } from "../../project/canon/staged-patches-file.ts";
import { remindCanonPatchesIfBacklogged, remindCanonSyncIfStale } from "./canon-reminders.ts";

const commands = {
  contractReview: vi.fn(),
  syncCanon: vi.fn(),
  applyCanonPatch: vi.fn(),
  outlineReview: vi.fn(),
  synopsisReview: vi.fn(),
  auditFandomEvents: vi.fn(),
};
registerHostCommands(commands);

test("the bible's lag is told every ten chapters", async () => {
  const { context, project, author, store } = await openTestBook(bookFiles());
  project.meta.canonSyncedThrough = 40;
  const asked: number[] = [];
  store.calls.length = 0;
  author.expect("稍后", "现在回流设定", "稍后");
  for (const chapter of [49, 52, 53, 61, 62]) {
    if (await remindCanonSyncIfStale(context, chapter)) asked.push(chapter);
  }
  expect(asked).toEqual([52, 62]);
  expect(commands.syncCanon).toHaveBeenCalledTimes(1);
  expect(store.calls.filter(({ path }) => path.includes("chapters"))).toEqual([]);

  // A chapter of long ago is written anew: nothing has changed since the last reminder.
  await store.writeFile("雨夜/chapters/062-夜.md", "字");
  project.meta.canonSyncedThrough = 0;
  expect(await remindCanonSyncIfStale(context, 12)).toBe(false);

  // The book was begun anew under its old name.
  await store.delete("雨夜/chapters/062-夜.md");
  expect(await remindCanonSyncIfStale(context, 11)).toBe(true);
});

test("ten chapters' patches are offered for merging once", async () => {
  const { context, project, author, store } = await openTestBook(bookFiles());
  const sections = { people: ["苏瑶：位置 雁门关"], entities: [], timeline: [], foreshadow: [] };
  const stage = (index: number) => stageCanonPatch(context, project, { index, title: "", sections, manualText: "" });
  for (let chapter = 3; chapter <= 11; chapter++) await stage(chapter);
  expect(await remindCanonPatchesIfBacklogged(context)).toBe(false);
  await stage(12);
  store.beforeCall = () => {
    throw new Error("设备忙");
  };
  expect(await remindCanonPatchesIfBacklogged(context)).toBe(false);
  store.beforeCall = undefined;
  author.expect("现在并账");
  expect(await remindCanonPatchesIfBacklogged(context)).toBe(true);
  expect(author.questions[0]?.text).toMatch(/^正文尾段攒了 10 章设定补丁（第 3~12 章）。现在并账吗？/);
  expect(commands.applyCanonPatch).toHaveBeenCalledTimes(1);
  await stage(13);
  expect(await remindCanonPatchesIfBacklogged(context)).toBe(false);
});
