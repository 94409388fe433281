/** Brings a book back from a zip. */
import { failureText } from "../../../core/text/failure-text.ts";
import { forgetBook } from "../../platform/book/project-loader.ts";
import { PROJECT_META_FILE } from "../../platform/project-layout.ts";
import { joinPath, sanitizeFolderName, uniquePath } from "../../platform/store-paths.ts";
import { importProjectZip } from "../../platform/zip/project-import.ts";
import type { HomeDeps } from "./home-deps.ts";

/** Unpacked, stored and kept beside the zip itself, a book takes so many times the zip's size. */
const SPACE_FACTOR = 6;
const MEGABYTE = 1_048_576;
const NOTES_SHOWN = 3;

/** The new book's folder, or nothing when there is none. */
export async function importZipBackup(deps: HomeDeps, file: File): Promise<string | undefined> {
  const { ctx, interaction, toasts } = deps;
  const { fs } = ctx.adapter;
  try {
    await ensureImportSpace(file);
    const { folder, files, notes } = await interaction.withProgress(
      { title: `正在导入「${file.name}」…` },
      async () => {
        const folder = await uniquePath(fs, sanitizeFolderName(file.name.replace(/\.zip$/i, "")));
        // A book of this name may have vanished outside the program.
        await forgetBook(ctx.adapter, folder);
        return { folder, ...(await importProjectZip(fs, new Uint8Array(await file.arrayBuffer()), folder)) };
      },
    );
    if (!(await fs.exists(joinPath(folder, PROJECT_META_FILE)))) {
      await fs.delete(folder);
      toasts.error("zip 里没有 novel.json，不是有效的小说项目备份。");
      return undefined;
    }
    toasts.info(`已导入 ${files} 个文件到「${folder}」。`);
    if (notes.length) {
      const more = notes.length > NOTES_SHOWN ? ` 等 ${notes.length} 处` : "";
      toasts.warn(`部分条目名已改写：${notes.slice(0, NOTES_SHOWN).join("；")}${more}`);
    }
    return folder;
  } catch (error) {
    toasts.error(failureText(error, "导入失败：文件已损坏。"));
    return undefined;
  }
}

/** Fails when the import would not fit. Where the browser tells nothing, it may be tried. */
async function ensureImportSpace(file: File): Promise<void> {
  const { usage = 0, quota = 0 } = await readStorageEstimate();
  const needed = file.size * SPACE_FACTOR;
  if (!quota || usage + needed <= quota) return;
  const inMegabytes = (bytes: number) => Math.max(0, Math.round(bytes / MEGABYTE));
  throw new Error(
    `存储空间不足：剩余约 ${inMegabytes(quota - usage)}MB，导入「${file.name}」预计还需约 ${inMegabytes(needed)}MB。请先导出备份并删除旧项目后再试。`,
  );
}

async function readStorageEstimate(): Promise<StorageEstimate> {
  try {
    return await navigator.storage.estimate();
  } catch {
    return {};
  }
}
