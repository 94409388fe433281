/** The device as a browser offers it. */
import type { InteractionService } from "../interaction.ts";
import { NoticeEmitter } from "../notice-emitter.ts";
import { LocalConfigStore, LocalKeyValueStore, warnOnce } from "../page-storage-stores.ts";
import type { HttpFetch, NoticeListener, PageStorage, PlatformAdapter } from "../platform-adapter.ts";
import { PromptInteraction } from "../prompt-interaction.ts";
import { openWebDatabase } from "./web-database.ts";
import { WebFileStore } from "./web-file-store.ts";
import { WebSecretStore } from "./web-secret-store.ts";

export interface WebAdapterOptions {
  onNotice?: NoticeListener;
  storage?: PageStorage;
  fetchImpl?: HttpFetch;
  interaction?: InteractionService;
}

/** Fails where the browser blocks the page's storage: nothing could be kept there. */
export function createWebAdapter(options: WebAdapterOptions = {}): PlatformAdapter {
  const storage = options.storage ?? globalThis.localStorage;
  // Takes a while on a new device, and the first screen asks for it soon. Whoever asks hears of a failure.
  openWebDatabase().catch(() => {});
  const notify = new NoticeEmitter(options.onNotice);
  const warnFull = warnOnce(() => notify.warn("浏览器本地存储已满，草稿镜像可能丢失；建议导出 zip 备份项目。"));
  return {
    fs: new WebFileStore(),
    secrets: new WebSecretStore(),
    config: new LocalConfigStore(storage),
    kv: new LocalKeyValueStore(storage, warnFull),
    http: { fetch: options.fetchImpl ?? globalThis.fetch.bind(globalThis) },
    notify,
    interaction: options.interaction ?? new PromptInteraction(),
  };
}
