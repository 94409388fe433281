/** The long book on a device, and an eye on what is asked of its store. */
import type { Project } from "../src/platform/book/project.ts";
import { loadProjectCached } from "../src/platform/book/project-loader.ts";
import type { FileMove, FileStore, TextFile } from "../src/platform/file-store.ts";
import { ProjectContext } from "../src/platform/platform-adapter.ts";
import { PromptInteraction } from "../src/platform/prompt-interaction.ts";
import { joinPath } from "../src/platform/store-paths.ts";
import { createWebAdapter } from "../src/platform/web/web-adapter.ts";
import { type LongBookOptions, longBookFiles } from "../testing/long-book.ts";
import type { Finding } from "./row.ts";

export const ROOT = "长河旧事";
/** As many of each chapter as the program keeps. */
export const VERSIONS = 17;

const FILES_PER_WRITE = 500;

/** Agrees to everything. */
class WillingAuthor extends PromptInteraction {
  override async confirm<Label extends string>(_message: string, choices: readonly Label[]) {
    return choices[0];
  }
}

export interface StoreCall {
  name: string;
  paths: readonly string[];
}

export interface Device {
  context: ProjectContext;
  fs: FileStore;
  /** Every call that went to the store so far. */
  calls: StoreCall[];
  /** Has every call to the store wait for this first. */
  watch(look: (() => Promise<void>) | undefined): void;
}

/** Calls name a path, a file to be written, or a move. */
function pathOf(subject: unknown): string {
  if (typeof subject === "string") return subject;
  const { path, from } = subject as Partial<TextFile & FileMove>;
  return path ?? from ?? "";
}

/** The browser's own stores. */
export function openDevice(): Device {
  const adapter = createWebAdapter({ interaction: new WillingAuthor() });
  const calls: StoreCall[] = [];
  let look: (() => Promise<void>) | undefined;
  adapter.fs = new Proxy(adapter.fs, {
    get(store, name) {
      const member: unknown = Reflect.get(store, name);
      if (typeof member !== "function") return member;
      return (...args: unknown[]) => {
        const files: unknown[] = Array.isArray(args[0]) ? args[0] : [args[0]];
        calls.push({ name: String(name), paths: files.map(pathOf) });
        return look ? look().then(() => member.apply(store, args)) : member.apply(store, args);
      };
    },
  });
  const watch: Device["watch"] = (next) => {
    look = next;
  };
  return { context: new ProjectContext(adapter), fs: adapter.fs, calls, watch };
}

/** Of the files whose paths match, called `what`. */
export function noTextRead(calls: readonly StoreCall[], path: RegExp, what: string): Finding {
  const reads = calls.filter(({ name }) => /^read(File|TextMany)$/.test(name));
  const { length } = reads.flatMap(({ paths }) => paths.filter((read) => path.test(read)));
  return { text: `${length || "no"} ${what} read`, holds: length === 0 };
}

export async function storeFiles(fs: FileStore, files: Iterable<TextFile>): Promise<void> {
  let group: TextFile[] = [];
  for (const file of files) {
    group.push(file);
    if (group.length < FILES_PER_WRITE) continue;
    await fs.writeTextMany?.(group);
    group = [];
  }
  await fs.writeTextMany?.(group);
}

export function* bookFiles(root: string, options: Partial<LongBookOptions>): Generator<TextFile> {
  for (const { path, text } of longBookFiles(options)) yield { path: joinPath(root, path), text };
}

export interface OpenBook extends Device {
  project: Project;
}

/** The long book, opened. An earlier row may have stored it. */
export async function openLongBook(options: Partial<LongBookOptions>): Promise<OpenBook> {
  const device = openDevice();
  if (!(await device.fs.exists(ROOT))) await storeFiles(device.fs, bookFiles(ROOT, options));
  device.context.projectRoot = ROOT;
  const project = await loadProjectCached(device.context);
  if (!project) throw new Error("The book wasn't stored.");
  return { ...device, project };
}

export interface BookTexts {
  document(path: string): string;
  /** Texts of the chapters in order. */
  chapters: string[];
}

/** The long book in memory. */
export function longBookTexts(chapters: number, seed?: number): BookTexts {
  const files = new Map([...longBookFiles({ chapters, ...(seed && { seed }) })].map(({ path, text }) => [path, text]));
  return {
    document: (path) => files.get(path) ?? "",
    chapters: [...files].flatMap(([path, text]) => (path.startsWith("chapters/") ? [text] : [])),
  };
}
