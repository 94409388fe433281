/** The opening of the book, judged as the signing editor of its platform would, before the author submits it. */
import type { Project } from "../../../src/platform/book/project.ts";
import { collectPersonaDocs } from "../../../src/platform/book/project-docs.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { refusesBatch } from "../../ai/batch/batch-refusal.ts";
import { withCommandLock, withProject } from "../../ai/command-kit.ts";
import { textTokenBudget } from "../../ai/context/text-budget.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import { areAllSaved, type UnsavedChapters } from "../../chapters/pick-chapter.ts";
import { type WrittenChapter, writtenOutlineChapters } from "../../chapters/written-chapters.ts";
import type { Prompt } from "../../craft/prompt.ts";
import { buildContractReviewPrompt } from "../../craft/prompts/contract-review.ts";
import { buildOutlineExcerpt } from "../../project/outline/outline-excerpt.ts";
import { volumeOfChapter } from "../../project/outline/outline-model.ts";
import { headByTokens } from "../../text/token-budget.ts";
import { CONTRACT_REPORT, reviewWithReport } from "./report-review.ts";

/** By these an editor decides. */
export const OPENING_CHAPTERS = 3;
/** The text is never cut below this. */
const MIN_TEXT_TOKENS = 2000;
const SEPARATOR = "\n\n";

type ContractScope = "opening" | "all";

export async function contractReview(
  ctx: ProjectContext,
  isBatchRunning: () => boolean,
  { contractScope }: { contractScope?: unknown } = {},
  unsavedChapters: UnsavedChapters = () => [],
): Promise<void> {
  if (refusesBatch(ctx, isBatchRunning, "做签约评估")) return;
  await withProject(ctx, async (project) => {
    const written = await writtenOutlineChapters(project);
    if (written.length === 0) {
      ctx.adapter.notify.warn("还没有任何已写正文的章节，请先生成正文再做签约评估。");
      return;
    }
    const scope =
      contractScope === "opening" || contractScope === "all" ? contractScope : await pickScope(ctx, written.length);
    if (!scope) return;
    const toRead = scope === "opening" ? written.slice(0, OPENING_CHAPTERS) : written;
    if (!areAllSaved(ctx, toRead, unsavedChapters(project))) return;
    const chosen = new Set(toRead.map(({ index }) => index));
    await withCommandLock(ctx, () =>
      reviewWithReport(ctx, project, CONTRACT_REPORT, async () => {
        // Read anew for every version: the author may have revised a chapter beside the last one.
        const chapters = (await writtenOutlineChapters(project)).filter(({ index }) => chosen.has(index));
        if (chapters.length > 0) return contractPrompt(ctx, project, chapters);
        ctx.adapter.notify.warn("选定范围内没有可评估的正文。");
        return undefined;
      }),
    );
  });
}

async function pickScope(ctx: ProjectContext, written: number): Promise<ContractScope | undefined> {
  const scopes = new Map<string, ContractScope>([
    [`开篇前 ${Math.min(OPENING_CHAPTERS, written)} 章（推荐：模拟编辑第一印象，签约评估看的就是开篇）`, "opening"],
    [`全部已写章（${written} 章，超出上下文预算时只评前文）`, "all"],
  ]);
  const picked = await ctx.adapter.interaction.pick([...scopes.keys()], "选择签约评估的审读范围");
  return scopes.get(picked ?? "");
}

/** The request with as much of the chapters as it can hold. It speaks of those alone that are in it. */
function contractPrompt(ctx: ProjectContext, project: Project, chapters: readonly WrittenChapter[]): Prompt {
  const persona = collectPersonaDocs(project);
  const blocks = chapters.map(({ index, title, text }) => `## 第${index}章 ${title}\n\n${text}`);
  const build = (count: number, chaptersText: string, truncatedNote?: string) => {
    const [first, last] = [chapters[0]?.index ?? 0, chapters[count - 1]?.index ?? 0];
    const volume = volumeOfChapter(project.outline, last);
    const rangeLabel = `第${first}~${last}章（共 ${count} 章）`;
    const outlineExcerpt = volume && buildOutlineExcerpt(volume, 0);
    return buildContractReviewPrompt({ persona, rangeLabel, chaptersText, outlineExcerpt, truncatedNote });
  };
  const length = blocks.reduce((sum, block) => sum + block.length + SEPARATOR.length, -SEPARATOR.length);
  // Beyond this nothing can fit, and joining all of a long book would hold up the page.
  const most = 4 * Math.max(MIN_TEXT_TOKENS, getSettings(ctx).contextTokenBudget);
  let text = "";
  for (const block of blocks) {
    if (text.length > most) break;
    text += (text && SEPARATOR) + block;
  }
  const prompt = build(chapters.length, text);
  const sent = headByTokens(text, textTokenBudget(ctx, prompt, text, MIN_TEXT_TOKENS));
  if (sent.length === length) return prompt;
  ctx.adapter.notify.warn(`评估范围超出上下文预算，本次只评估了前 ${sent.length}/${length} 字。`);
  let start = 0;
  const begun = blocks.filter((block) => {
    const isSent = start < sent.length;
    start += block.length + SEPARATOR.length;
    return isSent;
  });
  const note = `（注意：开篇正文因上下文预算限制只保留前 ${sent.length} 字，全文 ${length} 字；只评估下面给出的部分，不要对未给出的部分下结论。）`;
  return build(begun.length, sent, note);
}
