/** Up to which chapter the ledgers have been filled that are read out of the chapters. */
import { snapshotKey } from "../../../src/platform/book/chapter-history.ts";
import type { ChapterFile } from "../../../src/platform/book/chapter-store.ts";
import type { Project } from "../../../src/platform/book/project.ts";

type NumberedChapter = Pick<ChapterFile, "id" | "index">;

/** Chapters in a row that may bring nothing new for a ledger. */
const LONGEST_QUIET_STRETCH = 20;

/** `named` are the chapters that the ledger's entries name. */
export function ledgerReadThrough(
  { meta }: Pick<Project, "meta">,
  kind: "entities" | "timeline",
  written: readonly NumberedChapter[],
  named: readonly (number | null | undefined)[],
): { readThrough: number; isRecorded: boolean } {
  // Chapters without a new name leave no trace in the ledger itself.
  const lastRead = named.length > 0 ? meta.ledgersReadThrough?.[kind] : undefined;
  const recorded = written.find(({ id, index }) => snapshotKey(id, index) === lastRead);
  return { readThrough: recorded?.index ?? readInTurn(named), isRecorded: recorded !== undefined };
}

/**
 * How far a ledger without a record has been filled from the first chapter on. New chapters add to it, too, long before an
 * imported book has been read up to them.
 */
function readInTurn(chapters: readonly (number | null | undefined)[]): number {
  let last = 0;
  for (const chapter of chapters.map((number) => number ?? 0).sort((a, b) => a - b)) {
    if (chapter - last > LONGEST_QUIET_STRETCH) break;
    last = chapter;
  }
  return last;
}

/** Written chapters whose people and places the list of entities doesn't know: neither extracted, nor merged from patches. */
export function chaptersWithoutEntities(
  { meta, entities }: Pick<Project, "meta" | "entities">,
  written: readonly NumberedChapter[],
): number {
  const named = entities.map(({ firstChapter }) => firstChapter);
  const { readThrough } = ledgerReadThrough({ meta }, "entities", written, named);
  // The author may have switched the patches on long after the last extraction.
  const later = named.filter((chapter) => chapter !== undefined && chapter > readThrough) as number[];
  const firstMerged = later.reduce((first, chapter) => Math.min(first, chapter), later[0] ?? readThrough);
  const isMerged = (index: number) => index >= firstMerged && index <= meta.canonPatchThrough;
  return written.filter(({ index }) => index > readThrough && !isMerged(index)).length;
}
