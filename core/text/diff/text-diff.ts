/** Two texts as the rows that the author reviews: lines that stayed, went and came, and within a changed line its words. */
import { countWords } from "../word-count.ts";
import { type LineRef, pairChangedLines } from "./changed-line-pairs.ts";
import type { DiffRow, DiffSegment, DiffStats, SegmentKind, TextDiff } from "./diff-types.ts";
import { lineDiff, splitDiffLines } from "./line-diff.ts";
import { diffLineTokens, type LineChange, tokenizeDiffLine } from "./line-tokens.ts";

/** A line with more tokens is shown as rewritten whole. */
const TOKEN_DIFF_MAX = 1500;

/**
 * Gathers deleted and inserted lines until an unchanged line or the end of the text, then turns
 * them into rows together, because pairing needs both sides of a hunk. Indexes count from 0 until
 * a row is made, where 1 is added. Two empty texts give no rows and zero stats.
 */
export function diffText(baseline: string, modified: string): TextDiff {
  const old = splitDiffLines(baseline);
  const next = splitDiffLines(modified);
  const rows: DiffRow[] = [];
  const stats: DiffStats = { addedWords: 0, deletedWords: 0, addedLines: 0, deletedLines: 0, changedLines: 0 };

  const showDeleted = ({ index, text }: LineRef) => {
    rows.push({ kind: "delete", oldLine: index + 1, newLine: null, text });
    stats.deletedLines++;
    stats.deletedWords += countWords(text);
  };
  const showInserted = ({ index, text }: LineRef) => {
    rows.push({ kind: "add", oldLine: null, newLine: index + 1, text });
    stats.addedLines++;
    stats.addedWords += countWords(text);
  };
  const showChanged = (del: LineRef, ins: LineRef) => {
    const { before, after } = changeOfLine(del.text, ins.text);
    rows.push({ kind: "change", oldLine: del.index + 1, newLine: ins.index + 1, before, after });
    stats.changedLines++;
    // Only the differing segments count: 房间 turned into 书房 adds one deleted word, 间, and one added
    // word, 书.
    stats.deletedWords += wordsOf(before, "delete");
    stats.addedWords += wordsOf(after, "insert");
  };

  let deleted: LineRef[] = [];
  let inserted: LineRef[] = [];
  /** Shows the lines that changed between two unchanged ones. */
  const closeHunk = () => {
    // Pairing needs lines on both sides; with one side empty, the other is shown as it stands.
    // Where there are pairs, the rows follow the order that `pairChangedLines` returns.
    if (deleted.length && inserted.length) {
      for (const item of pairChangedLines(deleted, inserted)) {
        if (item.kind === "pair") showChanged(item.del, item.ins);
        else if (item.kind === "del") showDeleted(item.ref);
        else showInserted(item.ref);
      }
    } else {
      deleted.forEach(showDeleted);
      inserted.forEach(showInserted);
    }
    // Without fresh lists the next hunk would show and count these lines again.
    deleted = [];
    inserted = [];
  };

  for (const op of lineDiff(old, next)) {
    if (op.type === "delete") deleted.push({ index: op.old, text: old[op.old] ?? "" });
    else if (op.type === "insert") inserted.push({ index: op.next, text: next[op.next] ?? "" });
    else {
      // The hunk has to close before the unchanged line is pushed, or its rows would appear below
      // a line that follows them.
      closeHunk();
      rows.push({ kind: "context", oldLine: op.old + 1, newLine: op.next + 1, text: old[op.old] ?? "" });
    }
  }
  // A change at the very end has no unchanged line behind it to close its hunk.
  closeHunk();
  return { rows, stats };
}

function changeOfLine(oldLine: string, newLine: string): LineChange {
  const oldTokens = tokenizeDiffLine(oldLine);
  const newTokens = tokenizeDiffLine(newLine);
  // The token comparison fills a table of old × new cells, so this limit keeps it to 1501 × 1501,
  // about 2.25 million. Beyond it the row is still a change, but each side is one segment and all
  // words of both lines count.
  if (Math.max(oldTokens.length, newTokens.length) > TOKEN_DIFF_MAX) {
    return { before: [{ kind: "delete", text: oldLine }], after: [{ kind: "insert", text: newLine }] };
  }
  return diffLineTokens(oldLine, newLine, oldTokens, newTokens);
}

/**
 * Equal segments stand on both sides of a change and must not count as added or deleted.
 */
function wordsOf(segments: readonly DiffSegment[], kind: SegmentKind): number {
  return segments.reduce((words, segment) => (segment.kind === kind ? words + countWords(segment.text) : words), 0);
}
