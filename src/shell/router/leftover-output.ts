/**
 * A model's text that was never confirmed is kept beside the book, or by itself where there was none yet. When a book is
 * opened or the program starts, the author may take each of these texts along or let it go.
 */
import { isTaskLockHeld } from "../../../core/ai/task-lock.ts";
import { type PendingArchive, pendingArchivesIn } from "../../platform/book/ai-output-files.ts";
import { isTaskElsewhere } from "../../platform/book/open-here.ts";
import type { FileStore } from "../../platform/file-store.ts";
import type { ProjectContext } from "../../platform/platform-adapter.ts";
import { META_DIR } from "../../platform/project-layout.ts";
import { joinPath } from "../../platform/store-paths.ts";

const COPY = "复制全文并删除存档";
const DELETE = "删除存档";
/** Marks what streamed in, as against what the author was shown. */
const UNFINISHED = "（未写完）";

export async function reviewPendingDiffs(ctx: ProjectContext): Promise<void> {
  const { fs, interaction, notify } = ctx.adapter;
  // A task at work has copies of its own, here or in another window: what streams in or is shown right now is no leftover.
  if (isTaskLockHeld() || (await isTaskElsewhere())) return;
  /** The clipboard holds one thing: every text taken along in this round joins those before it. */
  let copied = "";
  for (const { path, label } of await leftoversOf(ctx)) {
    const answer = await interaction.confirm(
      `「${label}」有一份未落盘的 AI 生成（上次确认中途退出，或主动放弃后留档），原稿未受影响。`,
      [COPY, DELETE],
    );
    if (!answer) return;
    if (answer === COPY) {
      try {
        const text = await fs.readFile(path);
        const all = copied.includes(text) ? copied : [copied, text].filter(Boolean).join("\n\n");
        await interaction.copyText(all);
        copied = all;
      } catch {
        notify.error("存档读取失败，已保留。");
        continue;
      }
      notify.info(`「${label}」的生成内容已复制到剪贴板。`);
    }
    // While he thought, another window may have begun a task that keeps its text under this name.
    if (await isTaskElsewhere()) return;
    await discard(fs, path);
  }
}

async function leftoversOf({
  adapter: { fs },
  projectRoot,
}: ProjectContext): Promise<{ path: string; label: string }[]> {
  const folders = [META_DIR, ...(projectRoot === undefined ? [] : [projectRoot])];
  const leftovers = folders.map(async (folder) => {
    const archives = await withoutDoubles(fs, folder, await pendingArchivesIn(fs, folder));
    return archives.map(({ name, label }) => ({ path: joinPath(folder, name), label: titleOf(label) }));
  });
  return (await Promise.all(leftovers)).flat();
}

/** One that can't be deleted now is offered again the next time. */
async function discard(fs: FileStore, path: string): Promise<void> {
  await fs.delete(path).catch((error: unknown) => console.warn("[shell] leftover output not deleted", error));
}

/**
 * A page that dies while its author compares leaves the text twice: as it streamed in, and as it was shown. He is asked
 * about it once.
 */
async function withoutDoubles(
  fs: FileStore,
  root: string,
  archives: readonly PendingArchive[],
): Promise<PendingArchive[]> {
  const read = ({ name }: PendingArchive) => fs.readFile(joinPath(root, name)).catch(() => "");
  const isUnfinished = ({ label }: PendingArchive) => titleOf(label).includes(UNFINISHED);
  const shown = await Promise.all(archives.filter((archive) => !isUnfinished(archive)).map(read));
  const doubles: PendingArchive[] = [];
  for (const archive of shown.length > 0 ? archives.filter(isUnfinished) : []) {
    const text = (await read(archive)).trim();
    if (text && shown.some((other) => other.includes(text))) doubles.push(archive);
  }
  for (const { name } of doubles) await discard(fs, joinPath(root, name));
  return archives.filter((archive) => !doubles.includes(archive));
}

/** What streams in is kept under a name of the program's own. */
function titleOf(slot: string): string {
  return slot.replace(/^chapter-(\d+)/, `第$1章${UNFINISHED}`).replace(/^continue-(\d+)/, `第$1章续写${UNFINISHED}`);
}
