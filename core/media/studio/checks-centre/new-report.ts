/** Whoever has had a report written is led to it: on a phone it stands several screens below the button. */
import type { CommandId, StudioState } from "../../../studio/studio-protocol.ts";
import type { Feature } from "../feature.ts";
import { isBusy } from "../frame/busy.ts";
import { panel } from "../panel.ts";

const REPORTS: readonly (readonly [command: CommandId, part: keyof StudioState, title: string])[] = [
  ["novel.reviewChapter", "review", "AI 体检"],
  ["novel.contractReview", "contractReview", "签约评估"],
  ["novel.outlineReview", "outlineReview", "大纲评审"],
  ["novel.synopsisReview", "synopsisReview", "主线评审"],
  ["novel.checkDeviation", "deviation", "主线偏差"],
];

let newReport: string | undefined;

export const newReports: Feature = {
  stateCame(changed) {
    // The state arrives before the command's end is told.
    const report = REPORTS.find(([command, part]) => changed[part] !== undefined && isBusy(`cmd:${command}`));
    if (report && panel.view === "checks") newReport = report[2];
  },
  redrawn() {
    if (!newReport) return;
    const title = [...document.querySelectorAll(".checks-title")].find(({ textContent }) => textContent === newReport);
    title?.closest(".checks-section")?.scrollIntoView({ block: "start" });
    newReport = undefined;
  },
};
