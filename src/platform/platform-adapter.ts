/** The device as all code sees it, and the book that is open. */
import type { Settings } from "../../core/ai/settings/settings-model.ts";
import type { FileStore } from "./file-store.ts";
import type { InteractionService, NoticeLevel } from "./interaction.ts";

/** API keys. Names begin with "novel.". */
export interface SecretStore {
  get(name: string): Promise<string | undefined>;
  set(name: string, value: string): Promise<void>;
  delete(name: string): Promise<void>;
}

/** The author's settings: what he changed, over the defaults. */
export interface ConfigStore {
  get(): Settings;
  /** A key whose new value is `undefined` returns to its default. */
  update(patch: Partial<Settings>): Promise<void>;
  reset(key: keyof Settings): Promise<void>;
  isModified(key: keyof Settings): boolean;
}

/** Small JSON values: flags, memories, drafts. */
export interface KeyValueStore {
  /** The caller vouches for the shape; what may come from elsewhere is read as `unknown` and checked. */
  get<Value = unknown>(key: string): Value | undefined;
  /** Never fails: a value that finds no room is not kept. */
  set(key: string, value: unknown): Promise<void>;
  delete(key: string): Promise<void>;
}

/** The page's small synchronous text storage. */
export type PageStorage = Pick<Storage, "getItem" | "setItem" | "removeItem">;

export type HttpFetch = (request: RequestInfo | URL, options?: RequestInit) => Promise<Response>;

export type NoticeListener = (level: NoticeLevel, text: string) => void;

export interface Notices {
  emit(level: NoticeLevel, text: string): void;
  info(text: string): void;
  warn(text: string): void;
  error(text: string): void;
}

/** Members may be replaced: on the phone, start-up puts a store that recovers lost permissions in place of `fs`. */
export interface PlatformAdapter {
  fs: FileStore;
  secrets: SecretStore;
  config: ConfigStore;
  kv: KeyValueStore;
  http: {
    fetch: HttpFetch;
    /** How long an answer may take to begin, where the device needs more than callers usually allow. */
    headersTimeoutMs?: number;
  };
  notify: Notices;
  interaction: InteractionService;
}

/** One for the whole run. */
export class ProjectContext {
  readonly adapter: PlatformAdapter;
  /** Folder of the open book. */
  projectRoot: string | undefined;
  /** Folder of the built-in assets. */
  assetRoot: string | undefined;

  constructor(adapter: PlatformAdapter) {
    this.adapter = adapter;
  }

  requireProjectRoot(): string {
    if (!this.projectRoot) throw new Error("尚未打开项目。");
    return this.projectRoot;
  }
}
