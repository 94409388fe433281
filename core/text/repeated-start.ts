/**
 * Asked to write on, many models begin with the half sentence that they are to finish, or with the last paragraphs that they
 * have been shown.
 */

/** So much is the model's doing, wherever it begins. */
const SURE_CHARS = 10;
/** 咚。 may come again, and so may “你怎么知道？” where somebody else says it. */
const SENTENCE_MIN_CHARS = 5;
const SPEECH_RE = /^".*"$/s;
/** Below a signature or a heading, 沈清 and 二, there may follow 沈清把信折好。 and 二十年后， */
const LINE_MIN_CHARS = 4;

/** The reply from behind what it repeats of the end of `shown`. */
export function withoutRepeatedStart(shown: string, reply: string): string {
  const written = reply.replace(/^[\s…—]+/, "");
  const [old, next] = [comparable(shown), comparable(written)];
  // The longest one first.
  for (let at = Math.max(0, old.text.length - next.text.length); at < old.text.length; at++) {
    const repeated = old.text.slice(at);
    const place = old.places[at] ?? 0;
    if (!next.text.startsWith(repeated) || (repeated.length < SURE_CHARS && !beginsClause(shown, place))) continue;
    const rest = written.slice((next.places[repeated.length - 1] ?? 0) + 1);
    // What the reply itself says twice is a refrain.
    const isRefrain = next.text.startsWith(repeated, repeated.length);
    return isRefrain || mayComeAgain(repeated, shown, place, rest) ? reply : rest;
  }
  return reply;
}

function mayComeAgain(repeated: string, shown: string, place: number, rest: string): boolean {
  // Behind 他推开门，屋里 nobody writes 屋里 but to begin again.
  if (/[\p{L}\p{N}“‘「『【（《]$/u.test(shown.trimEnd())) {
    const isName = repeated.length < LINE_MIN_CHARS && /^\p{L}/u.test(repeated) && /^\S/.test(rest);
    return isName && beginsLine(shown, place);
  }
  return repeated.length < (SPEECH_RE.test(repeated) ? SURE_CHARS : SENTENCE_MIN_CHARS);
}

/** Models set paragraphs and quotation marks in a way of their own. With the place of each character in the text. */
function comparable(text: string): { text: string; places: number[] } {
  const places: number[] = [];
  let characters = "";
  for (const { 0: character, index } of text.matchAll(/\S/g)) {
    places.push(index);
    characters += /[“”„「」『』]/.test(character) ? '"' : character;
  }
  return { text: characters, places };
}

function beginsLine(text: string, at: number): boolean {
  return text.slice(text.lastIndexOf("\n", at) + 1, at).trim() === "";
}

function beginsClause(text: string, at: number): boolean {
  return at === 0 || /[^\p{L}\p{N}]/u.test(text.charAt(at - 1));
}
