/** The request that has one chapter read, with as much of the book around it as it can hold. */
import type { Project } from "../../../src/platform/book/project.ts";
import { collectPersonaDocs } from "../../../src/platform/book/project-docs.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import { estimatePromptTokens } from "../../ai/usage/cost-notice.ts";
import { findOwnFile } from "../../chapters/chapter-reference.ts";
import type { Prompt } from "../../craft/prompt.ts";
import { buildChapterReviewPrompt, type ChapterReviewInput } from "../../craft/prompts/chapter-review.ts";
import { appendSceneCraftTips } from "../../craft/tips/tip-injection.ts";
import type { OutlineChapter } from "../../project/outline/outline-model.ts";
import type { ChapterText } from "../../project/review/issue-occurrence.ts";
import { type ReviewMode, reviewFingerprintHash } from "../../project/review/review-cadence.ts";
import { estimateTokens, headByTokens } from "../../text/token-budget.ts";
import { canonForPassage, fandomForPassage } from "../passage-canon.ts";
import { reviewMaterial, textBefore } from "./review-material.ts";

/** A chapter is never cut below this. */
const MIN_CHAPTER_TOKENS = 1000;

interface ReviewRequest {
  prompt: Prompt;
  /** What of the chapter is in it: nothing else can be quoted. */
  sentText: string;
  /** Earlier chapters are in it, too. */
  isDeep: boolean;
  /** Of the texts as they were read, so that what the author writes meanwhile counts as changed. */
  fingerprint: number;
}

/** Nothing for a chapter without a text. */
export async function buildReviewRequest(
  ctx: ProjectContext,
  project: Project,
  chapter: OutlineChapter,
  mode: ReviewMode,
  localIssues: (chapter: ChapterText) => string,
): Promise<ReviewRequest | undefined> {
  const { index } = chapter;
  const text = (await findOwnFile(project, chapter))?.content.trim();
  if (!text) return undefined;
  const previousText = await textBefore(project, index);
  const material = await reviewMaterial(project, getSettings(ctx), mode, chapter, previousText);
  const fitted = fitPrompt(ctx, project, {
    ...material,
    kind: mode,
    persona: collectPersonaDocs(project),
    chapter,
    chapterText: text,
    localIssues: mode === "full" ? localIssues({ index, content: text }) : undefined,
  });
  const fingerprint = reviewFingerprintHash(mode, text, previousText);
  return { ...fitted, isDeep: Boolean(material.deepRecentText), fingerprint };
}

/** The request with as much of the chapter as it can hold, and that part of the chapter. */
function fitPrompt(
  ctx: ProjectContext,
  project: Project,
  input: ChapterReviewInput,
): { prompt: Prompt; sentText: string } {
  const settings = getSettings(ctx);
  const { chapter, chapterText } = input;
  const budget = settings.contextTokenBudget;
  const tips = appendSceneCraftTips(ctx, "", "review", project.premise.genre);
  const build = (changes: Partial<ChapterReviewInput>): Prompt => {
    const { system, user } = buildChapterReviewPrompt({ ...input, ...changes });
    return { system: system + tips, user };
  };
  const textTokens = estimateTokens(chapterText);
  const roomIn = ({ system, user }: Prompt) => budget - estimatePromptTokens(system, user) + textTokens;

  const fandom = fandomForPassage(settings, project, chapterText);
  let changes: Partial<ChapterReviewInput> = { fandomText: fandom.markdown };
  let prompt = build(changes);
  if (input.kind === "full" && roomIn(prompt) < textTokens) {
    const canon = canonForPassage(settings, project, { summary: chapter.summary, text: chapterText });
    if (canon) changes = { ...changes, persona: canon.persona, settingCards: canon.cards };
    prompt = build(changes);
  }
  const room = roomIn(prompt);
  const sentText = headByTokens(chapterText, Math.max(MIN_CHAPTER_TOKENS, room));
  if (sentText.length === chapterText.length) return { prompt, sentText };

  const cause = room < MIN_CHAPTER_TOKENS ? rootCause(budget - room, project.fandom, fandom.trimmed, budget) : "";
  ctx.adapter.notify.warn(
    `第${chapter.index}章正文超出上下文预算，本次只体检了前 ${sentText.length}/${chapterText.length} 字。${cause}`,
  );
  const truncatedNote = `（注意：本章正文因上下文预算限制只保留前 ${sentText.length} 字，全文 ${chapterText.length} 字。${cause}只评审下面给出的部分，不要对未给出的部分下结论。）`;
  return { prompt: build({ ...changes, chapterText: sentText, truncatedNote }), sentText };
}

/** Why so little of the chapter has room. */
function rootCause(overhead: number, fandom: string, trimmed: boolean, budget: number): string {
  if (!fandom.trim())
    return `根因：注入材料固定开销约 ${overhead} token 已耗尽上下文预算 ${budget}；建议调高上下文预算或瘦身设定文档。`;
  const archive = `原作档案约 ${estimateTokens(fandom)} token${trimmed ? "，已按预算裁剪仍偏厚" : ""}`;
  return `根因：注入材料固定开销约 ${overhead} token（${archive}）已耗尽上下文预算 ${budget}；建议调高上下文预算或瘦身原作档案。`;
}
