/** Writes a planned settings import as a new book. */
import { replaceForbiddenCharacters } from "../../../../core/text/file-name-characters.ts";
import { cutToBytes } from "../../../../core/text/word-count.ts";
import { createProjectFiles } from "../../../platform/book/book-creation.ts";
import type { FileStore } from "../../../platform/file-store.ts";
import { DOC_FILES, MATERIALS_DIR } from "../../../platform/project-layout.ts";
import { joinPath } from "../../../platform/store-paths.ts";
import { fileStem } from "../picked-texts.ts";
import { type TxtImportPlan, type TxtStash, tidy } from "./import-plan.ts";

const STASH_CATEGORY = "设定原稿";
/** Leaves room in a file name of 255 bytes for the category before it and the ending after it. */
const STASH_STEM_MAX_BYTES = 200;

export async function writeTxtImportProject(
  fs: FileStore,
  folder: string,
  title: string,
  plan: TxtImportPlan,
): Promise<void> {
  const docs = plan.docs.map(({ doc, text }) => ({ path: DOC_FILES[doc], text }));
  const materials = [...renderStashFiles(plan.stashes)].map(([name, text]) => ({
    path: joinPath(MATERIALS_DIR, name),
    text,
  }));
  await createProjectFiles(fs, folder, title, undefined, [...docs, ...materials]);
}

/** One material file for each imported file that left something over, by name. */
export function renderStashFiles(stashes: readonly TxtStash[]): Map<string, string> {
  const byFile = new Map<string, TxtStash[]>();
  for (const stash of stashes) byFile.set(stash.file, [...(byFile.get(stash.file) ?? []), stash]);
  const files = new Map<string, string>();
  for (const [file, left] of byFile) files.set(stashFileName(file, files), renderStashFile(file, left));
  return files;
}

/** "设定.txt" and "设定.md" must not end in the same file. */
function stashFileName(file: string, taken: ReadonlyMap<string, unknown>): string {
  const allowed = replaceForbiddenCharacters(fileStem(file), "").trim();
  const stem = cutToBytes(allowed, STASH_STEM_MAX_BYTES).trim() || "未命名";
  let name = `${STASH_CATEGORY}-${stem}.md`;
  for (let number = 2; taken.has(name); number++) name = `${STASH_CATEGORY}-${stem}-${number}.md`;
  return name;
}

function renderStashFile(file: string, stashes: readonly TxtStash[]): string {
  const lines = [
    `# ${STASH_CATEGORY} · ${fileStem(file)}`,
    "",
    "> txt 导入时未自动归入设定文档的内容，原样保存在这里；可手动粘贴到对应文档后删除本条。",
    `分类：${STASH_CATEGORY}`,
    "",
  ];
  for (const { text, reason } of stashes) lines.push(text, "", `> 未归类原因：${reason}`, "");
  return tidy(lines.join("\n"));
}
