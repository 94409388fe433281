/*
 * Plays forty random steps on a six-chapter book for each seed and checks that text and recap stay
 * with the chapter they were written for. A step retypes the outline, moves a chapter by command,
 * or writes a chapter and its recap. The set `told` collects the plans that have been written, and
 * both checks at the end of a step rest on it. A plan is never edited, so it identifies a chapter
 * whose number, title or id has changed.
 */
import { expect, test } from "vitest";
import { readChapterText } from "../../../src/platform/book/chapter-store.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import { saveRecapEntry, updateProjectDoc } from "../../../src/platform/book/project-docs.ts";
import { saveChapter } from "../../../src/platform/book/save-chapter.ts";
import { randomFrom } from "../../../testing/random.ts";
import type { Question } from "../../../testing/scripted-author.ts";
import { openTestBook, ROOT } from "../../../testing/written-book.ts";
import { withKeptChapterIds } from "../outline/kept-chapter-ids.ts";
import { outlineChapters } from "../outline/outline-model.ts";
import { followOutlineText } from "./follow-outline-text.ts";
import { applyStructureOp } from "./structure-commands.ts";

/**
 * Takes the first choice offered, and gives undefined for a question without choices.
 */
const agree = ({ choices }: Question) => choices?.[0];

/** Each chapter's plan is a sign of its own, by which its text and its recap are known. */
function planned({ outline }: Project) {
  // A chapter without an id gets an empty one, which the checks below pass over as falsy.
  return outlineChapters(outline).map(({ id = "", index, title, summary }) => ({ id, index, title, plan: summary }));
}

test.each([0, 1, 2, 35, 143, 168])(
  "whatever the author types into the outline, each chapter keeps its own text and recap (sequence %i)",
  async (seed) => {
    const random = randomFrom(seed);
    // Counts new chapters and new titles alike, so no title or plan turns up twice. After a
    // retitling the numbers part: 章8 may stand over 计划7, which is why titles can't identify a
    // chapter here.
    let count = 0;
    const block = () => `### 章${++count}\n\n计划${count}。\n\n`;
    const chapters = Array.from({ length: 6 }, block).join("");
    const book = await openTestBook({ [`${ROOT}/novel.json`]: "{}", [`${ROOT}/outline.md`]: `## 卷\n\n${chapters}` });
    const { context, project } = book;
    const told = new Set<string>();
    // The outline above is written without ids, so they are given out before the first edit.
    await applyStructureOp(context, project, { kind: "ensureIds" });

    for (let step = 0; step < 40; step++) {
      // Fills the queue up to three answers again: with one left unused, two are added.
      book.author.expect(...Array(3 - book.author.unused).fill(agree));
      const before = planned(project);
      const at = random(before.length);
      const { id, index, title, plan } = before[at] ?? { id: "", index: 0, title: "", plan: "" };
      // In order: insert, delete while more than four chapters are there, move, retitle, and strip
      // the comments from all blocks. Retitling replaces the whole heading line, so an id comment
      // in it is lost as well. The last edit leaves a single block, which does no harm because the
      // blocks are joined afterwards anyway.
      const edits: ((blocks: string[]) => unknown)[] = [
        (blocks) => blocks.splice(at, 0, block()),
        (blocks) => blocks.length > 4 && blocks.splice(at, 1),
        (blocks) => blocks.splice(random(blocks.length), 0, ...blocks.splice(at, 1)),
        (blocks) => blocks.splice(at, 1, (blocks[at] ?? "").replace(/^### .*/, `### 章${++count}`)),
        (blocks) => blocks.splice(0, blocks.length, blocks.join("").replace(/ <!--.*-->/g, "")),
      ];
      // Five edits for nine numbers: from 5 on there is none, and the step moves or writes a
      // chapter instead.
      const edit = edits[random(9)];
      if (edit) {
        await updateProjectDoc(project, "outline", (text) => {
          // What stands before the first chapter heading is kept apart, so the edits can't shift
          // the volume's own heading.
          const [head = "", ...blocks] = text.split(/^(?=### )/m);
          edit(blocks);
          return withKeptChapterIds(text, head + blocks.join(""));
        });
      } else if (id && random(4) === 0) {
        await applyStructureOp(context, project, { kind: "move", id, volumeIndex: 0, beforeId: null });
      } else {
        await saveChapter(project, { index, title }, `${plan}正文`, { onIdConflict: async () => "trash" });
        await followOutlineText(context, project);
        // Looked up anew by its plan, since the chapter may have another number once the files
        // have followed the outline.
        const now = planned(project).find((chapter) => chapter.plan === plan);
        await saveRecapEntry(project, { index: now?.index ?? 0, title: now?.title ?? "", summary: plan, weight: 2 });
        told.add(plan);
        const recaps = planned(project).filter((chapter) => told.has(chapter.plan));
        // Goes through all recaps written so far, as a step can damage another chapter's as well
        // as its own.
        for (const chapter of recaps) {
          const recap = project.recap.find((entry) => entry.index === chapter.index);
          expect(recap?.summary, `step ${step}: recap of ${chapter.plan}`).toBe(chapter.plan);
        }
      }
      const now = planned(project);
      // While no file has an id of the outline's, one with the chapter's number is shown, and the author is asked about it.
      if (!now.some((chapter) => told.has(chapter.plan))) continue;
      // A chapter nobody has written must read as empty: this shows when a text has landed under
      // the wrong heading.
      for (const chapter of now.filter((candidate) => candidate.id)) {
        const text = (await readChapterText(project, chapter.index)) ?? "";
        expect(text, `step ${step}: text of ${chapter.plan}`).toBe(told.has(chapter.plan) ? `${chapter.plan}正文` : "");
      }
    }
  },
);
