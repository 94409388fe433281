/** The few entries of the pattern library that a planning request gets: those nearest to the book's genre. */

import { chapterProfileOf } from "../../craft/genre/genre-matching.ts";
import {
  formatParadigmEntry,
  PARADIGM_CATEGORIES,
  type ParadigmCategory,
  type ParadigmEntry,
  parseParadigmEntries,
} from "./paradigm-entries.ts";

export interface ParadigmExcerptOptions {
  genre: string;
  /** Entries at most. */
  limit: number;
  /** Characters that they may have together. */
  maxChars: number;
}

const CROSS_BOOK_SCORE = 5;

const EXCERPT_HEAD = [
  "## 范式库参考（跨书沉淀的机制与结构；不是本书设定，与本次拆书情报冲突时以拆书情报为准）",
  "> 只借机制与结构，不得把条目当成本书的具体桥段、专名或角色设定。",
];

/** "" when no entry is of use. */
export function renderParadigmReference(
  files: Partial<Record<ParadigmCategory, string>>,
  { genre, limit, maxChars }: ParadigmExcerptOptions,
): string {
  const scored = PARADIGM_CATEGORIES.flatMap(({ id }) => parseParadigmEntries(files[id] ?? "", id))
    .map((entry) => ({
      entry,
      score: genreMatchScore(entry.genre, genre) * 10 + (entry.crossBook ? CROSS_BOOK_SCORE : 0),
    }))
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score);
  const lines: string[] = [];
  let room = maxChars;
  for (const { entry } of scored) {
    if (lines.length >= limit) break;
    const line = excerptLine(entry);
    if (line.length > room) continue;
    lines.push(line);
    room -= line.length + 1;
  }
  return lines.length ? [...EXCERPT_HEAD, ...lines].join("\n") : "";
}

/** What the reports warn of must not pass for a recommendation. */
function excerptLine(entry: ParadigmEntry): string {
  return formatParadigmEntry(entry.category === "avoid" ? { ...entry, text: `雷区：${entry.text}` } : entry);
}

/** From 3 for the same genre down to 0 for one that has nothing to do with it. */
function genreMatchScore(a: string, b: string): number {
  const [one, other] = [a.trim(), b.trim()];
  if (!one || !other) return 1;
  if (one === other) return 3;
  if (one.includes(other) || other.includes(one)) return 2;
  return chapterProfileOf(one) === chapterProfileOf(other) ? 1 : 0;
}
