/** Which chapters a review reads: the one that was asked for, or those that the author picks from what changed. */
import type { Project } from "../../../src/platform/book/project.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { type ChapterReference, findOwnFile } from "../../chapters/chapter-reference.ts";
import { areAllSaved, chapterLabel, type UnsavedChapters } from "../../chapters/pick-chapter.ts";
import { writtenOutlineChapters } from "../../chapters/written-chapters.ts";
import { isChapterId } from "../../project/outline/chapter-id.ts";
import { type OutlineChapter, outlineChapters } from "../../project/outline/outline-model.ts";
import {
  REVIEW_MODE_LABELS,
  type ReviewMode,
  reviewFingerprintHash,
  reviewFingerprintKey,
} from "../../project/review/review-cadence.ts";

/** Nothing when there is none to read; the author knows why. */
export async function chooseReviewChapters(
  ctx: ProjectContext,
  project: Project,
  mode: ReviewMode,
  reference: ChapterReference | undefined,
  unsavedChapters: UnsavedChapters = () => [],
): Promise<OutlineChapter[] | undefined> {
  if (!reference) return pickChapters(ctx, project, mode, unsavedChapters);
  const { notify } = ctx.adapter;
  const wanted = outlineChapters(project.outline).find((chapter) =>
    isChapterId(reference.id) ? chapter.id === reference.id : chapter.index === reference.index,
  );
  if (!wanted) {
    notify.warn("找不到该章节（可能已被删除或合并），请刷新工作台后重试。");
    return undefined;
  }
  if ((await findOwnFile(project, wanted, { fresh: true }))?.content.trim()) return [wanted];
  const isBegun = (await writtenOutlineChapters(project)).length > 0;
  notify.warn(isBegun ? `第${wanted.index}章还没有正文，先写正文再体检。` : NOTHING_WRITTEN);
  return undefined;
}

const NOTHING_WRITTEN = "还没有任何已写正文的章节，请先生成正文再做体检。";

async function pickChapters(
  ctx: ProjectContext,
  project: Project,
  mode: ReviewMode,
  unsavedChapters: UnsavedChapters,
): Promise<OutlineChapter[] | undefined> {
  const { notify, interaction } = ctx.adapter;
  const label = REVIEW_MODE_LABELS[mode];
  const written = await writtenOutlineChapters(project);
  if (written.length === 0) {
    notify.warn(NOTHING_WRITTEN);
    return undefined;
  }
  const known = project.meta.reviewFingerprints ?? {};
  const texts = new Map(written.map(({ index, text }) => [index, text]));
  const typedIn = new Set(unsavedChapters(project));
  const changed = written.filter(({ index, text }) => {
    const hash = reviewFingerprintHash(mode, text, texts.get(index - 1) ?? "");
    return typedIn.has(index) || known[reviewFingerprintKey(mode, index)] !== hash;
  });
  if (changed.length === 0) {
    notify.info(`选中的章内容都没变，${label}无需重检（要强制重跑请从章页发起单章体检）。`);
    return undefined;
  }

  const unchanged = written.length - changed.length;
  const all =
    unchanged > 0
      ? `全部已写章（仅重检内容有变化的 ${changed.length} 章，其余 ${unchanged} 章跳过）`
      : `全部已写章（${written.length} 章）`;
  const forced = unchanged > 0 ? [`全部已写章（强制重检 ${written.length} 章）`] : [];
  const items = written.map(chapterLabel);
  const picked = await interaction.pickMany([all, ...forced, ...items], `选择要做${label}的章节（可多选）`);
  const isPicked = new Set(picked);
  const chosen = forced.some((item) => isPicked.has(item))
    ? written
    : isPicked.has(all)
      ? changed
      : written.filter((_, at) => isPicked.has(items[at] ?? ""));
  return chosen.length > 0 && areAllSaved(ctx, chosen, [...typedIn]) ? chosen : undefined;
}
