/**
 * Exports on the phone lie in its documents folder. The app may end while one is written, and a backup that is half there
 * must neither pass for one nor take the place of an earlier one.
 */
import { connectedDevice } from "../../platform/native/connected-device.ts";
import type { DeviceFileTarget } from "../../platform/native/device.ts";
import { NATIVE_ROOT_PREFIX } from "../../platform/native/native-file-store.ts";
import { EXPORT_FOLDER } from "../../platform/project-layout.ts";
import { pathKey } from "../../platform/store-paths.ts";
import type { Bytes } from "../../platform/zip/zip-writer.ts";
import type { ExportFile } from "./export-file.ts";

const FOLDER = `${NATIVE_ROOT_PREFIX}/${EXPORT_FOLDER}`;
const DRAFT_SUFFIX = "~tmp";
/** Each call of the device carries so much: with less the calls take longer than the writing, with more the memory goes. */
const CALL_BYTES = 1024 * 1024;
const SLICE_BYTES = 32_768;

export function openPhoneExportFile(name: string): ExportFile {
  const { files } = connectedDevice();
  const draft = inFolder(name + DRAFT_SUFFIX);
  const buffer = new Uint8Array(CALL_BYTES);
  let filled = 0;
  let isCreated = false;

  const flush = async () => {
    const data = bytesToBase64(buffer.subarray(0, filled));
    filled = 0;
    if (isCreated) return files.appendFile({ ...draft, data });
    // Takes the place of what an export left that was cut off.
    await files.writeFile({ ...draft, data, recursive: true });
    isCreated = true;
  };

  return {
    async write(parts: readonly Bytes[]) {
      for (const part of parts) {
        for (let at = 0; at < part.length; ) {
          const piece = part.subarray(at, at + CALL_BYTES - filled);
          buffer.set(piece, filled);
          filled += piece.length;
          at += piece.length;
          if (filled === CALL_BYTES) await flush();
        }
      }
    },
    async finish() {
      if (filled > 0 || !isCreated) await flush();
      const { files: present } = await files.readdir(inFolder(""));
      const freeName = unusedName(name, new Set(present.map((entry) => pathKey(entry.name))));
      await files.rename({ directory: "documents", from: draft.path, to: inFolder(freeName).path });
      return { name: freeName, place: `文件管理器「文档/${FOLDER}」` };
    },
    async discard() {
      await files.deleteFile(draft).catch(() => {});
    },
  };
}

function inFolder(name: string): DeviceFileTarget {
  return { directory: "documents", path: name ? `${FOLDER}/${name}` : FOLDER };
}

/** The name itself, else "雨夜 2.zip", "雨夜 3.zip" … */
function unusedName(name: string, taken: ReadonlySet<string>): string {
  const dot = name.lastIndexOf(".");
  let free = name;
  for (let number = 2; taken.has(pathKey(free)); number++) free = `${name.slice(0, dot)} ${number}${name.slice(dot)}`;
  return free;
}

function bytesToBase64(bytes: Uint8Array): string {
  let characters = "";
  for (let at = 0; at < bytes.length; at += SLICE_BYTES) {
    characters += String.fromCharCode(...bytes.subarray(at, at + SLICE_BYTES));
  }
  return btoa(characters);
}
