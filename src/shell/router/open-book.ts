/**
 * Which book is open, and which one the studio's page is about. That page saves as it goes, so it goes before the book
 * changes.
 */
import { removePanelState, requestStudioAutoEdit } from "../../panels/panel-state.ts";
import type { PanelViewManager } from "../../panels/panel-view-manager.ts";
import { refuseWhileTaskRuns } from "../../platform/book/busy-book.ts";
import { markOpenHere } from "../../platform/book/open-here.ts";
import { onPageHidden } from "../../platform/page-hidden.ts";
import type { PageStorage, ProjectContext } from "../../platform/platform-adapter.ts";
import { type DocKind, PROJECT_META_FILE } from "../../platform/project-layout.ts";
import { joinPath } from "../../platform/store-paths.ts";
import { clearLastProjectRoot, readLastProjectRoot, writeLastProjectRoot } from "../bookshelf/known-books.ts";

/** Names the book that is being opened. A start that finds one knows that the last run never got over it. */
const OPENING_KEY = "novel.openingBook";
/** By then a book has been read and drawn, on a slow phone too. */
const OPENED_AFTER_MS = 10_000;
/** A busy window says so late, and one that is just starting may have looked before. */
const GRACE_MS = 3000;

interface Opening {
  root: string;
  /** Epoch milliseconds. */
  since: number;
}

/** Another window may be at it right now. One that is stuck holds its lock, too, but has had its time. */
async function isUnderWay({ since }: Opening): Promise<boolean> {
  if (Date.now() - since > OPENED_AFTER_MS + GRACE_MS) return false;
  const locks = await globalThis.navigator?.locks?.query().catch(() => undefined);
  return locks?.held?.some(({ name }) => name === OPENING_KEY) ?? false;
}

export interface OpenBookDeps {
  ctx: ProjectContext;
  views: Pick<PanelViewManager, "dropMain">;
  /** Holds the panels' saved state. */
  storage: PageStorage;
}

export class OpenBook {
  /** The book that the studio's page was built for. What that page saves belongs to this book, whichever is open. */
  studioRoot: string | undefined;

  readonly #deps: OpenBookDeps;

  constructor(deps: OpenBookDeps) {
    this.#deps = deps;
  }

  /**
   * Opens the book of the last visit, if it is still there. One that can't be looked for now stays the last. After one that
   * froze the program the shelf comes first: a single text would else keep the author from all his books.
   */
  async reopenLast(): Promise<string | undefined> {
    const { ctx } = this.#deps;
    const { fs, kv, notify } = ctx.adapter;
    const root = readLastProjectRoot(kv);
    const opening = kv.get<Opening>(OPENING_KEY);
    await kv.delete(OPENING_KEY);
    if (!root) return undefined;
    if (opening?.root === root && !(await isUnderWay(opening))) {
      // Frozen or killed by something else: nobody can tell.
      notify.warn(`上次刚打开《${root}》，墨灯就中断了。这次先停在书架，点书名就能接着写。`);
      return undefined;
    }
    try {
      if (!(await fs.exists(joinPath(root, PROJECT_META_FILE)))) return undefined;
    } catch (error) {
      console.warn("[shell] last book not reopened", error);
      return undefined;
    }
    ctx.projectRoot = root;
    // Before it is read: another window doesn't wait long for one that is loaded anew, and then takes over its unsaved text.
    markOpenHere(root);
    await this.#noteOpening(root);
    return root;
  }

  async #noteOpening(root: string): Promise<void> {
    const { kv } = this.#deps.ctx.adapter;
    const opening: Opening = { root, since: Date.now() };
    await kv.set(OPENING_KEY, opening);
    let release = () => {};
    const isOver = new Promise<void>((resolve) => {
      release = resolve;
    });
    globalThis.navigator?.locks?.request(OPENING_KEY, { mode: "shared" }, () => isOver).catch(() => {});
    const forget = () => {
      clearTimeout(timer);
      hidden.dispose();
      setTimeout(release, GRACE_MS);
      if (kv.get<Opening>(OPENING_KEY)?.since === opening.since) void kv.delete(OPENING_KEY);
    };
    const timer = setTimeout(forget, OPENED_AFTER_MS);
    // A page that still hears of this isn't frozen.
    const hidden = onPageHidden(forget);
  }

  /** False, with a word to the author, when a running task writes into another book. */
  switchTo(root: string): boolean {
    const { ctx } = this.#deps;
    if (root !== ctx.projectRoot && refuseWhileTaskRuns(ctx)) return false;
    if (this.studioRoot !== root) this.dropStudio();
    ctx.projectRoot = root;
    return true;
  }

  /** The same, and the next visit begins with this book. */
  async open(root: string, autoEditDoc?: DocKind): Promise<boolean> {
    const { ctx, storage } = this.#deps;
    if (!this.switchTo(root)) return false;
    await writeLastProjectRoot(ctx.adapter.kv, root);
    await this.#noteOpening(root);
    if (autoEditDoc) {
      this.dropStudio();
      requestStudioAutoEdit(storage, root, autoEditDoc);
    }
    return true;
  }

  /** Before the studio's page is shown: one about another book makes way. */
  prepareStudio(root: string): void {
    if (this.studioRoot !== root) this.dropStudio();
    this.studioRoot = root;
  }

  dropStudio(): void {
    if (!this.studioRoot) return;
    this.#deps.views.dropMain("studio");
    this.studioRoot = undefined;
  }

  /** After the book's folder was deleted. */
  async projectRemoved(root: string): Promise<void> {
    const { ctx, storage } = this.#deps;
    if (root === this.studioRoot) this.dropStudio();
    if (root === ctx.projectRoot) ctx.projectRoot = undefined;
    // A page of one book may have been opened from the shelf while another is the one that he writes.
    if (root === readLastProjectRoot(ctx.adapter.kv)) await clearLastProjectRoot(ctx.adapter.kv);
    removePanelState(storage, "studio", root);
    const { forgetBook } = await import("../../platform/book/project-loader.ts");
    await forgetBook(ctx.adapter, root);
  }
}
