/** Keeps scanned lists among the shared materials, one a day for each scope, and reads the last ones for comparison. */

import { isFileMissing, readTextsOrEmpty, writeTextFile } from "../../../src/platform/book/text-files.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import type { FileStore } from "../../../src/platform/file-store.ts";
import { GLOBAL_MATERIALS_DIR } from "../../../src/platform/project-layout.ts";
import { joinPath } from "../../../src/platform/store-paths.ts";
import { formatLlmError } from "../../ai/llm-errors.ts";
import { localDayKey } from "../../text/dates.ts";
import { askToOverwrite } from "../ask-to-overwrite.ts";
import type { RankscanWork } from "../desk/rankscan-work.ts";
import { parseSnapshotScope, snapshotScopeKey } from "./scan-scope.ts";
import { parseSnapshotFileName, renderSnapshotMaterial, type SnapshotDoc, snapshotFileName } from "./snapshot-text.ts";
import { buildSnapshotDigests, buildSnapshotTrend, type SnapshotDigest, type SnapshotTrend } from "./snapshot-trend.ts";

/**
 * Taken over files of every scope, before any is read. If four of the newest six belong to another
 * scope, `buildSnapshotTrend` has only two lists to compare.
 */
const SNAPSHOT_HISTORY_LIMIT = 6;

export interface SnapshotHistory {
  /** Newest first. */
  digests: SnapshotDigest[];
  trend: SnapshotTrend;
}

/**
 * Asks `findPlace` for a name, writes, and only then touches the panel. An empty list, a refused
 * overwrite or an error before the end of the `try` returns early, so the history is not reloaded.
 */
export async function saveHotListSnapshot(work: RankscanWork): Promise<void> {
  const { ctx, panel, scanScope } = work;
  const { fs, notify } = ctx.adapter;
  if (panel.entries.length === 0) {
    notify.warn("还没有榜单清单，先扫一次热榜再存档。");
    return;
  }
  const date = localDayKey(Date.now());
  // Rendered before a place is sought, because `findPlace` reads the scope back out of this text.
  const text = renderSnapshotMaterial(date, panel.scanOverview, panel.entries, scanScope);
  try {
    const { name, isTaken } = await findPlace(fs, date, text);
    if (isTaken && !(await askToOverwrite(ctx, name))) {
      notify.info("已取消覆盖，原快照未改动。");
      return;
    }
    // A free name that isn't the day's first means number 1 is already taken.
    if (!isTaken && name !== snapshotFileName(date)) {
      notify.info(`同一天已有一份别的口径的榜单快照；本次另存为「${name}」，两份都保留。`);
    }
    await writeTextFile(fs, joinPath(GLOBAL_MATERIALS_DIR, name), text);
    panel.markSnapshotSaved();
    notifyProjectChanged();
    notify.info(`榜单快照已存入素材箱（全局）：${name}。`);
  } catch (error) {
    notify.error(`快照存档失败：${formatLlmError(error)}`);
    return;
  }
  // Reads the stored lists again, so the one just written takes part in the digests and the trend.
  await refreshSnapshotHistory(work);
}

/** The day's list of the same scope, or else the first free number. Fails while one of them can't be read. */
async function findPlace(fs: FileStore, date: string, text: string): Promise<{ name: string; isTaken: boolean }> {
  // Both sides pass through the same parser, so they compare in stored form: a bar in a platform
  // name has become ／ in the new text as well.
  const scopeOf = (snapshot: string) => snapshotScopeKey(parseSnapshotScope(snapshot));
  for (const { name } of (await listSnapshots(fs)).filter((file) => file.date === date)) {
    const stored = await fs.readFile(joinPath(GLOBAL_MATERIALS_DIR, name));
    if (scopeOf(stored) === scopeOf(text)) return { name, isTaken: true };
  }
  // Takes the lowest gap: with 1 and 3 stored, the new list becomes number 2.
  let seq = 1;
  while (!(await isFileMissing(fs, joinPath(GLOBAL_MATERIALS_DIR, snapshotFileName(date, seq))))) seq++;
  return { name: snapshotFileName(date, seq), isTaken: false };
}

type SnapshotFile = Pick<SnapshotDoc, "date" | "seq"> & { name: string };

/** Newest first; none when the folder can't be listed. */
async function listSnapshots(fs: FileStore): Promise<SnapshotFile[]> {
  // A folder that can't be listed counts as empty.
  const entries = await fs.readDir(GLOBAL_MATERIALS_DIR).catch(() => []);
  // Dates are YYYY-MM-DD, so comparing them as strings follows the calendar. `seq` is compared as
  // a number, which puts 10 ahead of 2 within a day.
  return entries
    .flatMap(({ name, isDirectory }): SnapshotFile[] => {
      const file = isDirectory ? undefined : parseSnapshotFileName(name);
      return file ? [{ ...file, name }] : [];
    })
    .sort((a, b) => (a.date === b.date ? b.seq - a.seq : a.date < b.date ? 1 : -1));
}

async function refreshSnapshotHistory({ ctx, panel }: RankscanWork): Promise<void> {
  const { digests, trend } = await loadSnapshotHistory(ctx.adapter.fs);
  panel.setSnapshotHistory(digests, trend);
}

/** Never fails: a list that can't be read is left out. */
export async function loadSnapshotHistory(fs: FileStore): Promise<SnapshotHistory> {
  const newest = (await listSnapshots(fs)).slice(0, SNAPSHOT_HISTORY_LIMIT);
  const texts = await readTextsOrEmpty(
    fs,
    newest.map(({ name }) => joinPath(GLOBAL_MATERIALS_DIR, name)),
  );
  // `texts` is matched to `newest` by index. An empty text is dropped without an older list moving
  // up, so fewer than six may remain.
  const docs = newest.flatMap(({ date, seq }, at): SnapshotDoc[] => {
    const text = texts[at];
    return text ? [{ date, seq, text }] : [];
  });
  return { digests: buildSnapshotDigests(docs), trend: buildSnapshotTrend(docs) };
}
