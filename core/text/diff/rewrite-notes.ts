/** Warnings for a passage that a model rewrote: it may have grown, talk more, or name somebody new. */

import { isOrdinaryWord } from "../ordinary-words.ts";

/** What surrounds the rewritten passage, and who is known in the book. */
export interface RewriteGuard {
  before?: string;
  after?: string;
  names?: readonly string[];
}

export interface RewriteFlags {
  unchanged: boolean;
  expanded: boolean;
  /** New length over old, to one decimal. */
  ratio: number;
  extraDialogue: number;
  newNames: string[];
}

const GROWTH_RATIO = 1.5;
const GROWTH_MIN_CHARACTERS = 20;
const NAMES_SHOWN = 3;
const NAME_LENGTHS = [4, 3, 2];
const CJK_ONLY_RE = /^[\u4e00-\u9fa5]+$/;
/** With one of these a run is a piece of a sentence: 他记得, 了一步. */
const SPEECH_RE = /[的了着是在不没这那他她它你我们就也还又被把很么呢吗吧说]/;

export function rewriteNotes(old: string, rewritten: string, guard: RewriteGuard = {}): RewriteFlags {
  const before = stripWhitespace(old);
  const after = stripWhitespace(rewritten);
  return {
    unchanged: before.length > 0 && before === after,
    expanded: after.length > GROWTH_RATIO * before.length && after.length - before.length >= GROWTH_MIN_CHARACTERS,
    ratio: before.length ? Math.round((after.length / before.length) * 10) / 10 : 0,
    extraDialogue: Math.max(0, countDialogueMarks(rewritten) - countDialogueMarks(old)),
    newNames: newNames(rewritten, [old, guard.before ?? "", guard.after ?? "", ...(guard.names ?? [])].join("")),
  };
}

export function describeRewriteNotes(flags: RewriteFlags): string[] {
  const notes: string[] = [];
  if (flags.unchanged) notes.push("未改动");
  if (flags.expanded) notes.push(`可能新增内容（长度 ${flags.ratio}×）`);
  if (flags.extraDialogue > 0) notes.push(`新增了 ${flags.extraDialogue} 处对白`);
  if (flags.newNames.length) notes.push(`新出现：${flags.newNames.join("、")}`);
  return notes;
}

function stripWhitespace(text: string): string {
  return text.replace(/\s+/g, "");
}

/** Opening corner brackets, and pairs of the quotation marks that look alike at both ends. */
function countDialogueMarks(text: string): number {
  return (text.match(/[「『]/g)?.length ?? 0) + Math.floor((text.match(/[“”"]/g)?.length ?? 0) / 2);
}

/** A run of characters that comes back within the passage, is no word, and stands nowhere before is probably a name. */
function newNames(text: string, known: string): string[] {
  const repeated = NAME_LENGTHS.flatMap((length) => repeatedRuns(text, length)).filter(
    (run) => !known.includes(run) && !SPEECH_RE.test(run) && !isOrdinaryWord(run),
  );
  return repeated
    .filter((run) => !repeated.some((other) => other !== run && other.includes(run)))
    .slice(0, NAMES_SHOWN);
}

/** The runs of this length that stand at least twice in the text without overlapping, in order of appearance. */
function repeatedRuns(text: string, length: number): string[] {
  const seen = new Map<string, { count: number; end: number }>();
  for (let start = 0; start + length <= text.length; start++) {
    const run = text.slice(start, start + length);
    const known = seen.get(run);
    if (!known) seen.set(run, { count: 1, end: start + length });
    else if (start >= known.end) {
      known.count++;
      known.end = start + length;
    }
  }
  return [...seen].filter(([run, { count }]) => count > 1 && CJK_ONLY_RE.test(run)).map(([run]) => run);
}
