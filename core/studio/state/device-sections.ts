/** What the studio shows of the device and its settings, whether a book is open or not. */
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import type { BatchController } from "../../ai/batch/batch-controller.ts";
import { recentCraftTipInjections } from "../../craft/tips/tip-injection.ts";
import {
  craftTipSceneSwitches,
  readCraftTipStats,
  readDisabledCraftTipScenes,
  readDisabledCraftTips,
} from "../../craft/tips/tip-settings.ts";
import type { StudioState } from "../state-protocol.ts";

export function craftTipsState(ctx: ProjectContext): StudioState["craftTips"] {
  return {
    disabled: readDisabledCraftTips(ctx),
    scenes: craftTipSceneSwitches(readDisabledCraftTipScenes(ctx)),
    recent: [...recentCraftTipInjections()],
    stats: Object.fromEntries(readCraftTipStats(ctx)),
  };
}

/** The last batch may have been another book's: its figures count only while it runs. */
export function progressState(batch: BatchController, total: number, completed: number): StudioState["progress"] {
  const running = batch.isRunning();
  const last = running ? batch.last() : undefined;
  return {
    total: last?.total ?? total,
    completed: last?.completed ?? completed,
    running,
    currentIndex: last?.current ?? 0,
    currentTitle: last?.title ?? "",
  };
}
