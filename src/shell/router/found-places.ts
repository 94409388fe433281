/** Places in a book that a search or the assistant found, and how the studio is told to show them. */
import type { PlaceTarget } from "../../../core/studio/studio-protocol.ts";
import { headByTokens } from "../../../core/text/token-budget.ts";

export interface SearchSource {
  label: string;
  /** Absent for what can't be opened. */
  meta?: PlaceTarget;
}

interface LinePlace {
  /** From 0. */
  line: number;
  character: number;
  length: number;
  lineText: string;
}

export interface SearchHit extends LinePlace {
  snippet: string;
  /** Ranges within the snippet. */
  marks: readonly { start: number; end: number }[];
}

/** What the assistant names as its source, and what a search hit comes down to. */
export interface FoundPlace extends LinePlace {
  target: PlaceTarget;
  needle: string;
  label: string;
}

export type SearchGroup = "chapter" | "canon" | "material" | "report";

/** A numbered source of an answer. */
export interface AssistantSource extends FoundPlace {
  /** From 1; the answer cites it by this number. */
  index: number;
  /** What the author calls its group. */
  kind: string;
  group: SearchGroup;
  snippet: string;
}

export interface HistoryFocus {
  id?: string;
  index?: number;
}

/** A selection in the reader that the author wants to ask about. */
export interface AssistantSeed {
  quote: string;
  chapterIndex: number;
  chapterTitle?: string;
  chapterId?: string;
}

export interface AssistantAttachment {
  label: string;
  text: string;
  /** A few words of a passage, to show what is meant. */
  excerpt?: string;
  chapter: { index: number; id: string };
}

const QUOTE_TOKENS = 1600;
const EXCERPT_TOKENS = 160;

export function attachmentOf(seed: AssistantSeed | undefined): AssistantAttachment | undefined {
  if (!seed?.quote.trim()) return undefined;
  const { quote, chapterIndex, chapterTitle, chapterId = "" } = seed;
  const title = chapterTitle?.trim();
  return {
    label: [`第 ${chapterIndex} 章`, title, "圈选片段"].filter(Boolean).join(" · "),
    text: headByTokens(quote, QUOTE_TOKENS).trim(),
    excerpt: headByTokens(quote, EXCERPT_TOKENS).trim(),
    chapter: { index: chapterIndex, id: chapterId },
  };
}

export function searchHitPlace(source: SearchSource, hit: SearchHit): FoundPlace | undefined {
  const { meta: target, label } = source;
  if (!target) return undefined;
  const { line, character, length, lineText, snippet, marks } = hit;
  const needle = marks[0] ? snippet.slice(marks[0].start, marks[0].end) : "";
  return { target, line, character, length, lineText, needle, label };
}

/** The message that takes the studio to a place. */
export function revealMessage(place: FoundPlace): object {
  const { target, line, character, length, lineText, needle, label } = place;
  return target.kind === "chapter"
    ? { type: "revealLocation", id: target.id, index: target.index, line, character, length }
    : { type: "revealHit", target, line, character, length, lineText, needle, anchor: label };
}
