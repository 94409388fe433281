/**
 * 一天换五千块。（其余照旧） is a part of a paragraph. Each of its sentences takes the place of the clauses that it tells anew, one
 * that tells none of them anew comes beside them, and all else stays.
 */

import { pairsOf } from "../../text/character-pairs.ts";
import { closestFinder } from "../../text/old-versions.ts";
import { SENTENCE_CLOSERS, SENTENCE_END_MARKS } from "../../text/sentences.ts";
import { trimEndOf } from "../../text/trim-end.ts";

const ENDS = `${SENTENCE_END_MARKS}\n`;
const SENTENCE_RE = new RegExp(`[^${ENDS}]*[${ENDS}]+[${SENTENCE_CLOSERS}]*|[^${ENDS}]+`, "g");
const CLAUSE_RE = /[^，,；;]*[，,；;]|[^，,；;]+/g;
const END_MARKS = " \t\n　，,；;。";

export function withKeptSentences(old: string, given: string): string {
  const sentences = sentencesOf(old);
  const closest = closestFinder(sentences);
  const text = sentences.map(clausesOf);
  /** What nothing has taken the place of yet. */
  const left = sentences.map(clausesOf);
  let last = text.length - 1;
  const put = (words: string) => {
    if (!withoutOpenEnds(words)) return;
    const at = closest(words) ?? last;
    const clauses = left[at] ?? [];
    const isTold = toldBy(words);
    const from = clauses.findIndex(isTold);
    const to = clauses.findLastIndex(isTold) + 1;
    const parts = clausesOf(words);
    // 他六点起床，七点出门 passes over what he does between them.
    const passesOver = to - from > parts.length;
    if (passesOver && parts.length > 1) parts.forEach(put);
    else if (from < 0 || passesOver) text[last]?.push(words);
    else {
      const before = clauses.slice(from, to).join("");
      clauses.fill("", from, to);
      text[at]?.fill("", from, to).splice(from, 1, toldAnew(before, words));
      last = at;
    }
  };
  sentencesOf(given).forEach(put);
  return text.flat().join("");
}

const sentencesOf = (text: string): string[] => text.match(SENTENCE_RE) ?? [text];
const clausesOf = (sentence: string): string[] => sentence.match(CLAUSE_RE) ?? [sentence];
/** 手稳，话少…… is cut short, and has no end of its own. */
const withoutOpenEnds = (text: string) => trimEndOf(text.replace(/^[\s…—]+/, ""), `…—${END_MARKS}`);

/** Whether a text has half of a clause. */
function toldBy(text: string): (clause: string) => boolean {
  const said = new Set(pairsOf(text));
  return (clause) => {
    const words = withoutOpenEnds(clause);
    const pairs = pairsOf(words);
    const common = pairs.filter((pair) => said.has(pair)).length;
    return words !== "" && (text.includes(words) || (common > 1 && common * 2 >= pairs.length));
  };
}

/** What is cut short takes nothing away, and the mark at the end is that of the old text, which may go on. */
function toldAnew(old: string, next: string): string {
  const text = withoutOpenEnds(next);
  if (old.includes(text)) return old;
  const mark = old.slice(trimEndOf(old, END_MARKS).length);
  return /[！？!?”]$/.test(text) ? text : text + mark;
}
