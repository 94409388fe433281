/** Which pieces of the old text the author's words are about: by their names, their numbers, or what they say. */
import { pairsOf } from "../../text/character-pairs.ts";
import { placesCalled, type SectionWish } from "./section-wish.ts";
import { lettersOf, numberOf, type Piece, type Pieces, wordsOf } from "./text-pieces.ts";

/** 盐生 is 顾盐生. */
export function speaksOf(words: string, { name }: Piece): boolean {
  return name !== "" && (words.includes(name) || pairsOf(name).some((pair) => words.includes(pair)));
}

/** 第2条 is the point with this number, or else the second of its kind. */
export function piecesCalled(old: Pieces, words: string): Piece[] {
  const kind = /段/.test(words) ? "prose" : "point";
  const alike = old.filter((piece) => piece.kind === kind && !piece.isTableHead);
  const counted = alike.filter(({ line }) => numberOf(line) !== undefined);
  const list = counted.length > 0 ? counted : alike;
  return placesCalled(words, list.length).flatMap((at) => list[at] ?? []);
}

/** Of the pieces that a reply leaves out those that the author wanted gone. */
export function piecesToGo(old: Pieces, leftOut: Pieces, wish: SectionWish): Piece[] {
  const letters = lettersOf(wish.words);
  return wish.removals.flatMap((words) => {
    const called = piecesCalled(old, words);
    const meant = leftOut.filter((piece) => speaksOf(words, piece) || called.includes(piece));
    if (meant.length > 0) return meant;
    // 断指那段 may have no word of it. Then it is the only one that is missing. A paragraph is more than 那句.
    const [, unit] = /[那这]一?([条点项段句行])(?!线)/.exec(words) ?? [];
    const alike = leftOut.filter(({ kind }) => kind === (unit === "段" ? "prose" : "point"));
    return unit && alike.length === 1 ? alike : leftOut.filter((piece) => letters.includes(wordsOf(piece)));
  });
}

/** 重写闻人昭 is about all that is there, 重写他的性格 about one piece. */
export function isWantedAnew(old: Pieces, { anew }: SectionWish): boolean {
  return anew.some((words) => piecesCalled(old, words).length === 0 && !old.some((piece) => speaksOf(words, piece)));
}
