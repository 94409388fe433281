/** Passages of the book's text as numbered sources: chapters that the author means, and what the search found. */
import { locateQuote } from "../../../../core/project/review/quote-search.ts";
import { inSlice } from "../../../../core/text/long-work.ts";
import { headByTokens } from "../../../../core/text/token-budget.ts";
import { cutToLength, cutToTail } from "../../../../core/text/word-count.ts";
import type { ChapterFile } from "../../../platform/book/chapter-store.ts";
import type { Project } from "../../../platform/book/project.ts";
import { findProjectAt } from "../../../platform/book/project-loader.ts";
import type { ProjectContext } from "../../../platform/platform-adapter.ts";
import type { AssistantAttachment, AssistantSource, SearchHit } from "../../../shell/router/found-places.ts";
import { numberedChapters } from "../../book-chapters.ts";
import type { BookIndex } from "../../search/book-index.ts";
import { foldSearchText } from "../../search/fold-text.ts";
import { matchBook, SEARCH_GROUP_LABELS, type SearchIndexEntry, type SourceMatch } from "../../search/match-sources.ts";
import { sourceHits } from "../../search/source-hits.ts";
import { CHAPTER_GOES_ON } from "../prompts.ts";
import { ASSISTANT_MATERIALS, assistantMaterialFile } from "../saved-results.ts";
import { type AnsweringChapter, findAnsweringLines, type SoughtWord } from "./answering-lines.ts";
import { firstMeaningfulLine } from "./document-excerpt.ts";

/** A source, and its text for the model. */
export interface RetrievedSource {
  promptText: string;
  source: AssistantSource;
}

export const NEEDLE_MAX = 16;
/** In tokens. */
const ATTACHED_CHAPTER_MAX = 3000;
const LINE_TEXT_MAX = 300;

const HITS_PER_SOURCE = 4;
const SNIPPET_RADIUS = 100;
const MAX_SCAN_PER_TERM = 2500;

// The author's chapters

export function chapterLabel({ index, title }: Pick<ChapterFile, "index" | "title">): string {
  return [`第 ${index} 章`, title.trim()].filter(Boolean).join(" · ");
}

/** With an id, its number leads only to a file without one: any other is another chapter's. */
export async function readAssistantChapter(
  project: Project,
  { index, id }: { index: number; id?: string },
): Promise<ChapterFile | undefined> {
  const chapters = await numberedChapters(project);
  const found =
    (id && chapters.find((chapter) => chapter.id === id)) ||
    chapters.find((chapter) => chapter.index === index && !(id && chapter.id));
  return found?.content.trim() ? found : undefined;
}

export async function loadChapterAttachment(
  ctx: ProjectContext,
  root: string,
  chapter: { index: number; id?: string },
): Promise<AssistantAttachment | undefined> {
  const project = await findProjectAt(ctx, root);
  const found = project && (await readAssistantChapter(project, chapter));
  if (!found) return undefined;
  const whole = found.content.trim();
  const beginning = headByTokens(whole, ATTACHED_CHAPTER_MAX).trim();
  const text = beginning.length < whole.length ? `${beginning}\n\n${CHAPTER_GOES_ON}` : whole;
  return { label: chapterLabel(found), text, chapter: { index: found.index, id: found.id } };
}

/** `content` is the whole chapter, in which the passage is found again. */
export function chapterSource(
  label: string,
  text: string,
  chapter: { index: number; id: string },
  content: string,
): RetrievedSource {
  const line = firstMeaningfulLine(text);
  const place = locateQuote(content, line) ?? { line: 0, character: 0, length: 0 };
  return {
    promptText: text,
    source: {
      index: 0,
      label,
      kind: SEARCH_GROUP_LABELS.chapter,
      group: "chapter",
      target: { kind: "chapter", ...chapter },
      ...place,
      lineText: line,
      snippet: line,
      needle: cutToLength(line, NEEDLE_MAX),
    },
  };
}

