/** Stores what a teardown has brought, for all books: the report, or who learns which secret when. */

import { globalMaterialPath } from "../../../src/platform/book/materials.ts";
import { findProjectAt } from "../../../src/platform/book/project-loader.ts";
import { isFileMissing, writeTextFile } from "../../../src/platform/book/text-files.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { formatLlmError } from "../../ai/llm-errors.ts";
import { localDayKey } from "../../text/dates.ts";
import { cutToLength } from "../../text/word-count.ts";
import { askToOverwrite } from "../ask-to-overwrite.ts";
import type { RankscanWork } from "../desk/rankscan-work.ts";
import { accumulateTeardownReport } from "../paradigm/paradigm-files.ts";
import { backfillTopicReason } from "../teardown/topic-backfill.ts";
import { parseDualTimeline } from "./dual-timeline.ts";
import {
  renderTeardownMaterial,
  renderTimelineMaterial,
  teardownReportFileName,
  timeDiffFileName,
} from "./saved-report.ts";
import { extractTeardownInsight, readReportContent } from "./teardown-insight.ts";

const REPORT_MAX_LENGTH = 200_000;
const NOT_OVERWRITTEN = "已取消覆盖，原文件未改动。";

/** `editedText` is what the author made of the report; without one it is stored as it stands. */
export async function saveTeardownReport(work: RankscanWork, editedText = ""): Promise<void> {
  const { ctx, panel } = work;
  const { fs, notify } = ctx.adapter;
  const { draft, teardownText, scanOverview } = panel;
  if (!draft || draft.saved) return;
  const { index, title } = draft;
  const text = editedText.trim() ? cutToLength(editedText, REPORT_MAX_LENGTH) : teardownText;
  const entry = work.pool.find((report) => report.title === title)?.entry ?? { title };
  const date = localDayKey(Date.now());
  const name = teardownReportFileName(title);
  try {
    if (!(await mayWrite(ctx, name))) {
      panel.saveNotice(NOT_OVERWRITTEN);
      return;
    }
    await writeTextFile(fs, globalMaterialPath(name), renderTeardownMaterial(entry, text, scanOverview, date));
  } catch (error) {
    const message = `保存失败：${formatLlmError(error)}`;
    panel.saveNotice(message);
    notify.error(message);
    return;
  }
  const content = readReportContent(text);
  const pooled = work.pool.find((report) => report.title === title);
  if (pooled) {
    const { incomplete } = content;
    if (pooled.text !== text) Object.assign(pooled, { text, incomplete, insight: extractTeardownInsight(text, title) });
    pooled.saved = true;
    panel.markReportSaved(pooled.id);
  }
  // Another report may be on the screen by now.
  if (panel.draft?.title === title) panel.markSaved(index, content);
  // A question may follow, which stands open for as long as he likes.
  work.saveSession();
  notifyProjectChanged();
  notify.info(`拆书灵感已存入素材箱（全局）：${name}。`);
  await growLibrary(work, { title, text, genre: entry.genre, date });
  const project = work.root === undefined ? undefined : await findProjectAt(ctx, work.root).catch(() => undefined);
  await backfillTopicReason(ctx, project, {
    bookTitle: title,
    verified: true,
    evidence: "轻拆（公开资料，无正文）",
    sourceLabel: "公开资料轻拆",
  });
}

/** The report is safe: the library can be rebuilt from it, whatever happens here. */
async function growLibrary(
  { ctx, panel }: RankscanWork,
  report: Parameters<typeof accumulateTeardownReport>[1],
): Promise<void> {
  try {
    const { added, upgraded } = await accumulateTeardownReport(ctx.adapter.fs, report);
    if (added + upgraded > 0) panel.saveNotice(`已并入范式库 ${added + upgraded} 条。`);
  } catch (error) {
    console.warn("[墨灯] 拆书报告没有并入范式库", error);
  }
}

export async function saveTimeDiffMaterial({ ctx, panel }: RankscanWork): Promise<void> {
  if (!panel.draft) {
    panel.saveNotice("先打开一份还没存入素材箱的拆书报告，再存时间差。");
    return;
  }
  const { title } = panel.draft;
  const rows = parseDualTimeline(panel.teardownText);
  if (rows.length === 0) {
    panel.saveNotice(
      "这份报告没有「读者知道的和角色知道的」小节：重拆一次，或手补一节（秘密｜实际｜读者｜角色｜效果）再存。",
    );
    return;
  }
  const name = timeDiffFileName(title);
  try {
    if (!(await mayWrite(ctx, name))) {
      panel.saveNotice(NOT_OVERWRITTEN);
      return;
    }
    await writeTextFile(ctx.adapter.fs, globalMaterialPath(name), renderTimelineMaterial(title, rows));
    notifyProjectChanged();
    panel.saveNotice(`已存为素材：${name}（${rows.length} 条时间差）。`);
  } catch (error) {
    panel.saveNotice(`存为素材失败：${formatLlmError(error)}`);
  }
}

/** Fails while the device can't tell whether the file is there. */
async function mayWrite(ctx: ProjectContext, name: string): Promise<boolean> {
  return (await isFileMissing(ctx.adapter.fs, globalMaterialPath(name))) || askToOverwrite(ctx, name);
}
