/** Puts the pieces of a reply into the author's text: new versions in the places of the old ones, and new pieces among their kind. */
import { withoutMark } from "../../text/list-marks.ts";
import { type GivenPiece, withCounterparts } from "./counterparts.ts";
import { isRest, isToGo, withoutGone, withoutRest } from "./reply-remarks.ts";
import { isRow, newRow } from "./table-rows.ts";
import { labelled, numberOf, type Piece, type Pieces } from "./text-pieces.ts";

/** What the reply leaves out stays, but for what is `toGo`. */
export function mergedPieces(old: Pieces, reply: Pieces, toGo: Pieces = []): Piece[] {
  const given = withCounterparts(
    old,
    reply.filter((piece) => !isRest(piece)),
  );
  const versions = new Map(given.map((piece) => [piece.same, piece]));
  // Where it leaves nothing out, its order is the new one.
  if (old.every((piece) => versions.has(piece) || toGo.includes(piece))) return given.flatMap(inPlace);
  const merged = withAdded(old, given).flatMap((piece) => {
    const version = versions.get(piece);
    if (version) return inPlace(version);
    return toGo.includes(piece) ? [] : [piece];
  });
  return isCounted(old) ? countedAnew(merged) : merged;
}

/** The old pieces, and the new ones among them. */
function withAdded(old: Pieces, given: readonly GivenPiece[]): Piece[] {
  const all = [...old];
  for (const [at, piece] of given.entries()) {
    const [added] = piece.same ? [] : withoutGone(withoutRest([piece]));
    if (!added) continue;
    const written = { ...asRowOf(old, added), gap: gapAbove(old, added) };
    const isAlike = ({ kind, line }: Piece) => kind === written.kind && isRow(line) === isRow(written.line);
    const next = given.find((other, place) => place > at && other.same && isAlike(other))?.same;
    all.splice(next ? all.indexOf(next) : placeBehind(all, isAlike), 0, written);
  }
  return all;
}

/** Behind all of its kind. Where there is none, parts come last. */
function placeBehind(all: Pieces, isAlike: (piece: Piece) => boolean): number {
  return all.findLastIndex(isAlike) + 1 || all.filter(({ kind }) => kind !== "part").length;
}

/** As the author parts what is of its kind. One more paragraph needs a blank line, or it would join the one above. */
function gapAbove(old: Pieces, { kind, gap }: Piece): number {
  const [, second] = old.filter((piece) => piece.kind === kind);
  return second?.gap ?? (kind === "point" ? gap : 1);
}

/** "- 害怕：镜子" is one more row where a table has all the fields. */
function asRowOf(old: Pieces, piece: Piece): Piece {
  const row = old.findLast(({ line, isTableHead }) => isRow(line) && !isTableHead);
  const field = labelled(piece.line);
  const hasList = old.some(({ kind, line }) => kind === "point" && !isRow(line));
  if (!row || !field || hasList || piece.kind !== "point" || isRow(piece.line)) return piece;
  return { ...piece, line: newRow(row.line, field.label, field.value) };
}

/** Nothing for a piece that is to go. */
function inPlace({ same: old, ...next }: GivenPiece): Piece[] {
  if (!old) return withoutGone(withoutRest([next]));
  if (isToGo(next)) return [];
  const line = next.kind === "part" ? next.line : inStyleOf(old.line, next.line);
  return [{ ...next, line, gap: old.gap, below: mergedBelow(old, next.below) }];
}

function mergedBelow(old: Piece, reply: Pieces): Piece[] {
  const isLedgerEntry = old.line.startsWith("## ");
  if (!isLedgerEntry) return mergedPieces(old.below, reply, toldAnew(old.below, reply));
  // An empty field says nothing, and all that the author has noted there stays.
  const told = reply.filter(({ line }) => labelled(line)?.value !== "");
  return mergedPieces(old.below, told);
}

/**
 * Of a part that it gives a reply may leave out fields. But its sentences are all that there are to be, and so are its points, unless
 * there is only one.
 */
function toldAnew(old: Pieces, reply: Pieces): Pieces {
  if (reply.some(isRest)) return [];
  const isTold = (kind: Piece["kind"]) => reply.some((piece) => piece.kind === kind && !piece.name);
  const isList = reply.filter(({ kind }) => kind === "point").length > 1;
  return old.filter(({ kind, name }) => !name && isTold(kind) && (kind === "prose" || (kind === "point" && isList)));
}

const MARK_RE = /^\s*(?:[-*•]\s+|[（(]?[0-9]{1,3}[.、．)）](?![0-9])\s*)?/;
const LABEL_RE = /^[^：:]*[：:](?:\*\*)?\s*/;

/** Behind the author's mark and label, whatever the model has made of them. */
export function inStyleOf(old: string, next: string, change = (_old: string, text: string) => text): string {
  const label = labelled(old) && labelled(next);
  const [opening = ""] = (label ? LABEL_RE : MARK_RE).exec(old) ?? [];
  return opening + change(old.slice(opening.length), label ? label.value : withoutMark(next));
}

function isCounted(list: Pieces): boolean {
  const numbers = list.flatMap(({ line }) => numberOf(line) ?? []);
  return numbers.length > 0 && numbers.every((number, at) => number === at + 1);
}

/** A model that is to add one point may well call it the first. */
function countedAnew(list: Pieces): Piece[] {
  let count = 0;
  const next = (line: string) => (numberOf(line) === undefined ? line : line.replace(/[0-9]+/, String(++count)));
  return list.map((piece) => ({ ...piece, line: next(piece.line) }));
}
