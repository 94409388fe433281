/** The cheap first look at a benchmark book: its opening chapters, and whether the rest is worth reading. */

import type { Project } from "../../../src/platform/book/project.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { generateOnlyOneShot } from "../../ai/generation/one-shot.ts";
import { formatLlmError } from "../../ai/llm-errors.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import { rejectToRawFile } from "../../ai/task-reports.ts";
import { buildTeardownPreviewPrompt } from "../../craft/prompts/teardown.ts";
import {
  parseTeardownPreview,
  type TeardownPreview,
  validateTeardownPreview,
} from "../../project/review/teardown-preview.ts";
import { stripCodeFence } from "../../text/code-fence.ts";
import { headByTokens } from "../../text/token-budget.ts";
import { type BenchmarkBook, renderPickedChapters } from "./benchmark-chapters.ts";
import { chapterTokenBudget } from "./teardown-request.ts";

const TEARDOWN_PREVIEW_MAX_TOKENS = 2048;
const PREVIEW_MIN_TEXT_TOKENS = 1500;
const PREVIEW_CHAPTERS = 3;
const RAW_PREFIX = "teardown-preview";

export function previewTitle(name: string): string {
  return `拆书快速预览：《${name}》`;
}

/** Nothing when no usable preview came back; the author knows why. */
export async function generateQuickPreview(
  ctx: ProjectContext,
  project: Project,
  { name, chapters, picks }: BenchmarkBook,
): Promise<{ markdown: string; preview: TeardownPreview } | undefined> {
  const { notify } = ctx.adapter;
  const openings = picks.filter(({ reason }) => reason === "opening");
  const read = (openings.length > 0 ? openings : picks).slice(0, PREVIEW_CHAPTERS);
  const [first, last] = [(read[0]?.index ?? 0) + 1, (read.at(-1)?.index ?? 0) + 1];
  const rangeLabel = first === last ? `第${first}章` : `第${first}~${last}章`;
  const whole = renderPickedChapters(chapters, read);
  const promptFor = (chaptersText: string) => buildTeardownPreviewPrompt({ bookTitle: name, rangeLabel, chaptersText });
  const budget = chapterTokenBudget(ctx, promptFor(whole), whole, PREVIEW_MIN_TEXT_TOKENS);
  const sent = headByTokens(whole, budget);
  if (sent.length < whole.length) {
    notify.warn(`黄金三章正文超出上下文预算，本次快速预览只读了前 ${sent.length}/${whole.length} 字。`);
  }
  const reply = await generateOnlyOneShot(ctx, {
    ...promptFor(sent),
    label: "拆书快速预览",
    temperature: getSettings(ctx).temperaturePlanning,
    tier: "planning",
    maxTokens: TEARDOWN_PREVIEW_MAX_TOKENS,
    autoContinue: true,
  });
  if (!reply.ok) {
    if (reply.error.kind !== "aborted") notify.error(`快速预览生成失败：${formatLlmError(reply.error)}`);
    return undefined;
  }
  const refuse = async (reason: string) => {
    await rejectToRawFile(
      ctx,
      project,
      RAW_PREFIX,
      reply.text,
      (path) => `快速预览${reason}，未写入；原样保存到 ${path}。`,
    );
    return undefined;
  };
  if (reply.truncated) return refuse("被输出上限截断");
  const date = new Date().toISOString().slice(0, 10);
  const body = stripLeadingTitle(stripCodeFence(reply.text));
  const markdown = `# ${previewTitle(name)}\n\n> 只读${rangeLabel}｜${date}\n\n${body}`;
  const preview = parseTeardownPreview(markdown);
  const [problem] = preview ? validateTeardownPreview(markdown) : ["没有小节"];
  return preview && !problem ? { markdown, preview } : refuse(`不符合约定格式（${problem}）`);
}

/** The file has a title of its own. */
function stripLeadingTitle(text: string): string {
  return text
    .trim()
    .replace(/^#[ \t][^\n]*\n+/, "")
    .trim();
}
