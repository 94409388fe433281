/** Changes the outline by an instruction, volume by volume, and moves the written chapters along with it. */
import { writtenChapterIndexes } from "../../../src/platform/book/chapter-store.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import { docPath } from "../../../src/platform/book/project-docs.ts";
import { clearReviewFingerprints } from "../../../src/platform/book/project-meta.ts";
import { readTextForUpdate } from "../../../src/platform/file-store.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { revisionMaxTokens } from "../../ai/command-kit.ts";
import { warnIfPromptOverBudget } from "../../ai/context/budget-warnings.ts";
import type { GenerationRequest } from "../../ai/generation/generation-types.ts";
import { offerVersions } from "../../ai/generation/offer-versions.ts";
import { streamSlot } from "../../ai/generation/stream-generation.ts";
import { type ModelTier, promptRoom } from "../../ai/model-limits.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import { rejectToRawFile } from "../../ai/task-reports.ts";
import { estimatePromptTokens } from "../../ai/usage/cost-notice.ts";
import type { Prompt } from "../../craft/prompt.ts";
import { type OutlineCommitHooks, reviewOutlinePlan } from "../../planning/outline/commit-outline.ts";
import { syncOutlineForeshadowFromBeats } from "../../planning/outline/foreshadow-sync.ts";
import { autoOutlineRecheck } from "../../planning/outline/outline-recheck.ts";
import { writtenDigestUpTo } from "../../planning/outline/plan-material.ts";
import { newChapterId } from "../../project/outline/chapter-id.ts";
import type { ChapterList, ListRevision } from "../../project/outline/listed-chapters.ts";
import { readOmissions } from "../../project/outline/omitted-chapters.ts";
import { keepsOpenChapters, unclearListNotice } from "../../project/outline/open-chapters-question.ts";
import { parseOutlineBlocks, serializeOutlineBlocks } from "../../project/outline/outline-blocks.ts";
import { parseOutline } from "../../project/outline/outline-document.ts";
import { volumeKey } from "../../project/outline/outline-merge.ts";
import { isPlaceholderOutline, type Outline, outlineChapters } from "../../project/outline/outline-model.ts";
import { revisedChapters, unclearLists } from "../../project/outline/revised-chapters.ts";
import { type PreparedOutline, prepareApplyOutline } from "../../project/restructure/outline-commit.ts";
import { failureText } from "../../text/failure-text.ts";
import { estimateTokens } from "../../text/token-budget.ts";
import { promptWithinRoom } from "../passage-canon.ts";
import { dropPatchCopy, generatePatch } from "./generate-patch.ts";
import {
  mergeOutlinePatch,
  outlineNamedIn,
  outlineShowing,
  parseOutlinePatch,
  takeUnreadVolumes,
  withNewTitles,
  withUnlistedChapters,
} from "./outline-patch.ts";
import { buildRevisionPrompt, OUTLINE_PATCH_CONTINUATION_HINT } from "./revision-prompt.ts";

interface OutlineRevisionOptions {
  /** Of a request that the program has put together; part of the comparison's title. */
  label?: string;
  temperature?: number;
  tier?: ModelTier;
  /** Right before the accepted outline takes the old one's place. */
  beforeCommit?(): Promise<void>;
  onCommitted?(): Promise<void>;
}

const RAW_NAME = "revise-outline";

/** Takes no lock: the caller holds it. */
export async function runOutlineRevision(
  ctx: ProjectContext,
  project: Project,
  instruction: string,
  options: OutlineRevisionOptions = {},
): Promise<void> {
  const { notify } = ctx.adapter;
  const label = `AI 修改 · ${options.label ?? "大纲"}`;
  const readOutline = () => readTextForUpdate(project.fs, docPath(project, "outline"));
  // By the numbers that the instruction means: after he typed a chapter in, the headings behind it have their old ones.
  const currentText = serializeOutlineBlocks(parseOutlineBlocks(await readOutline()));
  if (isPlaceholderOutline(parseOutline(currentText))) {
    notify.warn("还没有大纲内容，请先生成后再让 AI 修改。");
    return;
  }
  const request = await revisionRequest(ctx, project, currentText, instruction, { ...options, label });
  if (!request) return;

  await offerVersions(
    async () => {
      const reply = await generatePatch(ctx, project, request, {
        rawName: RAW_NAME,
        askMessage: "大纲修改稿达到单次输出上限被截断（大纲较长时一次写不完）。已生成的部分可以保留，要接着写补全吗？",
        declineLabel: "放弃本次修改",
        abortMessage: (path) => `AI 返回的大纲被输出上限截断，为避免丢失章卷未写入；原样保存到 ${path}。`,
        failureMessage: (path, reason) =>
          `接着写未完成（${reason}），为避免丢失章卷未写入；已生成部分原样保存到 ${path}。`,
      });
      if (reply === undefined) return undefined;
      // Such a request forbids much, and speaks of no note of his.
      const wish = options.label ? "" : instruction;
      const answer = { text: reply, copy: streamSlot(request), sent: request.user, wish };
      return preparePatch(ctx, project, answer, await readOutline(), instruction);
    },
    async (plan) => {
      const dropCopy = () => dropPatchCopy(ctx, request);
      const { choice } = await reviewOutlinePlan(ctx, label, plan, commitHooks(ctx, project, plan, options, dropCopy));
      await dropCopy();
      if (choice === "reject") notify.info("已放弃本次修改，旧大纲保持不变。");
      return choice;
    },
  );
}

