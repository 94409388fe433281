/** A model takes minutes for a chapter, and the author may write in it meanwhile. */
import type { Project } from "../../src/platform/book/project.ts";
import type { ProjectContext } from "../../src/platform/platform-adapter.ts";
import { findOwnFile } from "./chapter-reference.ts";

const OVERWRITE = "覆盖写入";
export const OVERWRITE_DECLINED = "已放弃写入，你的改动保持不变；本次生成稿仍保留在存档中，下次打开项目可取回或删除。";

/** True when the chapter still holds the text that the new one was made from, or when the author gives his up. */
export async function confirmChapterOverwrite(
  ctx: ProjectContext,
  project: Project,
  chapter: { id?: string; index: number },
  baseline: string,
): Promise<boolean> {
  const current = await findOwnFile(project, chapter, { fresh: true });
  if (!current || current.content === baseline) return true;
  const message = `第${chapter.index}章在你确认期间被改动过。继续写入会覆盖这些改动。`;
  const choices = [OVERWRITE, "放弃"] as const;
  return (await ctx.adapter.interaction.confirm(message, choices, { level: "warn", modal: true })) === OVERWRITE;
}
