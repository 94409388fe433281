/** The tags under which a platform files a book. */
import type { Premise } from "../../../../core/project/bible/premise.ts";

const SEPARATORS_RE = /[、，,;；/|｜\s]+/;
const MAX_DERIVED_TAGS = 8;
const MAX_TAG_LENGTH = 8;
const MAX_TYPED_TAGS = 12;
/** 修仙 · 玄幻 leaves a dot between its words. */
const SAYS_SOMETHING_RE = /[\p{L}\p{N}]/u;

/** Candidates from what the premise says of the book. */
export function deriveSubmissionTags({ genre, tone, audience, storyShape }: Premise): string[] {
  // Brackets go first: a separator within them would leave half a bracket on each of two tags.
  const pieces = [genre, tone, audience, storyShape].flatMap((text) => withoutBrackets(text).split(SEPARATORS_RE));
  const tags = pieces.filter((piece) => piece.length <= MAX_TAG_LENGTH && SAYS_SOMETHING_RE.test(piece));
  return [...new Set(tags)].slice(0, MAX_DERIVED_TAGS);
}

/** What the author typed, with whatever separators he likes. */
export function splitTagText(text: string): string[] {
  return text.split(SEPARATORS_RE).filter(Boolean).slice(0, MAX_TYPED_TAGS);
}

/** A bracket ends at the nearest closing one, of either width; one that is never closed stays. */
function withoutBrackets(text: string): string {
  let kept = "";
  let from = 0;
  while (from < text.length) {
    const open = indexOfAny(text, "（(", from);
    const close = open < 0 ? -1 : indexOfAny(text, "）)", open);
    if (close < 0) break;
    kept += text.slice(from, open);
    from = close + 1;
  }
  return kept + text.slice(from);
}

function indexOfAny(text: string, characters: string, from: number): number {
  for (let at = from; at < text.length; at++) if (characters.includes(text.charAt(at))) return at;
  return -1;
}