// What the search finds

/** One text of the book and what each keyword found in it. */
export interface FoundText {
  entry: SearchIndexEntry;
  /**
   * By line number. A word, or two words in one line, weigh one in the whole book, shared by all lines that have them: 手里
   * stands in every chapter, and only 玉佩 tells which one is meant.
   */
  weights: Map<number, number>;
  /** Their sum. */
  weight: number;
  matches: { term: string; rarity: number; match: SourceMatch }[];
}

export interface FoundTexts {
  chapters: readonly AnsweringChapter[];
  /** Materials and reports, the one that says most of it first. */
  others: readonly FoundText[];
  /** Keywords that stand nowhere. */
  misses: string[];
}

const OWN_GUESSES: ReadonlySet<string> = new Set(
  (Object.keys(ASSISTANT_MATERIALS) as (keyof typeof ASSISTANT_MATERIALS)[]).map(assistantMaterialFile),
);

/** What the assistant once guessed is no fact of the book. */
function isOwnGuess({ source: { meta } }: SearchIndexEntry): boolean {
  return meta.kind === "material" && !meta.scope && !meta.benchmark && OWN_GUESSES.has(meta.name);
}

/** Tells whether a word stands anywhere in the book. Looking through all of it takes a while: no word does whose parts don't. */
export function wordFinder({ entries }: BookIndex): (word: string) => boolean {
  const searched = entries.filter((entry) => !isOwnGuess(entry));
  const known = new Map<string, boolean>();
  const stands = (word: string): boolean => {
    const found =
      known.get(word) ?? ((word.length <= 2 || (stands(word.slice(1)) && stands(word.slice(0, -1)))) && find(word));
    known.set(word, found);
    return found;
  };
  const find = (word: string) => {
    const term = foldSearchText(word);
    return searched.some(({ haystack }) => haystack.includes(term));
  };
  return stands;
}

/**
 * The chapters are looked through for all `words`, everything else for the keywords. What is `discussed` has a place of its own
 * in the request.
 */
export async function searchQuestionKeywords(
  { entries }: BookIndex,
  keywords: readonly string[],
  words: readonly SoughtWord[],
  discussed?: AssistantAttachment,
): Promise<FoundTexts> {
  const searched = entries.filter((entry) => !isOwnGuess(entry));
  const texts = new Map<string, FoundText>();
  const misses: string[] = [];
  const terms = keywords.map(foldSearchText);
  for (const [at, term] of terms.entries()) {
    const matches = await inSlice(() => matchBook(searched, [term], MAX_SCAN_PER_TERM));
    if (matches.length === 0) misses.push(keywords[at] ?? "");
    const rarity = 1 / matches.reduce((sum, { lines }) => sum + lines.size, 0);
    const places = matches.flatMap((match) => {
      const { entry, lines } = match;
      const text: FoundText = texts.get(entry.source.key) ?? { entry, weights: new Map(), weight: 0, matches: [] };
      texts.set(entry.source.key, text);
      text.matches.push({ term, rarity, match });
      return [...lines.keys()].map((line) => ({ text, line, words: lineOf(text, line) }));
    });
    addWeight(places);
    for (const other of terms.slice(at + 1)) addWeight(places.filter((place) => place.words.includes(other)));
  }
  const isChapter = ({ source }: SearchIndexEntry) => source.group === "chapter";
  const others = [...texts.values()].filter(({ entry }) => !isChapter(entry)).sort((a, b) => b.weight - a.weight);
  const discussedText = foldSearchText(discussed?.text ?? "");
  const isTold = ({ source: { meta } }: SearchIndexEntry, line: string) =>
    meta.kind === "chapter" && meta.index === discussed?.chapter.index && discussedText.includes(line);
  return { chapters: await findAnsweringLines(searched.filter(isChapter), words, isTold), others, misses };
}

