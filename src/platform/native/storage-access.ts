/**
 * After the app was removed and installed again, or the system was renewed, the books in the documents folder belong to
 * "another app" as far as the system knows. Start-up makes sure that they can be read and written before anything
 * touches them.
 */
import { type FileStore, isMissingFileError, isPermissionError } from "../file-store.ts";
import type { InteractionService } from "../interaction.ts";
import type { KeyValueStore, Notices } from "../platform-adapter.ts";
import { OWNER_TOKEN_FILE, WRITE_PROBE_FILE } from "../project-layout.ts";
import {
  type GrantDialog,
  grantDialog,
  isAllFilesGranted,
  STILL_NOT_GRANTED,
  visitSettings,
} from "./all-files-access.ts";
import { connectedDevice } from "./connected-device.ts";
import { NATIVE_ROOT_PREFIX } from "./native-file-store.ts";

/** This installation's own copy of the text in `OWNER_TOKEN_FILE`. */
const OWNER_TOKEN_KV_KEY = "novel.treeOwnerToken";

export interface GrantLoop extends GrantDialog {
  /** True when the files can be used. */
  probe(): Promise<boolean>;
  maxAttempts?: number;
}

/** Sends the author to the setting until the probe passes. Without access the app can't go on: then it fails. */
async function ensureStorageAccess(loop: GrantLoop): Promise<void> {
  const { probe, confirm, warn, maxAttempts = 3 } = loop;
  if (await probe()) return;
  for (let attempt = 1; attempt <= maxAttempts; attempt++) {
    const choice = await confirm(
      "无法写入 Documents/quillery 目录（常见于卸载重装或系统大版本更新后，系统收回了目录所有权）。\n\n" +
        "请授予「所有文件访问权限」——你的书稿原封不动，授权后立即恢复使用。",
      ["去授权", "退出"],
    );
    if (choice !== "去授权") throw new Error("存储访问未授权：无法写入 Documents/quillery，应用无法继续。");
    await visitSettings(loop);
    if (await probe()) return;
    warn(STILL_NOT_GRANTED);
  }
  throw new Error("存储访问授权未完成：多次尝试后仍无法写入 Documents/quillery。");
}

export async function ensureNativeStorageAccess(
  interaction: InteractionService,
  toasts: Pick<Notices, "warn">,
  fs: FileStore,
  kv: KeyValueStore,
): Promise<void> {
  const dialog = grantDialog(interaction, toasts);
  await ensureStorageAccess({ ...dialog, probe: canWrite });
  if (await detectForeignTree(fs, kv)) await ensureStorageAccess({ ...dialog, probe: isAllFilesGranted });
}

async function canWrite(): Promise<boolean> {
  const { files } = connectedDevice();
  const target = { directory: "documents", path: `${NATIVE_ROOT_PREFIX}/${WRITE_PROBE_FILE}` } as const;
  try {
    await files.writeFile({ ...target, data: "probe", encoding: "utf8", recursive: true });
    await files.deleteFile(target);
    return true;
  } catch {
    return false;
  }
}

/** True when another installation wrote the folder: the system may let this one see only a part of it. */
async function detectForeignTree(fs: FileStore, kv: KeyValueStore): Promise<boolean> {
  try {
    return (await fs.readFile(OWNER_TOKEN_FILE)).trim() !== kv.get(OWNER_TOKEN_KV_KEY);
  } catch (error) {
    return !isMissingFileError(error);
  }
}

export async function markTreeOwnership(fs: FileStore, kv: KeyValueStore): Promise<void> {
  if (!kv.get(OWNER_TOKEN_KV_KEY)) await kv.set(OWNER_TOKEN_KV_KEY, crypto.randomUUID());
  const token = kv.get<string>(OWNER_TOKEN_KV_KEY);
  // Without room for its own copy, this installation would take the folder for a stranger's at the next start.
  if (token) await fs.writeFile(OWNER_TOKEN_FILE, token);
}

/** Repeats the operation once when it failed for want of permission and the author has given it. */
async function runWithStorageGrant<Result>(operation: () => Promise<Result>, loop: GrantLoop): Promise<Result> {
  try {
    return await operation();
  } catch (error) {
    if (!isPermissionError(error)) throw error;
  }
  await ensureStorageAccess(loop);
  return operation();
}

export function runNativeSeedWithGrant<Result>(
  operation: () => Promise<Result>,
  interaction: InteractionService,
  toasts: Pick<Notices, "warn">,
): Promise<Result> {
  return runWithStorageGrant(operation, { ...grantDialog(interaction, toasts), probe: isAllFilesGranted });
}
