/** How the outcome of an AI task is told to the author: the same words for the same thing, wherever it happened. */
import { dropPendingArchive } from "../../src/platform/book/ai-output-files.ts";
import type { BookFolder } from "../../src/platform/book/project.ts";
import type { ProjectContext } from "../../src/platform/platform-adapter.ts";
import { keepInRawFile } from "./generation/accepted-text.ts";
import type { GenerationFailure, GenerationSuccess, OneShotResult } from "./generation/generation-types.ts";
import { formatLlmError } from "./llm-errors.ts";

const MAY_BE_INCOMPLETE = "本次生成达到了输出上限，自动续写补全后内容仍可能不完整。可以再执行一次续写接着写。";

export function reportFailure(ctx: ProjectContext, result: Pick<GenerationFailure, "reason" | "error">): void {
  const { notify } = ctx.adapter;
  if (result.reason === "cancelled") notify.info("已取消生成。");
  else if (result.reason === "rejected") notify.info("已放弃本次生成。");
  else notify.error(`生成失败：${result.error ? formatLlmError(result.error) : "未知错误"}`);
}

export function reportGenerateOnlyFailure(ctx: ProjectContext, result: Extract<OneShotResult, { ok: false }>): void {
  reportFailure(ctx, { reason: result.error.kind === "aborted" ? "cancelled" : "failed", error: result.error });
}

/** For a reply that says just that. */
export function reportNothingToChange(ctx: ProjectContext, label: string): void {
  ctx.adapter.notify.info(`「${label}」：AI 认为现有内容无需修改，已保持不变。`);
}

/** Says so when an accepted text may end in the middle of a sentence. */
export function reportTruncated(
  ctx: ProjectContext,
  result: Pick<GenerationSuccess, "truncated"> & Partial<GenerationSuccess>,
): void {
  if (!result.truncated) return;
  ctx.adapter.notify.warn(
    result.autoContinueExhausted
      ? `本次生成达到了输出上限，自动续写已跑满 ${result.autoContinueRounds ?? 0} 轮仍未写完（正文可能断在半句）。可以把设置里的「自动续写最大轮数」调高，或再执行一次「续写本章」接着写。`
      : MAY_BE_INCOMPLETE,
  );
}

export function reportAdoptedTruncated(ctx: ProjectContext, truncated: boolean): void {
  reportTruncated(ctx, { truncated });
}

/** Names the changes of a reply that found nothing to change. It is paid for, so the author gets it as a file. */
export async function reportUnmatched(
  ctx: ProjectContext,
  project: BookFolder,
  prefix: string,
  reply: string,
  names: readonly string[],
  label?: string,
): Promise<void> {
  const all = [...new Set(names)];
  if (all.length === 0) return;
  const message = (path: string) =>
    `有 ${all.length} 处改动没对上现有条目：${all.join("、")}。原始输出已存为 ${path}。`;
  await rejectToRawFile(ctx, project, prefix, reply, message, label);
}

/**
 * Keeps a reply that was of no use as a file of its own, and tells the author where. The pending copy of `label`, if the
 * text has one, goes then.
 */
export async function rejectToRawFile(
  ctx: ProjectContext,
  project: BookFolder,
  prefix: string,
  text: string,
  messageFor: (path: string) => string,
  label?: string,
): Promise<void> {
  const path = await keepInRawFile(ctx, project, prefix, text, label);
  if (label !== undefined) await dropPendingArchive(ctx, label);
  ctx.adapter.notify.warn(messageFor(path));
}

/** For a reply that leaves a text as it is, since the author has kept all of that: he has paid for what it says. */
export async function keepUnusedReply(
  ctx: ProjectContext,
  project: BookFolder,
  prefix: string,
  reply: string,
  name: string,
): Promise<void> {
  const message = (path: string) => `${name}保持不变；AI 写的原样保存到 ${path}，可核对后手动粘贴。`;
  await rejectToRawFile(ctx, project, prefix, reply, message);
}
