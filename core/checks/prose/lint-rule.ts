/** What the rules of the style lint are given, and what they answer. */
import { type LineSpan, lineSpans } from "../../text/lines.ts";
import { type SentenceSpan, splitSentences } from "../../text/sentences.ts";
import { countWords } from "../../text/word-count.ts";
import type { LintOptions } from "./lint-options.ts";

/** A chapter, looked through once for all rules. */
export interface ChapterProse {
  text: string;
  words: number;
  lines: readonly LineSpan[];
  sentences: readonly (SentenceSpan & { words: number })[];
}

export interface LintFinding {
  /** Where it stands; without a place it is about the whole chapter. */
  span?: SentenceSpan;
  message: string;
}

export interface LintRule {
  id: string;
  severity: "warning" | "info";
  run(prose: ChapterProse, options: LintOptions): LintFinding[];
}

export function readProse(text: string): ChapterProse {
  return {
    text,
    words: countWords(text),
    lines: lineSpans(text),
    sentences: splitSentences(text).map((span) => ({ ...span, words: countWords(text.slice(span.start, span.end)) })),
  };
}
