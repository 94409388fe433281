/** Finds what a new idea took over from another text: a title, a long passage. */

import { truncateWithEllipsis } from "../../text/word-count.ts";
import { firstCharacters } from "../../text/word-search.ts";
import type { StoryEngine } from "../story-engine.ts";

/** The text as it is compared: without blanks, punctuation and the case of letters. */
export function compareKey(text: string): string {
  return text.replace(/[\s，。！？、；：,.!?;:「」『』（）()《》【】\-—–~～]+/g, "").toLowerCase();
}

/** Shorter runs are shared by chance. */
const PASSAGE_LENGTH = 12;

/** Whether two long runs of the text stand in another one, which may be a whole book: that one is walked once. */
export function passageSearch(text: string): (other: string) => boolean {
  const key = compareKey(text);
  const runs = new Set<string>();
  for (let end = PASSAGE_LENGTH; end <= key.length; end++) runs.add(key.slice(end - PASSAGE_LENGTH, end));
  // Hardly ever do so many of the text's characters follow each other elsewhere, and only then is a run worth a look.
  const known = firstCharacters(key.split("").map((character) => character.charCodeAt(0)));
  return (other) => {
    const walked = compareKey(other);
    let first: string | undefined;
    for (let end = 1, length = 0; end <= walked.length; end++) {
      length = known[walked.charCodeAt(end - 1)] === 1 ? length + 1 : 0;
      if (length < PASSAGE_LENGTH) continue;
      const run = walked.slice(end - PASSAGE_LENGTH, end);
      if (!runs.has(run) || run === first) continue;
      if (first !== undefined) return true;
      first = run;
    }
    return false;
  };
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
