/** Revises the story line by what its editor said, section by section and volume by volume. */
import type { Project } from "../../../src/platform/book/project.ts";
import { collectPersonaDocs, docPath } from "../../../src/platform/book/project-docs.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import { readTextForUpdate } from "../../../src/platform/file-store.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { revisionMaxTokens } from "../../ai/command-kit.ts";
import { warnIfPromptOverBudget } from "../../ai/context/budget-warnings.ts";
import type { GenerationRequest } from "../../ai/generation/generation-types.ts";
import { offerVersions } from "../../ai/generation/offer-versions.ts";
import { askAboutRest, reviewChanges } from "../../ai/generation/review-changes.ts";
import { streamSlot } from "../../ai/generation/stream-generation.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import { keepUnusedReply, rejectToRawFile, reportUnmatched } from "../../ai/task-reports.ts";
import { deadAfter, deadSection } from "../../planning/outline/written-digest.ts";
import { hasSynopsisMainline, losesSynopsisSection, parseSynopsis } from "../../project/bible/storyline.ts";
import type { ShorterText } from "../../project/canon/kept-rest.ts";
import { type Keeps, keepAll } from "../../project/canon/rest-question.ts";
import { dropPatchCopy, generatePatch } from "./generate-patch.ts";
import { keepUnreadReply } from "./keep-unread-reply.ts";
import { buildRevisionPrompt, SYNOPSIS_PATCH_CONTINUATION_HINT } from "./revision-prompt.ts";
import { mergeSectionPatchDraft, unmatchedChanges } from "./section-revision.ts";

const LABEL = "按评审修订主线";
const RAW_NAME = "revise-synopsis";

/** Takes no lock: the caller holds it. */
export async function reviseStoryline(ctx: ProjectContext, project: Project, instruction: string): Promise<void> {
  const { notify } = ctx.adapter;
  const merge = (current: string, text: string, keepsRest?: Keeps<ShorterText>) =>
    mergeSectionPatchDraft(current, { text, truncated: false }, "synopsis", undefined, keepsRest);
  const refuse = (text: string) => {
    const message = (path: string) => `主线修订稿缺少约定小节，未写入；原样保存到 ${path}，可修改后手动粘贴。`;
    return rejectToRawFile(ctx, project, RAW_NAME, text, message, LABEL);
  };

  const decision = await offerVersions(
    async () => {
      const current = await readTextForUpdate(project.fs, docPath(project, "synopsis"));
      if (!hasSynopsisMainline(parseSynopsis(current))) {
        notify.warn("故事主线内容为空，无法修订。请先生成故事主线。");
        return undefined;
      }
      const request = storylineRequest(ctx, project, current, instruction);
      const reply = await generatePatch(ctx, project, request, {
        rawName: RAW_NAME,
        askMessage:
          "主线修订稿达到单次输出上限被截断（需要改的小节较长时一次写不完）。已生成的部分可以保留，要接着写补全吗？",
        declineLabel: "放弃本次修订",
        abortMessage: (path) => `主线修订稿被输出上限截断，未写入；原样保存到 ${path}，可手工核对后粘贴。`,
        failureMessage: (path, reason) => `接着写未完成（${reason}），未写入；已生成部分原样保存到 ${path}。`,
      });
      if (reply === undefined) return undefined;
      const merged = merge(current, reply);
      if (merged.trim() !== current.trim() && !losesSynopsisSection(current, merged)) {
        // Here, since he may see this version again after another one has failed.
        const keepsRest = (await askAboutRest(ctx, current, (now, keeps) => merge(now, reply, keeps))) ?? keepAll;
        return { original: current, reply, request, keepsRest };
      }
      if (merged.trim() !== current.trim()) await refuse(merged);
      else {
        notify.info("AI 没有返回可识别的改动，故事主线保持不变。可重新评审，或换更具体的修改要求再试。");
        await keepUnreadReply(ctx, project, "synopsis", current, { text: reply, truncated: false });
      }
      await dropPatchCopy(ctx, request);
      return undefined;
    },
    async ({ reply, request, ...version }, isFurther) => {
      const gate = (text: string, before: string) => (losesSynopsisSection(before, text) ? text : undefined);
      const paid = { text: reply, copy: streamSlot(request) };
      const review = {
        kind: "synopsis",
        label: LABEL,
        reply: paid,
        gate,
        showUnchanged: isFurther,
        ...version,
      } as const;
      const answer = await reviewChanges(ctx, project, review, (now, keepsRest) => merge(now, reply, keepsRest));
      await dropPatchCopy(ctx, request);
      return answer;
    },
  );
  if (!decision) return;
  if (typeof decision.choice === "object") await refuse(decision.choice.problem);
  else if (decision.choice === "reject") notify.info("已放弃本次修订，故事主线保持不变。");
  else if (decision.choice === "unused") {
    await keepUnusedReply(ctx, project, RAW_NAME, decision.version.reply, "故事主线");
  } else {
    notifyProjectChanged();
    notify.info(
      "故事主线已按评审意见修订。大纲的卷规划与章节排布取材自主线，主线大改后建议重新生成大纲，或先跑一次「评审大纲」核对既有结构是否仍然成立。",
    );
    const { reply } = decision.version;
    const unmatched = unmatchedChanges(project.rawDocs.synopsis, { text: reply, truncated: false }, "synopsis");
    await reportUnmatched(ctx, project, RAW_NAME, reply, unmatched);
  }
}

function storylineRequest(
  ctx: ProjectContext,
  project: Project,
  currentText: string,
  instruction: string,
): GenerationRequest {
  const persona = collectPersonaDocs(project, { includeStyle: false });
  const writtenDigest = deadSection(deadAfter(project, 0));
  const prompt = buildRevisionPrompt({ kind: "synopsis", persona, currentText, instruction, writtenDigest });
  warnIfPromptOverBudget(ctx, LABEL, prompt.system, prompt.user);
  return {
    ...prompt,
    label: LABEL,
    category: "AI 修改",
    temperature: getSettings(ctx).temperaturePlanning,
    tier: "planning",
    baseline: currentText,
    merge: (_current, text) => text,
    maxTokens: revisionMaxTokens(currentText),
    continuationHint: SYNOPSIS_PATCH_CONTINUATION_HINT,
  };
}
