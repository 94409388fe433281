/** Looks for the words of a list in chapters, however many words it has. */
import type { TermIssue } from "../../project/review/check-issue.ts";
import { type ChapterText, type IssueOccurrence, occurrenceAt } from "../../project/review/issue-occurrence.ts";
import { firstCharacters, MAX_WORD_LENGTH, markPlaces, wordSearch } from "../../text/word-search.ts";
import type { TermList } from "./term-list.ts";

export interface TermHit {
  word: string;
  level: TermIssue["level"];
  occurrence: IssueOccurrence;
}

/** Hits of one chapter, in the order of the text. */
type TermScanner = (chapter: ChapterText) => TermHit[];

/** What begins with the characters that lead here. */
interface TermTree {
  next: Map<string, TermTree>;
  level?: TermIssue["level"];
}

export function buildTermScanner({ mustFix, warn, whitelist }: TermList): TermScanner {
  const tree: TermTree = { next: new Map() };
  for (const term of mustFix) plant(tree, term, "error");
  for (const term of warn) plant(tree, term, "warn");
  const begins = firstCharacters([...tree.next.keys()].map((character) => character.charCodeAt(0)));
  const findAllowed = wordSearch(whitelist);
  return (chapter) => {
    const { content } = chapter;
    const hits: TermHit[] = [];
    const allowed = whitelist.length > 0 ? markPlaces(content.length, findAllowed(content)) : undefined;
    for (let at = 0; at < content.length; ) {
      const mayBegin = begins[content.charCodeAt(at)] === 1 && allowed?.[at] !== 1;
      const found = mayBegin ? longestTerm(tree, content, at) : undefined;
      if (!found) {
        at++;
        continue;
      }
      const { length, level } = found;
      hits.push({ word: content.slice(at, at + length), level, occurrence: occurrenceAt(chapter, at, length) });
      at += length;
    }
    return hits;
  };
}

function plant(tree: TermTree, term: string, level: TermIssue["level"]): void {
  if (term.length > MAX_WORD_LENGTH) return;
  let node = tree;
  for (let i = 0; i < term.length; i++) {
    const character = term.charAt(i);
    let next = node.next.get(character);
    if (!next) {
      next = { next: new Map() };
      node.next.set(character, next);
    }
    node = next;
  }
  node.level ??= level;
}

function longestTerm(
  tree: TermTree,
  text: string,
  start: number,
): { length: number; level: TermIssue["level"] } | undefined {
  let longest: { length: number; level: TermIssue["level"] } | undefined;
  let node: TermTree | undefined = tree;
  for (let end = start; node; end++) {
    if (node.level) longest = { length: end - start, level: node.level };
    node = node.next.get(text.charAt(end));
  }
  return longest;
}

interface TermFamily {
  idPrefix: string;
  labels: Readonly<Record<TermIssue["level"], string>>;
}

export const TERM_FAMILIES = {
  profanity: { idPrefix: "profanity:", labels: { error: "平台必改词", warn: "敏感提示词" } },
  cliche: { idPrefix: "cliche:", labels: { error: "套话必改词", warn: "套话/AI 腔提示词" } },
} as const satisfies Record<string, TermFamily>;

/** One issue for each word of the whole book, the gravest first. */
export function termHitsToIssues(
  hits: readonly TermHit[],
  { idPrefix, labels }: TermFamily,
  ignored: readonly string[],
): TermIssue[] {
  const words = new Map<string, { level: TermIssue["level"]; occurrences: IssueOccurrence[] }>();
  for (const { word, level, occurrence } of hits) {
    const known = words.get(word);
    if (known) known.occurrences.push(occurrence);
    else words.set(word, { level, occurrences: [occurrence] });
  }
  const dismissed = new Set(ignored);
  return [...words]
    .filter(([word]) => !dismissed.has(idPrefix + word))
    .map(([title, { level, occurrences }]): TermIssue => {
      const found = `「${title}」属于${labels[level]}，全书出现 ${occurrences.length} 处`;
      const advice = level === "error" ? "发布前请处理（扫描仅提示，不会自动替换）" : "请人工确认语境是否合适";
      return { id: idPrefix + title, level, title, message: `${found}，${advice}`, occurrences };
    })
    .sort(
      (a, b) =>
        Number(b.level === "error") - Number(a.level === "error") ||
        b.occurrences.length - a.occurrences.length ||
        (a.title < b.title ? -1 : 1),
    );
}
