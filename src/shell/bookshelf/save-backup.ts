/** Puts a whole book into one zip in the browser's downloads, and remembers that it did. */
import { failureText } from "../../../core/text/failure-text.ts";
import { isNativeBuild } from "../../platform/native-build.ts";
import { sanitizeFolderName } from "../../platform/store-paths.ts";
import type { Bytes } from "../../platform/zip/zip-writer.ts";
import { recordExport } from "./backup-record.ts";
import type { HomeDeps } from "./home-deps.ts";
import type { BookEntry } from "./known-books.ts";

/** The browser has read the address by then. */
const REVOKE_AFTER_MS = 5000;

async function saveBackup({ ctx, interaction, toasts }: HomeDeps, root: string, title: string): Promise<void> {
  const { fs } = ctx.adapter;
  const fileName = `${sanitizeFolderName(title)}.zip`;
  try {
    await interaction.withProgress({ title: "正在生成项目备份…" }, async () => {
      const { streamProjectBackup } = await import("../../platform/zip/project-backup.ts");
      const parts: Bytes[] = [];
      await streamProjectBackup(fs, root, (chunks) => void parts.push(...chunks));
      downloadBlob(new Blob(parts, { type: "application/zip" }), fileName);
    });
  } catch (error) {
    toasts.error(failureText(error, "备份失败，请重试。"));
    return;
  }
  await recordExport(fs, root, "backup");
  toasts.info(`已导出「${fileName}」到浏览器下载列表。`);
}

function downloadBlob(data: Blob, fileName: string): void {
  const address = URL.createObjectURL(data);
  const link = document.createElement("a");
  link.href = address;
  link.download = fileName;
  link.click();
  setTimeout(() => URL.revokeObjectURL(address), REVOKE_AFTER_MS);
}

/** Whether a book has a way off the device: through the export centre, else into the browser's downloads. */
export function canExport(hasExportCentre: boolean): boolean {
  return hasExportCentre || !isNativeBuild();
}

/** What takes a book off the device, where there is a way. */
export function bookExporter(deps: HomeDeps, redraw: () => void): ((book: BookEntry) => unknown) | undefined {
  if (!canExport(deps.onExport !== undefined)) return undefined;
  return async ({ root, title }) => {
    if (deps.onExport) return deps.onExport(root);
    await saveBackup(deps, root, title);
    redraw();
  };
}
