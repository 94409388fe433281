/** Writes imported chapters as a new book: one volume, every text as it was. */
import { createProjectFiles } from "../../../platform/book/book-creation.ts";
import { maskMaterialHeaders } from "../../../platform/book/materials.ts";
import type { FileStore, TextFile } from "../../../platform/file-store.ts";
import { MATERIALS_DIR } from "../../../platform/project-layout.ts";
import { joinPath } from "../../../platform/store-paths.ts";
import { outlinedChapterFiles } from "../new-book-chapters.ts";
import { type ChapterImportPlan, IMPORT_PREAMBLE_FILE, UNTITLED } from "./import-plan.ts";

/** `root` is a folder that `makeBook` gave. */
export async function importChaptersAsProject(
  fs: FileStore,
  root: string,
  title: string,
  plan: ChapterImportPlan,
): Promise<void> {
  const chapters = plan.chapters.map(({ index, title }) => ({ index, title: title || UNTITLED, summary: "" }));
  const outline = { title, volumes: [{ title: "第一卷", chapters }] };
  const texts = new Map(plan.chapters.map(({ index, body }) => [index, body]));
  const files = [...outlinedChapterFiles(outline, texts), ...preambleFile(title, plan)];
  await createProjectFiles(fs, root, title, undefined, files);
}

function preambleFile(title: string, { preamble, preambleFiles }: ChapterImportPlan): TextFile[] {
  if (!preamble) return [];
  const lines = [
    "# 正文导入 · 前言",
    "",
    `> 导入「${title}」时，首个章标题之前的文字（来源：${preambleFiles.join("、")}）。`,
    "> 原文原样保留，可手动归入设定或删掉。",
    "",
    maskMaterialHeaders(preamble),
    "",
  ];
  return [{ path: joinPath(MATERIALS_DIR, IMPORT_PREAMBLE_FILE), text: lines.join("\n") }];
}
