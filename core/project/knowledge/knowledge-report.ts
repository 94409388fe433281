/**
 * The knowledge section of the checks centre. It is asked for after every change of the book, so a chapter is checked
 * again only when its own text, the notes up to it or the names of the book have changed.
 */

import type { Project } from "../../../src/platform/book/project.ts";
import { inSlice, pauseWhenDue } from "../../text/long-work.ts";
import { type EntityEntry, entityAliasMap, personNames } from "../bible/entities.ts";
import type { ChapterText } from "../review/issue-occurrence.ts";
import { findKnowledgeLeaks, gatherOpenFacts, type KnowledgeLeak, type OpenFacts } from "./leak-check.ts";
import { type KnowledgeChapter, type KnowledgeLedger, listKnowledgeChapters } from "./ledger.ts";

export interface KnowledgeReport {
  /** Without those that the author dismissed. */
  issues: KnowledgeLeak[];
  ignored: { id: string; label: string }[];
  registeredChapters: number;
  knownCount: number;
  unknownCount: number;
}

/** What the last check of a book rests on, and what it found in each chapter. */
interface CheckedBook {
  entities: readonly EntityEntry[];
  notes: readonly KnowledgeChapter[];
  people: OpenFacts[];
  chapters: Map<number, { content: string; leaks: KnowledgeLeak[] }>;
}

const checkedBooks = new WeakMap<object, CheckedBook>();

export async function knowledgeCheckReport(
  project: Pick<Project, "entities" | "meta">,
  chapters: readonly ChapterText[],
  ledger: KnowledgeLedger | null,
): Promise<KnowledgeReport> {
  const written = new Set(chapters.filter(({ content }) => content.trim() !== "").map(({ index }) => index));
  const notes = listKnowledgeChapters(ledger).filter(({ chapter }) => written.has(chapter));
  const leaks = notes.length > 0 ? await checkChapters(project, chapters, notes) : [];
  const dismissed = new Set(project.meta.ignoredIssues);
  return {
    issues: leaks.filter(({ id }) => !dismissed.has(id)).sort(byPlace),
    ignored: [...dismissed]
      .filter((id) => id.startsWith("knowledge:"))
      .map((id) => ({ id, label: knowledgeIssueLabel(id) })),
    registeredChapters: notes.length,
    knownCount: notes.reduce((count, { known }) => count + known.length, 0),
    unknownCount: notes.reduce((count, { unknown }) => count + unknown.length, 0),
  };
}

function byPlace({ occurrences: [a] }: KnowledgeLeak, { occurrences: [b] }: KnowledgeLeak): number {
  return a.chapter - b.chapter || a.line - b.line || a.character - b.character;
}

async function checkChapters(
  project: Pick<Project, "entities">,
  chapters: readonly ChapterText[],
  notes: readonly KnowledgeChapter[],
): Promise<KnowledgeLeak[]> {
  const book = await bringUpToDate(project, notes);
  const leaks: KnowledgeLeak[] = [];
  for (const chapter of chapters) {
    let checked = book.chapters.get(chapter.index);
    if (checked?.content !== chapter.content) {
      await pauseWhenDue();
      checked = { content: chapter.content, leaks: findKnowledgeLeaks(chapter, book.people) };
      book.chapters.set(chapter.index, checked);
    }
    leaks.push(...checked.leaks);
  }
  return leaks;
}

/** Keeps what was found in the chapters that no changed note can concern: a note speaks of its chapter and later ones. */
async function bringUpToDate(
  project: Pick<Project, "entities">,
  notes: readonly KnowledgeChapter[],
): Promise<CheckedBook> {
  const { entities } = project;
  const before = checkedBooks.get(project);
  const firstChange = before?.entities === entities ? firstChangedChapter(before.notes, notes) : 0;
  if (before && firstChange === Number.POSITIVE_INFINITY) return before;
  const kept = [...(before?.chapters ?? [])].filter(([index]) => index < firstChange);
  const people = await inSlice(() => gatherOpenFacts(notes, entityAliasMap(entities), personNames(entities)));
  const book = { entities, notes, people, chapters: new Map(kept) };
  checkedBooks.set(project, book);
  return book;
}

function firstChangedChapter(before: readonly KnowledgeChapter[], after: readonly KnowledgeChapter[]): number {
  for (let i = 0; i < Math.max(before.length, after.length); i++) {
    const [old, current] = [before[i], after[i]];
    const same = old?.known === current?.known && old?.unknown === current?.unknown;
    if (same && old?.chapter === current?.chapter) continue;
    if (JSON.stringify(old) === JSON.stringify(current)) continue;
    return Math.min(old?.chapter ?? Number.POSITIVE_INFINITY, current?.chapter ?? Number.POSITIVE_INFINITY);
  }
  return Number.POSITIVE_INFINITY;
}

/** What a dismissed issue is called once it is no longer found. */
export function knowledgeIssueLabel(id: string): string {
  const [family, chapter, person, ...keyword] = id.split(":");
  if (family !== "knowledge" || keyword.length === 0) return id;
  return `第${chapter}章 · ${person} 仍不知道「${keyword.join(":")}」`;
}
