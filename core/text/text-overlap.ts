/** How much of a text a new version still has, told by its pairs of characters: a shorter one has something of most lines. */
import { pairIndex, pairsOf } from "./character-pairs.ts";
import { lineDiff } from "./diff/line-diff.ts";
import { standsForMissing } from "./left-as-is.ts";
import { splitLines } from "./lines.ts";

/** A shorter version leaves out some lines, too. */
const MISSING_MAX = 0.25;

/** True for a text that has only a part of the old one, or of what stood where it says （其余段落保持不变）. */
export function isPartOf(old: string, next: string): boolean {
  const places = changesBetween(old, next);
  const lacksText = ({ gone, come, untold }: Change) =>
    come.some(standsForMissing) && untold > MISSING_MAX * lengthOf(gone);
  return shareMissing(old, places) > MISSING_MAX || places.some(lacksText);
}

/** The share of the old text, from 0 to 1, of whose lines the new one has next to nothing. */
export function missingShare(old: string, next: string): number {
  return shareMissing(old, changesBetween(old, next));
}

function shareMissing(old: string, places: readonly Change[]): number {
  const missing = places.reduce((sum, { untold }) => sum + untold, 0);
  return missing / Math.max(1, lengthOf(writtenLines(old)));
}

const writtenLines = (text: string) => splitLines(text).flatMap((line) => line.trim() || []);
const lengthOf = (lines: readonly string[]) => lines.join("").length;

/** What stands between two lines that both texts have. */
interface Change {
  gone: string[];
  come: string[];
  /** So many characters stand in lines of which nothing came. */
  untold: number;
}

function changesBetween(old: string, next: string): Change[] {
  const [before, now] = [writtenLines(old), writtenLines(next)];
  const places: Pick<Change, "gone" | "come">[] = [{ gone: [], come: [] }];
  for (const step of lineDiff(before, now)) {
    const place = places.at(-1);
    if (step.type === "equal") places.push({ gone: [], come: [] });
    else if (step.type === "delete") place?.gone.push(before[step.old] ?? "");
    else place?.come.push(now[step.next] ?? "");
  }
  return places.map(({ gone, come }) => {
    const told = come.filter((line) => !standsForMissing(line));
    return { gone, come, untold: lengthOf(linesWithout(told, gone)) };
  });
}

/** The lines of which no new one has more than a word. Somewhere in a whole chapter nearly every pair stands. */
function linesWithout(told: readonly string[], lines: readonly string[]): string[] {
  const index = pairIndex(told);
  return lines.filter((line) => {
    const pairs = new Set(pairsOf(line));
    const enough = Math.min(pairs.size, Math.max(2, pairs.size / 6));
    return enough > 0 && !index.countCommon(pairs).some((count) => count >= enough);
  });
}
