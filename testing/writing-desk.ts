/** A planned book of which some chapters are written, with all that it takes to write the others. */
import { BatchController, type BatchRun } from "../core/ai/batch/batch-controller.ts";
import { COST_NOTICE_KV_KEY } from "../core/ai/usage/cost-notice.ts";
import { defaultProjectMeta, serializeProjectMeta } from "../src/platform/book/project-meta.ts";
import { type BookAtWork, openBookAtWork, type WorkOptions } from "./book-at-work.ts";
import type { ScriptedReply } from "./scripted-provider.ts";
import { BOOK, type BookChanges, ROOT } from "./written-book.ts";

export interface PlannedChapter {
  title: string;
  id: string;
  summary: string;
  /** Absent while it isn't written. */
  text?: string;
}

export const CHAPTERS: readonly PlannedChapter[] = [
  { title: "开端", id: "aaaaaaaa", summary: "林舟进城。", text: "林舟在雨里进了城。" },
  { title: "追兵", id: "bbbbbbbb", summary: "城门落锁。", text: "身后的马蹄声近了。" },
  { title: "翻墙", id: "cccccccc", summary: "翻墙而出。" },
];

/** Outline and chapters in the place of those of the written book, whose ledgers go. */
function plannedBook(chapters: readonly PlannedChapter[]): BookChanges {
  const headings = chapters.map(
    ({ title, id, summary }, at) => `### 第${at + 1}章 ${title} <!-- cid:${id} -->\n\n${summary}\n`,
  );
  const written = chapters.flatMap(({ title, id, text }, at) => {
    const path = `chapters/${String(at + 1).padStart(3, "0")}-${title}.md`;
    return text === undefined ? [] : [[path, `<!-- cid:${id} -->\n${text}\n`]];
  });
  return {
    ...Object.fromEntries(Object.keys(BOOK).map((path) => [path, undefined])),
    "novel.json": serializeProjectMeta(defaultProjectMeta(ROOT)),
    "outline.md": ["# 雨夜\n", "## 第一卷 起\n", ...headings].join("\n"),
    ...Object.fromEntries(written),
  };
}

export interface WritingDesk extends BookAtWork {
  batch: BatchController;
  /** The messages of each request so far. */
  sent(): { system: string; user: string }[];
  /** Names of the copies of texts that are in no file yet. */
  pendingCopies(): string[];
}

export interface DeskOptions extends Omit<WorkOptions, "replies"> {
  chapters?: readonly PlannedChapter[];
  /** In their order, or told from the request's text. */
  replies?: readonly ScriptedReply[] | ((user: string) => ScriptedReply);
  run?: BatchRun;
}

export async function openWritingDesk(options: DeskOptions = {}): Promise<WritingDesk> {
  const { chapters = CHAPTERS, files, settings, replies = [], run, ...rest } = options;
  const desk = await openBookAtWork({
    ...rest,
    files: { ...plannedBook(chapters), ...files },
    settings: { wordCountTolerance: 0, ...settings },
    replies: typeof replies === "function" ? ({ body }) => replies(body.messages[1].content) : replies,
  });
  await desk.context.adapter.kv.set(COST_NOTICE_KV_KEY, true);
  return {
    ...desk,
    batch: new BatchController(desk.context, run ?? (() => Promise.reject(new Error("No batch was expected.")))),
    sent: () => desk.requests.map(({ body }) => ({ system: body.messages[0].content, user: body.messages[1].content })),
    pendingCopies: () => desk.leftovers().filter((path) => path.startsWith("pending-")),
  };
}
