/** Finished files on their way to the author: into the browser's downloads, or into the phone's documents folder. */
import { isNativeBuild } from "../../platform/native-build.ts";
import { mapFullDevice } from "../../platform/quota-error.ts";
import type { Bytes } from "../../platform/zip/zip-writer.ts";

export interface SavedExport {
  /** The name that the file got: on the phone an earlier export keeps its own. */
  name: string;
  /** Where the author finds it. */
  place: string;
}

/** A file that is being written. Nobody sees it before it is finished. */
export interface ExportFile {
  /** Afterwards the parts are the caller's again. */
  write(parts: readonly Bytes[]): void | Promise<void>;
  finish(): SavedExport | Promise<SavedExport>;
  discard(): void | Promise<void>;
}

/** The browser has read the address by then. */
const REVOKE_AFTER_MS = 5000;

/** Saves what `fill` writes. When that fails, nothing is left of it. */
export async function saveExportFile(
  name: string,
  mime: string,
  fill: (write: ExportFile["write"]) => void | Promise<void>,
): Promise<SavedExport> {
  const file = isNativeBuild()
    ? (await import("./phone-export-file.ts")).openPhoneExportFile(name)
    : openDownload(name, mime);
  try {
    await fill((parts) => file.write(parts));
    return await file.finish();
  } catch (error) {
    await file.discard();
    throw mapFullDevice(error);
  }
}

function openDownload(name: string, mime: string): ExportFile {
  let blobs: Blob[] = [];
  return {
    write(parts) {
      // The browser takes a copy, which need not stay in memory.
      blobs.push(new Blob([...parts]));
    },
    finish() {
      downloadBlob(new Blob(blobs, { type: mime }), name);
      return { name, place: "浏览器下载列表" };
    },
    discard() {
      blobs = [];
    },
  };
}

function downloadBlob(data: Blob, fileName: string): void {
  const address = URL.createObjectURL(data);
  const link = document.createElement("a");
  link.href = address;
  link.download = fileName;
  link.click();
  setTimeout(() => URL.revokeObjectURL(address), REVOKE_AFTER_MS);
}
