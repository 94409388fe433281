/** The author's constraints and what reports say of other books are free text, in which genre words are looked for. */

import { detectNoCp } from "../../craft/genre/genre-matching.ts";
import { readHint } from "../../craft/genre/wanted-genre.ts";
import { parseDirectives } from "../../craft/premise-directives.ts";

/** Whoever refuses a single trope ("不要虐恋") may still want the genre. */
const ROMANCE_RE =
  /言情|爱情|恋爱|古言|现言|年代|(?:^|[别要写走想带含搞碰有绝免开止厌])(?:男女|任何)?(?:感情[线戏]|cp)/im;

export function refusesRomance(hint: string): boolean {
  const relationship = parseDirectives(hint).relationship ?? detectNoCp(hint);
  return relationship === "no-cp" || ROMANCE_RE.test(readHint(hint).refused);
}
