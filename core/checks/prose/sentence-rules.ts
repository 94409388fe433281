/** Sentences and paragraphs that are too long, or too much alike. */
import { countWords } from "../../text/word-count.ts";
import type { ChapterProse, LintFinding, LintRule } from "./lint-rule.ts";

/** A run of short sentences reads quickly, however alike they are. */
const MONOTONE_MIN_LONGEST = 24;

/**
 * Exactly at the limit is still fine: with 80, a sentence of 81 words is reported and one of 80 is
 * not.
 */
export const longSentence: LintRule = {
  id: "longSentence",
  severity: "info",
  run({ sentences }, { longSentenceChars: limit }) {
    // Zero turns the rule off, as it does for the other rules here.
    if (limit <= 0) return [];
    return sentences
      .filter(({ words }) => words > limit)
      .map((span) => ({
        span,
        message: `该句 ${span.words} 字，超过 ${limit} 字；若不是刻意的长描写，可精简或断句`,
      }));
  },
};

export const longRun: LintRule = {
  id: "longRun",
  severity: "info",
  run({ sentences }, { longRunChars: length, longRunCount: count }) {
    if (length <= 0 || count <= 0) return [];
    const findings: LintFinding[] = [];
    // The inner loop stops at the first shorter sentence, and the step of the outer one passes
    // over it. For lengths 1, 45, 45, 45, 45 with a limit of 45 and a count of 4, the run starts
    // at 1, ends at 5 and gives one finding on its first sentence.
    for (let at = 0; at < sentences.length; at++) {
      const first = at;
      // Behind the last sentence the length counts as 0, which is below any limit that gets this
      // far, so the loop ends there.
      while ((sentences[at]?.words ?? 0) >= length) at++;
      const run = at - first;
      if (run < count) continue;
      findings.push({
        span: sentences[first],
        message: `连续 ${run} 句均达到 ${length} 字，节奏偏闷，可穿插短句`,
      });
    }
    return findings;
  },
};

type Sentence = ChapterProse["sentences"][number];

export const monotoneRun: LintRule = {
  id: "monotoneRun",
  severity: "info",
  run(prose, options) {
    const { monotoneRunCount: count, monotoneSpreadChars: spread } = options;
    if (count <= 0 || spread <= 0) return [];
    // A limit of 0 means off and must not become the minimum. With both off, Math.min of nothing
    // is Infinity and no sentence is too long.
    const limits = [options.longRunChars, options.longSentenceChars].filter((limit) => limit > 0);
    // What is long has a rule of its own.
    const tooLong = Math.min(...limits);
    const findings: LintFinding[] = [];
    let run: { first: Sentence; count: number; shortest: number; longest: number } | undefined;
    const endRun = () => {
      // The last condition leaves a long paragraph to its own rule, and looks at the paragraph of
      // the first sentence, though a run may go on into later ones.
      if (run && run.count >= count && run.longest >= MONOTONE_MIN_LONGEST && !inLongParagraph(run.first)) {
        const { first, shortest, longest } = run;
        const message = `连续 ${run.count} 句句长都在 ${shortest}~${longest} 字之间，缺少长短交替，可穿插短句`;
        findings.push({ span: first, message });
      }
      run = undefined;
    };
    const inLongParagraph = ({ start }: Sentence) => {
      if (options.longParagraphChars <= 0) return false;
      const line = prose.lines.find(({ next }) => next > start) ?? prose.lines.at(-1);
      return countWords(prose.text.slice(line?.start, line?.end)) > options.longParagraphChars;
    };
    for (const sentence of prose.sentences) {
      const { start, words } = sentence;
      // Long sentences and speech break a run and belong to none.
      if (words >= tooLong || "“「『".includes(prose.text.charAt(start))) {
        endRun();
        continue;
      }
      const shortest = Math.min(run?.shortest ?? words, words);
      const longest = Math.max(run?.longest ?? words, words);
      // The spread is that of the whole run, not of neighbours: 30, 41, 33 stay within 12, but a
      // 43 behind them makes 13 and starts a new run.
      if (run && longest - shortest <= spread) {
        run = { first: run.first, count: run.count + 1, shortest, longest };
      } else {
        endRun();
        run = { first: sentence, count: 1, shortest: words, longest: words };
      }
    }
    // Without this a run that reaches the end of the chapter would be lost.
    endRun();
    return findings;
  },
};

export const longParagraph: LintRule = {
  id: "longParagraph",
  severity: "info",
  run({ text, lines }, { longParagraphChars: limit }) {
    if (limit <= 0) return [];
    return lines.flatMap(({ start, end }) => {
      // Comparing characters first spares the count for short lines; that is sound as long as
      // countWords never gives more words than there are characters.
      const words = end - start > limit ? countWords(text.slice(start, end)) : 0;
      return words > limit ? [{ span: { start, end }, message: `该段 ${words} 字，超过 ${limit} 字，可考虑拆段` }] : [];
    });
  },
};
