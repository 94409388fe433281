/** Brings a book back from a zip. */
import { failureText } from "../../../core/text/failure-text.ts";
import { makeBook } from "../../platform/book/new-book-folder.ts";
import { importProjectZip } from "../../platform/zip/project-import.ts";
import { zipFile } from "../../platform/zip/zip-source.ts";
import type { HomeDeps } from "./home-deps.ts";

/** Unpacked, stored and kept beside the zip itself, a book takes so many times the zip's size. */
const SPACE_FACTOR = 6;
const MEGABYTE = 1_048_576;
const NOTES_SHOWN = 3;

/** The new book's folder, or nothing when there is none. */
export async function importZipBackup(deps: HomeDeps, file: File): Promise<string | undefined> {
  const { ctx, interaction, toasts } = deps;
  const { fs } = ctx.adapter;
  let isCancelled = false;
  try {
    await ensureImportSpace(file);
    const card = { title: `正在导入「${file.name}」…`, cancellable: true };
    const made = await interaction.withProgress(card, (progress, signal) =>
      makeBook(ctx.adapter, file.name.replace(/\.zip$/i, ""), (folder) =>
        importProjectZip(fs, zipFile(file), folder, (files, ofAll) => {
          isCancelled = signal.aborted;
          signal.throwIfAborted();
          progress.report(`已写入 ${files}/${ofAll} 个文件`);
        }),
      ),
    );
    if (!made) {
      toasts.error("zip 里没有 novel.json，不是有效的小说项目备份。");
      return undefined;
    }
    const { files, notes } = made.result;
    toasts.info(`已导入 ${files} 个文件到「${made.root}」。`);
    if (notes.length) {
      const more = notes.length > NOTES_SHOWN ? ` 等 ${notes.length} 处` : "";
      toasts.warn(`部分条目名已改写：${notes.slice(0, NOTES_SHOWN).join("；")}${more}`);
    }
    return made.root;
  } catch (error) {
    if (isCancelled) {
      toasts.info("已取消导入，没有留下任何文件。");
      return undefined;
    }
    // A damaged file says so in its own words. Whatever comes without any is the device's trouble.
    toasts.error(failureText(error, "导入没有完成：这台设备没能存下全部文件。请腾出空间后重试。"));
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
