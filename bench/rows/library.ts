/** What the author waits for when he opens the program, a book, or its history. */

import { listSnapshotTree, parseSnapshotEntries } from "../../src/platform/book/chapter-history.ts";
import { listChapters, writeChapterFile } from "../../src/platform/book/chapter-store.ts";
import { loadProject } from "../../src/platform/book/project-loader.ts";
import type { HomeDeps } from "../../src/shell/bookshelf/home-deps.ts";
import { renderHome } from "../../src/shell/bookshelf/home-page.ts";
import { ToastStack } from "../../src/shell/feedback/toast-stack.ts";
import { longBookChapterTitle, longBookFiles } from "../../testing/long-book.ts";
import { bookFiles, noTextRead, openDevice, openLongBook, ROOT, storeFiles, VERSIONS } from "../book.ts";
import type { Row } from "../row.ts";

/** Enough for histories to outnumber the chapters. Whole ones would take longer to store than all other rows together. */
const SHELF_VERSIONS = 2;
/** Where only the number and the names of the files count. */
const SHORT = 50;

const shelf: Row = {
  id: "shelf",
  title: "shelf with ten such books, histories included",
  bound: 300,
  growth: "none",
  async prepare(chapters) {
    const { fs, context, calls } = openDevice();
    // Kept as an array because the loop below goes through it ten times; a generator would be used
    // up after the first book.
    const files = [
      ...longBookFiles({ chapters, chapterLength: SHORT, versions: SHELF_VERSIONS, versionLength: SHORT }),
    ];
    for (let book = 0; book < 10; book++) {
      // The digit follows ROOT directly, so the books lie side by side in ten folders, and none of
      // them lies in ROOT itself.
      await storeFiles(
        fs,
        files.map(({ path, text }) => ({ path: `${ROOT}${book}/${path}`, text })),
      );
    }
    const slot = document.createElement("div");
    document.body.append(slot);
    const deps: HomeDeps = {
      ctx: context,
      interaction: context.adapter.interaction,
      toasts: new ToastStack(document.body),
      onOpenProject: async () => true,
      onProjectRemoved: async () => {},
    };
    // Empties the list in place, as findings looks at the same array: what filling the shelf did
    // must not count as what the page did.
    calls.length = 0;
    return {
      async run() {
        await renderHome(slot, deps);
        // Asking for the box makes the browser lay the page out now, so that the layout is part of
        // the time.
        slot.getBoundingClientRect();
      },
      findings: () => {
        // The runs share one slot, so ten also shows that a second drawing replaced the first; one
        // that was added to it would give twenty.
        const { length } = slot.querySelectorAll(".book");
        return [{ text: `${length} books shown`, holds: length === 10 }, noTextRead(calls, /\/chapters\//, "chapter")];
      },
    };
  },
};

const open: Row = {
  id: "open",
  title: "open the book, chapter texts left out",
  bound: 1000,
  growth: "linear",
  async prepare(chapters) {
    const { fs, calls } = openDevice();
    await storeFiles(fs, bookFiles(ROOT, { chapters }));
    return {
      run: () => loadProject(fs, ROOT),
      findings: () => [noTextRead(calls, /\/chapters\//, "chapter")],
    };
  },
};

const list: Row = {
  id: "list-chapters",
  title: "list the chapters again, nothing changed",
  bound: 20,
  growth: "linear",
  async prepare(chapters) {
    const { project, calls } = await openLongBook({ chapters });
    // The first listing is made outside the time, since the row asks what a repeated one costs.
    // Its calls are then dropped, so a text read here doesn't count against the row.
    await listChapters(project);
    calls.length = 0;
    const readAnotherBook = await otherBookReader();
    return {
      run: () => listChapters(project),
      reset: readAnotherBook,
      findings: () => [noTextRead(calls, /./, "text")],
    };
  },
};

/**
 * The browser keeps the last megabytes of its database at hand, which are enough for half a book but not for a whole one.
 * After another book was read, either has to come from the disk.
 */
async function otherBookReader(): Promise<() => Promise<unknown>> {
  const { fs } = openDevice();
  const files = [...bookFiles("另一本", { chapters: 2000 })];
  await storeFiles(fs, files);
  const paths = files.map(({ path }) => path);
  // The other book is stored once, and each call reads its files again in one batch. A store
  // without readTextMany gives undefined, and nothing is read.
  return async () => fs.readTextMany?.(paths);
}

const save: Row = {
  id: "save-chapter",
  title: "save one chapter, version included",
  bound: 50,
  growth: "none",
  async prepare(chapters) {
    const { project } = await openLongBook({ chapters, versions: VERSIONS, versionLength: SHORT });
    const index = chapters / 2;
    // The list counts from 0 and the chapters from 1: with 100 chapters the index is 50, and
    // slice(49) puts the fiftieth first. The number of chapters has to be even.
    const [chapter] = (await listChapters(project)).slice(index - 1);
    let edits = 0;
    return {
      // The counter gives each save a text that differs from the one before. It is added to the
      // content read above, so the drafts don't pile up in the chapter.
      run: () => writeChapterFile(project, index, longBookChapterTitle(index), `${chapter?.content}第${++edits}稿。\n`),
    };
  },
};

const versions: Row = {
  id: "list-versions",
  title: "list all versions of all chapters",
  bound: 2000,
  growth: "linear",
  async prepare(chapters) {
    const { fs, calls } = openDevice();
    await storeFiles(fs, bookFiles(ROOT, { chapters, chapterLength: SHORT, versions: VERSIONS, versionLength: SHORT }));
    let found = 0;
    return {
      async run() {
        const tree = await listSnapshotTree(fs, ROOT);
        // A missing tree counts as no versions, which the exact comparison in findings then
        // reports.
        found = [...(tree ?? [])].reduce((sum, [key, names]) => sum + parseSnapshotEntries(key, names).length, 0);
      },
      findings: () => [
        { text: `${found} versions found`, holds: found === chapters * VERSIONS },
        noTextRead(calls, /./, "text"),
      ],
    };
  },
};

export const LIBRARY_ROWS = [shelf, open, list, save, versions];
