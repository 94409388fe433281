/**
 * A model is to write a section's whole new text. Often it writes only what changes, and says of the rest that it stays, or says
 * nothing. Such words come in ever new forms; the two texts tell more:
 *
 * 1. A line that says of itself that some of its old version stays is no new version: the old sentences that it doesn't tell anew
 *    are put back, before anything else is decided.
 * 2. A whole text takes the old one's place as the model wrote it: new prose, or most of the section, with copies of what hasn't
 *    changed, and with all that the author didn't speak of. Where he wants less, or everything anew, any text is whole that
 *    doesn't speak of the rest.
 * 3. Who says that the rest stays may drop nothing but what the author wanted gone. All else that is left out comes back.
 * 4. Any other text is a part. Its sub-headings, volumes, labels, rows, points and paragraphs take the places of their
 *    counterparts, new ones come behind, and the rest stays. So does all that the author has added to an entry of a ledger.
 * 5. A line that only says what stays, goes or is to change is no text.
 */
import { splitLines } from "../../text/lines.ts";
import { listItem, withoutMark } from "../../text/list-marks.ts";
import { closestFinder } from "../../text/old-versions.ts";
import { findBoldLabelBlocks } from "../bible/volume-blocks.ts";
import { withCounterparts } from "./counterparts.ts";
import { withKeptSentences } from "./kept-sentences.ts";
import {
  isOnSentence,
  isToGo,
  leavesOutText,
  replyPieces,
  speaksOfOldText,
  withoutRest,
  withoutWordsOnOld,
} from "./reply-remarks.ts";
import { readSectionWish, type SectionWish } from "./section-wish.ts";
import { isRow, newRow } from "./table-rows.ts";
import { labelled, numberOf, type Piece, type Pieces, piecesOf, REST_MARK, textOf, wordsOf } from "./text-pieces.ts";
import { isOneMoreSentence, isWhole, piecesLeftOut } from "./whole-text.ts";
import { piecesToGo, speaksOf } from "./wished-pieces.ts";

/** The section's new text. `wish` is what the author asked for, if he did. */
export function withKeptRest(old: string, reply: string, wish?: string): string {
  const hasVolumes = (text: string) => findBoldLabelBlocks(text).length > 0;
  // A volume is no part of a text that has none.
  if (hasVolumes(reply) && !hasVolumes(old)) return reply;
  const before = piecesOf(splitLines(old));
  const after = writtenOut(before, replyPieces(old, reply));
  const wanted = readSectionWish(wish);
  const isPart = isOneMoreSentence(before, after, wanted);
  return textOf(isPart ? withParts(before, after, wanted) : newText(before, after, wanted)).trim();
}

/** 一天换五千块。（其余照旧） with the old sentences that it leaves out. */
function writtenOut(old: Pieces, reply: Pieces): Piece[] {
  if (!reply.some(leavesOutText)) return [...reply];
  const lines = old.filter(({ kind }) => kind !== "part");
  const closest = closestFinder(lines.map(wordsOf));
  // A few words are no version of a paragraph, but there may be one that has them.
  const lineWith = ({ kind, name, line }: Piece): Piece | undefined => {
    const found = lines.length === 1 ? lines[0] : lines[closest(line) ?? -1];
    return name || kind !== found?.kind ? undefined : found;
  };
  const given = withCounterparts(old, reply);
  const first = reply.findIndex((piece) => !isOnSentence(piece));
  return reply.flatMap((written, at) => {
    // Above a sub-heading it speaks of what stands there in the old text.
    const isOnPart = at < first && reply[first]?.kind === "part";
    if (isOnSentence(written) && first >= 0 && !isOnPart) return [];
    const hasRemarkBeside = isOnSentence(reply[at + 1]) || (at > 0 && at === first);
    if (!hasRemarkBeside && !leavesOutText(written)) return [written];
    const { same, ...piece } = given[at] ?? { ...written, same: undefined };
    const before = same ?? lineWith(piece);
    const next = { ...piece, below: writtenOut(before?.below ?? [], piece.below) };
    const text = withoutWordsOnOld(piece.line, before?.line ?? "");
    if (piece.kind === "part" || (text === piece.line && !hasRemarkBeside)) return [next];
    if (!before) return [...piecesOf([REST_MARK]), { ...next, line: text }];
    return [{ ...next, line: inStyleOf(before.line, text, withKeptSentences) }];
  });
}

