/** Which chapters have earlier versions. Nothing but names is read: a version's file name says all that is listed. */
import { outlineChapters } from "../../../core/project/outline/outline-model.ts";
import { chapterWordCount } from "../../platform/book/chapter-cache.ts";
import {
  type ChapterSnapshot,
  listChapterSnapshots,
  listSnapshotKeys,
  listSnapshotTree,
  parseSnapshotEntries,
  snapshotKey,
} from "../../platform/book/chapter-history.ts";
import type { BookFolder, Project } from "../../platform/book/project.ts";
import { mapSideBySide } from "../../platform/side-by-side.ts";
import { numberedChapters } from "../book-chapters.ts";

export interface HistoryChapter {
  /** "" for a chapter without one. */
  id: string;
  index: number;
  title: string;
  /** Of its present text. */
  words: number;
  /** Newest first. */
  versions: ChapterSnapshot[];
}

export interface HistorySummary {
  /** Those that have versions, in order. */
  chapters: HistoryChapter[];
  totalVersions: number;
  lastAt?: number;
  /** Versions of chapters that are gone. */
  orphanVersions: number;
}

const FOLDERS_AT_ONCE = 32;

export async function buildHistorySummary(project: Project): Promise<HistorySummary> {
  const planned = outlineChapters(project.outline);
  // A file that was worked on elsewhere may have lost its id. Its versions lie under the one that its chapter has.
  const files = (await numberedChapters(project)).map((file) => {
    return file.id ? file : { ...file, id: planned[file.index - 1]?.id ?? "" };
  });
  const byId = new Map(files.map((file) => [file.id, file]));
  const byNumber = new Map(files.map((file) => [snapshotKey("", file.index), file]));
  const chapters = new Map<number, HistoryChapter>();
  let orphanVersions = 0;
  for (const versions of await listVersions(project)) {
    const key = versions[0]?.dirKey ?? "";
    const file = byId.get(key) ?? byNumber.get(key);
    if (!file) {
      orphanVersions += versions.length;
      continue;
    }
    const { id, index, title } = file;
    // A chapter that got its id late has versions under its number, too.
    const earlier = chapters.get(index)?.versions ?? [];
    const words = chapterWordCount(project, file);
    chapters.set(index, { id, index, title, words, versions: [...earlier, ...versions].sort(newestFirst) });
  }
  const sorted = [...chapters.values()].sort((a, b) => a.index - b.index);
  const newest = sorted.flatMap(({ versions }) => versions[0]?.at ?? []);
  return {
    chapters: sorted,
    totalVersions: sorted.reduce((sum, { versions }) => sum + versions.length, 0),
    ...(newest.length > 0 && { lastAt: newest.reduce((a, b) => Math.max(a, b)) }),
    orphanVersions,
  };
}

function newestFirst(a: ChapterSnapshot, b: ChapterSnapshot): number {
  return b.at - a.at || (a.id < b.id ? 1 : -1);
}

/** The versions under each key that has any. */
async function listVersions({ fs, root }: BookFolder): Promise<ChapterSnapshot[][]> {
  const tree = await listSnapshotTree(fs, root);
  const listed = tree
    ? [...tree].map(([key, names]) => parseSnapshotEntries(key, names))
    : await mapSideBySide(await listSnapshotKeys(fs, root), FOLDERS_AT_ONCE, (key) =>
        listChapterSnapshots(fs, root, key),
      );
  return listed.filter((versions) => versions.length > 0);
}
