/**
 * Drafts of documents that a model wrote. They were paid for, and until the author has taken or dropped one, nothing else
 * holds it: each has a copy in the book, which outlives the page and the program.
 */
import type { BookFolder } from "../../../src/platform/book/project.ts";
import { writeTextFile } from "../../../src/platform/book/text-files.ts";
import { enqueueByKey } from "../../../src/platform/keyed-queue.ts";
import { DOC_FILES, type DocKind, isDocKind, META_DIR } from "../../../src/platform/project-layout.ts";
import { joinPath } from "../../../src/platform/store-paths.ts";
import type { BookDesk, Fields } from "../studio-desk.ts";

const copyPath = ({ root }: BookFolder, kind: DocKind) => joinPath(root, META_DIR, `draft-${DOC_FILES[kind]}`);

/** Those for which the device had no room, by their paths. */
const unwritten = new Map<string, string>();

export async function keepDocDraft(book: BookFolder, kind: DocKind, text: string): Promise<void> {
  const path = copyPath(book, kind);
  unwritten.set(path, text);
  try {
    await writeTextFile(book.fs, path, text);
    unwritten.delete(path);
  } catch (error) {
    console.warn("[studio] draft not kept", error);
  }
}

/** Undefined when none waits. */
export async function waitingDocDraft(book: BookFolder, kind: DocKind): Promise<string | undefined> {
  const path = copyPath(book, kind);
  return unwritten.get(path) ?? (await book.fs.readFile(path).catch(() => undefined));
}

/** The author has taken the draft into his form, or doesn't want it. */
export async function settleDocDraft({ project }: BookDesk, { kind }: Fields): Promise<void> {
  if (!isDocKind(kind)) return;
  const path = copyPath(project, kind);
  unwritten.delete(path);
  // In turn: a draft that is just being written down must not come back.
  await enqueueByKey(path, () => project.fs.delete(path));
}
