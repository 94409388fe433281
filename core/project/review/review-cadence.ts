/** When a chapter is due for a review: after so many chapters, and not again while nothing in it changed. */

import { djb2 } from "../../text/text-hash.ts";

const REVIEW_FINGERPRINT_VERSION = 2;
/** A full review also reads how the chapter before ended. */
const PREVIOUS_TAIL_LENGTH = 2000;

/** How a chapter reads, or also whether it fits the book. */
export type ReviewMode = "pacing" | "full";

export const REVIEW_MODE_LABELS: Readonly<Record<ReviewMode, string>> = { pacing: "节奏体检", full: "全面体检" };

export function isAutoReviewDue(doneThrough: number | undefined, chapter: number, every: number): boolean {
  if (!(Number.isFinite(every) && every > 0 && Number.isFinite(chapter) && chapter > 0)) return false;
  const done = Number.isFinite(doneThrough) ? Math.max(0, Math.floor(doneThrough ?? 0)) : 0;
  return chapter - done >= every;
}

export function reviewFingerprintKey(mode: ReviewMode, chapter: number): string {
  return `v${REVIEW_FINGERPRINT_VERSION}:${mode}:${chapter}`;
}

/** Stored in "novel.json": the same texts must always give the same number. */
export function reviewFingerprintHash(mode: ReviewMode, text: string, previousText: string): number {
  return djb2(mode + text + (mode === "full" ? previousText.slice(-PREVIOUS_TAIL_LENGTH) : ""));
}