function commitHooks(
  ctx: ProjectContext,
  project: Project,
  { baselineRaw, finalRaw }: PreparedOutline,
  { beforeCommit, onCommitted }: OutlineRevisionOptions,
  dropCopy: () => Promise<void>,
): OutlineCommitHooks {
  const { notify } = ctx.adapter;
  const outline = parseOutline(finalRaw);
  return {
    ...(beforeCommit && { beforeCommit }),
    afterCommit: async () => {
      // The recheck takes a while: were the program ended in it, the copy would be offered though its text is in the outline.
      await dropCopy();
      // Chapters may have other numbers now.
      await clearReviewFingerprints(project);
      await onCommitted?.().catch((error: unknown) => {
        notify.warn(`回写记录未写入（大纲修改本身已生效）：${failureText(error, "未知错误")}`);
      });
    },
    syncForeshadow: (change) => syncOutlineForeshadowFromBeats(ctx, project, outlineChapters(outline), change),
    doneNotice: () =>
      notify.info(finalRaw === baselineRaw ? "AI 本次未做任何改动，大纲保持不变。" : "大纲已按你的要求修改。"),
    recheck: () => autoOutlineRecheck(ctx, project, outline),
    cancelNotice: () => notify.info("已取消结构影响确认，大纲保持不变。"),
  };
}

/** Nothing when there is no asking for it; the author then knows why. */
async function revisionRequest(
  ctx: ProjectContext,
  project: Project,
  whole: string,
  instruction: string,
  { label, temperature, tier = "cheap" }: OutlineRevisionOptions & { label: string },
): Promise<GenerationRequest | undefined> {
  const settings = getSettings(ctx);
  const maxTokens = revisionMaxTokens(whole);
  const room = promptRoom(settings, tier, maxTokens);
  const fits = ({ system, user }: Prompt, limit = room) => estimatePromptTokens(system, user) <= limit;
  const written = await writtenChapterIndexes(project);
  const writtenDigest = await writtenDigestUpTo({ project, written }, Math.max(0, ...written));
  const build = (limit: number, currentText: string, scopeNote?: string) =>
    promptWithinRoom(settings, project, limit, { summary: instruction, text: currentText }, (persona, settingCards) => {
      const input = { kind: "outline", persona, settingCards, currentText, instruction, scopeNote } as const;
      const told = buildRevisionPrompt({ ...input, writtenDigest });
      // Where room is short, this is the first to go.
      return fits(told, Math.min(limit, room)) ? told : buildRevisionPrompt(input);
    });
  let prompt = estimateTokens(whole) <= room ? build(room, whole) : undefined;
  if (!prompt || !fits(prompt)) {
    const outline = parseOutline(whole);
    const excerpt = outlineNamedIn(instruction, outline) ?? (await pickVolume(ctx, outline));
    if (excerpt === undefined) return undefined;
    // What is no longer whole keeps to the author's budget, if it can.
    prompt = build(
      settings.contextTokenBudget,
      excerpt,
      "全书太长：只给出这次要改的卷，其余各卷只列标题，一律不要输出",
    );
    if (!fits(prompt)) {
      ctx.adapter.notify.warn(
        "这次要改的卷太长，AI 一次读不完，大纲未改动。请在修改要求里少点几卷；单独一卷就太长的，先在大纲里分成几卷。",
      );
      return undefined;
    }
  }
  warnIfPromptOverBudget(ctx, label, prompt.system, prompt.user);
  return {
    ...prompt,
    label,
    category: "AI 修改",
    temperature: temperature ?? settings.temperaturePolish,
    tier,
    baseline: whole,
    merge: (_current, text) => text,
    maxTokens,
    continuationHint: OUTLINE_PATCH_CONTINUATION_HINT,
  };
}

