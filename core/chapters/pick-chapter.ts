/** Which chapter of the outline a command is about: the one that the workbench names, else the author's choice. */
import type { Project } from "../../src/platform/book/project.ts";
import type { ProjectContext } from "../../src/platform/platform-adapter.ts";
import { isChapterId } from "../project/outline/chapter-id.ts";
import { type OutlineChapter, outlineChapters } from "../project/outline/outline-model.ts";
import { collapseBlanks } from "../text/one-line.ts";
import { saveForModel } from "../text/unsaved-places.ts";
import { cutToLength } from "../text/word-count.ts";

export interface ChapterArgs {
  chapterId?: string | undefined;
  chapterIndex?: number | undefined;
}

/**
 * Numbers of the chapters whose latest text is in no file yet. The workbench's page looks at the chapter that it names itself;
 * whoever lets the author choose one afterwards asks here.
 */
export type UnsavedChapters = (project: Project) => readonly number[];

/** False when a model would read an old text of one of `chapters`; the author knows what to do. */
export function areAllSaved(
  { adapter }: ProjectContext,
  chapters: readonly Pick<OutlineChapter, "index">[],
  unsaved: readonly number[],
): boolean {
  const old = chapters.flatMap(({ index }) => (unsaved.includes(index) ? index : []));
  if (old.length > 0) adapter.notify.warn(saveForModel(...old));
  return old.length === 0;
}

const SUMMARY_LENGTH = 40;

/** A question for the author, with a chapter behind each answer. */
export interface ChapterMenu {
  title: string;
  choices: { chapter: OutlineChapter; label: string }[];
}

export function chapterLabel({ index, title, summary }: OutlineChapter): string {
  return `第${index}章 ${title}（${cutToLength(collapseBlanks(summary), SUMMARY_LENGTH)}）`;
}

/** Undefined when there is none, which the author has been told, or when he chose none. */
export async function pickOutlineChapter(
  ctx: ProjectContext,
  project: Project,
  { chapterId, chapterIndex }: ChapterArgs,
  menuOf: (chapters: readonly OutlineChapter[]) => ChapterMenu | Promise<ChapterMenu>,
): Promise<OutlineChapter | undefined> {
  const { notify, interaction } = ctx.adapter;
  const chapters = outlineChapters(project.outline);
  const orWarn = (chapter: OutlineChapter | undefined, message: string) => {
    if (!chapter) notify.warn(message);
    return chapter;
  };
  if (chapters.length === 0) return orWarn(undefined, "大纲里还没有章节，请先生成或手写大纲。");
  // An id decides alone: whatever stands at the number now may be another chapter.
  if (isChapterId(chapterId)) {
    const chapter = chapters.find(({ id }) => id === chapterId);
    return orWarn(chapter, "找不到该章节（可能已被删除或合并），请刷新工作台后重试。");
  }
  if (chapterIndex !== undefined && Number.isFinite(chapterIndex) && chapterIndex > 0) {
    const chapter = chapters.find(({ index }) => index === chapterIndex);
    return orWarn(chapter, `大纲里找不到第${chapterIndex}章，请刷新工作台后重试。`);
  }
  const { title, choices } = await menuOf(chapters);
  const labels = choices.map(({ label }) => label);
  const picked = await interaction.pick(labels, title);
  return choices.find(({ label }) => label === picked)?.chapter;
}
