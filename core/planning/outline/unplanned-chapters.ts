/**
 * Imported chapters stand in the outline by their titles alone. A plan made over them now is paid for, and tells another story
 * than they do; a whole new outline gives its titles to their texts as well.
 */
import { writtenChapterIndexes } from "../../../src/platform/book/chapter-store.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import type { OutlineChapter } from "../../project/outline/outline-model.ts";

const WRITE_ON = "想接着往后写，不用重排：在大纲页点「新增卷」，再用新卷「⋯」里的「续排后续章节…」。";

/** What becomes of them, by what he has asked for. */
const TASKS = {
  outline: {
    effect: `重新规划会按另编的情节给它们换章名、配梗概，规划里排不下的章会离开目录（正文文件还在）。${WRITE_ON}`,
    goOn: "仍要重新规划",
  },
  volume: {
    effect: `重生成后，它们都留在本卷，正文不变，新排的章接在后面；AI 给它们配的梗概是另编的，未必和正文相符。${WRITE_ON}`,
    goOn: "仍要重生成",
  },
  revision: {
    effect: "修改后，除了你要去掉的，它们都留在本卷，正文不变；AI 给它们配的梗概是另编的，未必和正文相符。",
    goOn: "仍要修改",
  },
} as const;

/** False when the author would rather leave them as they are. Asked before anything is paid for. */
export async function mayPlanOverTexts(
  ctx: ProjectContext,
  project: Project,
  chapters: readonly OutlineChapter[],
  task: keyof typeof TASKS,
): Promise<boolean> {
  const written = await writtenChapterIndexes(project, { strict: true });
  const unplanned = chapters.filter(
    ({ index, summary, purpose = "" }) => written.has(index) && !summary.trim() && !purpose.trim(),
  );
  if (unplanned.length === 0) return true;
  const { effect, goOn } = TASKS[task];
  const answer = await ctx.adapter.interaction.confirm(
    `这里有 ${unplanned.length} 章是写好了带进来的，大纲里只有章名。${effect}`,
    ["保持原样", goOn],
    { level: "warn", modal: true },
  );
  return answer === goOn;
}