/** For an instruction that says nothing of where. */
async function pickVolume(ctx: ProjectContext, outline: Outline): Promise<string | undefined> {
  const titles = outline.volumes.map(({ title }) => title);
  const picked = await ctx.adapter.interaction.pick(titles, "全书大纲太长，AI 一次改一卷：选要改的卷");
  const volume = outline.volumes.find(({ title }) => title === picked);
  return volume && outlineShowing(new Set([volume]), outline);
}

/**
 * The reply's volumes in the outline as it stands now, not as it was when the model began to write. `copy` names its
 * pending copy, which a reply of no use needs no longer.
 */
async function preparePatch(
  ctx: ProjectContext,
  project: Project,
  answer: { text: string; copy: string; sent: string; wish: string },
  currentText: string,
  instruction: string,
  /** Whether the author keeps what the reply leaves out, once he has been asked. */
  decided?: boolean,
): Promise<PreparedOutline | undefined> {
  const { notify } = ctx.adapter;
  const { text: reply, copy, sent, wish } = answer;
  const present = parseOutline(currentText);
  // Whichever chapter the reply means is known by its id from here on.
  for (const chapter of outlineChapters(present)) chapter.id ??= newChapterId();
  const titles = [...present.volumes, ...outlineChapters(present)].map(({ title }) => title);
  const omissions = readOmissions(reply, titles);
  const written = await writtenChapterIndexes(project, { strict: true });
  const revision = { ...omissions, instruction, written };
  const listed = parseOutlinePatch(omissions.text, currentText, { keepsNumbers: true, mayLackChapters: true });
  const patch = listed && withUnlistedChapters(listed, present, revision);
  const unread = patch ? takeUnreadVolumes(patch, sent) : [];
  if (unread.length > 0) notify.warn(`AI 改写了没给它看的「${unread.join("」「")}」，这部分没有采用。`);
  if (!patch?.volumes.some(({ chapters }) => chapters.length > 0)) {
    const message = (path: string) => `AI 返回的大纲未能解析出章节，未写入；原样保存到 ${path}。`;
    await rejectToRawFile(ctx, project, RAW_NAME, reply, message, copy);
    return undefined;
  }
  const unclear = takeUnclearVolumes(patch, present, revision);
  if (unclear.length > 0 && decided === undefined) {
    const message = (path: string) => unclearListNotice(unclear, path);
    // What is left of the reply still needs its copy.
    await rejectToRawFile(ctx, project, RAW_NAME, reply, message, patch.volumes.length > 0 ? undefined : copy);
  }
  if (patch.volumes.length === 0) return undefined;
  const current = withNewTitles(present, patch);
  const lists = chapterLists(patch, current);
  const keepsOpen = decided ?? (await keepsOpenChapters(ctx, lists, revision));
  for (const [at, chapters] of revisedChapters(lists, revision, { keepsOpen }).entries()) {
    const volume = patch.volumes[at];
    if (volume) volume.chapters = chapters;
  }
  const { outline, skippedEmpty, settleIds } = mergeOutlinePatch(current, patch, { wish, lists });
  if (!outline.title.trim()) outline.title = project.meta.title;
  if (skippedEmpty.length > 0) {
    notify.warn(`AI 输出的「${skippedEmpty.join("」「")}」没有任何章节，已按未改动处理（防止整卷章节被抹空）。`);
  }
  try {
    const plan = await prepareApplyOutline(ctx, project, outline, { settleIds });
    if (plan.baselineRaw === currentText) return plan;
    // It had to wait for another window, which was moving chapters: the ids were settled by an outline that is no more.
    return await preparePatch(ctx, project, answer, plan.baselineRaw, instruction, keepsOpen);
  } catch (error) {
    notify.error(`无法规划大纲联动：${failureText(error, "未知错误")}`);
    await rejectToRawFile(ctx, project, RAW_NAME, reply, (path) => `AI 返回的大纲原样保存到 ${path}。`, copy);
    return undefined;
  }
}

/** Takes the volumes out of a reply of which nobody can tell what they change. */
function takeUnclearVolumes(patch: Outline, present: Outline, revision: ListRevision): string[] {
  const lists = chapterLists(patch, withNewTitles(present, patch));
  const unclear = new Set(unclearLists(lists, revision));
  const isUnclear = (_: unknown, at: number) => unclear.has(lists[at] as ChapterList);
  const titles = patch.volumes.filter(isUnclear).map(({ title }) => title);
  patch.volumes = patch.volumes.filter((volume, at) => !isUnclear(volume, at));
  return titles;
}

/** A volume without chapters says nothing of those that it has. */
function chapterLists(patch: Outline, current: Outline): ChapterList[] {
  return patch.volumes.map(({ title, chapters: now }) => {
    const old = current.volumes.find((volume) => volumeKey(volume.title) === volumeKey(title))?.chapters ?? [];
    return { old: now.length > 0 ? old : [], now };
  });
}
