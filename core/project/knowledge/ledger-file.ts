/** "knowledge.json". Several tasks add to it, so every change reads the file anew and waits for the one before it. */

import { keepDamagedText } from "../../../src/platform/book/text-files.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import { type FileStore, readTextForUpdate } from "../../../src/platform/file-store.ts";
import { enqueueByKey } from "../../../src/platform/keyed-queue.ts";
import { META_DIR } from "../../../src/platform/project-layout.ts";
import { joinPath } from "../../../src/platform/store-paths.ts";
import { emptyKnowledgeLedger, type KnowledgeLedger, parseKnowledgeLedger, parseKnowledgeNote } from "./ledger.ts";

/** The workbench reads the ledger again after every change of the book, a batch with every chapter: the same text gives the same record. */
let latest: { text: string; ledger: KnowledgeLedger | null } | undefined;

export function knowledgeLedgerPath(root: string): string {
  return joinPath(root, META_DIR, "knowledge.json");
}

/** Null for a ledger that is missing, unreadable or damaged. Don't change the record: it is shared. */
export async function readKnowledgeLedger(
  fs: Pick<FileStore, "readFile">,
  root: string,
): Promise<KnowledgeLedger | null> {
  let text: string;
  try {
    text = await fs.readFile(knowledgeLedgerPath(root));
  } catch {
    return null;
  }
  return ledgerOf(text);
}

function ledgerOf(text: string): KnowledgeLedger | null {
  if (latest?.text !== text) latest = { text, ledger: parseKnowledgeLedger(text) };
  return latest.ledger;
}

/** Registers the chapter with the note that a model wrote about it, in place of an earlier one. */
export async function writeKnowledgeChapter(
  fs: Pick<FileStore, "readFile" | "writeFile">,
  root: string,
  chapter: number,
  note: string,
): Promise<void> {
  // Any other number would make the whole ledger unreadable.
  if (!Number.isSafeInteger(chapter) || chapter < 1) throw new Error(`知情台账没有写入：章号「${chapter}」不对。`);
  await updateKnowledgeLedger(fs, root, ({ v, chapters }) => ({
    v,
    chapters: { ...chapters, [chapter]: parseKnowledgeNote(note) },
  }));
}

/** Changes the ledger. When the file can't be read nothing is written: it may hold the notes of a whole book. */
export function updateKnowledgeLedger(
  fs: Pick<FileStore, "readFile" | "writeFile">,
  root: string,
  change: (ledger: KnowledgeLedger) => KnowledgeLedger,
): Promise<void> {
  const path = knowledgeLedgerPath(root);
  return enqueueByKey(path, async () => {
    const text = await readTextForUpdate(fs, path);
    const ledger = ledgerOf(text);
    // Every chapter in it cost a call to the model.
    if (!ledger && text.trim()) await keepDamagedText(fs, root, "knowledge", text);
    const changed = change(ledger ?? emptyKnowledgeLedger());
    const changedText = JSON.stringify(changed);
    await fs.writeFile(path, changedText);
    latest = { text: changedText, ledger: changed };
    notifyProjectChanged();
  });
}
