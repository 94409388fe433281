/**
 * The author's word lists: what a platform forbids, and what he has read too often. Sections say what becomes of a hit; a
 * word of the whitelist spares the text that it covers.
 */

import { detectLineEnding, lineSpans, splitLines } from "../../text/lines.ts";
import { sectionTitle } from "../../text/markdown-sections.ts";
import { appendBlock } from "../../text/section-edits.ts";

export interface TermList {
  mustFix: string[];
  warn: string[];
  whitelist: string[];
}

type TermSection = keyof TermList;

const SECTION_WORDS: readonly (readonly [TermSection, RegExp])[] = [
  ["whitelist", /白名单|豁免/],
  ["mustFix", /必改|违禁|错误/],
  ["warn", /提示|警告|关注|敏感/],
];

const WHITELIST_HEADING = "## 白名单";

/** Undefined for a line that opens no section; null for a section that holds no terms. */
function openedSection(line: string): TermSection | null | undefined {
  const title = sectionTitle(line.trim());
  if (title === null) return undefined;
  return SECTION_WORDS.find(([, words]) => words.test(title))?.[0] ?? null;
}

/** The term on a line; "" for notes and comments. */
function termOnLine(line: string): string {
  const written = line.trim();
  return /^(?:#|>|<!--)/.test(written) ? "" : written.replace(/^(?:[-*+]|\d+[.、])\s+/, "").trim();
}

export function parseTermList(text: string): TermList {
  const terms = { mustFix: new Set<string>(), warn: new Set<string>(), whitelist: new Set<string>() };
  let section: TermSection | null = null;
  for (const line of splitLines(text)) {
    const opened = openedSection(line);
    if (opened !== undefined) section = opened;
    else if (section && termOnLine(line)) terms[section].add(termOnLine(line));
  }
  return withoutContradictions(terms);
}

/** Lists of equal standing: the first to name a term decides its place. */
export function mergeTermLists(lists: readonly TermList[]): TermList {
  const all = (section: TermSection) => new Set(lists.flatMap((list) => list[section]));
  return withoutContradictions({ mustFix: all("mustFix"), warn: all("warn"), whitelist: all("whitelist") });
}

/** What is allowed is not to be mended, and what must be mended needs no further hint. */
function withoutContradictions({ mustFix, warn, whitelist }: Record<TermSection, ReadonlySet<string>>): TermList {
  const wrong = [...mustFix].filter((term) => !whitelist.has(term));
  return {
    mustFix: wrong,
    warn: [...warn].filter((term) => !whitelist.has(term) && !mustFix.has(term)),
    whitelist: [...whitelist],
  };
}

export function termCount({ mustFix, warn, whitelist }: TermList): number {
  return mustFix.length + warn.length + whitelist.length;
}

/** The document with the term in its whitelist; the same text when it stands there already, or is no single line. */
export function addWhitelistTerm(text: string, term: string): string {
  const word = term.trim();
  if (word === "" || /[\r\n]/.test(word) || parseTermList(text).whitelist.includes(word)) return text;
  const ending = detectLineEnding(text);
  // A word that would read as a note, or lose its beginning as a list mark, gets a mark of its own.
  const line = termOnLine(word) === word ? word : `- ${word}`;
  const lines = lineSpans(text).map((span) => ({ ...span, text: text.slice(span.start, span.end) }));
  const heading = lines.findIndex((candidate) => openedSection(candidate.text) === "whitelist");
  if (heading < 0) {
    return appendBlock(text.trimEnd(), [WHITELIST_HEADING, "", line, ""].join(ending), ending);
  }
  const next = lines.findIndex((candidate, at) => at > heading && openedSection(candidate.text) !== undefined);
  const section = lines.slice(heading, next < 0 ? undefined : next);
  const last = section.findLast((candidate) => candidate.text.trim() !== "") ?? section[0];
  const end = last?.end ?? text.length;
  return text.slice(0, end) + ending + line + text.slice(end);
}
