/** What each request of the panel's page sets going. */

import type { BatchController } from "../../ai/batch/batch-controller.ts";
import { failureText } from "../../text/failure-text.ts";
import { scanHotList } from "../hot-list/scan-hot-list.ts";
import { saveHotListSnapshot } from "../hot-list/snapshot-files.ts";
import { importReportsFromMaterials } from "../web-teardown/import-reports.ts";
import { injectInspiration, saveInspiration } from "../web-teardown/inspirations.ts";
import { openPoolReport, tearDownEntry, tearDownTitle } from "../web-teardown/run-web-teardown.ts";
import { saveTeardownReport, saveTimeDiffMaterial } from "../web-teardown/save-report.ts";
import {
  editEngine,
  judgeGreenlightItem,
  runEngineGeneration,
  runEngineReview,
  runGreenlightReview,
  selectEngine,
} from "./engine-steps.ts";
import { writePremiseToEditor } from "./outputs/hand-off.ts";
import { runPayoffCheckStep, savePayoffReport } from "./outputs/payoff.ts";
import { saveDevPack } from "./outputs/save-pack.ts";
import { runCharacterBible, runDevPackReview, runDevPackRevision, runWorldStructure } from "./pack-steps.ts";
import { requestPremise, runOpeningTest, runPremiseRedTeam } from "./premise-steps.ts";
import type { RankscanTask } from "./rankscan-protocol.ts";
import type { RankscanWork } from "./rankscan-work.ts";
import { runStitchStage } from "./stage-run.ts";
import { adoptPremiseVersion, compareAb, revertStitchStage, showPackDiff, showPremiseDiff } from "./versions.ts";

export interface DeskServices {
  work: RankscanWork;
  batch: BatchController | undefined;
  startBook(): Promise<void>;
}

type TaskOf<Type extends RankscanTask["type"]> = Extract<RankscanTask, { type: Type }>;
type Tasks = {
  readonly [Type in RankscanTask["type"]]: (work: RankscanWork, task: TaskOf<Type>, desk: DeskServices) => unknown;
};

const TASKS: Tasks = {
  cancel: ({ running }) => running?.abort(),
  scan: (work, { type: _, ...scope }) => scanHotList(work, scope),
  "snapshot-save": saveHotListSnapshot,
  teardown: (work, { index, brief }) => tearDownEntry(work, index, brief),
  "teardown-manual": (work, { title, brief }) => tearDownTitle(work, title, brief),
  "report-open": (work, { id }) => openPoolReport(work, id),
  save: (work, { text }) => saveTeardownReport(work, text),
  copy: copyReport,
  discard: ({ panel }) => panel.resetTeardown(),
  "timeline-save": saveTimeDiffMaterial,
  "inspiration-save": (work, { i }) => saveInspiration(work, inspirationAt(work, i), i),
  "inspiration-inject": (work, { i }) => injectInspiration(work, inspirationAt(work, i)),
  "stitch-import": importReportsFromMaterials,

  "stitch-generate": (work, request) => runEngineGeneration(work, request),
  "stitch-reroll": (work, request) => runEngineGeneration(work, request),
  "stitch-select": (work, { index }) => selectEngine(work, index),
  "stitch-engine-edit": (work, edit) => editEngine(work, edit),
  "stitch-engine-review": runEngineReview,
  "stitch-greenlight": runGreenlightReview,
  "stitch-greenlight-judge": (work, { key, verdict }) => judgeGreenlightItem(work, key, verdict),

  "stitch-bible": runCharacterBible,
  "stitch-world": runWorldStructure,
  "stitch-dev-review": runDevPackReview,
  "stitch-dev-revise": runDevPackRevision,
  "stitch-dev-diff": showPackDiff,
  "stitch-save-pack": saveDevPack,

  "stitch-premise": requestPremise,
  "stitch-review": runPremiseRedTeam,
  "stitch-diff": showPremiseDiff,
  "stitch-clear-feedback": ({ panel }) => panel.setPremiseFeedback(""),
  "stitch-opening": runOpeningTest,
  "stitch-run-stage": (work, { stage, mode, ...request }) => runStitchStage(work, { stage, mode, request }),
  "stitch-ab": (work, { kind, a, b }) => compareAb(work, kind, a, b),
  "stitch-premise-adopt": (work, { id }) => adoptPremiseVersion(work, id),
  "stitch-revert": (work, { target }) => revertStitchStage(work, target),

  "stitch-write": writePremiseToEditor,
  "stitch-start-book": (_work, _task, { startBook }) => startBook(),
  // Writing and reviewing chapters is most of the program: it comes when it is wanted.
  "stitch-trial": async (work, _, { batch }) =>
    (await import("./outputs/trial-chapter.ts")).runTrialChapter(work, batch),
  "stitch-payoff-check": runPayoffCheckStep,
  "stitch-payoff-save": savePayoffReport,
};

/**
 * Lasts until the work has ended, and then keeps what has become of the workspace. A step saves by itself only what can't
 * wait until then.
 */
export async function runDeskTask(desk: DeskServices, task: RankscanTask): Promise<void> {
  // The table's type has paired each request with its own function.
  const run = TASKS[task.type] as (work: RankscanWork, task: RankscanTask, desk: DeskServices) => unknown;
  try {
    await run(desk.work, task, desk);
  } finally {
    desk.work.saveSession();
  }
}

function inspirationAt({ panel }: RankscanWork, place: number): string {
  return panel.research.teardown.inspirations[place] ?? "";
}

async function copyReport({ ctx, panel }: RankscanWork): Promise<void> {
  try {
    await ctx.adapter.interaction.copyText(panel.teardownText);
  } catch (error) {
    const message = `复制失败：${failureText(error, "请长按文字手动复制。")}`;
    panel.saveNotice(message);
    ctx.adapter.notify.warn(message);
  }
}
