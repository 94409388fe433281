/** Writes the plot engine's log. Recording never disturbs what it records. */
import type { BookFolder, Project } from "../../../src/platform/book/project.ts";
import { readTextOrEmpty } from "../../../src/platform/file-store.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { MATERIALS_DIR } from "../../../src/platform/project-layout.ts";
import { joinPath } from "../../../src/platform/store-paths.ts";
import { withProject } from "../../ai/command-kit.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import type { Fidelity } from "../../project/outline/outline-model.ts";
import { localDayKey } from "../../text/dates.ts";
import {
  formatPlotEvent,
  PLOT_EXPERIMENT_HEADER,
  type PlotEvent,
  type PlotEventInput,
  type PlotExperimentSummary,
  parsePlotEvents,
  type Retention,
  renderPlotExperimentReport,
  summarizePlotEvents,
} from "./experiment-log.ts";
import { appendLogLine } from "./log-lines.ts";

const PLOT_EXPERIMENT_FILE = "情节引擎实验.md";

function plotExperimentPath({ root }: BookFolder): string {
  return joinPath(root, MATERIALS_DIR, PLOT_EXPERIMENT_FILE);
}

async function record(ctx: ProjectContext, project: BookFolder, event: PlotEventInput): Promise<void> {
  const line = formatPlotEvent({
    ...event,
    date: localDayKey(Date.now()),
    engine: getSettings(ctx).plotDiversityEngine,
  });
  await appendLogLine(project, plotExperimentPath(project), PLOT_EXPERIMENT_HEADER, line).catch(() => {});
}

export function recordOutlineExperiment(
  ctx: ProjectContext,
  project: BookFolder,
  outline: { accepted: boolean; volumes: number; chapters: number; fidelity?: Record<Fidelity, number> },
): Promise<void> {
  return record(ctx, project, { kind: "outline", ...outline });
}

export function recordVolumeReroll(ctx: ProjectContext, project: BookFolder, volumeTitle: string): Promise<void> {
  return record(ctx, project, { kind: "volume-reroll", volumeTitle });
}

export function recordRangeExpand(
  ctx: ProjectContext,
  project: BookFolder,
  volumeTitle: string,
  chapters: number,
): Promise<void> {
  return record(ctx, project, { kind: "range-expand", volumeTitle, chapters });
}

export function recordSynopsisRewrite(ctx: ProjectContext, project: BookFolder, chapter: number): Promise<void> {
  return record(ctx, project, { kind: "synopsis-rewrite", chapter });
}

export function recordRetention(ctx: ProjectContext, project: BookFolder, retention: Retention): Promise<void> {
  return record(ctx, project, { kind: "retention", retention });
}

export async function loadPlotExperiment(
  project: BookFolder,
): Promise<{ events: PlotEvent[]; summary: PlotExperimentSummary }> {
  const events = parsePlotEvents(await readTextOrEmpty(project.fs, plotExperimentPath(project)));
  return { events, summary: summarizePlotEvents(events) };
}

export async function plotEngineReport(ctx: ProjectContext): Promise<void> {
  await withProject(ctx, async (project: Project) => {
    const { summary } = await loadPlotExperiment(project);
    await ctx.adapter.interaction.confirm(renderPlotExperimentReport(summary), ["知道了"], { modal: true });
  });
}
