/** Has a chapter written, and looks after what a new chapter is due: reviews and reminders. */
import { withCommandLock } from "../../ai/command-lock.ts";
import { clearInspirationHint } from "../../chapters/pending-inspiration.ts";
import { unsavedChaptersOf } from "../writing/drafts.ts";
import type { CommandArgs, CommandHost } from "./command-table.ts";

export async function writeChapter({ ctx, batch }: CommandHost, args: CommandArgs): Promise<void> {
  const root = ctx.projectRoot;
  const chapter = await withCommandLock(
    ctx,
    async () => {
      const { generateChapter } = await import("../../chapters/write-chapter.ts");
      // Only now is it sure that the chapter takes the ideas that waited for it: they came with the command.
      if (root) clearInspirationHint(root);
      return generateChapter(ctx, batch, args, unsavedChaptersOf(ctx));
    },
    args.refused,
  );
  if (chapter === undefined) return;
  // Each takes the lock itself, or asks the author. He may have opened another book by then, which it doesn't concern.
  const followUps = [
    async () => (await import("../../chapters/auto-review.ts")).autoReviewAfterChapter(ctx, batch, chapter),
    async () => {
      const { autoDriftCheckAfterChapter } = await import("../../checks/reports/drift-check.ts");
      // Nobody waits for this reply: the page's buttons rest until the command is answered, and the author mostly goes on with
      // the next chapter.
      void autoDriftCheckAfterChapter(ctx, chapter);
    },
    async () => (await import("../../planning/canon/canon-reminders.ts")).remindCanonSyncIfStale(ctx, chapter),
    async () => (await import("../../planning/canon/canon-reminders.ts")).remindCanonPatchesIfBacklogged(ctx),
  ];
  for (const followUp of followUps) {
    if (ctx.projectRoot !== root) return;
    await followUp();
  }
}
