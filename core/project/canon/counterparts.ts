/** Finds out which piece of the old text each piece of a reply is about. */
import { oldVersions } from "../../text/old-versions.ts";
import { fieldOfRow, isRow, rowWithValue } from "./table-rows.ts";
import { labelled, numberOf, type Piece, type Pieces, piecesOf, textOf, wordsOf } from "./text-pieces.ts";

/** Written as the old text writes such a piece: below a heading, or behind a label. */
export interface GivenPiece extends Piece {
  /** Its counterpart in the old text. */
  same?: Piece;
}

export function withCounterparts(old: Pieces, reply: Pieces): GivenPiece[] {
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
  findByNumber(old, given);
  return given;
}

/** "2. 杀过一个人" is the second point, in whatever words, if the points beside it have kept theirs, or the reply doesn't count from 1. */
function findByNumber(old: Pieces, given: readonly GivenPiece[]): void {
  const taken = new Set(given.map(({ same }) => same));
  const free = old.filter((piece) => !taken.has(piece));
  const numbered = new Map(free.map((piece) => [numberOf(piece.line), piece]));
  const keepsNumber = ({ line, same }: GivenPiece) => same !== undefined && numberOf(line) === numberOf(same.line);
  const counted = given.filter(({ line }) => numberOf(line) !== undefined);
  const hasOwnCount = numberOf(counted[0]?.line ?? "") === 1;
  for (const [at, piece] of counted.entries()) {
    const isInPlace = !hasOwnCount || counted.slice(Math.max(0, at - 1), at + 2).some(keepsNumber);
    if (!piece.same && isInPlace) piece.same = numbered.get(numberOf(piece.line));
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
