/** The device as the phone's shell offers it. */
import type { InteractionService } from "../interaction.ts";
import { NoticeEmitter } from "../notice-emitter.ts";
import { LocalConfigStore, LocalKeyValueStore, warnOnce } from "../page-storage-stores.ts";
import type { NoticeListener, PageStorage, PlatformAdapter } from "../platform-adapter.ts";
import { PromptInteraction } from "../prompt-interaction.ts";
import { createNativeFetch, NATIVE_REPLY_TIMEOUT_MS, type NativeFetchOptions } from "./native-fetch.ts";
import { NativeFileStore } from "./native-file-store.ts";
import { NativeSecretStore } from "./native-secret-store.ts";

export interface NativeAdapterOptions {
  onNotice?: NoticeListener;
  storage?: PageStorage;
  http?: NativeFetchOptions;
  interaction?: InteractionService;
}

export function createNativeAdapter(options: NativeAdapterOptions = {}): PlatformAdapter {
  const storage = options.storage ?? globalThis.localStorage;
  const notify = new NoticeEmitter(options.onNotice);
  const warnFull = warnOnce(() => notify.warn("本地存储已满，草稿镜像可能丢失；建议导出 zip 备份项目。"));
  return {
    fs: new NativeFileStore(),
    secrets: new NativeSecretStore(),
    config: new LocalConfigStore(storage),
    kv: new LocalKeyValueStore(storage, warnFull),
    http: { fetch: createNativeFetch(options.http), headersTimeoutMs: NATIVE_REPLY_TIMEOUT_MS },
    notify,
    interaction: options.interaction ?? new PromptInteraction(),
  };
}
