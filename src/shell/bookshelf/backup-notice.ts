/** Says, once a day, that the book being opened has had no backup for too long. */
import type { ProjectContext } from "../../platform/platform-adapter.ts";
import { backupReminderText, findBackupReminder, markBackupNoticeToday } from "./backup-record.ts";
import { isSampleProject, readBookEntry } from "./known-books.ts";

export async function nudgeBackupOnce(ctx: ProjectContext, root: string): Promise<void> {
  const { fs, kv, notify } = ctx.adapter;
  try {
    if (isSampleProject(kv, root)) return;
    const book = await readBookEntry(fs, root);
    const reminder = await findBackupReminder(fs, kv, [book]);
    if (reminder && (await markBackupNoticeToday(kv, root))) notify.info(backupReminderText(reminder, book.title));
  } catch (error) {
    console.warn("[backup] reminder skipped", error);
  }
}
