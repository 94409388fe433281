/**
 * What the stored lists say when they are laid side by side: which books and genres stay, which came once, and which are
 * crowded. Only lists of one scope are compared.
 */

import { parseSnapshotScope, snapshotFileScopeLabel, snapshotScopeKey } from "./scan-scope.ts";
import { parseSnapshotBooks, type SnapshotBook, type SnapshotDoc } from "./snapshot-text.ts";

/** One stored list beside the one before it. */
export interface SnapshotDigest {
  date: string;
  /** Books on it. */
  count: number;
  added: string[];
  dropped: string[];
  /** Date of the list before it; absent when that one is of another scope, or of the same day. */
  comparedWith?: string;
  scopeLabel: string;
}

interface SnapshotBookTrend {
  title: string;
  /** Lists that have it. */
  periods: number;
  /** Of these, the last ones without a gap up to the newest. */
  streak: number;
  genre?: string;
}

export interface SnapshotGenreTrend {
  genre: string;
  /** Its books on each list, oldest first. */
  counts: number[];
  /** The last lists without a gap that have any. */
  streak: number;
  /** Its books on the newest list, and their share of it. */
  latest: number;
  latestShare: number;
  signal: "validated" | "overheated" | "cooling";
}

export interface SnapshotTrend {
  /** Lists of the newest one's scope. */
  snapshots: number;
  latestDate: string;
  scopeLabel?: string;
  /** There are enough of them to compare. */
  comparable: boolean;
  /** Lists of other scopes. */
  ignoredSnapshots: number;
  validatedBooks: SnapshotBookTrend[];
  flashBooks: SnapshotBookTrend[];
  validatedGenres: SnapshotGenreTrend[];
  heatedGenres: SnapshotGenreTrend[];
  coolingGenres: SnapshotGenreTrend[];
  genres: SnapshotGenreTrend[];
  /** All of it in a sentence for the author. */
  headline: string;
}

const TREND_MIN_SNAPSHOTS = 2;
const TREND_STREAK_MIN = 3;
/** Books that a genre needs on every list of its streak. */
const TREND_VALIDATED_MIN_COUNT = 2;
const TREND_OVERHEAT_MIN_COUNT = 3;
const TREND_OVERHEAT_SHARE = 0.4;
const VALIDATED_BOOKS_SHOWN = 5;
const FLASH_BOOKS_SHOWN = 4;

interface Snapshot {
  date: string;
  seq: number;
  scopeKey: string;
  scopeLabel: string;
  books: SnapshotBook[];
}

function readSnapshots(docs: readonly SnapshotDoc[]): Snapshot[] {
  const snapshots = docs.map(({ date, seq, text }) => ({
    date,
    seq,
    scopeKey: snapshotScopeKey(parseSnapshotScope(text)),
    scopeLabel: snapshotFileScopeLabel(text),
    books: parseSnapshotBooks(text),
  }));
  return snapshots.sort((a, b) => (a.date === b.date ? a.seq - b.seq : a.date < b.date ? -1 : 1));
}

/** Newest first. */
export function buildSnapshotDigests(docs: readonly SnapshotDoc[]): SnapshotDigest[] {
  const snapshots = readSnapshots(docs);
  const digests = snapshots.map(({ date, scopeKey, scopeLabel, books }, at): SnapshotDigest => {
    const before = snapshots[at - 1];
    const digest = { date, count: books.length, added: [], dropped: [], scopeLabel };
    if (!before || before.date === date || before.scopeKey !== scopeKey) return digest;
    return {
      ...digest,
      added: titlesOnlyIn(books, before.books),
      dropped: titlesOnlyIn(before.books, books),
      comparedWith: before.date,
    };
  });
  return digests.reverse();
}

function titlesOnlyIn(books: readonly SnapshotBook[], others: readonly SnapshotBook[]): string[] {
  const known = new Set(others.map(({ title }) => title));
  return books.flatMap(({ title }) => (known.has(title) ? [] : title));
}

export function buildSnapshotTrend(docs: readonly SnapshotDoc[]): SnapshotTrend {
  const all = readSnapshots(docs);
  const newest = all.at(-1);
  if (!newest) return { ...emptyTrend(), headline: "还没有榜单快照：扫完榜存一份，趋势就从这个点开始记。" };
  const compared = all.filter(({ scopeKey }) => scopeKey === newest.scopeKey);
  const others = all.filter(({ scopeKey }) => scopeKey !== newest.scopeKey);
  const trend: SnapshotTrend = {
    ...emptyTrend(),
    snapshots: compared.length,
    latestDate: newest.date,
    scopeLabel: newest.scopeLabel,
    comparable: compared.length >= TREND_MIN_SNAPSHOTS,
    ignoredSnapshots: others.length,
    genres: genreTrends(compared),
  };
  if (!trend.comparable) return { ...trend, headline: singleSnapshotHeadline(newest, others) };
  Object.assign(trend, validatedAndFlashBooks(compared), sortedGenres(trend.genres));
  const scope = others.length > 0 ? `「${newest.scopeLabel}」口径 ` : "";
  return { ...trend, headline: `${scope}${compared.length} 份快照（${newest.date}）：${findings(trend)}。` };
}

function emptyTrend(): SnapshotTrend {
  return {
    snapshots: 0,
    latestDate: "",
    comparable: false,
    ignoredSnapshots: 0,
    validatedBooks: [],
    flashBooks: [],
    validatedGenres: [],
    heatedGenres: [],
    coolingGenres: [],
    genres: [],
    headline: "",
  };
}

