/** The author's teardown notes, those of the book before the shared ones. */
import type { BookFolder } from "../../../src/platform/book/project.ts";
import { readCachedTexts } from "../../../src/platform/book/text-files.ts";
import type { FileStore } from "../../../src/platform/file-store.ts";
import { GLOBAL_MATERIALS_DIR, MATERIALS_DIR } from "../../../src/platform/project-layout.ts";
import { joinPath } from "../../../src/platform/store-paths.ts";
import { savedReportDate, savedReportTitle, TEARDOWN_REPORT_NAME_RE } from "../../market/web-teardown/saved-report.ts";
import type { TeardownNote } from "./market-reference.ts";

/** Materials may be whole books, so only the newest notes of a folder are opened. */
const MAX_FILES = 24;

/** Each title once. */
export async function readTeardownNotes({ fs, root }: BookFolder): Promise<TeardownNote[]> {
  const folders = [joinPath(root, MATERIALS_DIR), GLOBAL_MATERIALS_DIR];
  const notes = (await Promise.all(folders.map((folder) => newestNotes(fs, folder)))).flat();
  const byTitle = new Map<string, TeardownNote>();
  for (const note of notes) if (note.title && !byTitle.has(note.title)) byTitle.set(note.title, note);
  return [...byTitle.values()];
}

async function newestNotes(fs: FileStore, folder: string): Promise<TeardownNote[]> {
  const entries = await fs.readDir(folder).catch(() => []);
  const files = entries
    .filter(({ name, isDirectory }) => !isDirectory && TEARDOWN_REPORT_NAME_RE.test(name))
    .sort((a, b) => (b.mtime ?? 0) - (a.mtime ?? 0))
    .slice(0, MAX_FILES)
    .map(({ name, mtime }) => ({ name, path: joinPath(folder, name), mtime }));
  const texts = await readCachedTexts(fs, files);
  return files.flatMap(({ name }, at) => {
    const text = texts[at]?.text ?? "";
    return text.trim() ? [{ title: savedReportTitle(name, text), date: savedReportDate(text), text }] : [];
  });
}
