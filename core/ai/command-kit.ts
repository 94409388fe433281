/** What every feature command stands on: the open book, the task lock, the checks before and the reports after. */
import type { Project } from "../../src/platform/book/project.ts";
import { loadProjectCached } from "../../src/platform/book/project-loader.ts";
import type { DiffChoice } from "../../src/platform/interaction.ts";
import type { ProjectContext } from "../../src/platform/platform-adapter.ts";
import { DEFAULT_PLANNED_TOTAL, type Premise } from "../project/bible/premise.ts";
import { splitLines } from "../text/lines.ts";
import { estimateTokens } from "../text/token-budget.ts";
import { cutToLength } from "../text/word-count.ts";
import { INSPIRATION_MAX } from "./author-text.ts";

export { PREMISE_FILE } from "../../src/platform/project-layout.ts";
export { DEFAULT_PLANNED_TOTAL } from "../project/bible/premise.ts";
export { INSPIRATION_MAX, INSTRUCTION_MAX } from "./author-text.ts";
export { runEscapeHatch, withCommandLock } from "./command-lock.ts";
export { generateOnlyOneShot } from "./generation/one-shot.ts";
export {
  hostCommands,
  openStudioDoc,
  registerCandidatePanelFactory,
  registerDocDraftSender,
  registerDocOpener,
  registerHostCommands,
  registerPrerequisiteGenerators,
  sendDocDraft,
} from "./host-registry.ts";
export {
  requireCharacters,
  requireFandomSource,
  requireFilledPremise,
  requireRealOutline,
  requireSynopsis,
  requireWorld,
} from "./prerequisites.ts";
export {
  rejectToRawFile,
  reportAdoptedTruncated,
  reportFailure,
  reportGenerateOnlyFailure,
  reportTruncated,
} from "./task-reports.ts";

/** The least room for a revision, which returns the whole document. */
const REVISE_MAX_TOKENS = 16_384;
const REVISION_HEADROOM_TOKENS = 2048;

/** Runs the action on the open book; without one the author is told. */
export async function withProject<T>(
  ctx: ProjectContext,
  action: (project: Project) => T | Promise<T>,
): Promise<T | undefined> {
  const project = await loadProjectCached(ctx);
  if (project) return action(project);
  ctx.adapter.notify.warn("请先打开小说项目。");
  return undefined;
}

/** The trimmed inspiration text cut to its limit, or nothing when it is blank. */
export function normalizeInspiration(text: string | undefined): string | undefined {
  return cutToLength(text?.trim() ?? "", INSPIRATION_MAX) || undefined;
}

/** The premise's planned chapter count, or the default; `warn` hears of a count that could not be read. */
export function plannedTotalWithWarn(
  premise: Pick<Premise, "chapterCount" | "chapterCountRaw">,
  warn: (message: string) => void,
): number {
  if (premise.chapterCount > 0) return premise.chapterCount;
  const written = splitLines(premise.chapterCountRaw ?? "")[0]?.trim();
  if (written) {
    warn(
      `计划章数无法识别（当前值：${cutToLength(written, 30)}），按默认 ${DEFAULT_PLANNED_TOTAL} 章执行；请在创作要求的「## 计划章数」小节直接填一个正整数（如 120）。`,
    );
  }
  return DEFAULT_PLANNED_TOTAL;
}

export function revisionMaxTokens(text: string): number {
  return Math.max(REVISE_MAX_TOKENS, estimateTokens(text) + REVISION_HEADROOM_TOKENS);
}

export function confirmDiff(
  ctx: ProjectContext,
  label: string,
  baseline: string,
  modified: string,
): Promise<DiffChoice> {
  return ctx.adapter.interaction.diffConfirm({ label, baseline, modified });
}
