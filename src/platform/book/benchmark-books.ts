/** The published books that the author studies, one folder each below the book's materials. */
import { readTextOrEmpty } from "../file-store.ts";
import { BENCHMARKS_DIR, TEARDOWN_REPORT_FILE } from "../project-layout.ts";
import { childPath, joinPath } from "../store-paths.ts";
import type { BookFolder } from "./project.ts";
import { writeTextFile } from "./text-files.ts";

export function benchmarkDir(book: BookFolder, name: string): string {
  return childPath(joinPath(book.root, BENCHMARKS_DIR), name);
}

/** Folder names; none when there are no benchmark books or they can't be listed. */
export async function listBenchmarkBooks(book: BookFolder): Promise<string[]> {
  try {
    const entries = await book.fs.readDir(joinPath(book.root, BENCHMARKS_DIR));
    return entries.filter((entry) => entry.isDirectory).map((entry) => entry.name);
  } catch {
    return [];
  }
}

export async function readTeardownReport(book: BookFolder, name: string): Promise<string> {
  return readTextOrEmpty(book.fs, joinPath(benchmarkDir(book, name), TEARDOWN_REPORT_FILE));
}

export async function writeTeardownReport(book: BookFolder, name: string, text: string): Promise<void> {
  await writeTextFile(book.fs, joinPath(benchmarkDir(book, name), TEARDOWN_REPORT_FILE), text);
}
