/** How much of a text a new version still has, told by its pairs of characters: a shorter one has something of most lines. */
import { isStoryLeftOut } from "./left-as-is.ts";
import { splitLines } from "./lines.ts";

function pairsOf(text: string): string[] {
  const letters = text.replace(/[^\p{L}\p{N}]/gu, "");
  return Array.from(letters.slice(1), (letter, at) => `${letters[at]}${letter}`);
}

/** A shorter version leaves out some lines, too. */
const MISSING_MAX = 0.25;

/** True for a text that has only a part of the old one. */
export function isPartOf(old: string, next: string): boolean {
  return missingShare(old, next) > MISSING_MAX || copiesInPart(old, next);
}

/** Most of it is copied, and fewer lines are new than are missing. （其余段落保持不变） isn't one of these. */
function copiesInPart(old: string, next: string): boolean {
  const linesOf = (text: string) => splitLines(text).flatMap((line) => line.trim() || []);
  const before = new Set(linesOf(old));
  const now = linesOf(next).filter((line) => !isStoryLeftOut(line));
  const copies = now.filter((line) => before.has(line));
  return copies.length * 2 > now.length && before.size - new Set(copies).size > now.length - copies.length;
}

/** The share of the old text, from 0 to 1, of whose lines the new one has next to nothing. */
function missingShare(old: string, next: string): number {
  const known = new Set(pairsOf(next));
  const isTold = (line: string) => {
    const pairs = pairsOf(line);
    return pairs.filter((pair) => known.has(pair)).length >= Math.min(pairs.length, Math.max(2, pairs.length / 6));
  };
  const missing = splitLines(old).filter((line) => !isTold(line));
  return missing.join("").length / Math.max(1, old.trim().length);
}

/** Whether the two texts have more than half of the longer one in common, or the old one goes on. */
export function isVersionOf(old: string, next: string): boolean {
  if (old === next) return true;
  const [before, now] = [new Set(pairsOf(old)), new Set(pairsOf(next))];
  const common = [...before].filter((pair) => now.has(pair)).length;
  return common * 2 > Math.max(before.size, now.size) || (common === before.size && common > 2);
}
