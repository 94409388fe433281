/** How much earlier text a chapter's prompts take along. */
import type { Settings } from "../ai/settings/settings-model.ts";

/** Estimated tokens of the previous chapter's end, for writing a chapter and its beats. */
export const PREVIOUS_TAIL_TOKENS = 2000;
/** Estimated tokens of a chapter's own end, for continuing it. */
export const CONTINUATION_TAIL_TOKENS = 3000;

const RECENT_CHAPTER_WINDOW_MAX = 20;
const TOKENS_PER_RECENT_CHAPTER = 2500;

/** How many whole chapters before it a chapter's prompt may take: the setting is the least, a large budget allows more. */
export function recentChapterWindow(settings: Pick<Settings, "recentChapterCount" | "contextTokenBudget">): number {
  const affordable = Math.floor(settings.contextTokenBudget / TOKENS_PER_RECENT_CHAPTER);
  return Math.max(settings.recentChapterCount, Math.min(RECENT_CHAPTER_WINDOW_MAX, affordable));
}
