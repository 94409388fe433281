/** Writes and reviews the first chapter of the book: the last proof of a premise before the second one is written. */

import type { Project } from "../../../../src/platform/book/project.ts";
import { loadProjectCached } from "../../../../src/platform/book/project-loader.ts";
import type { BatchController } from "../../../ai/batch/batch-controller.ts";
import { generateChapter } from "../../../chapters/write-chapter.ts";
import { diagnoseChapter } from "../../../checks/chapter-review/review-run.ts";
import { hasRealContent } from "../../../project/bible/new-book-documents.ts";
import { isPremiseFilled } from "../../../project/bible/premise.ts";
import { hasSynopsisMainline, parseSynopsis } from "../../../project/bible/storyline.ts";
import { isPlaceholderOutline } from "../../../project/outline/outline-model.ts";
import { type RankscanWork, runLocked } from "../rankscan-work.ts";
import { isOwnBookOpen } from "./hand-off.ts";
import { FIRST_CHAPTER, judgeTrial, trialGateMode } from "./trial-verdict.ts";

interface Gap {
  isThere(project: Project): boolean;
  error: string;
  warning: string;
}

/** What a first chapter is written from. */
const GAPS: readonly Gap[] = [
  {
    isThere: ({ premise }) => !isPremiseFilled(premise),
    error: "先把创作要求写入编辑器并保存 premise.md，再试写第 1 章。",
    warning: "创作要求还没保存，第 1 章会缺少事实源。",
  },
  {
    isThere: ({ characters }) => !hasRealContent(characters),
    error: "人物设定还是空的：先生成人物，再试写第 1 章。",
    warning: "人物设定为空，正文缺少人物事实源。",
  },
  {
    isThere: ({ synopsis }) => !hasSynopsisMainline(parseSynopsis(synopsis)),
    error: "故事主线还是空的：先生成故事主线，再试写第 1 章。",
    warning: "故事主线为空，第 1 章没有章节目标。",
  },
  {
    isThere: ({ outline }) => isPlaceholderOutline(outline),
    error: "大纲里还没有章节：先生成或手写大纲，再试写第 1 章。",
    warning: "大纲还没有章节，无法定位第 1 章。",
  },
];

export async function runTrialChapter(work: RankscanWork, batch: BatchController | undefined): Promise<void> {
  const { ctx, panel, root } = work;
  const { notify } = ctx.adapter;
  if (root === undefined || !batch) {
    panel.setStitchError("还没有书：先点「就开这本书」，第 1 章试写在开书后进行（它要读人物/主线/大纲）。");
    notify.warn("选题台不能试写第 1 章：开书后再试。");
    return;
  }
  if (!(await isOwnBookOpen(work))) return;
  const project = await loadProjectCached(ctx);
  if (!project) {
    panel.setStitchError("请先打开小说项目。");
    return;
  }
  const gap = GAPS.find(({ isThere }) => isThere(project));
  if (gap) {
    panel.setStitchError(gap.error);
    notify.warn(gap.warning);
    return;
  }

  let chapter: number | undefined;
  let isRefused = false;
  // Not a step of this panel, which would end it by closing: a chapter has a card of its own to be cancelled by.
  await runLocked(
    {},
    async () => {
      chapter = await generateChapter(ctx, batch, { chapterIndex: FIRST_CHAPTER });
    },
    (message) => {
      isRefused = true;
      panel.setStitchError(message);
    },
  );
  if (isRefused) return;
  if (chapter === undefined) {
    const gate = "第 1 章未写入（可能取消或生成失败）；可以先改创作要求/结构，再试。";
    panel.setTrialResult({ ok: false, chapter: FIRST_CHAPTER, high: 0, gate, gateMode: "warn" });
    panel.setStitchNotice("第 1 章未写入（可能取消或生成失败）；可以改完创作要求/大纲后再试。");
    return;
  }
  const isReviewed = await diagnoseChapter(ctx, () => batch.isRunning(), "full", { chapterIndex: chapter });
  const reviewed = isReviewed && ctx.projectRoot === root ? await loadProjectCached(ctx) : undefined;
  const result = judgeTrial(reviewed, chapter, trialGateMode(ctx));
  panel.setTrialResult(result);
  panel.setStitchNotice(`第 1 章已写入。${result.gate}`);
  notify.info(`第 1 章试写完成：${result.gate}`);
}
