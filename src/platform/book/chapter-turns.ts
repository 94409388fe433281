/**
 * A save looks for its chapter's file and writes it, a change of structure moves many files, a backup reads them all. Each
 * takes its turn, or a save would bring back a name that now belongs to another chapter, and a backup would hold one text
 * twice and another not at all. Nobody may ask for a turn within a turn.
 */
import { enqueueByKey } from "../keyed-queue.ts";
import { joinPath } from "../store-paths.ts";
import type { BookFolder } from "./project.ts";

/** For a change to one chapter's file. */
export function inChapterTurn<Result>({ root }: BookFolder, task: () => Promise<Result>): Promise<Result> {
  return enqueueByKey(joinPath(root, "chapter turn"), task);
}

/** For whoever reads the whole book: chapters may be written meanwhile, but none moves. */
export function whileNothingMoves<Result>({ root }: BookFolder, task: () => Promise<Result>): Promise<Result> {
  return enqueueByKey(joinPath(root, "structure turn"), task);
}

/** For whoever moves chapters. */
export function inStructureTurn<Result>(book: BookFolder, task: () => Promise<Result>): Promise<Result> {
  return whileNothingMoves(book, () => inChapterTurn(book, task));
}
