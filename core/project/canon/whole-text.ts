/**
 * Tells a section's whole new text from one that gives only a part of it. Whoever writes all of a text copies what doesn't change;
 * whoever writes the changes alone has no copies, or few.
 */

import { pairsOf } from "../../text/character-pairs.ts";
import { tellTheSame } from "../../text/old-versions.ts";
import { isPartOf } from "../../text/text-overlap.ts";
import { type GivenPiece, withCounterparts } from "./counterparts.ts";
import { isRest, isToGo, speaksOfOldText, withoutClosing, withoutRest } from "./reply-remarks.ts";
import { readSectionWish, type SectionWish } from "./section-wish.ts";
import { labelled, type Piece, type Pieces, textOf, wordsOf } from "./text-pieces.ts";
import { isWantedAnew, piecesToGo, speaksOf } from "./wished-pieces.ts";

export function isWhole(old: Pieces, reply: Pieces, wish: SectionWish): boolean {
  const text = withoutClosing(reply);
  const given = withCounterparts(old, withoutRest(text), wish);
  if (isLedger(old) || given.length === 0 || given.some(isToGo)) return false;

  const isCutDown = wish.wantsLess && !isAboutThese(wish, given);
  const isNew = given.every((piece) => !piece.same && (isCutDown || isProse(piece) || isEmptied(piece)));
  if (isNew) return !text.some(isRest);
  if (speaksOfOldText(text)) return false;
  // One field is no new card.
  const isOneChange = given.length === 1 && given[0]?.same !== undefined;
  if (isWantedAnew(old, wish) && !isOneChange) return true;
  if (given.every(isProse) && !isPartOf(textOf(old), textOf(text))) return true;

  const mayLeaveOut = isCutDown || wish.removes;
  if (!mayLeaveOut && leavesOutUnasked(old, given, wish)) return false;
  const isMostOfOld = isMost(given, old);
  if (isMost(given.filter(isCopy), given)) return isCutDown || isMostOfOld || wish.removes;
  return isCutDown || (isMostOfOld && !isListOfChanges(old, given));
}

/** 裴衡怕水, and then a sentence on nothing else. It would take the place of all that is there. */
export function isOneMoreSentence(old: Pieces, reply: Pieces, wish: SectionWish): boolean {
  const text = withoutRest(reply);
  const isMuchShorter = textOf(text).length * 4 < textOf(old).length;
  const isMeant = text.length < reply.length || wish.adds || (isMuchShorter && !wish.rewrites);
  if (!isMeant || wish.wantsLess) return false;
  const isNewProse = withCounterparts(old, text, wish).every((piece) => isProse(piece) && !piece.same);
  return isNewProse && !tellTheSame(textOf(old), textOf(text));
}

/** What the reply doesn't tell in any place. Prose that has nothing of the old text is another version of it. */
export function piecesLeftOut(old: Pieces, given: readonly GivenPiece[]): Piece[] {
  const told = new Set(given.map(({ same }) => same));
  if (given.length > 0 && given.every((piece) => isProse(piece) && !piece.same)) return [];
  const words = new Set(pairsOf(textOf(given.filter((piece) => !isCopy(piece)))));
  return old.filter((piece) => {
    const text = labelled(piece.line)?.value || wordsOf(piece);
    const pairs = pairsOf(text);
    const common = pairs.filter((pair) => words.has(pair)).length;
    return !told.has(piece) && !piece.isTableHead && common * 2 < pairs.length;
  });
}

/** Of a ledger no entry goes unsaid. */
const isLedger = (old: Pieces) => old.some(({ line }) => line.startsWith("## "));
const isPart = ({ kind }: Piece) => kind === "part";
const isProse = ({ kind }: Piece) => kind === "prose";
/** An empty label stands for a text that was to go. */
const isEmptied = ({ line, below }: Piece) => labelled(line)?.value === "" && below.length === 0;

/** 外貌写短点, 第三条太长 */
function isAboutThese({ words, isAboutPoint, removes }: SectionWish, given: readonly GivenPiece[]): boolean {
  const isNamed = (piece: GivenPiece) => piece.same !== undefined && speaksOf(words, piece);
  return !removes && (given.every(isNamed) || (isAboutPoint && given.length === 1));
}

/** What the author didn't speak of was hardly to go. */
function leavesOutUnasked(old: Pieces, given: readonly GivenPiece[], wish: SectionWish): boolean {
  // A new paragraph or point without a name may well be another version of an old one.
  const newKinds = new Set(given.flatMap(({ same, kind }) => (same ? [] : kind)));
  const unsaid = piecesLeftOut(old, given).filter(({ name, kind }) => name !== "" || !newKinds.has(kind));
  const isAskedFor = (pieces: Pieces) =>
    pieces.some((piece) => speaksOf(wish.words, piece)) || piecesToGo(old, pieces, wish).length > 0;
  const isUnasked = (pieces: Pieces) => pieces.length > 0 && !isAskedFor(pieces);
  // A model may take the sub-headings for sections of their own, and write only what stands above them.
  if (!given.some(isPart) && isUnasked(unsaid.filter(isPart))) return true;
  const hasSameForm = isMost(
    given.filter(({ same }) => same),
    given,
  );
  return wish.words !== "" && !wish.isAboutPoint && hasSameForm && isUnasked(unsaid);
}

/** Without a copy, and without something that is there; or with no more than a field of most parts. */
function isListOfChanges(old: Pieces, given: readonly GivenPiece[]): boolean {
  const isChanged = ({ same }: GivenPiece) => same !== undefined;
  const isIncomplete = given.length < old.length && !given.some(isCopy) && isMost(given.filter(isChanged), given);
  return isIncomplete || isMost(given.filter(isChangedInPart), given);
}

function isChangedInPart({ same, below }: GivenPiece): boolean {
  return same !== undefined && below.length > 0 && !isWhole(same.below, below, readSectionWish());
}

function isCopy(piece: GivenPiece): boolean {
  return piece.same !== undefined && wordsOf(piece) === wordsOf(piece.same);
}

function isMost(some: Pieces, all: Pieces): boolean {
  const count = (pieces: Pieces) => pieces.filter(({ isTableHead }) => !isTableHead).length;
  return count(some) * 2 > count(all);
}
