/** Reads the scene beats of a reply. */
import { withPlainBeats } from "../../project/outline/outline-reply.ts";
import { formatBeatLine, splitChapterSummary } from "../../project/outline/scene-beats.ts";
import { splitLines } from "../../text/lines.ts";

/** The beats as the outline keeps them, and what is left of the reply. */
export function splitBeatsReply(reply: string): { lines: string[]; prose: string } {
  const { beats, prose } = splitChapterSummary(withPlainBeats(splitLines(reply)).join("\n"));
  return { lines: beats.map(formatBeatLine), prose };
}
