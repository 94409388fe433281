/**
 * A model is to write a section's whole new text. Often it writes only what changes, and says of the rest that it stays, or says
 * nothing. Such words come in ever new forms; the two texts tell more:
 *
 * 1. A line that says of itself that some of its old version stays is no new version: the old sentences that it doesn't tell anew
 *    are put back, before anything else is decided.
 * 2. A whole text takes the old one's place as the model wrote it: new prose, or most of the section, with copies of what hasn't
 *    changed. Where the author wants less, any text is whole that doesn't speak of the rest.
 * 3. Any other text is a part. Its sub-headings, volumes, labels, points and paragraphs take the places of their counterparts, new
 *    ones come behind, and the rest stays.
 * 4. A line that only says what stays, goes or is to change is no text.
 */
import { splitLines } from "../../text/lines.ts";
import { withoutMark } from "../../text/list-marks.ts";
import { closestFinder } from "../../text/old-versions.ts";
import { findBoldLabelBlocks } from "../bible/volume-blocks.ts";
import { withCounterparts } from "./counterparts.ts";
import { withKeptSentences } from "./kept-sentences.ts";
import { isOnSentence, isToGo, leavesOutText, replyPieces, withoutRemarks, withoutRest } from "./reply-remarks.ts";
import { readSectionWish, type SectionWish } from "./section-wish.ts";
import { labelled, type Piece, type Pieces, piecesOf, REST_MARK, textOf, wordsOf } from "./text-pieces.ts";
import { isOneMoreSentence, isWhole } from "./whole-text.ts";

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
    const text = withoutRemarks(piece.line, before?.line ?? "");
    if (piece.kind === "part" || (text === piece.line && !hasRemarkBeside)) return [next];
    if (!before) return [...piecesOf([REST_MARK]), { ...next, line: text }];
    return [{ ...next, line: inStyleOf(before.line, text, withKeptSentences) }];
  });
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
function inStyleOf(old: string, next: string, change = (_old: string, text: string) => text): string {
  const label = labelled(old) && labelled(next);
  const [opening = ""] = (label ? LABEL_RE : MARK_RE).exec(old) ?? [];
  return opening + change(old.slice(opening.length), label ? label.value : withoutMark(next));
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
