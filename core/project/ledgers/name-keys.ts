/**
 * Loose forms of titles and names, so that "《玉佩》" finds 玉佩. The two differ on purpose: in a title brackets may tell
 * two clues apart, in a name they only hold an aside.
 */
import { trimEndOf } from "../../text/trim-end.ts";

const QUOTES = "「」『』【】《》\"'“”‘’";
const TITLE_NOISE_RE = new RegExp(`[\\s${QUOTES}]`, "g");
const NAME_NOISE_RE = new RegExp(`[\\s${QUOTES}（）()]`, "g");

export function titleKey(title: string): string {
  return title.replace(TITLE_NOISE_RE, "").toLowerCase();
}

export function nameKey(name: string): string {
  return name.replace(NAME_NOISE_RE, "").toLowerCase();
}

/** A name as a model quotes it: 「地理」 or "地理". */
export function stripNameQuotes(name: string): string {
  return trimEndOf(name.trim().replace(/^[「『“‘"'`]+/, ""), "」』”’\"'`").trim();
}
