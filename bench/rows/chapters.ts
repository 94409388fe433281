/** What the program itself does before a chapter's request goes out, in a book of which all but the last is written. */

import { getSettings } from "../../core/ai/settings/settings-model.ts";
import { runBatch } from "../../core/chapters/batch/run-batch.ts";
import { assembleChapterContext } from "../../core/chapters/context/chapter-context.ts";
import { buildChapterAssembleInput } from "../../core/chapters/context/context-input.ts";
import { outlineChapters } from "../../core/project/outline/outline-model.ts";
import { listChapters, previousChapters } from "../../src/platform/book/chapter-store.ts";
import { openLongBook } from "../book.ts";
import type { Row } from "../row.ts";

const RECENT_CHAPTERS = 20;

async function bookToBeFinished(chapters: number) {
  const device = await openLongBook({ chapters });
  const { context, project } = device;
  const last = outlineChapters(project.outline).at(-1);
  const file = (await listChapters(project)).at(-1);
  if (!last || !file) throw new Error("The book has no chapters.");
  await context.adapter.config.update({ contextTokenBudget: 100_000 });
  return { ...device, last, file };
}

const chapterContext: Row = {
  id: "chapter-context",
  title: "everything that a chapter's request tells, 300 people, 20 chapters before it",
  bound: 100,
  growth: "none",
  async prepare(chapters) {
    const { context, project, last } = await bookToBeFinished(chapters);
    const recent = await previousChapters(project, last.index, RECENT_CHAPTERS);
    const input = await buildChapterAssembleInput(context, project, getSettings(context), last, recent);
    let included = 0;
    return {
      run() {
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
    await fs.delete(file.path);
    await context.adapter.secrets.set("novel.apiKey.deepseek", "sk-0123456789");
    context.adapter.http.fetch = async () => new Response("", { status: 401 });
    const signal = new AbortController().signal;
    let stopped = "";
    return {
      async run() {
        const progress = await runBatch(context, project, { autoAccept: true, signal, onProgress: () => {} });
        stopped = `${progress.status} at ${progress.completed}`;
      },
      findings: () => [{ text: stopped, holds: stopped === `stopped at ${chapters - 1}` }],
    };
  },
};

export const CHAPTER_ROWS = [chapterContext, batchStep];