function singleSnapshotHeadline({ scopeLabel }: Snapshot, others: readonly Snapshot[]): string {
  const headline = `「${scopeLabel}」这个口径只有 1 份快照：同口径再存一份，才能看出谁在榜上留住了。`;
  if (others.length === 0) return headline;
  // By scope, in the order in which each began, under the name that its newest list has for it.
  const labels = new Map<string, string>();
  for (const other of others) labels.set(other.scopeKey, other.scopeLabel);
  return `${headline}另有 ${others.length} 份别的口径（${[...labels.values()].join("、")}），不参与比较。`;
}

// Books

function validatedAndFlashBooks(snapshots: readonly Snapshot[]): Pick<SnapshotTrend, "validatedBooks" | "flashBooks"> {
  const books = bookTrends(snapshots);
  const validatedBooks = books
    .filter(({ streak }) => streak >= TREND_STREAK_MIN)
    .sort((a, b) => b.streak - a.streak || b.periods - a.periods)
    .slice(0, VALIDATED_BOOKS_SHOWN);
  // The books stand in the order in which they appeared: the last ones are the most recent.
  const flashBooks = books
    .filter(({ periods, streak }) => periods === 1 && streak === 0)
    .reverse()
    .slice(0, FLASH_BOOKS_SHOWN);
  return { validatedBooks, flashBooks };
}

function bookTrends(snapshots: readonly Snapshot[]): SnapshotBookTrend[] {
  const found = new Map<string, { marks: boolean[]; genre?: string }>();
  for (const [at, { books }] of snapshots.entries()) {
    for (const { title, genre } of books) {
      const book = found.get(title) ?? { marks: snapshots.map(() => false) };
      book.marks[at] = true;
      if (genre) book.genre ??= genre;
      found.set(title, book);
    }
  }
  return Array.from(found, ([title, { marks, genre }]) => ({
    title,
    periods: marks.filter(Boolean).length,
    streak: trailingStreak(marks),
    ...(genre && { genre }),
  }));
}

function trailingStreak(marks: readonly boolean[]): number {
  return marks.length - 1 - marks.lastIndexOf(false);
}

// Genres

function genreTrends(snapshots: readonly Snapshot[]): SnapshotGenreTrend[] {
  const counts = new Map<string, number[]>();
  for (const [at, { books }] of snapshots.entries()) {
    for (const { genre } of books) {
      if (!genre) continue;
      const perList = counts.get(genre) ?? snapshots.map(() => 0);
      perList[at] = (perList[at] ?? 0) + 1;
      counts.set(genre, perList);
    }
  }
  const size = snapshots.at(-1)?.books.length ?? 0;
  return Array.from(counts, ([genre, perList]) => genreTrend(genre, perList, size)).sort(
    (a, b) => b.latest - a.latest || b.streak - a.streak,
  );
}

/** `size` is the length of the newest list. */
function genreTrend(genre: string, counts: number[], size: number): SnapshotGenreTrend {
  const latest = counts.at(-1) ?? 0;
  const share = size > 0 ? latest / size : 0;
  const isCompared = counts.length >= TREND_MIN_SNAPSHOTS;
  const isOverheated = isCompared && latest >= TREND_OVERHEAT_MIN_COUNT && share >= TREND_OVERHEAT_SHARE;
  return {
    genre,
    counts,
    streak: trailingStreak(counts.map((count) => count > 0)),
    latest,
    latestShare: Math.round(share * 100) / 100,
    signal:
      latest === 0 && longestRun(counts) >= TREND_STREAK_MIN ? "cooling" : isOverheated ? "overheated" : "validated",
  };
}

function longestRun(counts: readonly number[]): number {
  let run = 0;
  return counts.reduce((longest, count) => {
    run = count > 0 ? run + 1 : 0;
    return Math.max(longest, run);
  }, 0);
}

function sortedGenres(
  genres: readonly SnapshotGenreTrend[],
): Pick<SnapshotTrend, "validatedGenres" | "heatedGenres" | "coolingGenres"> {
  const isSteady = ({ counts, streak }: SnapshotGenreTrend) =>
    streak >= TREND_STREAK_MIN && counts.slice(-streak).every((count) => count >= TREND_VALIDATED_MIN_COUNT);
  const peak = ({ counts }: SnapshotGenreTrend) => Math.max(...counts);
  return {
    validatedGenres: genres.filter(isSteady).sort((a, b) => b.latest - a.latest),
    heatedGenres: genres
      .filter(({ signal }) => signal === "overheated")
      .sort((a, b) => b.latestShare - a.latestShare || b.latest - a.latest),
    coolingGenres: genres.filter(({ signal }) => signal === "cooling").sort((a, b) => peak(b) - peak(a)),
  };
}

// The sentence

function findings({ validatedGenres, heatedGenres, coolingGenres, validatedBooks, flashBooks }: SnapshotTrend): string {
  const [steady] = validatedGenres;
  const crowded = heatedGenres.find(({ genre }) => genre !== steady?.genre);
  const [gone] = coolingGenres;
  const parts = [
    steady && `${steady.genre}连续 ${steady.streak} 期有货`,
    crowded && `${crowded.genre}本期占 ${Math.round(crowded.latestShare * 100)}%（偏热）`,
    gone && `${gone.genre}已清零`,
  ].filter(Boolean);
  const [first] = validatedBooks;
  if (parts.length === 0 && first) {
    const titles = validatedBooks.slice(0, 2).map(({ title }) => `《${title}》`);
    parts.push(`${titles.join("")}连续 ${first.streak} 期在榜`);
  }
  const [flash] = flashBooks;
  if (flash) parts.push(flashBooks.length === 1 ? `《${flash.title}》只露一次脸` : `${flashBooks.length} 本只露一次脸`);
  return parts.join("；") || "榜单还没形成稳定连续，先按题材储备";
}
