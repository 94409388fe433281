/** Finds what a new idea took over from another text: a title, a long passage. */

import { truncateWithEllipsis } from "../../text/word-count.ts";
import type { StoryEngine } from "../story-engine.ts";

/** The text as it is compared: without blanks, punctuation and the case of letters. */
export function compareKey(text: string): string {
  return text.replace(/[\s，。！？、；：,.!?;:「」『』（）()《》【】\-—–~～]+/g, "").toLowerCase();
}

/** Shorter runs are shared by chance. */
const PASSAGE_LENGTH = 12;

/** Every run of the text that is long enough to tell, for `sharesPassages`. */
export function textShingles(text: string): ReadonlySet<string> {
  const key = compareKey(text);
  const count = Math.max(0, key.length - PASSAGE_LENGTH + 1);
  return new Set(Array.from({ length: count }, (_, at) => key.slice(at, at + PASSAGE_LENGTH)));
}

/** Whether two of these runs stand in the text, which may be a whole book: it is walked once, and no further than needed. */
export function sharesPassages(shingles: ReadonlySet<string>, text: string): boolean {
  if (shingles.size < 2) return false;
  const key = compareKey(text);
  let first: string | undefined;
  for (let at = 0; at + PASSAGE_LENGTH <= key.length; at++) {
    const shingle = key.slice(at, at + PASSAGE_LENGTH);
    if (!shingles.has(shingle) || shingle === first) continue;
    if (first !== undefined) return true;
    first = shingle;
  }
  return false;
}

/** What of an engine could give a reference book away. */
export function engineLeakText(engine: StoryEngine): string {
  const { title, logline, mechanism, protagonist, antagonist, differentiation, theme, structure } = engine;
  return [title, logline, mechanism, protagonist, antagonist, differentiation, theme, structure.shape].join("\n");
}

/** The first of the titles that the text names. One of two characters is an everyday word, unless it stands in 《》. */
export function findLeakedTitle(text: string, titles: readonly string[]): string | undefined {
  return titles
    .map((title) => title.trim())
    .find(
      (title) => (title.length > 2 && text.includes(title)) || (title.length === 2 && text.includes(`《${title}》`)),
    );
}

/** The trimmed text within `limit` characters, the ellipsis for what was left out included. */
export function clipText(text: string, limit: number): { text: string; truncated: boolean } {
  const whole = text.trim();
  const truncated = whole.length > limit;
  return { text: truncated ? truncateWithEllipsis(whole, limit - 1) : whole, truncated };
}
