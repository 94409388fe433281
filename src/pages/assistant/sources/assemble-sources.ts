/** Gathers what the model may rely on for one request, numbered from 1. */
import { writtenSections } from "../../../../core/project/bible/new-book-documents.ts";
import { inSlice } from "../../../../core/text/long-work.ts";
import { lineStarts, positionAt } from "../../../../core/text/positions.ts";
import { cutToLength } from "../../../../core/text/word-count.ts";
import { isDocBegun } from "../../../platform/book/filled-documents.ts";
import type { Project } from "../../../platform/book/project.ts";
import type { DocKind } from "../../../platform/project-layout.ts";
import { SEARCH_GROUP_LABELS } from "../../search/match-sources.ts";
import {
  type FoundTexts,
  lineAround,
  NEEDLE_MAX,
  type RetrievedSource,
  selectSearchSources,
} from "./chapter-sources.ts";
import { documentExcerpt, firstMeaningfulLine, timelineUntil } from "./document-excerpt.ts";
import { buildRecapSource, lastRecappedChapter } from "./recap-source.ts";

/** In the order of their numbers, with the tokens that each may take. */
const CANON_SOURCE_KINDS: readonly (readonly [kind: DocKind, label: string, cap: number])[] = [
  ["characters", "人物设定", 1400],
  ["synopsis", "故事主线", 1000],
  ["state", "人物当前状态", 600],
  ["world", "世界观设定", 900],
  ["outline", "大纲", 1100],
  ["fandom", "原作档案", 900],
  ["premise", "创作要求", 500],
  ["foreshadowing", "伏笔台账", 400],
  ["entities", "实体词表", 400],
  ["timeline", "故事内时间线", 600],
];

/**
 * The documents and the recaps; these go behind the story line, or first where there is none. `until` is the chapter that
 * they are held against: what later ones made of people and events would only look like contradictions there.
 */
export async function buildCanonSources(
  project: Project,
  keywords: readonly string[],
  until = Number.POSITIVE_INFINITY,
): Promise<RetrievedSource[]> {
  // After a change each of them is read anew, which takes a while in a long book.
  for (const member of ["outline", "timeline"] as const) await inSlice(() => project[member]);
  const told = await inSlice(() => lastRecappedChapter(project));
  const written = Math.min(told, until);
  const hasLaterEvents = project.timeline.some(({ chapter }) => (chapter ?? 0) > until);
  const recap = await inSlice(() => buildRecapSource(project, written));
  const sources: RetrievedSource[] = [];
  for (const [kind, label, cap] of CANON_SOURCE_KINDS) {
    // It only says how things stand now.
    if (!isDocBegun(project, kind) || (kind === "state" && written < told)) continue;
    const text = project.rawDocs[kind];
    const known = kind === "timeline" && hasLaterEvents ? await timelineUntil(text, until) : withoutHints(kind, text);
    const promptText = await documentExcerpt(kind, known, { keywords, cap, written });
    if (promptText) sources.push(canonSource(kind, label, text, promptText, keywords));
  }
  const synopsis = sources.findIndex(
    ({ source }) => source.target.kind === "doc" && source.target.docKind === "synopsis",
  );
  return recap ? [...sources.slice(0, synopsis + 1), recap, ...sources.slice(synopsis + 1)] : sources;
}

/** What these say of their empty sections would pass for facts of the book. */
function withoutHints(kind: DocKind, text: string): string {
  return kind === "premise" || kind === "synopsis" ? writtenSections(text) : text;
}

function canonSource(
  docKind: DocKind,
  label: string,
  text: string,
  promptText: string,
  keywords: readonly string[],
): RetrievedSource {
  const snippet = firstMeaningfulLine(withoutHints(docKind, text));
  const needle =
    keywords.find((keyword) => text.includes(keyword)) ?? cutToLength(snippet.replace(/^[-*] /, ""), NEEDLE_MAX);
  const at = Math.max(0, text.indexOf(needle));
  // No further than to the end of the line: the outline of a long book has tens of thousands of them.
  const read = text.slice(0, text.indexOf("\n", at) + 1 || text.length);
  const starts = lineStarts(read);
  const place = positionAt(starts, at);
  const lineText = read.slice(starts[place.line], starts[place.line + 1]).trim();
  return {
    promptText,
    source: {
      index: 0,
      label,
      kind: SEARCH_GROUP_LABELS.canon,
      group: "canon",
      target: { kind: "doc", docKind },
      ...place,
      length: needle.length,
      lineText: lineAround(lineText, needle),
      snippet,
      needle,
    },
  };
}

interface FoundInBook {
  keywords?: readonly string[];
  /** What the author wants to talk about. */
  attached?: RetrievedSource | undefined;
  found?: FoundTexts | undefined;
}

/** Without a question there are only the documents and the recaps. */
export async function assembleSources(
  project: Project,
  { keywords = [], attached, found }: FoundInBook = {},
): Promise<RetrievedSource[]> {
  return numberSources([
    ...(attached ? [attached] : []),
    ...(await buildCanonSources(project, keywords)),
    ...(found ? selectSearchSources(found, keywords) : []),
  ]);
}

export function numberSources(sources: readonly RetrievedSource[]): RetrievedSource[] {
  return sources.map(({ promptText, source }, at) => ({ promptText, source: { ...source, index: at + 1 } }));
}
