/** A whole device in memory with an author who answers from a script, for tests of anything that takes a context. */
import type { Settings } from "../core/ai/settings/settings-model.ts";
import { settlePendingArchiveForDiff, writePendingArchiveForDiff } from "../src/platform/book/ai-output-files.ts";
import type { NoticeLevel } from "../src/platform/interaction.ts";
import { NoticeEmitter } from "../src/platform/notice-emitter.ts";
import { LocalConfigStore, LocalKeyValueStore } from "../src/platform/page-storage-stores.ts";
import {
  type HttpFetch,
  type PageStorage,
  type PlatformAdapter,
  ProjectContext,
} from "../src/platform/platform-adapter.ts";
import { MemoryFileStore } from "./memory-file-store.ts";
import { type ScriptedAnswer, ScriptedAuthor } from "./scripted-author.ts";

export interface TestContextOptions {
  /**
   * Either texts by path or a store that already exists; the latter is used as it is, so two
   * contexts can work on the same files.
   */
  files?: Readonly<Record<string, string>> | MemoryFileStore;
  /** Folder of the open book. */
  projectRoot?: string;
  answers?: readonly ScriptedAnswer[];
  settings?: Partial<Settings>;
  secrets?: Readonly<Record<string, string>>;
  /**
   * Without one, every request is rejected with an error naming its address, so a test cannot
   * reach the network by accident.
   */
  fetch?: HttpFetch;
  /** Holds settings and small values; in memory unless given. */
  storage?: PageStorage;
}

export interface TestContext {
  context: ProjectContext;
  store: MemoryFileStore;
  author: ScriptedAuthor;
  notices: { level: NoticeLevel; text: string }[];
  secrets: Map<string, string>;
}

/**
 * Behaves like the browser's storage where it matters: a missing key gives null, an empty text
 * stays an empty text, and values are turned into text when stored.
 */
export function memoryPageStorage(entries: Readonly<Record<string, string>> = {}): PageStorage {
  const stored = new Map(Object.entries(entries));
  return {
    getItem: (key) => stored.get(key) ?? null,
    setItem: (key, value) => void stored.set(key, String(value)),
    removeItem: (key) => void stored.delete(key),
  };
}

export async function createTestContext(options: TestContextOptions = {}): Promise<TestContext> {
  const store = options.files instanceof MemoryFileStore ? options.files : new MemoryFileStore(options.files);
  const author = new ScriptedAuthor(...(options.answers ?? []));
  const notices: TestContext["notices"] = [];
  // A copy of what was given. The adapter works on this very map and it is returned, so a test
  // sees at once what was stored or deleted.
  const secrets = new Map(Object.entries(options.secrets ?? {}));
  // Settings and small values share one storage. Handing the same one to a second context lets it
  // start with what the first left behind.
  const storage = options.storage ?? memoryPageStorage();
  const adapter: PlatformAdapter = {
    fs: store,
    secrets: {
      get: async (name) => secrets.get(name),
      set: async (name, value) => void secrets.set(name, value),
      delete: async (name) => void secrets.delete(name),
    },
    config: new LocalConfigStore(storage),
    kv: new LocalKeyValueStore(storage),
    http: {
      fetch: options.fetch ?? ((request) => Promise.reject(new Error(`Nobody expected a request to ${request}.`))),
    },
    notify: new NoticeEmitter((level, text) => void notices.push({ level, text })),
    interaction: author,
  };
  // Goes through the config store like a change by the user, and is awaited so that the settings
  // are in place before the context exists.
  if (options.settings) await adapter.config.update(options.settings);
  const context = new ProjectContext(adapter);
  context.projectRoot = options.projectRoot;
  context.assetRoot = ".assets";
  // Set only now because both functions need the context, which in turn needs the author through
  // the adapter. They write the pending archive when a comparison opens and settle it with the
  // author's choice.
  author.onDiffOpen = (request) => writePendingArchiveForDiff(context, request);
  author.onDiffSettled = (request, choice) => settlePendingArchiveForDiff(context, request, choice);
  return { context, store, author, notices, secrets };
}
