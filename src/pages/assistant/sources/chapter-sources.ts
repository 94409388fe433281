/** Passages of the book's text as numbered sources: chapters that the author means, and what the search found. */
import { locateQuote } from "../../../../core/project/review/quote-search.ts";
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
const MAX_CHAPTERS = 4;

// The author's chapters

export function chapterLabel({ index, title }: Pick<ChapterFile, "index" | "title">): string {
  return [`第 ${index} 章`, title.trim()].filter(Boolean).join(" · ");
}

export async function readAssistantChapter(
  project: Project,
  { index, id }: { index: number; id?: string },
): Promise<ChapterFile | undefined> {
  const chapters = await numberedChapters(project);
  const found =
    (id && chapters.find((chapter) => chapter.id === id)) || chapters.find((chapter) => chapter.index === index);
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
  hitCount: number;
  matches: { term: string; match: SourceMatch }[];
}

interface FoundTexts {
  /** The one with most hits first. */
  texts: FoundText[];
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

export function searchQuestionKeywords({ entries }: BookIndex, keywords: readonly string[]): FoundTexts {
  const searched = entries.filter((entry) => !isOwnGuess(entry));
  const texts = new Map<string, FoundText>();
  const misses: string[] = [];
  for (const keyword of keywords) {
    const term = foldSearchText(keyword);
    const matches = matchBook(searched, [term], MAX_SCAN_PER_TERM);
    if (matches.length === 0) misses.push(keyword);
    for (const match of matches) {
      const { entry, lines } = match;
      const text = texts.get(entry.source.key) ?? { entry, hitCount: 0, matches: [] };
      texts.set(entry.source.key, text);
      text.hitCount += lines.size;
      text.matches.push({ term, match });
    }
  }
  return { texts: [...texts.values()].sort((a, b) => b.hitCount - a.hitCount), misses };
}

/**
 * The chapters that speak most of it, of equal ones the latest, then one material and one report. All chapters with a
 * keyword are looked at: the first ones of a long book know least.
 */
export function selectSearchSources(
  found: readonly FoundText[],
  keywords: readonly string[],
  chapterWords: ReadonlyMap<number, number>,
  written: number,
): RetrievedSource[] {
  const ofGroup = (group: AssistantSource["group"]) => found.filter(({ entry }) => entry.source.group === group);
  const chapters = ofGroup("chapter").flatMap((text) => {
    const { meta } = text.entry.source;
    if (meta.kind !== "chapter") return [];
    const { index } = meta;
    return { text, index, density: text.hitCount / Math.max(1, chapterWords.get(index) ?? 1) };
  });
  chapters.sort(
    (a, b) =>
      b.density - a.density ||
      Math.abs(a.index - written) - Math.abs(b.index - written) ||
      b.text.hitCount - a.text.hitCount ||
      a.index - b.index,
  );
  const taken = [
    ...chapters.slice(0, MAX_CHAPTERS).map(({ text }) => text),
    ...ofGroup("material").slice(0, 1),
    ...ofGroup("report").slice(0, 1),
  ];
  return taken.flatMap((text) => searchSource(text, keywords) ?? []);
}

function searchSource({ entry, matches }: FoundText, keywords: readonly string[]): RetrievedSource | undefined {
  const byLine = new Map<number, SearchHit>();
  for (const { term, match } of matches) {
    const hits = sourceHits(match, [term], { maxHits: HITS_PER_SOURCE, snippetRadius: SNIPPET_RADIUS });
    for (const hit of hits) if (!byLine.has(hit.line)) byLine.set(hit.line, hit);
  }
  const hits = [...byLine.values()].sort((a, b) => a.line - b.line).slice(0, HITS_PER_SOURCE);
  const [first] = hits;
  if (!first) return undefined;
  const { label, group, meta } = entry.source;
  const { line, character, length, lineText, snippet, marks } = first;
  const marked = marks[0] ? snippet.slice(marks[0].start, marks[0].end) : "";
  const needle = marked || keywords.find((keyword) => lineText.includes(keyword)) || cutToLength(lineText, NEEDLE_MAX);
  return {
    promptText: hits.map((hit) => `第 ${hit.line + 1} 行：${hit.snippet}`).join("\n"),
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
