/** Repairs of a generated chapter that need no judgement. The author has accepted the text: nothing else may change. */
import { findDoubledMarks } from "./repetition.ts";

export interface ProseFix {
  text: string;
  /** What was repaired, for the author. */
  notes: string[];
}

/** Mending one thing may bring two others together. */
const MAX_PASSES = 10;

export function normalizeEllipses(text: string): ProseFix {
  let fixed = text;
  const notes: string[] = [];
  for (let pass = 0; pass < MAX_PASSES; pass++) {
    const before = fixed;
    for (const [run, note] of [
      [/\.{3,}/g, "英文句点改为省略号「……」"],
      [/…{3,}/g, "超长省略号归一为「……」"],
    ] as const) {
      // Of what stood there before this pass: a run that the first rule has made is right already.
      const count = before.match(run)?.length ?? 0;
      if (count === 0) continue;
      notes.push(`${note}×${count}`);
      fixed = fixed.replace(run, "……");
    }
    const collapsed = fixDoubledCharacters(fixed);
    fixed = collapsed.text;
    notes.push(...collapsed.notes);
    if (fixed === before) break;
  }
  return { text: fixed, notes };
}

/**
 * Of doubled characters only 的的 is always a slip: elsewhere two words may meet in one character, and speech repeats
 * itself. Of three in a row one goes each time.
 */
function fixDoubledCharacters(text: string): ProseFix {
  const notes: string[] = [];
  let kept = "";
  let end = 0;
  for (const { offset, character, isPunctuation } of findDoubledMarks(text)) {
    if (!isPunctuation && character !== "的") continue;
    kept += text.slice(end, offset + 1);
    end = offset + 2;
    notes.push(`${isPunctuation ? "重复标点" : "相邻重复字"}「${character}${character}」→「${character}」`);
  }
  return { text: kept + text.slice(end), notes };
}
