/** The cheap first look at a benchmark book: its opening chapters, and whether the rest is worth reading. */

import type { Project } from "../../../src/platform/book/project.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { textTokenBudget } from "../../ai/context/text-budget.ts";
import { generateChecked } from "../../ai/generation/checked-reply.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import { buildTeardownPreviewPrompt } from "../../craft/prompts/teardown.ts";
import { withPlainFields } from "../../project/review/report-reply.ts";
import {
  parseTeardownPreview,
  type TeardownPreview,
  validateTeardownPreview,
} from "../../project/review/teardown-preview.ts";
import { generatedDocument } from "../../text/generated-document.ts";
import { headByTokens } from "../../text/token-budget.ts";
import { type BenchmarkBook, renderPickedChapters } from "./benchmark-chapters.ts";

const TEARDOWN_PREVIEW_MAX_TOKENS = 2048;
const PREVIEW_MIN_TEXT_TOKENS = 1500;
/**
 * An upper limit: a book with two opening picks is previewed on two.
 */
const PREVIEW_CHAPTERS = 3;

export function previewTitle(name: string): string {
  return `拆书快速预览：《${name}》`;
}

/** Nothing when no usable preview came back; the author knows why. */
export async function generateQuickPreview(
  ctx: ProjectContext,
  project: Project,
  { name, chapters, picks }: BenchmarkBook,
): Promise<{ markdown: string; preview: TeardownPreview } | undefined> {
  // Opening picks are preferred; a plan that has none falls back on its first picks, whatever
  // their reason.
  const openings = picks.filter(({ reason }) => reason === "opening");
  const read = (openings.length > 0 ? openings : picks).slice(0, PREVIEW_CHAPTERS);
  // Indexes count from 0 and labels from 1: picks 0, 1 and 2 give "第1~3章", a single pick 0 gives
  // "第1章".
  const [first, last] = [(read[0]?.index ?? 0) + 1, (read.at(-1)?.index ?? 0) + 1];
  const rangeLabel = first === last ? `第${first}章` : `第${first}~${last}章`;
  const whole = renderPickedChapters(chapters, read);
  const promptFor = (chaptersText: string) => buildTeardownPreviewPrompt({ bookTitle: name, rangeLabel, chaptersText });
  // The budget is worked out on the prompt with the whole text, before anything is cut. The
  // request below then uses the prompt with the cut text.
  const budget = textTokenBudget(ctx, promptFor(whole), whole, PREVIEW_MIN_TEXT_TOKENS);
  const sent = headByTokens(whole, budget);
  // Compared in characters; a shorter text means that the end of the last chapters wasn't read,
  // which the author should know when he judges the preview.
  if (sent.length < whole.length) {
    ctx.adapter.notify.warn(`黄金三章正文超出上下文预算，本次快速预览只读了前 ${sent.length}/${whole.length} 字。`);
  }
  const request = {
    ...promptFor(sent),
    label: "拆书快速预览",
    temperature: getSettings(ctx).temperaturePlanning,
    tier: "planning",
    maxTokens: TEARDOWN_PREVIEW_MAX_TOKENS,
    autoContinue: true,
  } as const;
  // Nothing is saved here. The caller gets the Markdown together with its parsed form, and decides
  // what to do with them.
  return generateChecked(ctx, project, request, {
    read(reply) {
      const date = new Date().toISOString().slice(0, 10);
      const body = stripLeadingTitle(withPlainFields(generatedDocument(reply)));
      // Title and range are set by the code and not left to the model, so they agree with what was
      // sent. The reply's own title is removed first, or the file would have two.
      const markdown = `# ${previewTitle(name)}\n\n> 只读${rangeLabel}｜${date}\n\n${body}`;
      const preview = parseTeardownPreview(markdown);
      // The finished Markdown is parsed, not the bare reply, so the result matches what a later
      // reading of the file gives. Without a parsed preview validation isn't reached.
      if (!preview) return { problem: "没有小节" };
      const [problem] = validateTeardownPreview(markdown);
      return problem === undefined ? { content: { markdown, preview } } : { problem };
    },
    rawName: "teardown-preview",
    // With the problem above, this reads "快速预览没有小节，未写入".
    refusal: (reason) => `快速预览${reason}，未写入`,
    failure: "快速预览生成失败",
  });
}

/** The file has a title of its own. */
function stripLeadingTitle(text: string): string {
  // The first trim lets the pattern find a title after blank lines. One first-level heading goes:
  // "# 预览\n\n## 甲" becomes "## 甲", while a text that begins with "## 甲" stays whole.
  return text
    .trim()
    .replace(/^#[ \t][^\n]*\n+/, "")
    .trim();
}
