/** The device as the phone's shell offers it. */
import type { InteractionService } from "../interaction.ts";
import { NoticeEmitter } from "../notice-emitter.ts";
import { LocalConfigStore, LocalKeyValueStore, warnOnce } from "../page-storage-stores.ts";
import type { NoticeListener, PageStorage, PlatformAdapter } from "../platform-adapter.ts";
import { PromptInteraction } from "../prompt-interaction.ts";
import { connectedDevice } from "./connected-device.ts";
import { createNativeFetch, NATIVE_REPLY_TIMEOUT_MS, type NativeFetchOptions } from "./native-fetch.ts";
import { NativeFileStore } from "./native-file-store.ts";
import { NativeSecretStore } from "./native-secret-store.ts";
import { noticeSilence } from "./silent-device.ts";

/**
 * Shown as an error notice when the watch around the device reports silence.
 */
const SILENCE = "手机存储很久没有回应，刚才的操作可能没有完成。请退出墨灯，再重新打开；没保存的文字会留在编辑框里。";

export interface NativeAdapterOptions {
  onNotice?: NoticeListener;
  storage?: PageStorage;
  http?: NativeFetchOptions;
  interaction?: InteractionService;
}

/**
 * The device has to be connected before this is called: the file store takes it during
 * construction, and so does the fetch unless `options.http` brings its own `nativeRequest`.
 */
export function createNativeAdapter(options: NativeAdapterOptions = {}): PlatformAdapter {
  // The global storage is touched only when none is passed in. Config and key-value store share
  // this one object.
  const storage = options.storage ?? globalThis.localStorage;
  const notify = new NoticeEmitter(options.onNotice);
  // Only the key-value store gets this callback; the adapter gives the config store none, so it
  // can't raise this notice.
  const warnFull = warnOnce(() => notify.warn("本地存储已满，草稿镜像可能丢失；建议导出 zip 备份项目。"));
  return {
    fs: new NativeFileStore(noticeSilence(connectedDevice(), () => notify.error(SILENCE))),
    secrets: new NativeSecretStore(),
    config: new LocalConfigStore(storage),
    kv: new LocalKeyValueStore(storage, warnFull),
    http: { fetch: createNativeFetch(options.http), headersTimeoutMs: NATIVE_REPLY_TIMEOUT_MS },
    notify,
    interaction: options.interaction ?? new PromptInteraction(),
  };
}
