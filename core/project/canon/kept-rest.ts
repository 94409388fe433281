/**
 * A model is to write a section's whole new text. Often it writes only what changes, and says of the rest that it stays, or says
 * nothing. What becomes of the rest is told by the two texts, not by such words:
 *
 * 1. A whole text takes the old one's place as the model wrote it: new prose, or most of the section, with copies of what hasn't
 *    changed. Where the author wants less, any text is whole that doesn't speak of the rest.
 * 2. Any other text is a part. Its sub-headings, volumes, labels, points and paragraphs take the places of their counterparts, new
 *    ones come behind, and the rest stays.
 * 3. A line that only says what stays or goes is no text.
 */
import { splitLines } from "../../text/lines.ts";
import { withoutMark } from "../../text/list-marks.ts";
import { findBoldLabelBlocks } from "../bible/volume-blocks.ts";
import { withCounterparts } from "./counterparts.ts";
import { isToGo, replyPieces, withoutRest } from "./reply-remarks.ts";
import { readSectionWish, type SectionWish } from "./section-wish.ts";
import { labelled, type Piece, type Pieces, piecesOf, textOf } from "./text-pieces.ts";
import { isOneMoreSentence, isWhole } from "./whole-text.ts";

/** The section's new text. `wish` is what the author asked for, if he did. */
export function withKeptRest(old: string, reply: string, wish?: string): string {
  const hasVolumes = (text: string) => findBoldLabelBlocks(text).length > 0;
  // A volume is no part of a text that has none.
  if (hasVolumes(reply) && !hasVolumes(old)) return reply;
  const before = piecesOf(splitLines(old));
  const after = replyPieces(old, reply);
  const wanted = readSectionWish(wish);
  const isPart = isOneMoreSentence(before, after, wanted);
  return textOf(isPart ? withParts(before, after, wanted) : newText(before, after, wanted)).trim();
}

function newText(old: Pieces, reply: Pieces, wish: SectionWish): Piece[] {
  return isWhole(old, reply, wish) ? wholeText(old, reply) : withParts(old, reply, wish);
}

function wholeText(old: Pieces, reply: Pieces): Piece[] {
  const [first, ...others] = withoutRest(reply);
  return first ? [{ ...first, gap: old[0]?.gap ?? first.gap }, ...others] : [];
}

function withParts(old: Pieces, reply: Pieces, wish: SectionWish): Piece[] {
  const given = withCounterparts(old, withoutRest(reply));
  const changes = new Map(given.map((piece) => [piece.same, piece]));
  const text = old.flatMap((piece) => {
    const change = changes.get(piece);
    return change ? inPlaceOf(piece, change, wish) : [piece];
  });
  for (const piece of given.filter(({ same }) => !same)) {
    const behindItsKind = text.findLastIndex(({ kind }) => kind === piece.kind) + 1;
    const aboveParts = text.filter(({ kind }) => kind !== "part").length;
    text.splice(behindItsKind || aboveParts, 0, ...asNewPiece(piece, wish));
  }
  return isCounted(old) ? countedAnew(text) : text;
}

/** Nothing for a piece that is to go. */
function inPlaceOf(old: Piece, next: Piece, wish: SectionWish): Piece[] {
  if (isToGo(next)) return [];
  const line = next.kind === "part" ? next.line : inStyleOf(old.line, next.line);
  return [{ ...next, line, gap: old.gap, below: newText(old.below, next.below, wish) }];
}

function asNewPiece(piece: Piece, wish: SectionWish): Piece[] {
  if (isToGo(piece)) return [];
  const gap = Math.max(piece.gap, Number(piece.kind === "part"));
  return [{ ...piece, gap, below: newText([], piece.below, wish) }];
}

const MARK_RE = /^\s*(?:[-*•]\s+|[（(]?[0-9]{1,3}[.、．)）](?![0-9])\s*)?/;
const LABEL_RE = /^[^：:]*[：:](?:\*\*)?\s*/;

/** Behind the author's mark and label, whatever the model has made of them. */
function inStyleOf(old: string, next: string): string {
  const label = labelled(old) && labelled(next);
  const [opening = ""] = (label ? LABEL_RE : MARK_RE).exec(old) ?? [];
  return opening + (label ? label.value : withoutMark(next));
}

const NUMBER_RE = /^([（(]?)([0-9]{1,3})(?=[.、．)）](?![0-9]))/;

function isCounted(list: Pieces): boolean {
  const numbers = list.flatMap(({ line }) => NUMBER_RE.exec(line)?.[2] ?? []);
  return numbers.length > 0 && numbers.every((number, at) => Number(number) === at + 1);
}

/** A model that is to add one point may well call it the first. */
function countedAnew(list: Pieces): Piece[] {
  let count = 0;
  return list.map((piece) => ({ ...piece, line: piece.line.replace(NUMBER_RE, (_, open) => `${open}${++count}`) }));
}
