/** Keeps the snapshot of the foreshadowing ledger in the book's machine folder. The ledger itself is never written here. */

import type { BookFolder, Project } from "../../../src/platform/book/project.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import { readTextForUpdate, readTextOrEmpty } from "../../../src/platform/file-store.ts";
import { enqueueByKey } from "../../../src/platform/keyed-queue.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { FORESHADOWING_FILE, META_DIR } from "../../../src/platform/project-layout.ts";
import { joinPath } from "../../../src/platform/store-paths.ts";
import { parseForeshadowLedger } from "./foreshadow-ledger.ts";
import {
  buildLedgerSnapshot,
  compareWithSnapshot,
  type LedgerSnapshot,
  type LedgerSnapshotStatus,
  ledgerTextHash,
  parseLedgerSnapshot,
  serializeLedgerSnapshot,
} from "./ledger-tracking.ts";

function ledgerSnapshotPath({ root }: BookFolder): string {
  return joinPath(root, META_DIR, "ledger-tracking.json");
}

export async function readLedgerSnapshot(book: BookFolder): Promise<LedgerSnapshot | null> {
  return parseLedgerSnapshot(await readTextOrEmpty(book.fs, ledgerSnapshotPath(book)));
}

export async function ledgerEditedSinceSnapshot(book: BookFolder, ledgerText: string): Promise<boolean> {
  const snapshot = await readLedgerSnapshot(book);
  return snapshot !== null && snapshot.ledgerHash !== ledgerTextHash(ledgerText);
}

/**
 * Every program part that writes the ledger calls this afterwards, or its own changes would pass for the author's.
 * Null when it failed: a missing snapshot only makes a later notice less exact.
 */
export async function writeLedgerSnapshot(
  book: BookFolder,
  { ledgerText, chapter }: { ledgerText?: string; chapter?: number } = {},
): Promise<LedgerSnapshot | null> {
  const path = ledgerSnapshotPath(book);
  return enqueueByKey(path, async () => {
    const text = ledgerText ?? (await readLedgerText(book));
    const previous = await readLedgerSnapshot(book);
    const snapshot = buildLedgerSnapshot(parseForeshadowLedger(text), {
      ledgerText: text,
      stateRevision: (previous?.stateRevision ?? 0) + 1,
      updatedAt: new Date().toISOString(),
      chapter: chapter ?? previous?.lastCommittedChapter,
    });
    await book.fs.writeFile(path, serializeLedgerSnapshot(snapshot));
    return snapshot;
  }).catch(() => null);
}

/** A ledger that can't be read is not an empty one: its entries would all count as deleted. */
function readLedgerText({ fs, root }: BookFolder): Promise<string> {
  return readTextForUpdate(fs, joinPath(root, FORESHADOWING_FILE));
}

export async function ledgerSnapshotStatus(project: Project): Promise<LedgerSnapshotStatus> {
  const [snapshot, text] = await Promise.all([
    readLedgerSnapshot(project),
    readLedgerText(project).catch(() => project.rawDocs.foreshadowing),
  ]);
  return compareWithSnapshot(snapshot, parseForeshadowLedger(text), text);
}

/** Takes the ledger as it is now for the program's own, on the author's wish. */
export async function rebuildLedgerSnapshot(ctx: ProjectContext, project: Project): Promise<LedgerSnapshotStatus> {
  const snapshot = await writeLedgerSnapshot(project);
  if (snapshot) {
    notifyProjectChanged();
    ctx.adapter.notify.info(
      `台账快照已按当前台账重建：${snapshot.entries.length} 条 · 修订 ${snapshot.stateRevision}。台账内容没有被改动，后续自动回写会按这份快照对齐。`,
    );
  } else {
    ctx.adapter.notify.warn("台账快照重建失败（写盘出错），台账本身没有被改动。");
  }
  return ledgerSnapshotStatus(project);
}
