/**
 * Which book is open, and which one the studio's page is about. That page saves as it goes, so it goes before the book
 * changes.
 */
import { removePanelState, requestStudioAutoEdit } from "../../panels/panel-state.ts";
import type { PanelViewManager } from "../../panels/panel-view-manager.ts";
import { refuseWhileTaskRuns } from "../../platform/book/busy-book.ts";
import type { PageStorage, ProjectContext } from "../../platform/platform-adapter.ts";
import { type DocKind, PROJECT_META_FILE } from "../../platform/project-layout.ts";
import { joinPath } from "../../platform/store-paths.ts";
import { clearLastProjectRoot, readLastProjectRoot, writeLastProjectRoot } from "../bookshelf/known-books.ts";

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

  /** Opens the book of the last visit, if it is still there. One that can't be looked for now stays the last. */
  async reopenLast(): Promise<string | undefined> {
    const { ctx } = this.#deps;
    const { fs, kv } = ctx.adapter;
    const root = readLastProjectRoot(kv);
    if (!root) return undefined;
    try {
      if (!(await fs.exists(joinPath(root, PROJECT_META_FILE)))) return undefined;
    } catch (error) {
      console.warn("[shell] last book not reopened", error);
      return undefined;
    }
    ctx.projectRoot = root;
    return root;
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
    if (root === ctx.projectRoot) {
      ctx.projectRoot = undefined;
      await clearLastProjectRoot(ctx.adapter.kv);
    }
    removePanelState(storage, "studio", root);
    const { forgetBook } = await import("../../platform/book/project-loader.ts");
    await forgetBook(ctx.adapter, root);
  }
}
