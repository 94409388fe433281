/** Puts craft tips into prompts, and remembers what went where, so that the author sees what his model was told. */
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import type { TipScene } from "./tip-scenes.ts";
import { selectChapterCraftTips, selectSceneCraftTips, type TipChapter, type TipSection } from "./tip-selection.ts";
import {
  bumpCraftTipCounter,
  readDisabledCraftTipScenes,
  readDisabledCraftTips,
  type TipContext,
} from "./tip-settings.ts";
import type { CraftTip } from "./tip-source.ts";

export interface CraftTipInjection {
  /** Milliseconds since the epoch. */
  at: number;
  scene: TipScene;
  tipIds: readonly string[];
  /** In the write scene. */
  chapterIndex?: number;
}

/** Tips beside the built-in ones: those that the author's materials give. */
export interface ExtraTips {
  tips: readonly CraftTip[];
  disabledIds: readonly string[];
}

const CRAFT_TIP_LOG_MAX = 20;
const injections: CraftTipInjection[] = [];

/** Of this run, for all books, newest first. */
export function recentCraftTipInjections(): readonly CraftTipInjection[] {
  return injections;
}

/** The chapter's request with the tips that its plan calls for. Counts them. */
export function injectChapterCraftTips(
  ctx: TipContext,
  userText: string,
  chapter: TipChapter,
  genre?: string,
  extra?: ExtraTips,
): TipSection & { user: string } {
  const disabledIds = [...readDisabledCraftTips(ctx), ...(extra?.disabledIds ?? [])];
  const { section, picked } = readDisabledCraftTipScenes(ctx).includes("write")
    ? { section: "", picked: [] }
    : selectChapterCraftTips(chapter, { genre, disabledIds, extraTips: extra?.tips ?? [] });
  if (section === "") return { user: userText, section, picked };
  const tipIds = picked.map(({ id }) => id);
  bumpCraftTipCounter(ctx, tipIds, "injected");
  logCraftTipInjection({ at: Date.now(), scene: "write", tipIds, chapterIndex: chapter.index });
  return { user: `${userText}\n\n${section}`, section, picked };
}

/** The text, a task's system prompt, with the tips for this kind of task. */
export function appendSceneCraftTips(
  ctx: TipContext,
  text: string,
  scene: Exclude<TipScene, "write">,
  genre?: string,
): string {
  if (readDisabledCraftTipScenes(ctx).includes(scene)) return text;
  const { section, picked } = selectSceneCraftTips(scene, { genre, disabledIds: readDisabledCraftTips(ctx) });
  if (section === "") return text;
  logCraftTipInjection({ at: Date.now(), scene, tipIds: picked.map(({ id }) => id) });
  return `${text}\n\n${section}`;
}

/** Counts what became of a chapter that was written with these tips. */
export function recordCraftTipOutcome(ctx: TipContext, tipIds: readonly string[], accepted: boolean): void {
  if (tipIds.length === 0) return;
  bumpCraftTipCounter(ctx, tipIds, accepted ? "accepted" : "rejected");
  notifyProjectChanged();
}

function logCraftTipInjection(entry: CraftTipInjection): void {
  injections.unshift(entry);
  injections.length = Math.min(injections.length, CRAFT_TIP_LOG_MAX);
  notifyProjectChanged();
}
