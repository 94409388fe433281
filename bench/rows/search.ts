/** Looking for a word in a long book, and taking in one that was written elsewhere. */

import { searchBook } from "../../src/pages/search/book-index.ts";
import { writeChapterFile } from "../../src/platform/book/chapter-store.ts";
import { makeBook } from "../../src/platform/book/new-book-folder.ts";
import { notifyProjectChanged } from "../../src/platform/change-notification.ts";
import { buildChapterImportPlan } from "../../src/shell/bookshelf/chapter-import/import-plan.ts";
import { importChaptersAsProject } from "../../src/shell/bookshelf/chapter-import/write-book.ts";
import { longBookTexts, openDevice, openLongBook, ROOT } from "../book.ts";
import type { Row } from "../row.ts";

const search: Row = {
  id: "search",
  title: "search the book after one chapter was saved",
  bound: 60,
  growth: "linear",
  async prepare(chapters) {
    const { context, project } = await openLongBook({ chapters });
    let saved = 0;
    await searchBook(context, ROOT, "玉佩");
    return {
      run: () => searchBook(context, ROOT, "玉佩 渡口"),
      async reset() {
        saved += 1;
        await writeChapterFile(project, 1, "开端", `第${saved}稿：玉佩在渡口。`);
        notifyProjectChanged();
      },
      async findings() {
        const { result } = await searchBook(context, ROOT, "玉佩 渡口");
        const found = result.sources.some(({ hits }) =>
          hits.some(({ lineText }) => lineText.startsWith(`第${saved}稿`)),
        );
        return [{ text: `${result.totalHits} places, the new text among them`, holds: found }];
      },
    };
  },
};

const importChapters: Row = {
  id: "import-text",
  title: "a new book of chapters written elsewhere",
  bound: 2000,
  growth: "linear",
  prepare(chapters) {
    const { context, fs } = openDevice();
    const text = longBookTexts(chapters)
      .chapters.map((chapter, at) => `第${at + 1}章 夜路\n${chapter}`)
      .join("\n");
    const files = [{ name: "旧稿.txt", text }];
    return {
      run: () =>
        makeBook(context.adapter, ROOT, (root) =>
          importChaptersAsProject(fs, root, ROOT, buildChapterImportPlan(files)),
        ),
      async findings() {
        const written = (await fs.readDir(`${ROOT}/chapters`)).length;
        return [{ text: `${written} chapters written`, holds: written === chapters }];
      },
    };
  },
};

export const SEARCH_ROWS = [search, importChapters];
