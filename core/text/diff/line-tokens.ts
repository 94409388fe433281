/**
 * What changed within one line. A token is a word of ASCII letters and digits or a single other character; white space
 * belongs to the token before it, so that a change of white space alone marks nothing.
 */
import { sequenceSteps } from "./common-sequence.ts";
import type { DiffSegment } from "./diff-types.ts";

export interface DiffToken {
  /** What is compared. */
  key: string;
  /** The part of the line that the token stands for. Together the tokens cover the whole line. */
  start: number;
  end: number;
}

const TOKEN_RE = /[A-Za-z0-9]+|\S/gu;

/** A line of white space only has no tokens. */
export function tokenizeDiffLine(line: string): DiffToken[] {
  const tokens = Array.from(line.matchAll(TOKEN_RE), (match) => ({ key: match[0], start: match.index, end: 0 }));
  tokens.forEach((token, index) => {
    token.end = tokens[index + 1]?.start ?? line.length;
  });
  if (tokens[0]) tokens[0].start = 0;
  return tokens;
}

export interface LineChange {
  /** The old line, as equal and deleted parts. */
  before: DiffSegment[];
  /** The new line, as equal and inserted parts. */
  after: DiffSegment[];
}

export function diffLineTokens(
  oldLine: string,
  newLine: string,
  oldTokens: readonly DiffToken[],
  newTokens: readonly DiffToken[],
): LineChange {
  const before: DiffSegment[] = [];
  const after: DiffSegment[] = [];
  const take = (line: string, token: DiffToken | undefined) => (token ? line.slice(token.start, token.end) : "");
  let i = 0;
  let j = 0;
  for (const kind of sequenceSteps(keysOf(oldTokens), keysOf(newTokens))) {
    if (kind !== "insert") before.push({ kind, text: take(oldLine, oldTokens[i++]) });
    if (kind !== "delete") after.push({ kind, text: take(newLine, newTokens[j++]) });
  }
  return { before: mergeAdjacentSegments(before), after: mergeAdjacentSegments(after) };
}

function keysOf(tokens: readonly DiffToken[]): string[] {
  return tokens.map((token) => token.key);
}

function mergeAdjacentSegments(segments: readonly DiffSegment[]): DiffSegment[] {
  const merged: DiffSegment[] = [];
  for (const segment of segments) {
    const last = merged.at(-1);
    if (last?.kind === segment.kind) last.text += segment.text;
    else merged.push({ ...segment });
  }
  return merged;
}
