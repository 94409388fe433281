/**
 * Another window may have the same book open. What it writes is in the files at once; here the book's record and the texts
 * read so far have to follow, or the author goes on with an outline that is no more.
 */
import { noteRestructureElsewhere } from "../../../core/project/restructure/interrupted-restructure.ts";
import { debounce, notifyProjectChanged } from "../change-notification.ts";
import type { FileStore } from "../file-store.ts";
import type { ProjectContext } from "../platform-adapter.ts";
import { META_DIR } from "../project-layout.ts";
import { onChangeInOtherWindows } from "../web/other-windows.ts";
import { invalidateProjectChapter, pruneChapterCache } from "./chapter-cache.ts";
import { rereadProjectFiles } from "./project-docs.ts";
import { loadProjectCached } from "./project-loader.ts";
import { invalidateTextCache, pruneTextCache } from "./text-files.ts";

/** A change of structure touches many files one after another. */
const DELAY_MS = 300;

const NONE: ReadonlySet<string> = new Set();

export function followOtherWindows(ctx: ProjectContext): void {
  const changed = new Set<string>();
  const takeOver = debounce(() => {
    const paths = [...changed];
    changed.clear();
    takeOverChanges(ctx, paths).catch((error) => console.warn("[book] other window's changes not read", error));
  }, DELAY_MS);
  onChangeInOtherWindows((paths) => {
    for (const path of paths) {
      changed.add(path);
      // At once: whoever asks for the book until then would find half of its chapters, or one of them twice.
      forgetText(ctx.adapter.fs, path);
      noteRestructureElsewhere(ctx.adapter.fs, path);
    }
    takeOver();
  });
}

/** A path with "/" at its end stands for everything below it. */
function forgetText(fs: FileStore, path: string): void {
  if (path.endsWith("/")) {
    pruneTextCache(fs, path, NONE);
    pruneChapterCache({ fs, root: "" }, path.slice(0, -1), NONE);
  } else {
    invalidateTextCache(fs, path);
    invalidateProjectChapter({ fs, root: "" }, path);
  }
}

async function takeOverChanges(ctx: ProjectContext, paths: readonly string[]): Promise<void> {
  const { projectRoot: root } = ctx;
  if (!root) return;
  const inBook = paths.filter((path) => path.startsWith(`${root}/`) && !path.startsWith(`${root}/${META_DIR}/`));
  if (inBook.length === 0) return;
  const project = await loadProjectCached(ctx);
  if (!project) return;
  await rereadProjectFiles(project, new Set(inBook.map((path) => path.slice(root.length + 1))));
  notifyProjectChanged();
}
