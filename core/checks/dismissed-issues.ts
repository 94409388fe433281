/**
 * What the author reads for findings that he dismissed. Only their ids are kept, and the finding itself may be gone, so a
 * label is made of the id: the check's name, then where and what, separated by ":".
 */
import { DEGENERATION_KIND_LABELS, PACING_RULE_LABELS, PHRASE_RULE_LABELS } from "../project/review/check-labels.ts";

/** An id that isn't of the family, or too short, is its own label. */
function labelOf(id: string, family: string, label: (first: string, second: string, third?: string) => string): string {
  const [ownFamily, first, second, third] = id.split(":");
  return ownFamily === family && first !== undefined && second !== undefined ? label(first, second, third) : id;
}

function labelIn(labels: Readonly<Record<string, string>>, key: string): string {
  return (Object.hasOwn(labels, key) && labels[key]) || key;
}

export function staleReviewIssueLabel(id: string): string {
  return labelOf(id, "health", (chapter, dimension) => `第${chapter}章 ${dimension}（已不在报告中）`);
}

export function lintIssueLabel(id: string): string {
  return labelOf(id, "lint", (rule, chapter) => `第${chapter}章 · ${rule}`);
}

export function degenerationIssueLabel(id: string): string {
  return labelOf(id, "degeneration", (kind, chapter) => `第${chapter}章 · ${labelIn(DEGENERATION_KIND_LABELS, kind)}`);
}

export function phraseIssueLabel(id: string): string {
  return labelOf(id, "phrase", (rule, chapter) => `第${chapter}章 · ${labelIn(PHRASE_RULE_LABELS, rule)}`);
}

export function pacingIssueLabel(id: string): string {
  return labelOf(id, "pacing", (rule, volume, chapter) => {
    const place = chapter === undefined ? `第${volume}卷` : `第${volume}卷 第${chapter}章`;
    return `${place} · ${labelIn(PACING_RULE_LABELS, rule)}`;
  });
}

export function staleDeviationLabel(id: string): string {
  return `${id}（事件已不在报告中）`;
}

/** The words of a list, by what becomes of a hit. */
interface TermLevels {
  readonly mustFix: readonly string[];
  readonly warn: readonly string[];
}

/** The dismissed words of one list, each with what the list says of it today; null when it no longer holds the word. */
export function ignoredTermIssues(
  ignored: readonly string[],
  family: "profanity" | "cliche",
  { mustFix, warn }: TermLevels,
): { id: string; word: string; level: "error" | "warn" | null }[] {
  const prefix = `${family}:`;
  return ignored
    .filter((id) => id.startsWith(prefix))
    .map((id) => {
      const word = id.slice(prefix.length);
      return { id, word, level: mustFix.includes(word) ? "error" : warn.includes(word) ? "warn" : null };
    });
}
