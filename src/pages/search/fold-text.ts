/**
 * Texts as the search compares them: letters in lower case, full-width letters and digits as plain ones. Every character
 * becomes exactly one, so a place in the folded text is the same place in the text.
 */

/** The one letter that grows when it is lower-cased. */
const GROWING_LETTER = "\u0130";
const FULL_WIDTH_OFFSET = 0xfee0;

export function foldSearchText(text: string): string {
  const lower = text.includes(GROWING_LETTER)
    ? text.split(GROWING_LETTER).map(lowerCase).join(GROWING_LETTER)
    : lowerCase(text);
  const folded = lower.replace(/[０-９ａ-ｚ]/g, (mark) => String.fromCharCode(mark.charCodeAt(0) - FULL_WIDTH_OFFSET));
  // Most texts have nothing to fold: one string for both halves what a long book takes of the memory.
  return folded === text ? text : folded;
}

/** At the end of a word, lower-casing writes Σ in another way than elsewhere. */
function lowerCase(text: string): string {
  return text.toLowerCase().replaceAll("ς", "σ");
}
