/**
 * A model's text that was never confirmed is kept beside the book. When the book is opened, the author may take each of
 * these texts along or let it go.
 */
import { isTaskLockHeld } from "../../../core/ai/task-lock.ts";
import { listPendingArchives } from "../../platform/book/ai-output-files.ts";
import type { ProjectContext } from "../../platform/platform-adapter.ts";
import { joinPath } from "../../platform/store-paths.ts";

const COPY = "复制全文并删除存档";
const DELETE = "删除存档";

export async function reviewPendingDiffs(ctx: ProjectContext): Promise<void> {
  const { fs, interaction, notify } = ctx.adapter;
  const root = ctx.projectRoot;
  // A task at work has copies of its own: what streams in right now is no leftover.
  if (!root || isTaskLockHeld()) return;
  /** The clipboard holds one thing: every text taken along in this round joins those before it. */
  let copied = "";
  for (const { name, label } of await listPendingArchives(ctx)) {
    const path = joinPath(root, name);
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
    // One that can't be deleted now is offered again the next time.
    await fs.delete(path).catch((error: unknown) => console.warn("[shell] leftover output not deleted", error));
  }
}
