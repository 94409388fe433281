/** Gives a book another title, in its record and at the top of its outline. Its folder keeps its name. */
import { parseOutline } from "../../../core/project/outline/outline-document.ts";
import type { Project } from "../../platform/book/project.ts";
import { updateProjectDoc } from "../../platform/book/project-docs.ts";
import { loadProjectAt } from "../../platform/book/project-loader.ts";
import { saveProjectMeta } from "../../platform/book/project-meta.ts";
import { notifyProjectChanged } from "../../platform/change-notification.ts";
import type { ProjectContext } from "../../platform/platform-adapter.ts";
import { askManualTitle } from "./book-title.ts";
import { pickSuggestedTitle } from "./title-suggestions.ts";

const SUGGEST = "AI 推荐（番茄风 · 按当前创作情况起名）";
const MANUAL = "自定义输入";

/** The new title, or nothing when the book keeps its own. */
export async function renameProject(ctx: ProjectContext, root: string): Promise<string | undefined> {
  const { interaction, notify } = ctx.adapter;
  const project = await loadProjectAt(ctx, root);
  const current = project.meta.title;
  const way = await interaction.pick([SUGGEST, MANUAL], `修改书名：《${current}》`);
  if (!way) return undefined;
  const title = await (way === SUGGEST ? pickSuggestedTitle(ctx, project) : askManualTitle(ctx, current));
  if (!title) return undefined;
  if (title === current) {
    notify.info("书名未变化。");
    return undefined;
  }
  await applyProjectTitle(project, title);
  if (root === ctx.projectRoot) notifyProjectChanged();
  notify.info(`书名已改为《${title}》（目录名不变）。`);
  return title;
}

/**
 * The questions may have stood open for hours while a batch went on writing: only the title is touched. The shelf shows the
 * record's, which comes last: after an interruption the author sees the old title there, and can give the new one again.
 */
async function applyProjectTitle(project: Project, title: string): Promise<void> {
  await updateProjectDoc(project, "outline", (outline) => replaceOutlineTitle(outline, title));
  await saveProjectMeta(project, { ...project.meta, title });
}

/** Only the title line that the outline begins with; an outline without one gets none. */
export function replaceOutlineTitle(outline: string, title: string): string {
  if (!parseOutline(outline).title) return outline;
  const lines = outline.split("\n");
  const first = lines.findIndex((line) => line.trim());
  const line = lines[first] ?? "";
  if (!/^#\s/.test(line)) return outline;
  lines[first] = `# ${title}${line.endsWith("\r") ? "\r" : ""}`;
  return lines.join("\n");
}
