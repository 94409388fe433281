/** A small written book on a device in memory, for tests that rearrange it. */

import { readChapterIdMarker } from "../core/project/outline/chapter-id.ts";
import { parseOutline } from "../core/project/outline/outline-document.ts";
import { outlineChapters } from "../core/project/outline/outline-model.ts";
import type { Project } from "../src/platform/book/project.ts";
import { loadProjectCached } from "../src/platform/book/project-loader.ts";
import { defaultProjectMeta, serializeProjectMeta } from "../src/platform/book/project-meta.ts";
import type { MemoryFileStore } from "./memory-file-store.ts";
import type { ScriptedAnswer } from "./scripted-author.ts";
import { createTestContext, type TestContext } from "./test-context.ts";

export const ROOT = "雨夜";

export const BOOK = {
  "novel.json": serializeProjectMeta({ ...defaultProjectMeta(ROOT), canonSyncedThrough: 3 }),
  "outline.md": [
    "# 雨夜",
    "",
    "## 第一卷 起",
    "",
    "### 第1章 开端 <!-- cid:aaaaaaaa -->",
    "",
    "林舟进城。",
    "",
    "### 第2章 追兵 <!-- cid:bbbbbbbb -->",
    "",
    "城门落锁。",
    "",
    "### 第3章 翻墙 <!-- cid:cccccccc -->",
    "",
    "翻墙而出。",
    "",
  ].join("\n"),
  "recap.md": "# 前情提要\n\n## 第1章 开端 ★★\n\n进城。\n\n## 第3章 翻墙 ★★★\n\n出城。\n",
  "foreshadowing.md": "## 伏笔：玉佩\n- 状态：埋设\n- 埋设章：3\n",
  "chapters/001-开端.md": "<!-- cid:aaaaaaaa -->\n正文一\n",
  "chapters/002-追兵.md": "<!-- cid:bbbbbbbb -->\n正文二\n",
  "chapters/003-翻墙.md": "<!-- cid:cccccccc -->\n正文三\n",
} as const;

/** Paths begin at the book's folder; `undefined` leaves a file out. */
export type BookChanges = Record<string, string | undefined>;

export function bookFiles(changes: BookChanges = {}): Record<string, string> {
  const files = Object.entries<string | undefined>({ ...BOOK, ...changes });
  return Object.fromEntries(files.flatMap(([path, text]) => (text === undefined ? [] : [[`${ROOT}/${path}`, text]])));
}

export interface OpenTestBook extends TestContext {
  project: Project;
  /** Text of a file of the book. */
  read(path: string): string | undefined;
}

export async function openTestBook(
  files: Record<string, string> | MemoryFileStore,
  ...answers: ScriptedAnswer[]
): Promise<OpenTestBook> {
  const device = await createTestContext({ files, projectRoot: ROOT, answers });
  const project = await loadProjectCached(device.context);
  if (!project) throw new Error("There is no book.");
  return { ...device, project, read: (path) => device.store.text(`${ROOT}/${path}`) };
}

/** What the book consists of: of its machine folder only the knowledge ledger. */
export function contentsOf(store: MemoryFileStore): Record<string, string> {
  const files = Object.entries(store.snapshot()).map(([path, text]): [string, string] => [
    path.slice(ROOT.length + 1),
    text,
  ]);
  return Object.fromEntries(files.filter(([path]) => !path.startsWith(".novel/") || path === ".novel/knowledge.json"));
}

export function backupsIn(store: MemoryFileStore): string[] {
  const folders = Object.keys(store.snapshot()).map((path) => /\.novel\/(structure-backup-[^/]+)\//.exec(path)?.[1]);
  return [...new Set(folders.filter((name) => name !== undefined))];
}

/** Each chapter of the outline with the text that its id and its number lead to, "" for one without a file. */
export function textsByChapter(store: MemoryFileStore): Record<string, string> {
  const contents = contentsOf(store);
  const texts = new Map<string, string>();
  for (const [path, text] of Object.entries(contents)) {
    const [, number] = /^chapters\/(\d+)-[^/]*$/.exec(path) ?? [];
    const marker = readChapterIdMarker(text);
    if (!number) continue;
    const key = `${Number(number)} ${marker?.id}`;
    if (texts.has(key)) throw new Error(`Two files for chapter ${key}.`);
    texts.set(key, marker?.body.trim() ?? "");
  }
  const chapters = outlineChapters(parseOutline(contents["outline.md"] ?? ""));
  return Object.fromEntries(chapters.map(({ id = "", index }) => [id, texts.get(`${index} ${id}`) ?? ""]));
}
