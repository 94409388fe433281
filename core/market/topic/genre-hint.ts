/** The author's constraints and what reports say of other books are free text, in which genre words are looked for. */

import { detectNoCp } from "../../craft/genre/genre-matching.ts";
import { parseDirectives } from "../../craft/premise-directives.ts";

const REFUSAL_RE = /^别|不(?:要|写|走|想|带|含|搞|碰)|没有|拒绝|避[免开]|禁止|讨厌/;

/** Whoever refuses a single trope ("不要虐恋") may still want the genre. */
const ROMANCE_RE =
  /言情|爱情|恋爱|古言|现言|年代|(?:^|[别要写走想带含搞碰有绝免开止厌])(?:男女|任何)?(?:感情[线戏]|cp)/im;

/** The text without what it refuses: "都市异能，不要言情" asks for no romance. */
export function wantedGenre(hint: string): string {
  return readHint(hint).wanted;
}

export function refusesRomance(hint: string): boolean {
  const relationship = parseDirectives(hint).relationship ?? detectNoCp(hint);
  return relationship === "no-cp" || ROMANCE_RE.test(readHint(hint).refused);
}

function readHint(hint: string): { wanted: string; refused: string } {
  let isRefusing = false;
  let refused = "";
  const wanted = hint.replace(/([、/]?)[^\s\p{P}\p{S}]+/gu, (whole, listMark: string) => {
    const piece = whole.slice(listMark.length);
    // A list goes on refusing: "不要言情、甜宠".
    isRefusing = REFUSAL_RE.test(piece) || (isRefusing && listMark !== "" && !/^[要写走只]/.test(piece));
    if (!isRefusing) return whole;
    refused += `${piece}\n`;
    return "";
  });
  return { wanted, refused };
}
