/** Files that leave the program for other ones. */
import { Document, HeadingLevel, Packer, Paragraph } from "docx";
import { bodyParagraphs, chapterHeading, type ExportChapter } from "../../src/pages/export/chapter-text.ts";
import { buildDocx } from "../../src/pages/export/docx/package.ts";
import { longBookChapterTitle } from "../../testing/long-book.ts";
import { longBookTexts } from "../book.ts";
import type { Row } from "../row.ts";

/** The whole book takes the package longer than all other rows together. */
const COMPARED_CHAPTERS = 200;

const word: Row = {
  id: "word-file",
  title: "the whole book as one Word file",
  bound: 2000,
  growth: "linear",
  prepare(chapters) {
    // Built before the timing, so reading the book's text doesn't count as export.
    const written = longBookTexts(chapters).chapters.map(
      (content, at): ExportChapter => ({ index: at + 1, title: longBookChapterTitle(at + 1), content, words: 0 }),
    );
    const compared = written.slice(0, COMPARED_CHAPTERS);
    // Its own `chapters` hides the number outside: the timed run passes the whole book, the
    // comparison only the first 200.
    const write = (chapters: readonly ExportChapter[]) =>
      new Blob(buildDocx({ title: "长河旧事", chapters, cover: false }));
    // Headings and paragraphs come from the same helpers the program exports with, so the package
    // gets the same text to write.
    const theirs = () => {
      const children = compared.flatMap((chapter) => [
        new Paragraph({ text: chapterHeading(chapter), heading: HeadingLevel.HEADING_1 }),
        ...bodyParagraphs(chapter.content).map((text) => new Paragraph(text)),
      ]);
      return Packer.toBlob(new Document({ title: "长河旧事", sections: [{ children }] }));
    };
    let size = 0;
    return {
      run() {
        // The parentheses are needed: a statement that begins with a brace would be read as a
        // block.
        ({ size } = write(written));
      },
      rivals: [{ name: "docx", what: `${COMPARED_CHAPTERS} chapters`, ours: () => write(compared), theirs }],
      // At least a thousand bytes a chapter, so 2,000 chapters need more than 2,000,000. A file
      // that came out nearly empty would fail here, however quick it was.
      findings: () => [{ text: `${(size / 2 ** 20).toFixed(0)} MB`, holds: size > chapters * 1000 }],
    };
  },
};

export const EXPORT_ROWS = [word];
