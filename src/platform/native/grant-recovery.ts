/**
 * Power saving may take the storage permission away while the author writes. The first file operation that notices asks
 * him once to give it back, and then everything that had failed is done again.
 */
import { type FileStore, isPermissionError } from "../file-store.ts";
import type { InteractionService } from "../interaction.ts";
import type { KeyValueStore, Notices } from "../platform-adapter.ts";
import {
  type GrantDialog,
  grantDialog,
  isAllFilesGranted,
  STILL_NOT_GRANTED,
  visitSettings,
} from "./all-files-access.ts";
import { connectedDevice } from "./connected-device.ts";

/** "1" once the permission was seen granted: only then can it get lost. */
const GRANT_EVER_KV_KEY = "novel.storageGrantEver";

const REFUSAL_COOL_DOWN_MS = 30_000;

const CANCELLED = "存储权限未恢复，本次操作已取消。";

export interface GrantRecovery extends GrantDialog {
  kv: KeyValueStore;
  isGranted(): Promise<boolean>;
}

export interface GrantWatch extends GrantRecovery {
  /** Calls back each time the app returns to the foreground. */
  onForeground(callback: () => void): Promise<unknown>;
}

let lastRefusal: number | undefined;
let recovery: Promise<boolean> | undefined;

async function markGrantEver(kv: KeyValueStore): Promise<void> {
  if (!kv.get(GRANT_EVER_KV_KEY)) await kv.set(GRANT_EVER_KV_KEY, "1");
}

/** True when the permission is there (again). Whoever asks meanwhile shares the one question and its answer. */
function recoverStorageAccess(deps: GrantRecovery): Promise<boolean> {
  recovery ??= askForAccess(deps).finally(() => {
    recovery = undefined;
  });
  return recovery;
}

async function askForAccess(deps: GrantRecovery): Promise<boolean> {
  const { kv, isGranted, confirm, warn } = deps;
  if (await isGranted()) {
    await markGrantEver(kv);
    return true;
  }
  if (lastRefusal !== undefined && Date.now() - lastRefusal < REFUSAL_COOL_DOWN_MS) return false;
  const choice = await confirm(
    "无法读写 Documents/quillery 里的书稿文件（存储权限被系统收回，常见于省电策略自动清理）。\n\n" +
      "请重新授予「所有文件访问权限」——书稿原封不动，授权后立即继续。",
    ["去授权", "取消"],
  );
  if (choice !== "去授权") {
    lastRefusal = Date.now();
    warn(CANCELLED);
    return false;
  }
  await visitSettings(deps);
  if (!(await isGranted())) {
    warn(STILL_NOT_GRANTED);
    return false;
  }
  lastRefusal = undefined;
  await markGrantEver(kv);
  warn("存储权限已恢复。建议在系统设置里把墨灯的省电策略改为无限制/允许后台运行，避免权限再次被自动收回。");
  return true;
}

export function makeGrantRecoveryDeps(
  kv: KeyValueStore,
  interaction: InteractionService,
  toasts: Pick<Notices, "warn">,
): GrantRecovery {
  return { ...grantDialog(interaction, toasts), kv, isGranted: isAllFilesGranted };
}

export function wrapFsWithGrantRecovery(fs: FileStore, deps: GrantRecovery): FileStore {
  const recovering =
    <Arguments extends unknown[], Result>(operation: (...args: Arguments) => Promise<Result>) =>
    async (...args: Arguments): Promise<Result> => {
      try {
        return await operation.apply(fs, args);
      } catch (error) {
        if (!isPermissionError(error)) throw error;
        if (await isRecovered(deps)) return operation.apply(fs, args);
        // The device says it in English, with a path.
        throw new Error(`${CANCELLED}请在系统设置里打开「允许访问所有文件」，再试一次。`, { cause: error });
      }
    };
  return {
    readFile: recovering(fs.readFile),
    writeFile: recovering(fs.writeFile),
    readDir: recovering(fs.readDir),
    exists: recovering(fs.exists),
    mkdir: recovering(fs.mkdir),
    delete: recovering(fs.delete),
    move: recovering(fs.move),
    ...(fs.listNames && { listNames: recovering(fs.listNames) }),
    ...(fs.listTree && { listTree: recovering(fs.listTree) }),
    ...(fs.readTextMany && { readTextMany: recovering(fs.readTextMany) }),
    ...(fs.writeUnseenFile && { writeUnseenFile: recovering(fs.writeUnseenFile) }),
    ...(fs.moveFiles && { moveFiles: recovering(fs.moveFiles) }),
  };
}

/** When the question itself fails, the caller hears of his own failure, not of that. */
async function isRecovered(deps: GrantRecovery): Promise<boolean> {
  try {
    return await recoverStorageAccess(deps);
  } catch (error) {
    console.warn("[storage] 无法打开存储权限设置", error);
    return false;
  }
}

/** Notices a lost permission when the author comes back to the app, before his next save does. */
async function startGrantWatch(deps: GrantWatch): Promise<void> {
  if (!deps.kv.get(GRANT_EVER_KV_KEY)) return;
  let wasGranted = await deps.isGranted();
  await deps.onForeground(async () => {
    const granted = await deps.isGranted();
    if (granted === wasGranted) return;
    wasGranted = granted;
    if (granted) await markGrantEver(deps.kv);
    else await isRecovered(deps);
  });
}

export function startNativeGrantWatch(
  kv: KeyValueStore,
  interaction: InteractionService,
  toasts: Pick<Notices, "warn">,
): Promise<void> {
  return startGrantWatch({
    ...makeGrantRecoveryDeps(kv, interaction, toasts),
    onForeground: (callback) => connectedDevice().app.onStateChange(({ active }) => void (active && callback())),
  });
}
