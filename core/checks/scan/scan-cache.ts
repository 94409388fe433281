/**
 * What the checks centre shows of every chapter. It is asked for after each change of the book, so a chapter is scanned again
 * only when its own text has changed, or what a family of scans is given besides: limits, word lists, names.
 */
import { type EntityEntry, isPerson } from "../../project/bible/entities.ts";
import type { AppearanceRecord } from "../../project/review/appearance-record.ts";
import type {
  ConsistencyIssue,
  DegenerationIssue,
  LintIssue,
  PhraseIssue,
  TermIssue,
} from "../../project/review/check-issue.ts";
import type { ChapterText } from "../../project/review/issue-occurrence.ts";
import { inSlice, pauseWhenDue } from "../../text/long-work.ts";
import { djb2 } from "../../text/text-hash.ts";
import { appearanceCollector, appearanceWordLists, mentionCounter } from "../names/appearances.ts";
import {
  type ConsistencyContext,
  consistencyContext,
  consistencyIssues,
  scanChapterConsistency,
} from "../names/consistency.ts";
import { filterDegenerationIssues, scanDegeneration } from "../prose/degeneration.ts";
import type { LintOptions } from "../prose/lint-options.ts";
import { filterPhraseIssues, lintPhrases } from "../prose/phrase-lint.ts";
import { filterLintIssues, runStyleLint } from "../prose/style-lint.ts";
import type { TermList } from "../words/term-list.ts";
import { buildTermScanner, TERM_FAMILIES, type TermHit, termHitsToIssues } from "../words/term-scanner.ts";
import type { ChapterResults, InputName, ResultField, ScanSnapshot, ScanStamp } from "./scan-snapshot.ts";

/** Counts up with every change of a rule, also of those that lie in core/project and core/text. */
export const SCAN_CACHE_RULES_VERSION = 10;

export interface ScanInputs {
  lint: LintOptions;
  profanity: TermList;
  cliche: TermList;
  entities: readonly EntityEntry[];
  phraseWhitelist: readonly string[];
}

/**
 * One kind of scan over the chapters. Another input makes another record: whoever still scans with the old one stores what
 * he finds where nobody looks any more.
 */
interface Family<Result> {
  readonly key: string;
  scan(chapter: ChapterText): Result;
  /** By chapter number. */
  readonly found: Map<number, { hash: number; result: Result }>;
}

interface Families {
  l: Family<LintIssue[]>;
  p: Family<ChapterResults["p"]>;
  c: Family<ChapterResults["c"]>;
  s: Family<ChapterResults["s"]> & { context: ConsistencyContext };
  g: Family<DegenerationIssue[]>;
  x: Family<PhraseIssue[]>;
  /** Quick to count again, so it never leaves the memory. */
  appearances: Family<Map<string, number>>;
}

const FIELD_OF_INPUT: Readonly<Record<InputName, ResultField>> = {
  lint: "l",
  profanity: "p",
  cliche: "c",
  consistency: "s",
  phrase: "x",
};

export class ScanCache {
  readonly #families: Partial<Families> = {};
  readonly #hashes = new Map<number, { text: string; hash: number }>();
  readonly #collectAppearances = appearanceCollector();
  #revision = 0;
  #isStopped = false;

  /** Grows with every result that is worth storing. */
  get revision(): number {
    return this.#revision;
  }

  /** For a book that the author has left: what is still to be scanned would share the processor with the next one's. */
  stop(): void {
    this.#isStopped = true;
  }

  async lint(chapters: readonly ChapterText[], options: LintOptions, ignored: readonly string[]): Promise<LintIssue[]> {
    return this.#scan(this.#lintFamily(options), chapters, (found) => filterLintIssues(found.flat(), ignored));
  }

  async profanity(chapters: readonly ChapterText[], list: TermList, ignored: readonly string[]): Promise<TermIssue[]> {
    const toIssues = (hits: TermHit[][]) => termHitsToIssues(hits.flat(), TERM_FAMILIES.profanity, ignored);
    return this.#scan(this.#termFamily("p", list), chapters, toIssues);
  }

