/**
 * A section's new text takes the old one's place as the model wrote it. But some models write only what changes:
 *
 * 1. What a line says of its own old version is written out before anything else is decided (`written-out.ts`).
 * 2. Where the reply says in its midst that the rest stays, it stays: the pieces given go into the old text (`merged-pieces.ts`).
 * 3. Where it says so in a last line alone, or the new text is much shorter than the old one, nobody can tell whether it is a part:
 *    the author is asked (`rest-question.ts`).
 * 4. A line that only says what stays, goes or is to change is no text (`reply-remarks.ts`).
 */
import { areOthersLeftAsIs } from "../../text/left-as-is.ts";
import { splitLines } from "../../text/lines.ts";
import { titleOf } from "../../text/reply-headings.ts";
import { countWords } from "../../text/word-count.ts";
import { withCounterparts } from "./counterparts.ts";
import { mergedPieces } from "./merged-pieces.ts";
import {
  replyPieces,
  speaksOfOldText,
  withoutClosing,
  withoutGone,
  withoutOwnMarks,
  withoutRest,
} from "./reply-remarks.ts";
import type { Keeps } from "./rest-question.ts";
import { piecesOf, textOf } from "./text-pieces.ts";
import { writtenOut } from "./written-out.ts";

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
  if (before.length === 0) return firstText(reply);
  const after = writtenOut(before, replyPieces(old, reply));
  const written = textOf(withoutGone(withoutRest(after))).trim();
  const withRest = textOf(mergedPieces(before, after)).trim();
  if (written === "" || speaksOfOldText(withoutClosing(after))) return withRest;
  const lengths = { before: countWords(old), now: countWords(written) };
  // As a last line 其余不变 may be no more than polite.
  const isInDoubt = isMuchShorter(lengths) || speaksOfOldText(after);
  return isInDoubt && withRest !== written && keepsRest({ title, ...lengths }) ? withRest : written;
}

/** Where there is none yet, nothing can stay as it is. At the end of a reply a line may still speak of the rest of the document. */
export function firstText(reply: string, { isAtEnd = true } = {}): string {
  const lines = splitLines(reply).flatMap(withoutOwnMarks);
  const isText = (line: string) => line.trim() !== "" && !(isAtEnd && areOthersLeftAsIs(line));
  return lines
    .slice(0, lines.findLastIndex(isText) + 1)
    .join("\n")
    .trim();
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
  return textOf(mergedPieces(before, written, isAllKept ? [] : open)).trim();
}
