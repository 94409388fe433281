/** The reply of a canon sync: the changes of several documents, each behind a line that names its document. */

import { splitLines } from "../../text/lines.ts";
import { withoutOwnWords } from "../../text/reply-frame.ts";
import { titleOf } from "../../text/reply-headings.ts";
import { withChangeHeadings } from "../ledgers/change-headings.ts";

export const CANON_PAIR_CHARACTERS_MARKER = "===人物设定===";
export const CANON_PAIR_WORLD_MARKER = "===世界观设定===";
export const CANON_SYNC_FORESHADOW_MARKER = "===伏笔台账===";
export const CANON_SYNC_TIMELINE_MARKER = "===时间线===";

export type SyncedDocument = "characters" | "world" | "foreshadowing" | "timeline";

const DOCUMENT_OF_MARKER: ReadonlyMap<string, SyncedDocument> = new Map([
  [CANON_PAIR_CHARACTERS_MARKER, "characters"],
  [CANON_PAIR_WORLD_MARKER, "world"],
  [CANON_SYNC_FORESHADOW_MARKER, "foreshadowing"],
  [CANON_SYNC_TIMELINE_MARKER, "timeline"],
  // As the request calls them elsewhere.
  ["===伏笔与悬念台账===", "foreshadowing"],
  ["===故事内时间线===", "timeline"],
]);

const BRACKETS_RE = /^[\s*]*【([^【】]+)】[\s*]*$/;

/** The changes by document, or nothing when no marker line tells them apart. Of two parts for one document the first counts. */
export function splitCanonSyncReply(reply: string): Map<SyncedDocument, string> | undefined {
  const parts = new Map<SyncedDocument, string[]>();
  let lines: string[] | undefined;
  // Models like to dress the marker as a heading, in bold or as 【人物设定】, or leave its signs out.
  const markerOf = (line: string) => line.replace(/[\s#*`]/g, "");
  const hasMarkers = [...DOCUMENT_OF_MARKER.keys()].some((marker) => markerOf(reply).includes(marker));
  for (const line of splitLines(reply)) {
    const document = DOCUMENT_OF_MARKER.get(
      hasMarkers ? markerOf(line) : `===${BRACKETS_RE.exec(line)?.[1] ?? titleOf(line)}===`,
    );
    if (document) {
      lines = [];
      if (!parts.has(document)) parts.set(document, lines);
    } else {
      lines?.push(line);
    }
  }
  if (parts.size === 0) return undefined;
  // Each part may stand in a fence of its own, whose last line would end up in a card.
  return new Map(
    [...parts].map(([document, part]) => [document, withChangeHeadings(withoutOwnWords(part.join("\n")))]),
  );
}
