/** What an export lacks because the author has typed it and not saved it yet. */
import { DOC_LABELS } from "../../../core/media/studio/doc-table.ts";
import type { UnsavedTexts } from "../../../core/studio/writing/drafts.ts";
import type { DocKind } from "../../platform/project-layout.ts";
import { type ExportBook, type ExportRange, selectExportRange } from "./export-book.ts";
import type { ExportFormatId } from "./export-formats.ts";

const IN_SUBMISSION: readonly DocKind[] = ["premise", "outline", "characters", "world", "synopsis"];

/** As the author knows the places. */
export function leftOut(
  { chapters }: Pick<ExportBook, "chapters">,
  unsaved: UnsavedTexts,
  id: ExportFormatId,
  range: ExportRange,
): string[] {
  const isBackup = id === "backup";
  const isSubmission = id === "submission";
  // The range of the submission package is that of its samples: it has the whole text besides.
  const last = isBackup || isSubmission ? Number.POSITIVE_INFINITY : lastInRange(chapters, range);
  const docs = unsaved.docs.filter((kind) => isBackup || (isSubmission && IN_SUBMISSION.includes(kind)));
  return [
    ...unsaved.chapters.filter((index) => index <= last).map((index) => `第${index}章`),
    ...docs.map((kind) => `「${DOC_LABELS[kind]}」`),
    ...(isBackup ? unsaved.materials : []).map((name) => `「${name}」`),
  ];
}

/** A range that the written chapters don't fill goes on with whatever is saved next. */
function lastInRange(chapters: ExportBook["chapters"], range: ExportRange): number {
  const selected = selectExportRange(chapters, range);
  const end = selected.slice(-1);
  const isFull = selectExportRange([...selected, ...end], range).length === selected.length;
  return isFull ? (end[0]?.index ?? 0) : Number.POSITIVE_INFINITY;
}
