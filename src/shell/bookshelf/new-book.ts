/** The questions that lead to a new book: a genre template to start from, and the settings of a series to bring along. */
import type { GenreTemplate } from "../../../core/project/bible/genre-template.ts";
import { importSeriesTemplate, listSeriesTemplates } from "../../../core/project/notes/series-template-file.ts";
import { createProjectFiles } from "../../platform/book/book-creation.ts";
import { refuseWhileTaskRuns } from "../../platform/book/busy-book.ts";
import { genreTemplatePickItems, listGenreTemplates } from "../../platform/book/genre-templates.ts";
import { isFileMissing } from "../../platform/book/text-files.ts";
import type { ProjectContext } from "../../platform/platform-adapter.ts";
import { PROJECT_META_FILE } from "../../platform/project-layout.ts";
import { joinPath } from "../../platform/store-paths.ts";

/** Creates the book and makes it the open one; false when nothing was created. A failed write passes to the caller. */
export async function createNewProject(ctx: ProjectContext, root: string, title: string): Promise<boolean> {
  const { fs, notify } = ctx.adapter;
  const bookTitle = title.trim();
  if (refuseWhileTaskRuns(ctx)) return false;
  if (!(await isFileMissing(fs, joinPath(root, PROJECT_META_FILE)))) {
    notify.warn("该文件夹已是小说项目（存在 novel.json），为避免覆盖已有内容，未创建新项目。");
    return false;
  }
  if (!bookTitle) return false;
  const genre = await pickGenreTemplate(ctx);
  const origin = genre && (await pickSeriesTemplate(ctx));
  if (!origin) {
    notify.warn(`选模板时被打断了，《${bookTitle}》还没有创建，请再新建一次。`);
    return false;
  }
  const { template } = genre;
  const { series } = origin;
  // The questions may have stood open for long, and a task may have begun meanwhile.
  if (refuseWhileTaskRuns(ctx)) return false;

  await createProjectFiles(fs, root, bookTitle, template);
  ctx.projectRoot = root;
  const seriesNote = series ? await bringSeriesSettings(ctx, root, series) : "";
  const created = template
    ? `项目已按题材模板《${template.name}》创建：创作要求与世界观已预填，请检查修订；也可以点编辑器里的「AI 帮写」重新起草。`
    : "项目已创建。请先填写创作要求（手写或点编辑器里的「AI 帮写」），再按「世界观 → 人物 → 故事主线 → 大纲」生成。";
  notify.info(created + seriesNote);
  return true;
}

const BLANK = "从空白开始（设定留空，自己填）";
const NO_SERIES = "不带入系列设定";

/** An author who backs out wants a blank book. Nothing when something else closed the question; likewise below. */
async function pickGenreTemplate(ctx: ProjectContext): Promise<{ template?: GenreTemplate | undefined } | undefined> {
  const items = genreTemplatePickItems(await listGenreTemplates(ctx));
  if (items.length === 0) return {};
  const label = await ctx.adapter.interaction.pick(
    [BLANK, ...items.map((item) => item.label)],
    "选择题材模板（可稍后改；模板只负责预填，平台进书后在创作要求里选）",
    { dismissal: BLANK },
  );
  return label === undefined ? undefined : { template: items.find((item) => item.label === label)?.template };
}

async function pickSeriesTemplate(ctx: ProjectContext): Promise<{ series?: string | undefined } | undefined> {
  const names = (await listSeriesTemplates(ctx.adapter.fs)).map(({ name }) => name);
  if (names.length === 0) return {};
  const choice = await ctx.adapter.interaction.pick(
    [NO_SERIES, ...names],
    "从系列模板带入设定？（世界观/人物/实体/时间线/伏笔；单向拷贝，之后各书各改）",
    { dismissal: NO_SERIES },
  );
  return choice === undefined ? undefined : { series: names.find((name) => name === choice) };
}

/** What the closing notice says about it: the new book is there, whatever becomes of this. */
async function bringSeriesSettings(ctx: ProjectContext, root: string, name: string): Promise<string> {
  try {
    const { length } = await importSeriesTemplate(ctx, root, name);
    if (length === 0) return ` 系列模板《${name}》里没有可带入的设定。`;
    return ` 系列模板《${name}》已带入 ${length} 份设定（单向拷贝，之后各书各改）。`;
  } catch {
    return " 系列模板读不出来，新书先从空白开始。";
  }
}
