/*
 * Plays an author who changes the structure and saves chapters at the same time, on a store that
 * answers in random order and may stop for good. After each step the book is reopened from
 * whatever files are left. Then every text must still exist, and each chapter must have at most
 * one file, under its right number and with its own text. The files carry over into the next step,
 * so damage can't hide behind a fresh start.
 */
import { expect, test } from "vitest";
import { findChapter, listChapters, writeChapterFile } from "../../../src/platform/book/chapter-store.ts";
import { loadProject } from "../../../src/platform/book/project-loader.ts";
import { MemoryFileStore } from "../../../testing/memory-file-store.ts";
import { type Random, randomFrom } from "../../../testing/random.ts";
import type { Question } from "../../../testing/scripted-author.ts";
import { bookFiles, type OpenTestBook, openTestBook, ROOT } from "../../../testing/written-book.ts";
import { outlineChapters } from "../outline/outline-model.ts";
import type { StructureOp } from "../outline/structure-ops.ts";
import { applyStructureOp } from "./structure-commands.ts";

const STEPS = 40;
/**
 * 夜 is in the list twice to make equal titles frequent, as they force files to wait under
 * temporary names.
 */
const TITLES = ["夜", "夜", "雨夜来客", "归途"];
const agree = ({ choices }: Question) => choices?.[0];

/** Answers whichever call it likes first, and now and then stops for good in the middle: then the program has died. */
function moodyStore(files: Record<string, string>, random: Random): MemoryFileStore {
  // Some devices move many files in one step, others one by one.
  const store = new MemoryFileStore(files, { basic: random(2) === 0 });
  // Each call queues up and schedules the release of one waiting call, picked at random. Releases
  // and calls are equal in number, so none waits forever: with A and B queued, the first release
  // may free B and the second A.
  const waiting: (() => void)[] = [];
  const lastCall = random(3) === 0 ? random(120) : Number.POSITIVE_INFINITY;
  store.beforeCall = async ({ number }) => {
    const turn = new Promise<void>((resolve) => waiting.push(resolve));
    setImmediate(() => waiting.splice(random(waiting.length), 1)[0]?.());
    await turn;
    // All calls with a higher number fail, so the store stays dead. An earlier one that is still
    // waiting goes through.
    if (number > lastCall) throw new Error("程序已结束");
  };
  return store;
}

function randomChange({ project }: OpenTestBook, random: Random): StructureOp {
  const ids = outlineChapters(project.outline).map(({ id = "" }) => id);
  const at = random(ids.length);
  const id = ids[at] ?? "";
  // One more than there are ids: the extra value finds nothing and becomes null, for no chapter to
  // stand in front of.
  const beforeId = ids[random(ids.length + 1)] ?? null;
  const title = TITLES[random(TITLES.length)] ?? "";
  const ops: StructureOp[] = [
    { kind: "insert", volumeIndex: 0, beforeId, title },
    { kind: "move", id, volumeIndex: 0, beforeId: beforeId === id ? null : beforeId },
    { kind: "rename", id, title },
    { kind: "split", id, title },
  ];
  // The last chapter has none after it to merge with, and as it is never removed, the book can't
  // run empty.
  if (at < ids.length - 1) ops.push({ kind: "merge", id }, { kind: "remove", id });
  return ops[random(ops.length)] as StructureOp;
}

/** As an editor saves: it looks for its chapter, and that one may move meanwhile. */
async function save({ project }: OpenTestBook, id: string, text: string): Promise<void> {
  // Number and title are taken before the waiting starts and may be outdated when the text is
  // written; the id is what still holds then.
  const { index = 0, title = "" } = outlineChapters(project.outline).find((chapter) => chapter.id === id) ?? {};
  const existing = await findChapter(project, { id, index }, { fresh: true });
  await writeChapterFile(project, index, title, text, { id, existing });
}

test.each([1, 2, 3, 4, 5, 6])(
  "whatever the author does at once, and wherever the program dies, no text is lost or misplaced (sequence %i)",
  async (seed) => {
    const random = randomFrom(seed);
    let files: Record<string, string> = bookFiles();
    for (let step = 1; step <= STEPS; step++) {
      const store = moodyStore(files, random);
      // The program may die while opening, too. Then nothing is changed in this step, but the
      // reopening below is checked all the same.
      const book = await openTestBook(store, agree, agree).catch(() => undefined);
      // Every text names its chapter. These have to be somewhere afterwards; those just saved, in their chapters.
      const written = new Set(
        Object.entries(files).flatMap(([path, text]) => (/\/chapters\/\d/.test(path) ? text.split("\n").slice(1) : [])),
      );
      const saved = new Map<string, string>();
      if (book) {
        const ids = outlineChapters(book.project.outline).map(({ id = "" }) => id);
        // Not awaited, so that the saves below run into the middle of it.
        const change = applyStructureOp(book.context, book.project, randomChange(book, random));
        const [first = "", second = ""] = [random(ids.length), random(ids.length)].map((at) => ids[at]);
        // The set keeps one chapter from being saved twice at once, when either draft could end up
        // as the last.
        const saves = [...new Set([first, second])].map(async (id) => {
          // The text begins with its chapter's id, by which it is recognised later in a wrong
          // file.
          const text = `${id}的第${step}稿`;
          await save(book, id, text);
          // Noted only once the save has succeeded; a failed one promises nothing.
          saved.set(id, text);
        });
        // Failures are expected here, and what counts is the state they leave.
        await Promise.allSettled([change, ...saves]);
      }

      // The new store has none of the delays and failures, so loading has to put right whatever
      // was left half-way.
      const restarted = new MemoryFileStore(store.snapshot());
      const project = await loadProject(restarted, ROOT);
      files = restarted.snapshot();
      const everything = Object.values(files).join("\n");
      for (const text of [...written, ...saved.values()]) expect(everything, `step ${step}`).toContain(text);

      const chapters = await listChapters(project, { strict: true });
      const planned = outlineChapters(project.outline);
      for (const { id = "", index } of planned) {
        // A chapter without a file is fine. One with two files gives two entries and fails even if
        // both have the right number, such as "/002-" for index 2.
        const own = chapters.filter((chapter) => chapter.id === id);
        expect(
          own.map((chapter) => chapter.path.includes(`/${String(index).padStart(3, "0")}-`)),
          `step ${step}: files of ${id}`,
        ).toEqual(own.length ? [true] : []);
        const text = own[0]?.content ?? "";
        expect(text, `step ${step}`).toContain(saved.get(id) ?? "");
        // Only a chapter that is gone may have left its text to another.
        const strangers = planned.filter((chapter) => chapter.id !== id && text.includes(`${chapter.id}的`));
        expect(strangers, `step ${step}: in the text of ${id}`).toEqual([]);
      }
    }
  },
);
