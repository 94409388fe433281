/** Rewrites a chapter by an instruction: the author chooses among versions, and the old text stays in its history. */
import { askChapterIdConflict, type ChapterIdConflict } from "../../../src/platform/book/chapter-store.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import { saveGeneratedChapter } from "../../../src/platform/book/save-chapter.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { INSTRUCTION_MAX } from "../../ai/author-text.ts";
import { refusesBatch } from "../../ai/batch/batch-refusal.ts";
import { showAsSaved } from "../../ai/candidates/changed-panel.ts";
import { runCandidates } from "../../ai/candidates/run-candidates.ts";
import { revisionMaxTokens, withCommandLock, withProject } from "../../ai/command-kit.ts";
import type { CandidatePanelFactory } from "../../ai/host-registry.ts";
import { longestReply } from "../../ai/model-limits.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import { rejectToRawFile, reportAdoptedTruncated } from "../../ai/task-reports.ts";
import { findOutlineChapter, findOwnFile, sanitizeChapterRef } from "../../chapters/chapter-reference.ts";
import { confirmDegenerationGate, isAnswerFor, openForMending } from "../../chapters/degeneration-gate.ts";
import { runChapterLedger } from "../../chapters/ledger/chapter-ledger.ts";
import { forgetNotesDue, keepNotesDue } from "../../chapters/ledger/due-notes.ts";
import { confirmChapterOverwrite } from "../../chapters/overwrite-guard.ts";
import { followOutlineText } from "../../project/restructure/follow-outline-text.ts";
import { rewrittenProse } from "../../text/generated-prose.ts";
import { withFirstIndent, withLayoutOf } from "../../text/paragraph-indent.ts";
import { estimateTokens } from "../../text/token-budget.ts";
import { cutToLength } from "../../text/word-count.ts";
import { promptForPassage } from "../passage-canon.ts";
import { buildRevisionPrompt } from "./revision-prompt.ts";

const WRITE_ANYWAY = "仍要写入";

export async function reviseChapter(
  ctx: ProjectContext,
  openCandidates: CandidatePanelFactory,
  isBatchRunning: () => boolean,
  index: number,
  instruction: string,
  id?: string,
  refused?: () => void,
): Promise<void> {
  if (refusesBatch(ctx, isBatchRunning, "修改章节")) return;
  await withProject(ctx, async (project) => {
    const wanted = cutToLength(instruction.trim(), INSTRUCTION_MAX);
    if (!wanted) ctx.adapter.notify.warn("请先填写修改要求。");
    else {
      const revise = () => runChapterRevision(ctx, openCandidates, project, { id, index }, wanted);
      await withCommandLock(ctx, revise, refused);
    }
  });
}

/** Tells whether the chapter was rewritten. Takes no lock: the caller holds it. */
export async function runChapterRevision(
  ctx: ProjectContext,
  openCandidates: CandidatePanelFactory,
  project: Project,
  reference: { id?: string | undefined; index: number },
  instruction: string,
): Promise<boolean> {
  const { notify } = ctx.adapter;
  if (!(await followOutlineText(ctx, project))) return false;
  // A text is written: where there is an id, the number must not lead to another chapter.
  const { id, index: number } = sanitizeChapterRef(reference.id, reference.index) ?? {};
  const chapter = findOutlineChapter(project, id ? { id } : { index: number });
  if (!chapter) {
    notify.warn("大纲里找不到这一章（可能已被删除或合并），请刷新工作台后重试。");
    return false;
  }
  const { index, title } = chapter;
  const text = (await findOwnFile(project, chapter, { fresh: true }))?.content ?? "";
  if (!text.trim()) {
    notify.warn(`第${index}章还没有正文，请先生成本章。`);
    return false;
  }

  if (estimateTokens(text) > longestReply(getSettings(ctx))) {
    notify.warn(`第${index}章太长，AI 一次写不完整章，正文没有改动。请在正文里选中要改的段落，一段段改写。`);
    return false;
  }

  const label = `AI 修改 · 第${index}章 ${title}`;
  let revised: string | undefined;
  const asSaved = (reply: string) => withLayoutOf(text, withFirstIndent(rewrittenProse(reply, text)));
  const chosen = await runCandidates(ctx, showAsSaved(openCandidates, asSaved), {
    ...promptForPassage(ctx, project, { summary: chapter.summary, text }, (persona, settingCards) =>
      buildRevisionPrompt({ kind: "chapter", persona, settingCards, chapter, currentText: text, instruction }),
    ),
    label,
    category: "AI 修改",
    original: text,
    maxTokens: revisionMaxTokens(text),
    save: async ({ text: next, truncated }) => {
      const keepAside = async () => {
        const message = (path: string) =>
          `已放弃写入，第${index}章保持不变；修改稿原样保存到 ${path}，可核对后手动粘贴。`;
        await rejectToRawFile(ctx, project, "revise-chapter", next, message);
        return "aside" as const;
      };
      if (truncated && !(await confirmTruncated(ctx, index))) return keepAside();
      if (!(await confirmChapterOverwrite(ctx, project, chapter, text))) {
        notify.info("已放弃本次修改，你的改动保持不变。");
        return false;
      }
      if (!(await confirmDegenerationGate(ctx, index, next, text))) {
        // In the editor it would take the whole chapter's place as soon as he has saved it.
        if (isAnswerFor(text, next)) return keepAside();
        const draft = { id: chapter.id ?? "", index, current: next, baseline: text };
        const otherwise = "已按退化检查暂停写入。修改稿仍在存档中，可先改掉硬伤再写入。";
        return (await openForMending(ctx, draft, otherwise)) && "aside";
      }
      const onIdConflict = (conflict: ChapterIdConflict) => askChapterIdConflict(ctx, conflict);
      const ownId = chapter.id ? { id: chapter.id } : {};
      await keepNotesDue(project, chapter, text);
      await saveGeneratedChapter(project, index, title, next, { ...ownId, onIdConflict });
      revised = next;
      return true;
    },
  });
  if (!chosen || revised === undefined) return false;
  const prose = revised;
  const isBooked = await ctx.adapter.interaction.withProgress({ title: `正在给第${index}章记账…` }, () =>
    runChapterLedger(ctx, project, chapter, prose),
  );
  if (isBooked) await forgetNotesDue(project, chapter);
  notifyProjectChanged();
  notify.info(`第${index}章已按你的要求修改。`);
  reportAdoptedTruncated(ctx, chosen.truncated);
  return true;
}

async function confirmTruncated(ctx: ProjectContext, index: number): Promise<boolean> {
  const question = `第${index}章的修改稿达到输出上限，自动续写补全后仍可能不完整。继续写入会覆盖现有正文。`;
  const options = { level: "warn", modal: true } as const;
  return (await ctx.adapter.interaction.confirm(question, [WRITE_ANYWAY, "放弃"], options)) === WRITE_ANYWAY;
}
