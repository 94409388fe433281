/**
 * Puts new ideas into a category of the pattern library. An idea that another book has already brought becomes an entry
 * of both, which is what makes the library worth reading; and no category outgrows what one can look through.
 */

import { trimBlankLines } from "../../project/outline/outline-headings.ts";
import { splitLines } from "../../text/lines.ts";
import { compareKey } from "../topic/text-likeness.ts";
import {
  formatParadigmEntry,
  isParadigmNote,
  type ParadigmCategory,
  type ParadigmEntry,
  paradigmFileHeader,
  parseParadigmEntries,
} from "./paradigm-entries.ts";
import type { ParadigmCandidate } from "./paradigm-mining.ts";

const PARADIGM_CATEGORY_MAX = 80;
const PARADIGM_SIMILARITY_MIN = 0.72;
/** Shorter texts resemble each other by chance. */
const SIMILARITY_MIN_LENGTH = 16;
const BOOKS_MAX = 9;

export interface MergeCounts {
  /** New entries. */
  added: number;
  /** Entries that one more book bears out. */
  upgraded: number;
}

interface KnownEntry {
  entry: ParadigmEntry;
  /** Its pairs of neighbouring characters, kept: each new idea is compared with every entry. */
  pairs: ReadonlySet<number>;
}

/** `reports` has the ideas of one report after the other. The text stays as it is when they bring nothing new. */
export function mergeParadigmEntries(
  fileText: string,
  category: ParadigmCategory,
  reports: readonly (readonly ParadigmCandidate[])[],
  date: string,
): MergeCounts & { text: string } {
  const known = readKnown(fileText, category);
  const counts = { added: 0, upgraded: 0 };
  for (const candidates of reports) {
    for (const candidate of candidates) {
      const outcome = mergeCandidate(known, candidate);
      if (outcome) counts[outcome]++;
    }
    evict(known);
  }
  const { added, upgraded } = counts;
  if (added + upgraded === 0) return { text: fileText, added, upgraded };
  const lines = mergedLines(fileText, category, known).map((line) => `${line}\n`);
  return { text: paradigmFileHeader(category, known.size, date) + lines.join(""), added, upgraded };
}

/** What stands below the header: entries and the author's notes between them where they stood, new entries behind. */
function mergedLines(fileText: string, category: ParadigmCategory, known: ReadonlyMap<string, KnownEntry>): string[] {
  const left = new Map(known);
  const lines = splitLines(fileText).flatMap((line) => {
    const [written] = parseParadigmEntries(line, category);
    if (!written) return isParadigmNote(line) ? [line] : [];
    const key = entryKey(written);
    const entry = left.get(key)?.entry;
    left.delete(key);
    return entry ? [formatParadigmEntry(entry)] : [];
  });
  return [...trimBlankLines(lines), ...Array.from(left.values(), ({ entry }) => formatParadigmEntry(entry))];
}

/** By key, in the order of the file. Of two entries with one key the later stays, in the place of the first. */
function readKnown(fileText: string, category: ParadigmCategory): Map<string, KnownEntry> {
  const entries = parseParadigmEntries(fileText, category);
  return new Map(entries.map((entry) => [entryKey(entry), knownEntry(entry)]));
}

function entryKey({ genre, text }: Pick<ParadigmEntry, "genre" | "text">): string {
  return `${genre}|${compareKey(text)}`;
}

function knownEntry(entry: ParadigmEntry): KnownEntry {
  return { entry, pairs: characterPairs(entry.text) };
}

function mergeCandidate(
  known: Map<string, KnownEntry>,
  { category, genre, text, book }: ParadigmCandidate,
): keyof MergeCounts | undefined {
  const key = entryKey({ genre, text });
  const same = known.get(key) ?? findSimilar(known, genre, text);
  if (same) return addBook(same.entry, book) ? "upgraded" : undefined;
  known.set(key, knownEntry({ category, genre, text, books: book ? [book] : [], crossBook: false }));
  return "added";
}

function addBook(entry: ParadigmEntry, book: string): boolean {
  if (!book || entry.books.includes(book) || entry.books.length >= BOOKS_MAX) return false;
  entry.books.push(book);
  entry.crossBook = entry.books.length > 1;
  return true;
}

function findSimilar(known: ReadonlyMap<string, KnownEntry>, genre: string, text: string): KnownEntry | undefined {
  const pairs = characterPairs(text);
  if (pairs.size === 0) return undefined;
  for (const candidate of known.values()) {
    const fits = !candidate.entry.genre || !genre || candidate.entry.genre === genre;
    if (fits && pairSimilarity(candidate.pairs, pairs) >= PARADIGM_SIMILARITY_MIN) return candidate;
  }
  return undefined;
}

/** Empty for a text that is too short to be like another. */
function characterPairs(text: string): ReadonlySet<number> {
  const pairs = new Set<number>();
  if (text.length < SIMILARITY_MIN_LENGTH) return pairs;
  const key = `|${compareKey(text)}`;
  for (let i = 1; i < key.length; i++) pairs.add(key.charCodeAt(i - 1) * 0x10000 + key.charCodeAt(i));
  return pairs;
}

/** The share of pairs that two texts have in common; 0 when it is too small to matter. */
function pairSimilarity(a: ReadonlySet<number>, b: ReadonlySet<number>): number {
  if (a.size === 0 || b.size === 0) return 0;
  const [few, many] = a.size < b.size ? [a, b] : [b, a];
  const total = a.size + b.size;
  // Most texts differ from the start: the rest of their pairs needn't be looked up.
  let mayMiss = few.size - (PARADIGM_SIMILARITY_MIN * total) / 2;
  let shared = 0;
  for (const pair of few) {
    if (many.has(pair)) shared++;
    else if (--mayMiss < 0) return 0;
  }
  return (2 * shared) / total;
}

/** The oldest idea of a single book goes first, and what the author wrote himself last: no report would bring it back. */
function evict(known: Map<string, KnownEntry>): void {
  const all = [...known];
  const leaving = [
    ...all.filter(([, { entry }]) => entry.books.length === 1),
    ...all.filter(([, { entry }]) => entry.crossBook),
    ...all.filter(([, { entry }]) => entry.books.length === 0),
  ];
  for (const [key] of leaving.slice(0, Math.max(0, known.size - PARADIGM_CATEGORY_MAX))) known.delete(key);
}