  async cliche(chapters: readonly ChapterText[], list: TermList, ignored: readonly string[]): Promise<TermIssue[]> {
    const toIssues = (hits: TermHit[][]) => termHitsToIssues(hits.flat(), TERM_FAMILIES.cliche, ignored);
    return this.#scan(this.#termFamily("c", list), chapters, toIssues);
  }

  async degeneration(chapters: readonly ChapterText[], ignored: readonly string[]): Promise<DegenerationIssue[]> {
    return this.#scan(this.#degenerationFamily(), chapters, (found) => filterDegenerationIssues(found.flat(), ignored));
  }

  async phrase(
    chapters: readonly ChapterText[],
    whitelist: readonly string[],
    ignored: readonly string[],
  ): Promise<PhraseIssue[]> {
    return this.#scan(this.#phraseFamily(whitelist), chapters, (found) => filterPhraseIssues(found.flat(), ignored));
  }

  async consistency(
    chapters: readonly ChapterText[],
    entities: readonly EntityEntry[],
    ignored: readonly string[],
  ): Promise<ConsistencyIssue[]> {
    const family = this.#consistencyFamily(entities);
    return this.#scan(family, chapters, (found) => consistencyIssues(family.context, found, ignored));
  }

  async appearances(chapters: readonly ChapterText[], entities: readonly EntityEntry[]): Promise<AppearanceRecord[]> {
    const lists = appearanceWordLists(entities);
    const family = this.#family("appearances", JSON.stringify(lists), () => ({ scan: mentionCounterOf(lists) }));
    const counts = await this.#scan(family, chapters, (found) => found, false);
    return this.#collectAppearances(
      chapters.map(({ index }, at) => ({ chapter: index, counts: counts[at] ?? new Map() })),
      entities,
    );
  }

  /** A fingerprint of the whole text of the book. */
  signature(chapters: readonly ChapterText[]): number {
    let signature = 5381;
    const add = (value: number) => {
      signature = (Math.imul(signature, 33) + value) | 0;
    };
    for (const chapter of chapters) {
      add(chapter.index);
      add(this.#hashOf(chapter));
    }
    return signature;
  }

  toSnapshot(stamp: ScanStamp): ScanSnapshot {
    const chapters: ScanSnapshot["chapters"] = new Map();
    for (const field of ["l", "p", "c", "s", "g", "x"] as const) {
      for (const [index, { hash, result }] of this.#families[field]?.found ?? []) {
        const member = chapters.get(index) ?? { h: hash };
        // One family may have seen a newer text than another.
        if (member.h === hash) chapters.set(index, { ...member, [field]: result });
      }
    }
    const keys = Object.fromEntries(
      Object.entries(FIELD_OF_INPUT).map(([name, field]) => [name, this.#families[field]?.key ?? ""]),
    );
    return { rules: stamp.rules, app: stamp.app, keys: keys as ScanSnapshot["keys"], chapters };
  }

  /** Takes over what was found with the same inputs. Each result is held against its chapter's text before it is used. */
  restore(snapshot: ScanSnapshot, inputs: ScanInputs, stamp: ScanStamp): void {
    if (snapshot.rules !== stamp.rules || snapshot.app !== stamp.app) return;
    const { keys } = snapshot;
    this.#takeOver(snapshot, "l", this.#lintFamily(inputs.lint), keys.lint);
    this.#takeOver(snapshot, "p", this.#termFamily("p", inputs.profanity), keys.profanity);
    this.#takeOver(snapshot, "c", this.#termFamily("c", inputs.cliche), keys.cliche);
    this.#takeOver(snapshot, "s", this.#consistencyFamily(inputs.entities), keys.consistency);
    this.#takeOver(snapshot, "g", this.#degenerationFamily());
    this.#takeOver(snapshot, "x", this.#phraseFamily(inputs.phraseWhitelist), keys.phrase);
  }

  #takeOver<Field extends ResultField>(
    { chapters }: ScanSnapshot,
    field: Field,
    { key, found }: Family<ChapterResults[Field]>,
    storedKey = key,
  ): void {
    if (storedKey !== key) return;
    for (const [index, member] of chapters) {
      const result = member[field] as ChapterResults[Field] | undefined;
      if (result && !found.has(index)) found.set(index, { hash: member.h, result });
    }
  }

  #lintFamily(options: LintOptions): Families["l"] {
    return this.#family("l", JSON.stringify(options), () => ({
      scan: (chapter) => filterLintIssues(runStyleLint(chapter, options), []),
    }));
  }

  #termFamily(field: "p" | "c", list: TermList): Families["p"] {
    return this.#family(field, JSON.stringify(list), () => ({ scan: buildTermScanner(list) }));
  }

  #degenerationFamily(): Families["g"] {
    return this.#family("g", "", () => ({ scan: (chapter) => filterDegenerationIssues(scanDegeneration(chapter)) }));
  }

  #phraseFamily(whitelist: readonly string[]): Families["x"] {
    return this.#family("x", JSON.stringify(whitelist), () => ({ scan: (chapter) => lintPhrases(chapter, whitelist) }));
  }

  #consistencyFamily(entities: readonly EntityEntry[]): Families["s"] {
    const facts = entities.map((entity) => {
      const { title, aliases, status, deathChapter } = entity;
      return [title, aliases, status, deathChapter, isPerson(entity)];
    });
    return this.#family("s", JSON.stringify(facts), () => {
      const context = consistencyContext(entities);
      return { context, scan: (chapter) => scanChapterConsistency(context, chapter) };
    });
  }

  /** The record of this input: the present one, or a new one in its place. */
  #family<Name extends keyof Families>(
    name: Name,
    key: string,
    make: () => Omit<Families[Name], "key" | "found">,
  ): Families[Name] {
    const present = this.#families[name] as Families[Name] | undefined;
    if (present?.key === key) return present;
    const family = { ...make(), key, found: new Map() } as unknown as Families[Name];
    this.#families[name] = family;
    return family;
  }

  /** `conclude` gets one result for each chapter, in their order. */
  async #scan<Result, Findings>(
    { scan, found }: Family<Result>,
    chapters: readonly ChapterText[],
    conclude: (results: Result[]) => Findings,
    isStored = true,
  ): Promise<Findings> {
    const results: Result[] = [];
    let isNew = false;
    for (const chapter of chapters) {
      if (this.#hashes.get(chapter.index)?.text !== chapter.content) await pauseWhenDue();
      const hash = this.#hashOf(chapter);
      let entry = found.get(chapter.index);
      if (entry?.hash !== hash) {
        await pauseWhenDue();
        if (this.#isStopped) throw new Error("The author has left the book.");
        entry = { hash, result: scan(chapter) };
        found.set(chapter.index, entry);
        if (isStored) this.#revision++;
        isNew = true;
      }
      results.push(entry.result);
    }
    for (const known of [found, this.#hashes]) if (known.size > chapters.length) forgetOthers(known, chapters);
    return isNew ? inSlice(() => conclude(results)) : conclude(results);
  }

  #hashOf({ index, content }: ChapterText): number {
    let known = this.#hashes.get(index);
    if (known?.text !== content) {
      known = { text: content, hash: djb2(content) };
      this.#hashes.set(index, known);
    }
    return known.hash;
  }
}

const mentionCounterOf = (lists: Parameters<typeof mentionCounter>[0]) => {
  const count = mentionCounter(lists);
  return ({ content }: ChapterText) => count(content);
};

function forgetOthers(found: Map<number, unknown>, chapters: readonly ChapterText[]): void {
  const present = new Set(chapters.map(({ index }) => index));
  for (const index of found.keys()) if (!present.has(index)) found.delete(index);
}
