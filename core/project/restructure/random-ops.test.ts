/*
 * Does a long chain of random structure changes to a generated book and checks after each that
 * every text is still with its chapter. The test keeps its own map from chapter id to text, works
 * out what an operation should do to it, and compares that with what the store holds afterwards.
 * The seed fixes the book and the operations, so a failing sequence can be run again.
 */
import { expect, test } from "vitest";
import { longBookFiles } from "../../../testing/long-book.ts";
import { randomFrom } from "../../../testing/random.ts";
import type { Question } from "../../../testing/scripted-author.ts";
import { contentsOf, openTestBook, ROOT, textsByChapter } from "../../../testing/written-book.ts";
import { outlineChapters } from "../outline/outline-model.ts";
import type { StructureOp } from "../outline/structure-ops.ts";
import { applyStructureOp } from "./structure-commands.ts";

/**
 * The doubled title makes chapters of the same name likely, which titles alone can't tell apart.
 */
const TITLES = ["夜", "夜", "雨夜来客", "归途"];

test.each([1, 2, 3, 4])("whatever is done to a book, every text stays with its chapter (sequence %i)", async (seed) => {
  const random = randomFrom(seed);
  const files = [...longBookFiles({ chapters: 14, chapterLength: 30, seed })].map(({ path, text }) => [
    `${ROOT}/${path}`,
    // Some chapters are old files without a marker, some have no text yet.
    path.startsWith("chapters/") && random(4) === 0 ? text.replace(/^<!--.*\n/, "") : text,
  ]);
  const agree = ({ choices }: Question) => choices?.[0];
  // Leaves out the files of chapters 3, 7 and 13, which are then planned but unwritten.
  const book = await openTestBook(Object.fromEntries(files.filter(([path]) => !/chapters\/0\d[37]/.test(path ?? ""))));
  book.author.expect(agree);
  // Texts are followed by id, so each chapter needs one before the first comparison.
  await applyStructureOp(book.context, book.project, { kind: "ensureIds" });
  let texts = new Map(Object.entries(textsByChapter(book.store)));

  for (let step = 0; step < 40; step++) {
    const { volumes } = book.project.outline;
    const ids = outlineChapters(book.project.outline).map(({ id = "" }) => id);
    const at = random(ids.length);
    const id = ids[at] ?? "";
    const volumeIndex = random(volumes.length);
    const chapters = volumes[volumeIndex]?.chapters ?? [];
    // One place beyond the last chapter is drawn as well; it gives null, which stands for the end
    // of the volume.
    const beforeId = chapters[random(chapters.length + 1)]?.id ?? null;
    const title = TITLES[random(TITLES.length)] ?? "";
    const ops: StructureOp[] = [
      { kind: "insert", volumeIndex, beforeId, title },
      { kind: "move", id, volumeIndex, beforeId: beforeId === id ? null : beforeId },
      { kind: "rename", id, title },
      { kind: "split", id, title },
      { kind: "addVolume", title },
    ];
    // The last chapter has none behind it to merge with. Leaving out `remove` there, too, keeps
    // the book from running empty.
    if (at < ids.length - 1) ops.push({ kind: "merge", id }, { kind: "remove", id });
    const op = ops[random(ops.length)] as StructureOp;

    // Not every operation asks, so answers may be left over. This fills them up to two again.
    book.author.expect(...Array(2 - book.author.unused).fill(agree));
    const summary = await applyStructureOp(book.context, book.project, op);
    const expected = new Map(texts);
    for (const { id: inserted } of summary?.inserted ?? []) expected.set(inserted, "");
    const next = ids[at + 1] ?? "";
    // The joined text has a blank line between its parts. An empty part is filtered out first, so
    // that it adds no blank line.
    if (op.kind === "merge") expected.set(id, [texts.get(id), texts.get(next)].filter(Boolean).join("\n\n"));
    if (op.kind === "merge" || op.kind === "remove") expected.delete(op.kind === "merge" ? next : id);
    texts = new Map(Object.entries(textsByChapter(book.store)));
    expect(texts, `${step}: ${JSON.stringify(op)}`).toEqual(expected);
  }
  const written = [...texts.values()].filter(Boolean).length;
  const left = Object.keys(contentsOf(book.store)).filter((path) => /^chapters\/[^/]*$/.test(path));
  // Chapters without text have no file, and no old or temporary name may be left lying in the
  // folder.
  expect(left).toHaveLength(written);
});
