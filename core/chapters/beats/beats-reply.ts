/** Reads the scene beats of a reply. */
import { withPlainBeats } from "../../project/outline/outline-reply.ts";
import { withTabledBeats } from "../../project/outline/outline-tables.ts";
import { formatBeatLine, splitChapterSummary } from "../../project/outline/scene-beats.ts";
import { type Folding, foldedLines } from "../../text/folded-lines.ts";
import { splitLines } from "../../text/lines.ts";
import { withPlainMark } from "../../text/list-marks.ts";

const BEAT_RE = /^(?:-\s?)?(?:\d+\.\s?)?(?:\*\*)?[【「]?节拍/;

/** "1. 夜闯药铺｜目标：…" */
const BARE_BEAT_RE = /^((?:-|\d+\.) {0,3})(?! *\**[【「]?节拍)(?=[^｜|]+[｜|]\s?\**目标)/;

const FOLDING: Folding = { between: withBeatPart, standsAlone: isBeat };

/** The beats as the outline keeps them, and what is left of the reply. */
export function splitBeatsReply(reply: string): { lines: string[]; prose: string } {
  const { beats, prose } = splitChapterSummary(
    withPlainBeats(withWholeBeats(splitLines(withTabledBeats(reply)))).join("\n"),
  );
  return { lines: beats.map(formatBeatLine), prose };
}

/** Around the beats there may be the story itself, whose lines are left alone. */
function withWholeBeats(lines: readonly string[]): string[] {
  const whole: string[] = [];
  let beats: string[] = [];
  for (const written of [...lines, ""]) {
    const line = withPlainMark(written).replace(BARE_BEAT_RE, "$1节拍：");
    if (isBeat(line) || (beats.length > 0 && isPart(line))) beats.push(line);
    else {
      whole.push(...foldedLines(beats, FOLDING), written);
      beats = [];
    }
  }
  return whole.slice(0, -1);
}

function isBeat(line: string): boolean {
  return BEAT_RE.test(line.trimStart());
}

/** An indented line of a list, or one with bars. A paragraph of the story may be indented, too. */
function isPart(line: string): boolean {
  const text = line.trimStart();
  return text.length < line.length && /^(?:-|\d+\.)|[｜|]/.test(text);
}

function withBeatPart(line: string, part: string): string {
  return /[：:]$/.test(line) ? line + part : `${line}｜${part}`;
}
