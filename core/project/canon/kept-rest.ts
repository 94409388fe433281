/**
 * A section's new text takes the old one's place as the model wrote it. But some models write only what changes:
 *
 * 1. A line that says of itself that some of its old version stays is no new version: the old sentences that it doesn't tell anew
 *    are put back, before anything else is decided.
 * 2. Where the reply says in its midst that the rest stays, it stays: the pieces given take the places of their counterparts, and
 *    new ones come behind their kind.
 * 3. Where it says so in a last line alone, or the new text is much shorter than the old one, nobody can tell whether it is a part:
 *    the author is asked (`rest-question.ts`).
 * 4. A line that only says what stays, goes or is to change is no text.
 */
import { splitLines } from "../../text/lines.ts";
import { listItem, withoutMark } from "../../text/list-marks.ts";
import { closestFinder } from "../../text/old-versions.ts";
import { titleOf } from "../../text/reply-headings.ts";
import { countWords } from "../../text/word-count.ts";
import { type GivenPiece, withCounterparts } from "./counterparts.ts";
import { withKeptSentences } from "./kept-sentences.ts";
import {
  isOnSentence,
  isRest,
  isToGo,
  leavesOutText,
  piecesCalled,
  replyPieces,
  speaksOfOldText,
  withoutClosing,
  withoutGone,
  withoutRest,
  withoutWordsOnOld,
} from "./reply-remarks.ts";
import type { Keeps } from "./rest-question.ts";
import { isRow, newRow } from "./table-rows.ts";
import { labelled, numberOf, type Piece, type Pieces, piecesOf, REST_MARK, textOf, wordsOf } from "./text-pieces.ts";

/** Lengths in characters. */
export interface ShorterText {
  title: string;
  before: number;
  now: number;
}

/** Below three fifths of the old one's length a new text may be a part of it. */
export function isMuchShorter({ before, now }: Omit<ShorterText, "title">): boolean {
  return now < before * 0.6;
}

export function newSectionText(
  old: string,
  reply: string,
  { title = "", keepsRest = () => false }: { title?: string; keepsRest?: Keeps<ShorterText> | undefined } = {},
): string {
  const before = piecesOf(splitLines(old));
  const after = writtenOut(before, withNamedPieces(before, replyPieces(old, reply)));
  const written = textOf(withoutGone(withoutRest(after))).trim();
  const withRest = textOf(withKept(before, after)).trim();
  if (written === "" || speaksOfOldText(withoutClosing(after))) return withRest;
  const lengths = { before: countWords(old), now: countWords(written) };
  // As a last line 其余不变 may be no more than polite.
  const isInDoubt = isMuchShorter(lengths) || speaksOfOldText(after);
  return isInDoubt && withRest !== written && keepsRest({ title, ...lengths }) ? withRest : written;
}

/** All that a ledger holds stays, down to the last field. `keeps` decides on entries that the reply lacks, if they `mayGo`. */
export function newLedgerText(
  old: string,
  reply: string,
  { mayGo = () => false, keeps = () => true }: { mayGo?: (entry: string) => boolean; keeps?: Keeps<string[]> } = {},
): string {
  const before = piecesOf(splitLines(old));
  const written = writtenOut(before, replyPieces(old, reply));
  const told = new Set(withCounterparts(before, withoutRest(written)).map(({ same }) => same));
  const open = before.filter((piece) => !told.has(piece) && mayGo(textOf([piece]).trim()));
  const isAllKept = open.length === 0 || keeps(open.map(({ line }) => titleOf(line)));
  return textOf(withKept(isAllKept ? before : before.filter((piece) => !open.includes(piece)), written)).trim();
}

/** （第一段不变） above a new second paragraph, 2-8. 不变 below a new first point: with the old ones written out, the text is whole. */
function withNamedPieces(old: Pieces, reply: Pieces): Pieces {
  if (!reply.some(isRest)) return reply;
  const all = reply.map((piece) => (isRest(piece) ? piecesCalled(old, piece.line) : [piece]));
  const named = all.flat();
  const isWhole = all.every((pieces) => pieces.length > 0) && named.length === old.length;
  return isWhole ? named : reply;
}

/** "- 性格：不变" and "### 外貌" above （不变） stand for the old pieces. */
function leftAsItIs(old: Pieces, piece: Piece): Piece {
  const isOnAll = piece.name !== "" && (isRest(piece) || (piece.below.length > 0 && piece.below.every(isRest)));
  return (isOnAll && old.find(({ name }) => name === piece.name)) || piece;
}

