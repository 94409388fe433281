/** Finds the phrases of `phrase-rules.ts` in a chapter, but for speech and what the author has exempted. */

import type { PhraseIssue } from "../../project/review/check-issue.ts";
import { type ChapterText, occurrenceAt } from "../../project/review/issue-occurrence.ts";
import { splitLines } from "../../text/lines.ts";
import { splitSentences } from "../../text/sentences.ts";
import { cutToLength } from "../../text/word-count.ts";
import { openIssues } from "./issue-order.ts";
import { PHRASE_RULES, type PhraseRule } from "./phrase-rules.ts";
import { meaningfulCharCount } from "./repetition.ts";
import { quotedSpans, spanTest } from "./speech-spans.ts";

const TAIL_LENGTH = 200;
const MAX_HITS_SHOWN = 3;
const QUOTE_MAX_LENGTH = 120;

const ADVICE: Readonly<Record<PhraseRule["review"], string>> = {
  mechanical: "这条可机械改写：按提示直接改这一句即可。",
  semantic: "这条要人判断：先确认是不是刻意为之，不是再改。",
};

/** In the order of the rules, within one rule in that of the text. */
export function lintPhrases(chapter: ChapterText, whitelist: readonly string[] = []): PhraseIssue[] {
  const { index, content } = chapter;
  if (!content.trim()) return [];
  const inSpeech = spanTest(quotedSpans(content));
  const isExempt = exemptionTest(content, whitelist);
  let length: number | undefined;
  return PHRASE_RULES.flatMap((rule) => {
    const from = rule.tailOnly ? Math.max(0, content.length - TAIL_LENGTH) : 0;
    const hits = [...content.slice(from).matchAll(rule.pattern)]
      .map(({ 0: text, index: at }) => ({ text, start: from + at }))
      .filter(({ text, start }) => !inSpeech(start) && !isExempt(text, start));
    if (hits.length === 0 || hits.length < (rule.minHits ?? 0)) return [];
    let message = rule.message;
    if (rule.perKilo) {
      length ??= Math.max(1, meaningfulCharCount(content));
      const density = (hits.length * 1000) / length;
      if (density < rule.perKilo) return [];
      message += `（全文 ${hits.length} 处，约 ${density.toFixed(1)}/千字，阈值 ${rule.perKilo}）`;
    }
    return hits.slice(0, MAX_HITS_SHOWN).map(({ text, start }): PhraseIssue => {
      const place = occurrenceAt(chapter, start, text.length);
      const quote = rule.quotesSentence ? sentenceAround(content, start) : text;
      return {
        id: `phrase:${rule.id}:${index}:${place.line}:${place.character}`,
        rule: rule.id,
        severity: rule.severity,
        review: rule.review,
        message,
        advice: ADVICE[rule.review],
        quote: cutToLength(quote.trim(), QUOTE_MAX_LENGTH),
        occurrences: [place],
      };
    });
  });
}

/**
 * The author exempts a passage, or a word within whatever is found. A passage spares what stands in it, not the same words
 * anywhere else.
 */
function exemptionTest(content: string, whitelist: readonly string[]): (text: string, start: number) => boolean {
  const entries = whitelist.filter((entry) => entry !== "");
  return (text, start) =>
    entries.some((entry) => {
      if (entry.length <= text.length) return text.includes(entry);
      const earliest = start + text.length - entry.length;
      for (let at = entry.indexOf(text); at >= 0; at = entry.indexOf(text, at + 1)) {
        if (start - at >= earliest && content.startsWith(entry, start - at)) return true;
      }
      return false;
    });
}

/** The sentence, or as much of a long one as fits around the place. */
function sentenceAround(content: string, offset: number): string {
  const { start, end } = splitSentences(content).find((span) => span.end > offset) ?? { start: offset, end: offset };
  const from = Math.max(start, Math.min(offset - QUOTE_MAX_LENGTH / 2, end - QUOTE_MAX_LENGTH));
  return content.slice(from, end);
}

export function filterPhraseIssues(issues: readonly PhraseIssue[], ignored: readonly string[]): PhraseIssue[] {
  return openIssues(issues, ignored, ({ rule }) => rule);
}

/** One literal text a line; lines that begin with "#" are notes. */
export function parsePhraseWhitelist(text: string): string[] {
  return splitLines(text)
    .map((line) => line.trim())
    .filter((line) => line !== "" && !line.startsWith("#"));
}
