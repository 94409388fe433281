/** A finished example to leaf through: settings, story line, outline and three chapters, without a key or a request. */

import { createProjectFiles } from "../../../platform/book/book-creation.ts";
import { makeBook } from "../../../platform/book/new-book-folder.ts";
import type { ProjectContext } from "../../../platform/platform-adapter.ts";
import { DOC_FILES } from "../../../platform/project-layout.ts";
import { markSampleProject, SAMPLE_TITLE } from "../known-books.ts";
import { outlinedChapterFiles } from "../new-book-chapters.ts";
import { SAMPLE_OUTLINE } from "./sample-outline.ts";
import chapter1 from "./texts/chapter-1.md?raw";
import chapter2 from "./texts/chapter-2.md?raw";
import chapter3 from "./texts/chapter-3.md?raw";
import characters from "./texts/characters.md?raw";
import premise from "./texts/premise.md?raw";
import synopsis from "./texts/synopsis.md?raw";
import world from "./texts/world.md?raw";

/** By chapter number. */
const SAMPLE_CHAPTERS = new Map([chapter1, chapter2, chapter3].map((text, at) => [at + 1, text]));

const SAMPLE_DOCS = [
  { path: DOC_FILES.premise, text: premise },
  { path: DOC_FILES.world, text: world },
  { path: DOC_FILES.characters, text: characters },
  { path: DOC_FILES.synopsis, text: synopsis },
];

/** The new book's folder. Each call makes a further copy. */
export async function createSampleProject({ adapter }: ProjectContext): Promise<string> {
  const made = await makeBook(adapter, SAMPLE_TITLE, (root) =>
    createProjectFiles(adapter.fs, root, SAMPLE_TITLE, undefined, [
      ...SAMPLE_DOCS,
      ...outlinedChapterFiles(SAMPLE_OUTLINE, SAMPLE_CHAPTERS),
    ]),
  );
  if (!made) throw new Error("示例项目创建失败，请重试。");
  await markSampleProject(adapter.kv, made.root);
  return made.root;
}
