/** Replies that are of use only whole and in the form that was asked for: reports, which the program reads again. */
import type { BookFolder } from "../../../src/platform/book/project.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { formatLlmError } from "../llm-errors.ts";
import { rejectToRawFile } from "../task-reports.ts";
import { generateOnlyOneShot } from "./one-shot.ts";

export interface ReplyCheck<Content> {
  /** What the reply holds, or what is wrong with its form. */
  read(reply: string): { content: Content; problem?: undefined } | { content?: undefined; problem: string };
  /** Prefix of the file that keeps a reply of no use. */
  rawName: string;
  /** Says that such a reply was not written; where it is kept comes behind. */
  refusal(reason: string): string;
  failure?: string;
}

/** Undefined when there is none: the author knows why, or has cancelled it himself. */
export async function generateChecked<Content>(
  ctx: ProjectContext,
  project: BookFolder,
  request: Parameters<typeof generateOnlyOneShot>[1],
  { read, rawName, refusal, failure = "生成失败" }: ReplyCheck<Content>,
): Promise<Content | undefined> {
  const reply = await generateOnlyOneShot(ctx, request);
  if (!reply.ok) {
    if (reply.error.kind !== "aborted") ctx.adapter.notify.error(`${failure}：${formatLlmError(reply.error)}`);
    return undefined;
  }
  const { content, problem } = reply.truncated ? {} : read(reply.text);
  if (content !== undefined) return content;
  const reason = problem === undefined ? "被输出上限截断" : `不符合约定格式（${problem}）`;
  await rejectToRawFile(ctx, project, rawName, reply.text, (path) => `${refusal(reason)}；原样保存到 ${path}。`);
  return undefined;
}
