/** What prompts take of a book's collected moods of the day. */

import type { BookFolder } from "../../../src/platform/book/project.ts";
import { readProjectFile } from "../../../src/platform/book/text-files.ts";
import { HOTSPOTS_FILE } from "../../../src/platform/project-layout.ts";
import { hotspotPromptLines, parseHotspots } from "./hotspots.ts";

/** "" when the book has no complete entry. */
export async function hotspotInjectionText(book: BookFolder): Promise<string> {
  return hotspotPromptLines(parseHotspots(await readProjectFile(book, HOTSPOTS_FILE)));
}
