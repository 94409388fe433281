/** What the author typed into a search box, as the words that a text must all contain. */
import { foldSearchText } from "./fold-text.ts";

const MAX_TERMS = 8;
/** A phrase in one of four pairs of quotation marks, or a run without blanks. A mark without its partner is nothing. */
const TOKEN_RE = /"([^"]*)"|“([^“”]*)”|「([^「」]*)」|『([^『』]*)』|[^\s"“”「」『』]+/g;

export function parseSearchQuery(query: string): string[] {
  const terms = new Set<string>();
  for (const [token, ...phrases] of query.matchAll(TOKEN_RE)) {
    const phrase = phrases.find((text) => text !== undefined);
    const term = foldSearchText(phrase ?? token).trim();
    if (term) terms.add(term);
    if (terms.size === MAX_TERMS) break;
  }
  return [...terms];
}
