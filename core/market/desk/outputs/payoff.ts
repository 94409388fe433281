/** Holds the written first volume against what the book's development pack promised, and keeps the report if the author likes. */

import { isFileMissing, writeTextFile } from "../../../../src/platform/book/text-files.ts";
import { notifyProjectChanged } from "../../../../src/platform/change-notification.ts";
import { MATERIALS_DIR, PAYOFF_REPORT_FILE } from "../../../../src/platform/project-layout.ts";
import { localDayKey } from "../../../text/dates.ts";
import { failureText } from "../../../text/failure-text.ts";
import { askToOverwrite } from "../../ask-to-overwrite.ts";
import { devPackPath } from "../../development-pack.ts";
import { payoffReportPath, runPayoffCheck } from "../../payoff/payoff-check.ts";
import { type RankscanWork, runTopicStep } from "../rankscan-work.ts";
import { deskBook, workingTitle } from "../references.ts";
import type { PayoffInfo } from "../stitch-protocol.ts";

const UNKNOWN_VOLUME: PayoffInfo = {
  devPack: false,
  volumeTitle: "第一卷",
  planned: 0,
  reportSaved: false,
  premiseText: "",
};

/** Without an answer from the device the card is left as it is. */
export async function loadPayoffInfo(work: RankscanWork): Promise<void> {
  const { ctx, panel, root } = work;
  if (root === undefined) return;
  try {
    const { fs } = ctx.adapter;
    const missing = await Promise.all(
      [devPackPath(root), payoffReportPath(root)].map((path) => isFileMissing(fs, path)),
    );
    const book = await deskBook(work);
    const volume = book?.outline.volumes[0];
    panel.setPayoffInfo({
      devPack: !missing[0],
      volumeTitle: volume?.title.trim() || UNKNOWN_VOLUME.volumeTitle,
      planned: volume?.chapters.length ?? 0,
      reportSaved: !missing[1],
      premiseText: book?.rawDocs.premise ?? "",
    });
  } catch (error) {
    console.warn("[rankscan] 兑现核对的范围没能读出来", error);
  }
}

export async function runPayoffCheckStep(work: RankscanWork): Promise<void> {
  const { ctx, panel, root } = work;
  if (root === undefined) {
    panel.setStitchNotice("选题台还没有书可核对：开书、写完第一卷后再回来。");
    return;
  }
  if (await isFileMissing(ctx.adapter.fs, devPackPath(root))) {
    panel.setPayoffInfo({ ...(panel.stitch.payoffInfo ?? UNKNOWN_VOLUME), devPack: false });
    panel.setStitchError("还没有落盘的选题开发包：先在阶段 2「存入素材箱」，写完第一卷再回来核对。");
    return;
  }
  await runTopicStep(work, "payoff", 1, async (signal) => {
    const project = await deskBook(work);
    if (!project) return { ok: false, error: "请先打开小说项目。", text: "" };
    const date = localDayKey(Date.now());
    const isThere = panel.stitch.payoffReview !== undefined;
    const result = await runPayoffCheck(ctx, { project, title: workingTitle(project), date, signal, isThere });
    if (!result.ok) return result;
    work.payoffReport = result.report;
    panel.setPayoffPrecheck(result.precheck, result.precheck.warnings);
    panel.setPayoffReview(result.review, result.warnings);
    if (result.truncated) panel.setStitchNotice("核对报告被截断：先按现有条目判断，必要时重跑。");
    return result;
  });
}

export async function savePayoffReport(work: RankscanWork): Promise<void> {
  const { ctx, panel, root, payoffReport } = work;
  if (root === undefined || !payoffReport) {
    panel.setStitchNotice("先做一次兑现核对，再存入素材箱。");
    return;
  }
  try {
    const path = payoffReportPath(root);
    if (!(await isFileMissing(ctx.adapter.fs, path)) && !(await askToOverwrite(ctx, PAYOFF_REPORT_FILE, "素材箱"))) {
      panel.setStitchNotice("已取消覆盖，原核对报告未改动。");
      return;
    }
    await writeTextFile(ctx.adapter.fs, path, payoffReport);
    const place = `${MATERIALS_DIR}/${PAYOFF_REPORT_FILE}`;
    panel.markPayoffSaved(place);
    notifyProjectChanged();
    ctx.adapter.notify.info(`兑现核对已存入素材箱：${place}。`);
  } catch (error) {
    const failure = `保存兑现核对失败：${failureText(error, "文件写不进去，请稍后重试。")}`;
    panel.setStitchError(failure);
    ctx.adapter.notify.error(failure);
  }
}
