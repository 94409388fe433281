/**
 * Tells a section's whole new text from one that gives only a part of it. Whoever writes all of a text copies what doesn't change;
 * whoever writes the changes alone has no copies, or few.
 */
import { tellTheSame } from "../../text/old-versions.ts";
import { isPartOf, pairsOf } from "../../text/text-overlap.ts";
import { type GivenPiece, withCounterparts } from "./counterparts.ts";
import { isRest, isToGo, speaksOfOldText, withoutClosing, withoutRest } from "./reply-remarks.ts";
import { readSectionWish, type SectionWish } from "./section-wish.ts";
import { labelled, type Piece, type Pieces, textOf, wordsOf } from "./text-pieces.ts";

export function isWhole(old: Pieces, reply: Pieces, wish: SectionWish): boolean {
  const text = withoutClosing(reply);
  const given = withCounterparts(old, withoutRest(text));
  if (isLedger(old) || given.length === 0 || given.some(isToGo)) return false;

  const isCutDown = wish.wantsLess && !isAboutThese(wish, given);
  const isNew = given.every((piece) => !piece.same && (isCutDown || isProse(piece) || isEmptied(piece)));
  if (isNew) return !text.some(isRest);
  if (speaksOfOldText(text)) return false;
  if (given.every(isProse) && !isPartOf(textOf(old), textOf(text))) return true;

  const hasClosing = speaksOfOldText(reply);
  const mayLeaveOut = isCutDown || (wish.removes && !hasClosing);
  if (!mayLeaveOut && leavesOutUnasked(old, given, wish)) return false;
  const isMostOfOld = isMost(given, old);
  if (isMost(given.filter(isCopy), given)) return isCutDown || isMostOfOld || wish.removes;
  if (hasClosing) return false;
  return isCutDown || (isMostOfOld && !isListOfChanges(old, given));
}

/** 裴衡怕水, and then a sentence on nothing else. It would take the place of all that is there. */
export function isOneMoreSentence(old: Pieces, reply: Pieces, wish: SectionWish): boolean {
  const text = withoutRest(reply);
  const isMuchShorter = textOf(text).length * 4 < textOf(old).length;
  const isMeant = text.length < reply.length || wish.adds || (isMuchShorter && !wish.rewrites);
  if (!isMeant || wish.wantsLess) return false;
  const isNewProse = withCounterparts(old, text).every((piece) => isProse(piece) && !piece.same);
  return isNewProse && !tellTheSame(textOf(old), textOf(text));
}

/** Of a ledger no entry goes unsaid. */
const isLedger = (old: Pieces) => old.some(({ line }) => line.startsWith("## "));
const isPart = ({ kind }: Piece) => kind === "part";
const isProse = ({ kind }: Piece) => kind === "prose";
/** An empty label stands for a text that was to go. */
const isEmptied = ({ line, below }: Piece) => labelled(line)?.value === "" && below.length === 0;

/** 外貌写短点, 第三条太长 */
function isAboutThese({ words, isAboutPoint, removes }: SectionWish, given: readonly GivenPiece[]): boolean {
  const isNamed = ({ same, name }: GivenPiece) => same !== undefined && name !== "" && speaksOf(words, name);
  return !removes && (given.every(isNamed) || (isAboutPoint && given.length === 1));
}

/** Sub-headings, labels and people that the author didn't speak of were hardly to go. */
function leavesOutUnasked(old: Pieces, given: readonly GivenPiece[], { words, isAboutPoint }: SectionWish): boolean {
  const told = new Set(given.map(({ same }) => same));
  const unsaid = old.filter((piece) => piece.name !== "" && !told.has(piece));
  const isUnasked = (pieces: Pieces) => pieces.length > 0 && !pieces.some(({ name }) => speaksOf(words, name));
  // A model may take the sub-headings for sections of their own, and write only what stands above them.
  if (!given.some(isPart) && isUnasked(unsaid.filter(isPart))) return true;
  const hasSameForm = isMost(
    given.filter(({ same }) => same),
    given,
  );
  return words !== "" && !isAboutPoint && hasSameForm && isUnasked(unsaid);
}

/** 盐生 is 顾盐生. */
function speaksOf(words: string, name: string): boolean {
  return words.includes(name) || pairsOf(name).some((pair) => words.includes(pair));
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
