/** What prompts and checks take of a book's collected moods of the day. */

import type { BookFolder } from "../../../src/platform/book/project.ts";
import { readProjectFile } from "../../../src/platform/book/text-files.ts";
import { HOTSPOTS_FILE } from "../../../src/platform/project-layout.ts";
import { isNoChangeSection } from "../canon/section-patches.ts";
import { hotspotPromptLines, parseHotspots } from "./hotspots.ts";

/** "" when the book has no complete entry. */
export async function hotspotInjectionText(book: BookFolder): Promise<string> {
  return hotspotPromptLines(parseHotspots(await readProjectFile(book, HOTSPOTS_FILE)));
}

/**
 * Words that date the book wherever a chapter uses them. A single character would be found in half of its sentences, and
 * so would the answer that there are none.
 */
export async function readTimewords(book: BookFolder): Promise<string[]> {
  const entries = parseHotspots(await readProjectFile(book, HOTSPOTS_FILE));
  const words = new Set(entries.flatMap(({ timewords }) => timewords));
  return [...words].filter((word) => [...word].length > 1 && !isNoChangeSection(word));
}
