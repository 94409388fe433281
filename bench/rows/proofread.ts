/** Proofreading a long book. */
import { fixProofreadChapter } from "../../src/pages/proofread/fix-chapters.ts";
import { proofreadBook } from "../../src/pages/proofread/proofread-book.ts";
import { writeChapterFile } from "../../src/platform/book/chapter-store.ts";
import { openLongBook } from "../book.ts";
import type { Row } from "../row.ts";

const afterFix: Row = {
  id: "proofread",
  title: "proofread the book again after one chapter was fixed",
  bound: 100,
  growth: "linear",
  async prepare(chapters) {
    const { project } = await openLongBook({ chapters });
    let fixes = 0;
    return {
      run: () => proofreadBook(project),
      async reset() {
        // The counter makes the text new at each reset: first 他走了,又来了。 and then 他走了,又来又来了。 The
        // comma is a half-width one among Chinese characters.
        await writeChapterFile(project, 1, "开端", `他走了,${"又来".repeat(++fixes)}了。`);
        // The fix needs the entry that proofreading returns for the file. Both are done here, so
        // that run meets a book in which one chapter has just changed.
        const [first] = (await proofreadBook(project)).chapters;
        if (first) await fixProofreadChapter(project, first.file);
      },
      async findings() {
        const { totalIssues, chapters: read } = await proofreadBook(project);
        return [{ text: `${read.length} chapters, ${totalIssues} findings left`, holds: totalIssues === 0 }];
      },
    };
  },
};

export const PROOFREAD_ROWS = [afterFix];