function newText(old: Pieces, reply: Pieces, wish: SectionWish): Piece[] {
  if (!isWhole(old, reply, wish)) return withParts(old, reply, wish);
  const saysRestStays = speaksOfOldText(reply) && !wish.wantsLess;
  const [first, ...others] = saysRestStays ? withLeftOut(old, reply, wish) : withoutRest(reply);
  return first ? [{ ...first, gap: old[0]?.gap ?? first.gap }, ...others] : [];
}

/** The reply, with what it leaves out behind the piece that it followed. */
function withLeftOut(old: Pieces, reply: Pieces, wish: SectionWish): Piece[] {
  const written = withoutRest(reply);
  const given = withCounterparts(old, written, wish);
  const leftOut = piecesLeftOut(old, given);
  const back = new Set(leftOut);
  for (const piece of piecesToGo(old, leftOut, wish)) back.delete(piece);
  const text = written.map((piece, at) => {
    const same = given[at]?.same;
    return same?.kind === piece.kind ? { ...piece, below: withLeftOut(same.below, piece.below, wish) } : piece;
  });
  const places = new Map(given.map(({ same }, at) => [same, text[at]]));
  let above: Piece | undefined;
  for (const piece of old) {
    if (back.has(piece)) text.splice(above ? text.indexOf(above) + 1 : 0, 0, piece);
    above = back.has(piece) ? piece : (places.get(piece) ?? above);
  }
  return text;
}

function withParts(old: Pieces, reply: Pieces, wish: SectionWish): Piece[] {
  const given = withCounterparts(old, withoutRest(reply), wish);
  const changes = new Map(given.map((piece) => [piece.same, piece]));
  // A reply without a text leaves out everything.
  const saysRestStays = given.length > 0 && speaksOfOldText(reply);
  const toGo = saysRestStays ? piecesToGo(old, piecesLeftOut(old, given), wish) : [];
  const text = old.flatMap((piece) => {
    const change = changes.get(piece);
    return change ? inPlaceOf(piece, change, wish) : toGo.includes(piece) ? [] : [piece];
  });
  for (const written of given.filter(({ same }) => !same)) {
    const piece = asRowOf(old, written);
    const isAlike = ({ kind, line }: Piece) => kind === piece.kind && isRow(line) === isRow(piece.line);
    const behindItsKind = text.findLastIndex(isAlike) + 1;
    const aboveParts = text.filter(({ kind }) => kind !== "part").length;
    text.splice(behindItsKind || aboveParts, 0, ...asNewPiece(piece, wish));
  }
  return isCounted(old) ? countedAnew(text) : text;
}

/** Nothing for a piece that is to go. */
function inPlaceOf(old: Piece, next: Piece, wish: SectionWish): Piece[] {
  if (isToGo(next)) return [];
  const line = next.kind === "part" ? next.line : inStyleOf(old.line, next.line);
  // Of an entry in a ledger the model is asked for certain fields alone.
  const isEntry = old.line.startsWith("## ");
  const below = (isEntry ? withParts : newText)(old.below, next.below, wishFor(old, wish));
  return [{ ...next, line, gap: old.gap, below }];
}

/** "- 害怕：镜子" is one more row where a table has all the fields. */
function asRowOf(old: Pieces, piece: Piece): Piece {
  const row = old.findLast(({ line, isTableHead }) => isRow(line) && !isTableHead);
  const field = labelled(piece.line);
  const hasList = old.some(({ line }) => listItem(line) !== undefined);
  if (!row || !field || hasList || piece.kind !== "point" || isRow(piece.line)) return piece;
  return { ...piece, line: newRow(row.line, field.label, field.value) };
}

/** 外貌重写 leaves the other parts as they are. */
function wishFor(part: Piece, wish: SectionWish): SectionWish {
  return { ...wish, anew: wish.anew.filter((words) => speaksOf(words, part)) };
}

function asNewPiece(piece: Piece, wish: SectionWish): Piece[] {
  if (isToGo(piece)) return [];
  const gap = Math.max(piece.gap, Number(piece.kind === "part"));
  return [{ ...piece, gap, below: newText([], piece.below, wish) }];
}

const MARK_RE = /^\s*(?:[-*•]\s+|[（(]?[0-9]{1,3}[.、．)）](?![0-9])\s*)?/;
const LABEL_RE = /^[^：:]*[：:](?:\*\*)?\s*/;

/** Behind the author's mark and label, whatever the model has made of them. */
function inStyleOf(old: string, next: string, change = (_old: string, text: string) => text): string {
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
