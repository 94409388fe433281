/** Which written chapters a canon sync may read next, and which it has passed over so far. */
import { snapshotKey } from "../../../src/platform/book/chapter-history.ts";
import type { ChapterFile } from "../../../src/platform/book/chapter-store.ts";
import type { ProjectMeta } from "../../../src/platform/book/project-meta.ts";
import { CANON_CHAPTERS_MAX_TOKENS, fitChaptersToBudget } from "./chapter-window.ts";

type SyncProgress = Pick<ProjectMeta, "canonSyncedThrough" | "canonPassedOver">;
type NumberedChapter = Pick<ChapterFile, "id" | "index">;

export interface SyncChoice {
  label: string;
  /** At least one, in reading order. */
  chapters: readonly ChapterFile[];
  chaptersText: string;
  chaptersNote?: string | undefined;
  /** Of chapters that were passed over: what comes after them has been read, and stays so. */
  isMakeUp?: true;
}

const keyOf = ({ id, index }: NumberedChapter) => snapshotKey(id, index);

/** Those of the written chapters that no sync will come to by itself any more. */
export function passedOverChapters<Chapter extends NumberedChapter>(
  { canonSyncedThrough, canonPassedOver }: SyncProgress,
  written: readonly Chapter[],
): Chapter[] {
  const passedOver = new Set(canonPassedOver);
  return written.filter((chapter) => chapter.index <= canonSyncedThrough && passedOver.has(keyOf(chapter)));
}

/** None when every chapter has been read. */
export function syncChoices(progress: SyncProgress, written: readonly ChapterFile[]): SyncChoice[] {
  const choices: SyncChoice[] = [];
  const synced = progress.canonSyncedThrough;
  const latest = written.at(-1)?.index ?? 0;
  if (latest > synced) {
    // Step by step from the oldest on, or the chapters that don't fit would count as read.
    const next = fitChaptersToBudget(
      written.filter(({ index }) => index > synced),
      CANON_CHAPTERS_MAX_TOKENS,
    );
    const last = fitChaptersToBudget(written, CANON_CHAPTERS_MAX_TOKENS, "newestFirst");
    choices.push(
      {
        label:
          next.omitted > 0
            ? `回流第 ${synced + 1}~${next.kept.at(-1)?.index} 章（推荐，其余 ${next.omitted} 章下次接着读）`
            : `回流第 ${synced + 1}~${latest} 章（推荐）`,
        chapters: next.kept,
        chaptersText: next.chaptersText,
        chaptersNote: next.omitted > 0 ? `（正文较多，已截取前 ${next.kept.length} 章）` : undefined,
      },
      {
        label:
          last.omitted > 0
            ? `只读最近 ${last.kept.length} 章（${last.kept[0]?.index}~${latest}）${next.omitted > 0 ? "，更早的先跳过" : ""}`
            : `重新扫描全书（1~${latest}）`,
        chapters: last.kept,
        chaptersText: last.chaptersText,
        chaptersNote: last.omitted > 0 ? `（正文较多，已截取最近 ${last.kept.length} 章）` : undefined,
      },
    );
  }
  const passedOver = passedOverChapters(progress, written);
  if (passedOver.length > 0) {
    const { kept, chaptersText } = fitChaptersToBudget(passedOver, CANON_CHAPTERS_MAX_TOKENS);
    choices.push({
      label: `补读${chapterRange(kept)}（跳过的还有 ${passedOver.length} 章）`,
      chapters: kept,
      chaptersText,
      chaptersNote: "（后面的章节已经读过，现有设定跟到了那里：只补这几章里漏掉的，别把后来的变化改回去。）",
      isMakeUp: true,
    });
  }
  return choices;
}

/** "第 1~11 章". */
export function chapterRange(chapters: readonly NumberedChapter[]): string {
  return `第 ${chapters[0]?.index}~${chapters.at(-1)?.index} 章`;
}

/** How far the story bible has come once it has read the chosen chapters. */
export function progressAfter(
  progress: SyncProgress,
  written: readonly NumberedChapter[],
  { chapters, isMakeUp }: Pick<SyncChoice, "chapters" | "isMakeUp">,
): Required<Pick<SyncProgress, "canonSyncedThrough">> & { canonPassedOver: string[] | undefined } {
  const synced = progress.canonSyncedThrough;
  const through = isMakeUp ? synced : (chapters.at(-1)?.index ?? synced);
  const due = written.filter(({ index }) => index > synced && index <= through);
  const unread = new Set([...(progress.canonPassedOver ?? []), ...due.map(keyOf)]);
  for (const chapter of chapters) unread.delete(keyOf(chapter));
  return { canonSyncedThrough: through, canonPassedOver: unread.size > 0 ? [...unread] : undefined };
}
