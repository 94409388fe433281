/** What the program itself does before a chapter's request goes out, in a book of which all but the last is written. */

import { getSettings } from "../../core/ai/settings/settings-model.ts";
import { runBatch } from "../../core/chapters/batch/run-batch.ts";
import { assembleChapterContext } from "../../core/chapters/context/chapter-context.ts";
import { buildChapterAssembleInput } from "../../core/chapters/context/context-input.ts";
import { outlineChapters } from "../../core/project/outline/outline-model.ts";
import { invalidateProjectChapter } from "../../src/platform/book/chapter-cache.ts";
import { listChapters, previousChapterTexts } from "../../src/platform/book/chapter-store.ts";
import { openLongBook } from "../book.ts";
import type { Row } from "../row.ts";

/**
 * The rows here work at the end of the stored book: one assembles the context of the last chapter,
 * the others run a batch over chapters that were deleted first. All start from `bookToBeFinished`,
 * which opens a device and sets the token budget. The batch rows then put a function of their own
 * in the place of the adapter's `fetch`, so no request leaves the page. They delete chapters and
 * change settings, which is why none of the rows is marked `sharesBook`.
 */
const RECENT_CHAPTERS = 20;

async function bookToBeFinished(chapters: number) {
  const device = await openLongBook({ chapters });
  const { context, project } = device;
  const last = outlineChapters(project.outline).at(-1);
  const file = (await listChapters(project)).at(-1);
  // `at(-1)` gives undefined on an empty list. Both are needed: the outline's entry for the
  // context, the file for its path in the store.
  if (!last || !file) throw new Error("The book has no chapters.");
  await context.adapter.config.update({ contextTokenBudget: 100_000 });
  return { ...device, last, file };
}

const chapterContext: Row = {
  id: "chapter-context",
  title: "everything that a chapter's request tells, 300 people, 20 chapters before it",
  bound: 100,
  growth: "none",
  // The earlier texts and the input are gathered here, so that only the assembly is timed and
  // reading the store is not.
  async prepare(chapters) {
    const { context, project, last } = await bookToBeFinished(chapters);
    const recent = await previousChapterTexts(project, last.index, RECENT_CHAPTERS);
    const input = await buildChapterAssembleInput(context, project, getSettings(context), last, recent);
    let included = 0;
    return {
      run() {
        // Kept outside `run` because `findings` is asked later and sees the count of the last run.
        included = assembleChapterContext(input).includedRecentChapters;
      },
      findings: () => [{ text: `${included} chapters went in`, holds: included > 0 }],
    };
  },
};

/** The provider refuses at once, which ends the run. */
const batchStep: Row = {
  id: "batch-step",
  title: "one chapter of a batch, up to its request",
  bound: 200,
  async prepare(chapters) {
    const { context, project, fs, file } = await bookToBeFinished(chapters);
    // Leaves exactly one chapter for the batch to write. The request for it is refused, so it is
    // still missing at the next run and no `reset` is needed.
    await fs.delete(file.path);
    await context.adapter.secrets.set("novel.apiKey.deepseek", "sk-0123456789");
    context.adapter.http.fetch = async () => new Response("", { status: 401 });
    // Nobody keeps the controller, so the signal never fires and the batch can end only by itself.
    const signal = new AbortController().signal;
    let stopped = "";
    return {
      async run() {
        const progress = await runBatch(context, project, { autoAccept: true, signal, onProgress: () => {} });
        stopped = `${progress.status} at ${progress.completed}`;
      },
      // With 2,000 chapters the text has to be "stopped at 1999": all the others count as
      // completed, and the run got as far as the refused request.
      findings: () => [{ text: stopped, holds: stopped === `stopped at ${chapters - 1}` }],
    };
  },
};

/**
 * Both the number of chapters deleted before a run and the divisor in `counted`, so the two can't
 * drift apart.
 */
const MISSING = 6;
/**
 * 300 numbered lines of prose, then the line that ends the chapter's text, then the sections for
 * the bookkeeping.
 */
const REPLY = [
  ...Array.from({ length: 300 }, (_, n) => `第${n}步，他又往前走了走。`),
  "【——正文结束，以下为章后记账——】",
  "【前情提要】\n他走了很远。\n重要性：2",
  "【人物状态】\n无",
  "【知情边界】\n无",
  "【伏笔台账】\n无",
].join("\n");

/** The provider answers at once, so that what is left is the program's own work and the store's. */
const batchChapter: Row = {
  id: "batch-chapter",
  title: "each further chapter of a batch, with its bookkeeping",
  bound: 250,
  async prepare(chapters) {
    const { context, project, fs } = await bookToBeFinished(chapters);
    // The list is taken while the files still exist; `reset` needs their paths after they are
    // gone.
    const missing = (await listChapters(project)).slice(-MISSING);
    await context.adapter.config.update({ beatsRollingGenerate: false, driftDetectEnabled: false });
    await context.adapter.secrets.set("novel.apiKey.deepseek", "sk-0123456789");
    // One server-sent event. The empty line at the end is what closes it.
    const event = (choice: object) => `data: ${JSON.stringify({ choices: [{ index: 0, ...choice }] })}\n\n`;
    // The whole reply comes in a single delta, and a second event tells that the model has
    // stopped.
    const body = event({ delta: { content: REPLY } }) + event({ delta: {}, finish_reason: "stop" });
    const headers = { "content-type": "text/event-stream" };
    // A response's body can be read only once, so each request gets a new one. All get the same
    // reply, whatever they ask.
    context.adapter.http.fetch = async () => new Response(`${body}data: [DONE]\n\n`, { headers });
    const { signal } = new AbortController();
    let begun: number[] = [];
    let written = 0;
    return {
      // The previous run wrote these chapters, so they have to go again from the store and from
      // the project's cache as well; otherwise the batch could find nothing left to do.
      async reset() {
        for (const { path } of missing) {
          await fs.delete(path);
          invalidateProjectChapter(project, path);
        }
        // `counted` reads the times of one run only. If 1,500 ms pass between the second report
        // and the last, it gives 1,500 / 6 = 250 ms a chapter.
        begun = [];
      },
      async run() {
        const onProgress = () => begun.push(performance.now());
        written = (await runBatch(context, project, { autoAccept: true, signal, onProgress })).completed;
      },
      // The first report comes before the run has read anything, the last one at its end.
      counted: () => ((begun.at(-1) ?? 0) - (begun[1] ?? 0)) / MISSING,
      // `completed` includes the chapters that were there before: for a book of 2,000 it has to be
      // 2,000, not 6.
      findings: () => [{ text: `${written} chapters are written`, holds: written === chapters }],
    };
  },
};

export const CHAPTER_ROWS = [chapterContext, batchStep, batchChapter];