/** Shares one among them. */
function addWeight(places: readonly { text: FoundText; line: number }[]): void {
  const share = 1 / places.length;
  for (const { text, line } of places) {
    text.weights.set(line, (text.weights.get(line) ?? 0) + share);
    text.weight += share;
  }
}

function lineOf({ entry: { haystack, starts } }: FoundText, line: number): string {
  return haystack.slice(starts[line], starts[line + 1]);
}

/** The chapters, then one material and one report. */
export function selectSearchSources({ chapters, others }: FoundTexts, keywords: readonly string[]): RetrievedSource[] {
  const best = (["material", "report"] as const).flatMap(
    (group) => others.find(({ entry }) => entry.source.group === group) ?? [],
  );
  return [
    ...chapters.flatMap((chapter) => answeringSource(chapter, keywords) ?? []),
    ...best.flatMap((text) => searchSource(text, keywords) ?? []),
  ];
}

function answeringSource({ entry, lines }: AnsweringChapter, keywords: readonly string[]): RetrievedSource | undefined {
  const hits = lines.flatMap(({ line, character, length }) => {
    const start = (entry.starts[line] ?? 0) + character;
    const found = { entry, titleMatched: false, lines: new Map([[line, { character, length }]]), scanTruncated: false };
    const terms = length > 0 ? [entry.haystack.slice(start, start + length)] : [];
    return sourceHits(found, terms, { snippetRadius: SNIPPET_RADIUS });
  });
  // It opens where the words stand, and not beside them.
  const first = hits.find(({ length }) => length > 0) ?? hits[0];
  return first && sourceOfHits(entry, hits, first, keywords);
}

function searchSource(
  { entry, matches, weights }: FoundText,
  keywords: readonly string[],
): RetrievedSource | undefined {
  const told = [...weights].sort(([a, one], [b, other]) => other - one || a - b).slice(0, HITS_PER_SOURCE);
  const left = new Set(told.map(([line]) => line));
  const hits: SearchHit[] = [];
  // Each line with its rarest word.
  for (const { term, match } of [...matches].sort((a, b) => b.rarity - a.rarity)) {
    const lines = new Map([...match.lines].filter(([line]) => left.delete(line)));
    hits.push(...sourceHits({ ...match, lines }, [term], { maxHits: HITS_PER_SOURCE, snippetRadius: SNIPPET_RADIUS }));
  }
  const first = hits.find(({ line }) => line === told[0]?.[0]);
  return first && sourceOfHits(entry, hits, first, keywords);
}

/** It opens at the `first` one. */
function sourceOfHits(
  { source: { label, group, meta } }: SearchIndexEntry,
  hits: readonly SearchHit[],
  first: SearchHit,
  keywords: readonly string[],
): RetrievedSource {
  const { line, character, length, lineText, snippet, marks } = first;
  const marked = marks[0] ? snippet.slice(marks[0].start, marks[0].end) : "";
  const needle = marked || keywords.find((keyword) => lineText.includes(keyword)) || cutToLength(lineText, NEEDLE_MAX);
  return {
    promptText: [...hits]
      .sort((a, b) => a.line - b.line)
      .map((hit) => `第 ${hit.line + 1} 行：${hit.snippet}`)
      .join("\n"),
    source: {
      index: 0,
      label,
      kind: SEARCH_GROUP_LABELS[group],
      group,
      target: meta,
      line,
      character,
      length,
      lineText: lineAround(lineText, needle),
      snippet,
      needle,
    },
  };
}

/** Materials without line breaks are one line: the conversation keeps what is needed to find the place. */
export function lineAround(line: string, needle: string): string {
  if (line.length <= LINE_TEXT_MAX) return line;
  const at = Math.max(0, line.indexOf(needle));
  const before = cutToTail(line.slice(0, at), LINE_TEXT_MAX / 2);
  return cutToLength(before + line.slice(at), LINE_TEXT_MAX);
}
