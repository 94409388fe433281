/** Finds out which piece of the old text each piece of a reply is about. */
import { oldVersions } from "../../text/old-versions.ts";
import { readSectionWish, type SectionWish } from "./section-wish.ts";
import { fieldOfRow, isRow, rowWithValue } from "./table-rows.ts";
import { labelled, numberOf, type Piece, type Pieces, piecesOf, textOf, wordsOf } from "./text-pieces.ts";
import { piecesCalled } from "./wished-pieces.ts";

/** Written as the old text writes such a piece: below a heading, or behind a label. */
export interface GivenPiece extends Piece {
  /** Its counterpart in the old text. */
  same?: Piece;
}

export function withCounterparts(old: Pieces, reply: Pieces, wish = readSectionWish()): GivenPiece[] {
  const named = new Map<string, Piece>();
  for (const piece of old) if (piece.name && !named.has(piece.name)) named.set(piece.name, piece);
  const given: GivenPiece[] = reply.map((piece) => ({ ...inFormOf(named.get(piece.name), piece) }));
  const before = byKindAndName(old);
  for (const [key, pieces] of byKindAndName(given)) {
    const alike = before.get(key) ?? [];
    const [only] = pieces;
    if (only?.name && pieces.length === 1 && alike.length === 1) only.same = alike[0];
    else if (alike.length > 0) {
      // Of several with one name, such as relations, their words tell which one has changed.
      const places = oldVersions(alike.map(wordsOf), pieces.map(wordsOf));
      for (const [at, piece] of pieces.entries()) piece.same = alike[places[at] ?? -1];
    }
  }
  if (!wish.adds) findByNumber(old, given, wish);
  return given;
}

/** "2. 杀过一个人" is the second point, in whatever words, if the author calls it so, or the points beside it have kept theirs. */
function findByNumber(old: Pieces, given: readonly GivenPiece[], { words }: SectionWish): void {
  const taken = new Set(given.map(({ same }) => same));
  const free = old.filter((piece) => !taken.has(piece) && piece.kind !== "part" && !isRow(piece.line));
  const numbered = new Map(free.map((piece) => [numberOf(piece.line), piece]));
  const called = piecesCalled(old, words).filter((piece) => free.includes(piece));
  const isOpen = ({ same, kind, line }: GivenPiece) => !same && kind !== "part" && !isRow(line);
  const keepsNumber = ({ line, same }: GivenPiece) => {
    const number = numberOf(line);
    return number !== undefined && same !== undefined && number === numberOf(same.line);
  };
  const isOnlyOne = called.length === 1 && given.filter(isOpen).length === 1;
  for (const [at, piece] of given.entries()) {
    if (!isOpen(piece)) continue;
    const number = numberOf(piece.line);
    const alike = number === undefined ? undefined : numbered.get(number);
    const isInPlace = given.slice(Math.max(0, at - 1), at + 2).some(keepsNumber);
    if (alike && (isInPlace || called.includes(alike))) piece.same = alike;
    else if (isOnlyOne && called[0]?.kind === piece.kind) piece.same = called[0];
  }
}

function byKindAndName<Some extends Piece>(pieces: readonly Some[]): Map<string, Some[]> {
  const groups = new Map<string, Some[]>();
  for (const piece of pieces) {
    const key = `${piece.kind} ${piece.name}`;
    const group = groups.get(key);
    if (group) group.push(piece);
    else groups.set(key, [piece]);
  }
  return groups;
}

/** "- 外貌：右眼失明" where there is a heading or a row for it, and the other way round. */
function inFormOf(old: Piece | undefined, piece: Piece): Piece {
  if (!old) return piece;
  if (old.kind === piece.kind && isRow(old.line) !== isRow(piece.line)) {
    const value = labelled(piece.line)?.value;
    if (isRow(piece.line)) return { ...piece, line: fieldOfRow(piece.line) };
    return value === undefined || old.isTableHead ? piece : { ...piece, line: rowWithValue(old.line, value) };
  }
  if ((old.kind === "part") === (piece.kind === "part")) return piece;
  if (old.kind === "part") {
    const value = labelled(piece.line)?.value ?? "";
    return { ...old, below: [...piecesOf([value]), ...piece.below] };
  }
  const text = textOf(piece.below).trim();
  return { ...old, ...(text && { line: `- ${piece.name}：${text}`, below: [] }) };
}