/** 一天换五千块。（其余照旧） with the old sentences that it leaves out. */
function writtenOut(old: Pieces, written: Pieces): Piece[] {
  const reply = written.map((piece) => leftAsItIs(old, piece));
  if (!reply.some(leavesOutText)) return reply;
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

/** The pieces given take the places of their counterparts, new ones come behind their kind, and the rest stays. */
function withKept(old: Pieces, reply: Pieces, stays: (piece: Piece) => boolean = () => true): Piece[] {
  const given = withCounterparts(
    old,
    reply.filter((piece) => !isRest(piece)),
  );
  const changes = new Map(given.map((piece) => [piece.same, piece]));
  const isLeftOut = (piece: Piece) => !changes.has(piece) && !piece.isTableHead && stays(piece);
  // Nothing is missing, and so its order is the new one.
  if (!old.some(isLeftOut)) return given.flatMap(inPlace);

  /** New pieces, by the old one above which the reply has them. */
  const added = new Map<Piece | undefined, Piece[]>();
  const next = new Map<Piece["kind"], Piece>();
  for (const { same, ...piece } of [...given].reverse()) {
    if (same) next.set(piece.kind, same);
    else if (!isToGo(piece)) {
      const place = next.get(piece.kind);
      added.set(place, [asRowOf(old, piece), ...(added.get(place) ?? [])]);
    }
  }
  const newAbove = (place?: Piece) =>
    withoutGone(withoutRest(added.get(place) ?? [])).map((piece) => ({ ...piece, gap: gapAbove(old, piece) }));
  const text = old.flatMap((piece) => {
    const change = changes.get(piece);
    const kept = change ? inPlace(change) : isLeftOut(piece) || piece.isTableHead ? [piece] : [];
    return [...newAbove(piece), ...kept];
  });
  for (const piece of newAbove()) {
    const isAlike = ({ kind, line }: Piece) => kind === piece.kind && isRow(line) === isRow(piece.line);
    const behindItsKind = text.findLastIndex(isAlike) + 1;
    const aboveParts = text.filter(({ kind }) => kind !== "part").length;
    text.splice(behindItsKind || aboveParts, 0, piece);
  }
  return isCounted(old) ? countedAnew(text) : text;
}

/** As the author parts what is of its kind. One more paragraph needs a blank line, or it would join the one above. */
function gapAbove(old: Pieces, { kind, gap }: Piece): number {
  const [, second] = old.filter((piece) => piece.kind === kind);
  return second?.gap ?? (kind === "point" ? gap : 1);
}

/** Nothing for a piece that is to go. */
function inPlace({ same: old, ...next }: GivenPiece): Piece[] {
  if (isToGo(next)) return [];
  if (!old) return withoutGone(withoutRest([next]));
  const line = next.kind === "part" ? next.line : inStyleOf(old.line, next.line);
  // An empty field in a ledger's entry says nothing, and all that the author has noted there stays.
  if (old.line.startsWith("## ")) {
    const told = next.below.filter((field) => labelled(field.line)?.value !== "");
    return [{ ...next, line, gap: old.gap, below: withKept(old.below, told) }];
  }
  // Of a part that it gives a reply may leave out fields. But its sentences are all that there are to be, and so are its points,
  // unless there is only one.
  const isToldAnew = ({ kind, name }: Piece) => {
    const told = next.below.filter((piece) => piece.kind === kind && !piece.name).length;
    return name === "" && told > Number(kind === "point");
  };
  const stays = next.below.some(isRest) ? undefined : (piece: Piece) => !isToldAnew(piece);
  return [{ ...next, line, gap: old.gap, below: withKept(old.below, next.below, stays) }];
}

/** "- 害怕：镜子" is one more row where a table has all the fields. */
function asRowOf(old: Pieces, piece: Piece): Piece {
  const row = old.findLast(({ line, isTableHead }) => isRow(line) && !isTableHead);
  const field = labelled(piece.line);
  const hasList = old.some(({ line }) => listItem(line) !== undefined);
  if (!row || !field || hasList || piece.kind !== "point" || isRow(piece.line)) return piece;
  return { ...piece, line: newRow(row.line, field.label, field.value) };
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
