/** Logs that the author may read and edit: a Markdown file with a heading of its own, and a line for every event. */
import type { BookFolder } from "../../../src/platform/book/project.ts";
import { updateTextFile } from "../../../src/platform/book/text-files.ts";

/** Returns what the file now holds. A log that can't be read fails the call: it must not be replaced by one line. */
export function appendLogLine({ fs }: BookFolder, path: string, header: string, line: string): Promise<string> {
  return updateTextFile(fs, path, (text) => `${(text.trim() ? text : header).trimEnd()}\n${line}\n`);
}
