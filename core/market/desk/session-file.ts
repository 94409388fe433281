/** Keeps a workspace's session on the device. It can be megabytes large, so of several writes that wait only one is done. */

import { isFileMissing, keepDamagedText, writeTextFile } from "../../../src/platform/book/text-files.ts";
import { type FileStore, readTextForUpdate } from "../../../src/platform/file-store.ts";
import { PROJECT_META_FILE, RANKSCAN_SESSION_FILE, TOPIC_SESSION_PATH } from "../../../src/platform/project-layout.ts";
import { joinPath } from "../../../src/platform/store-paths.ts";
import { type LoadedSession, parseRankscanSession, type RankscanSession } from "./session.ts";

/** `root` is the book's folder; none at the topic desk. */
function rankscanSessionPath(root: string | undefined): string {
  return root === undefined ? TOPIC_SESSION_PATH : joinPath(root, RANKSCAN_SESSION_FILE);
}

export interface ReadSession {
  /** Null where there is none that can be used. */
  loaded: LoadedSession | null;
  /** The text of a session that is damaged or of another version. */
  damaged: string;
}

/** Fails for a file that is there and can't be read: the next save would write over it. */
export async function readRankscanSession(fs: FileStore, root: string | undefined): Promise<ReadSession> {
  const text = await readTextForUpdate(fs, rankscanSessionPath(root));
  const loaded = parseRankscanSession(text);
  return { loaded, damaged: loaded ? "" : text };
}

const RETRY_MS = 10_000;

export class SessionWriter {
  readonly #fs: FileStore;
  readonly #root: string | undefined;
  readonly #path: string;
  /** Kept aside before the first write takes its place. */
  #damaged: string;
  #next: (() => RankscanSession) | undefined;
  #writing: Promise<void> | undefined;
  #failed = false;
  #closed = false;
  #retry: ReturnType<typeof setTimeout> | undefined;
  readonly #onFailure: (error: unknown) => void;

  /** `onFailure` hears once that the device takes nothing; it is tried again until it does. */
  constructor(fs: FileStore, root: string | undefined, damaged = "", onFailure: (error: unknown) => void = () => {}) {
    this.#onFailure = onFailure;
    this.#fs = fs;
    this.#root = root;
    this.#damaged = damaged;
    this.#path = rankscanSessionPath(root);
  }

  /** `build` is asked when its turn has come. */
  save(build: () => RankscanSession): void {
    if (this.#closed) return;
    this.#next = build;
    this.#writing ??= this.#write();
  }

  async #write(): Promise<void> {
    for (let build = this.#next; build; build = this.#next) {
      this.#next = undefined;
      try {
        // The author may have deleted the book behind the open panel: a write would bring back its folder.
        if (await this.#isBookGone()) {
          this.#failed = true;
          continue;
        }
        if (this.#damaged) await keepDamagedText(this.#fs, this.#root ?? "", "rankscan-session", this.#damaged);
        this.#damaged = "";
        await writeTextFile(this.#fs, this.#path, JSON.stringify(build()));
        this.#failed = false;
      } catch (error) {
        if (!this.#failed) this.#onFailure(error);
        this.#failed = true;
        clearTimeout(this.#retry);
        const again = build;
        this.#retry = setTimeout(() => this.save(again), RETRY_MS);
      }
    }
    this.#writing = undefined;
  }

  async #isBookGone(): Promise<boolean> {
    return this.#root !== undefined && isFileMissing(this.#fs, joinPath(this.#root, PROJECT_META_FILE));
  }

  /** Whether the file holds what was saved last, once all is written. */
  async settled(): Promise<boolean> {
    await this.#writing;
    return !this.#failed;
  }

  /** The workspace's state is about to go: whatever comes later would write its emptiness. */
  close(): void {
    this.#closed = true;
    clearTimeout(this.#retry);
    this.#next = undefined;
  }

  /** For a workspace that has moved into a book. */
  async remove(): Promise<void> {
    this.close();
    await this.#writing;
    // What is left behind would only be offered once more.
    await this.#fs.delete(this.#path).catch(() => {});
  }
}
