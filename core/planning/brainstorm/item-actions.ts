/** What the author does with an idea: keeps it for a volume or for the next chapter, or takes it along. */
import type { Project } from "../../../src/platform/book/project.ts";
import { docPath } from "../../../src/platform/book/project-docs.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import { readTextForUpdate } from "../../../src/platform/file-store.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { withCommandLock } from "../../ai/command-lock.ts";
import { setInspirationHint } from "../../chapters/pending-inspiration.ts";
import { parseOutline } from "../../project/outline/outline-document.ts";
import { saveVolumeInspiration } from "../../project/restructure/structure-commands.ts";
import { failureText } from "../../text/failure-text.ts";
import type { BrainstormPanel } from "./brainstorm-protocol.ts";
import type { BrainstormTarget } from "./brainstorm-target.ts";

export async function copyItem(ctx: ProjectContext, panel: BrainstormPanel, index: number): Promise<void> {
  const text = panel.itemAt(index)?.text;
  if (text === undefined) return;
  try {
    await ctx.adapter.interaction.copyText(text);
  } catch (error) {
    panel.releaseButtons();
    ctx.adapter.notify.warn(`复制失败：${failureText(error, "请长按文字手动复制")}`);
  }
}

/** The dialog that starts the next chapter begins with it. */
export function injectIntoNextChapter(
  ctx: ProjectContext,
  { root }: Project,
  panel: BrainstormPanel,
  index: number,
): void {
  const item = panel.itemAt(index);
  if (!item) return;
  setInspirationHint(root, item.text);
  panel.markExported(index, "injected");
  notifyProjectChanged();
  ctx.adapter.notify.info("已挂为下次成章灵感：工作台「生成本章」的灵感弹窗会预填，可改。");
}

/** The idea joins what the author noted for the volume, and may become its chapters at once. */
export async function adoptAsVolumeInspiration(
  ctx: ProjectContext,
  project: Project,
  { volume }: BrainstormTarget,
  panel: BrainstormPanel,
  index: number,
): Promise<void> {
  const { interaction, notify } = ctx.adapter;
  const item = panel.itemAt(index);
  if (!item || !volume) return;
  try {
    const outline = parseOutline(await readTextForUpdate(project.fs, docPath(project, "outline")));
    const noted = outline.volumes[volume.index]?.note?.inspiration?.trim() ?? "";
    const inspiration = [noted, item.text].filter(Boolean).join("\n");
    await saveVolumeInspiration(
      ctx,
      project,
      volume.index,
      { inspiration },
      { title: volume.title, inspiration: noted },
    );
  } catch (error) {
    notify.error(failureText(error, "卷灵感没有写入，请重试。"));
    panel.releaseButtons();
    return;
  }
  panel.markExported(index, "adopted");
  notifyProjectChanged();
  notify.info("卷灵感已写入 outline.md。");

  const expand = "直接展开为本卷章节（重跑该卷章节列表，会先弹 diff 确认）";
  const answer = await interaction.pick([expand, "暂不，稍后到大纲卷卡片手动重生成"], "走向已采纳为卷灵感");
  if (answer !== expand) return;
  try {
    await withCommandLock(ctx, async () => {
      const { regenerateOutlineVolume } = await import("../outline/volume-operations.ts");
      await regenerateOutlineVolume(ctx, { volumeIndex: volume.index, volumeTitle: volume.title });
    });
  } catch (error) {
    notify.error(failureText(error, "本卷章节没有重新生成，请重试。"));
  }
}
