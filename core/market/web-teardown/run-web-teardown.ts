/** Takes one successful book apart from what the web says of it. The report then stands in the pool, stored or not. */

import { writePendingArchive } from "../../../src/platform/book/ai-output-files.ts";
import { findProjectAt } from "../../../src/platform/book/project-loader.ts";
import { requireApiKey } from "../../ai/api-key-dialog.ts";
import { saveAcceptedText } from "../../ai/generation/accepted-text.ts";
import { joinContinuation, runContinuationRounds } from "../../ai/generation/continuation.ts";
import { isCutOff, type ReplyText, readPart } from "../../ai/generation/reply-text.ts";
import { formatLlmError } from "../../ai/llm-errors.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import type { Prompt } from "../../craft/prompt.ts";
import { isPremiseFieldFilled, PREMISE_SECTION_KEYS, type Premise } from "../../project/bible/premise.ts";
import { bareTitle } from "../../text/bare-title.ts";
import { failureClause, failureText } from "../../text/failure-text.ts";
import { tidyReply } from "../../text/generated-document.ts";
import { headByTokens } from "../../text/token-budget.ts";
import { DRAFT_WITHOUT_ENTRY } from "../desk/rankscan-protocol.ts";
import { keepingStream, type RankscanWork, type ReportPoolItem, runLocked } from "../desk/rankscan-work.ts";
import type { HotListEntry } from "../hot-list/hot-list-reply.ts";
import { askAnalyst, canSearchWeb, findWebMaterial, stepFailure } from "../market-call.ts";
import { bookTeardownQueries } from "../search-queries.ts";
import { withoutReportTables } from "./dual-timeline.ts";
import { missingOptionalTeardownSections, missingTeardownSections, TEARDOWN_SECTIONS } from "./report-sections.ts";
import { extractTeardownInsight, readReportContent } from "./teardown-insight.ts";
import { buildRankTeardownContinuationPrompt, buildRankTeardownPrompt } from "./teardown-prompt.ts";

const TEARDOWN_MAX_TOKENS = 4096;
const PREMISE_HEAD_TOKENS = 400;

/** A book of the hot list. */
export async function tearDownEntry(work: RankscanWork, index: number, brief = ""): Promise<void> {
  const entry = work.panel.entries[index];
  if (entry) await tearDown(work, entry, index, brief);
}

/** A book that the list doesn't have. */
export async function tearDownTitle(work: RankscanWork, typedTitle: string, brief = ""): Promise<void> {
  const title = bareTitle(typedTitle);
  if (title) await tearDown(work, { title }, DRAFT_WITHOUT_ENTRY.typedTitle, brief);
}

async function tearDown(work: RankscanWork, entry: HotListEntry, index: number, brief: string): Promise<void> {
  const { ctx, panel } = work;
  const { notify } = ctx.adapter;
  if (!canSearchWeb(ctx)) {
    // A failure would take the place of the report on the screen.
    if (!panel.draft) panel.teardownFailed("拆书需要联网检索：请到设置打开「联网检索」，再回来拆。");
    notify.warn("拆书需要联网检索：请到设置打开「联网检索」。");
    return;
  }
  const refuse = (message: string) => {
    if (panel.draft) panel.saveNotice(`${message}报告仍在下方，可先存入素材箱。`);
    else panel.teardownFailed(message);
  };
  try {
    const step = (signal: AbortSignal) => keepingStream(work, () => report(work, entry, index, brief, signal));
    if (await requireApiKey(ctx)) await runLocked(work, step, refuse);
    else notify.warn("先在设置里配置 API Key，再拆书。");
  } catch (error) {
    notify.error(formatLlmError(error));
  }
}

async function report(
  work: RankscanWork,
  entry: HotListEntry,
  index: number,
  brief: string,
  signal: AbortSignal,
): Promise<void> {
  const { ctx, panel } = work;
  const { title, genre } = entry;
  try {
    const material = await findWebMaterial(ctx, bookTeardownQueries(title), signal, {
      onSearching: () => panel.setTeardownSearching(title),
      onProgress: (text) => panel.teardownProgress(text),
      nothingFound: "联网检索没有返回可用资料，请稍后重拆。",
    });
    work.arriving = entry;
    panel.setTeardownStreaming(title);
    const { search, text, calls } = material;
    const projectBrief = await teardownProjectBrief(work, brief);
    const prompt = buildRankTeardownPrompt({ bookTitle: title, genre, material: text, projectBrief, search });
    const reply = await askAnalyst(ctx, prompt, {
      maxTokens: TEARDOWN_MAX_TOKENS,
      signal,
      onDelta: (piece) => panel.appendTeardownDelta(piece),
      webSearchCalls: calls,
    });
    if (!reply.text.trim()) {
      panel.teardownFailed("生成结果为空，请重拆。");
      return;
    }
    const whole = await writeToTheEnd(work, entry, { text: reply.text, truncated: isCutOff(reply) }, signal);
    const better = whole.truncated ? betterReport(work, title, whole.text) : undefined;
    if (better) {
      const kept = await setReportAside(work, title, whole.text);
      showReport(work, better, index);
      panel.saveNotice(`《${title}》这次没有拆完：${kept}`);
      return;
    }
    const pooled = poolReport(work, entry, whole);
    showReport(work, pooled, index);
    const notice = reportNotice(pooled, search === "inline" && !reply.webSearchUsed);
    if (notice) panel.saveNotice(notice);
  } catch (error) {
    const { state, text } = panel.research.teardown;
    const [message, isCancelled] = stepFailure(error, signal);
    const arrived = !isCancelled && state === "streaming" ? tidyReply(text) : "";
    if (!arrived) {
      panel.teardownFailed(message, isCancelled);
      return;
    }
    const begun = poolBrokenReport(work, entry, arrived);
    if (!begun) {
      panel.teardownFailed(`${failureClause(message)}。${await setReportAside(work, title, arrived)}`);
      return;
    }
    showReport(work, begun, index);
    panel.saveNotice(`${failureClause(message)}。已写出的部分留在下面，可以重拆一次。`);
  }
}

/** Whose place half a report doesn't take: that of a whole one, and of a half that says more. */
function betterReport({ pool }: RankscanWork, title: string, half: string): ReportPoolItem | undefined {
  return pool.find((report) => report.title === title && (!report.truncated || report.text.length > half.length));
}

/** What had arrived of a report is paid for. Nothing where a better one is there: then it has to be set aside. */
export function poolBrokenReport(work: RankscanWork, entry: HotListEntry, text: string): ReportPoolItem | undefined {
  const begun = tidyReply(text);
  if (!begun || betterReport(work, entry.title, begun)) return undefined;
  return poolReport(work, entry, { text: begun, truncated: true });
}

/** Keeps half a report beside the better one. The answer tells the author what has become of both. */
export async function setReportAside({ ctx }: RankscanWork, title: string, half: string): Promise<string> {
  const label = `拆书报告 · 《${title}》（未写完）`;
  await writePendingArchive(ctx, label, half);
  try {
    // No file is to take it. Where the device has no room for the copy either, he is asked.
    await saveAcceptedText(ctx, label, half, async () => false);
    return "原来的报告不变，已写出的部分仍保留在存档中。";
  } catch (error) {
    return `原来的报告不变。${failureText(error, "已写出的部分没有留下来。")}`;
  }
}

/** A round that fails or is cancelled ends the rounds: what is there has been paid for, and only marked as cut off. */
async function writeToTheEnd(
  { ctx, panel }: RankscanWork,
  { title, genre }: HotListEntry,
  start: ReplyText,
  signal: AbortSignal,
): Promise<ReplyText> {
  const { autoContinueOnTruncate, autoContinueMaxRounds } = getSettings(ctx);
  let brokenOff = "";
  const nextPart = async (soFar: string): Promise<ReplyText | undefined> => {
    const prompt: Prompt = buildRankTeardownContinuationPrompt({ bookTitle: title, genre, soFar: soFar.trim() });
    let arrived = "";
    const onDelta = (piece: string) => {
      arrived += piece;
      panel.appendTeardownDelta(piece);
    };
    try {
      const reply = await askAnalyst(ctx, prompt, { maxTokens: TEARDOWN_MAX_TOKENS, signal, onDelta });
      const truncated = isCutOff(reply);
      return { text: readPart(reply.text, truncated, soFar), truncated };
    } catch {
      brokenOff = arrived;
      return undefined;
    }
  };
  const { text, truncated } = await runContinuationRounds(
    start,
    nextPart,
    autoContinueOnTruncate ? autoContinueMaxRounds : 0,
  );
  return { text: withoutReportTables(tidyReply(joinContinuation(text, brokenOff))), truncated };
}

/** One report for each title: a new one takes the place of the old. */
function poolReport(work: RankscanWork, entry: HotListEntry, { text, truncated }: ReplyText): ReportPoolItem {
  const { title } = entry;
  const known = work.pool.find((report) => report.title === title);
  const report: ReportPoolItem = {
    id: known?.id ?? `r${++work.reportSeq}`,
    title,
    text,
    entry,
    insight: extractTeardownInsight(text, title),
    saved: false,
    truncated,
    incomplete: missingTeardownSections(text).length > 0,
  };
  work.pool = known ? work.pool.map((other) => (other === known ? report : other)) : [...work.pool, report];
  work.panel.setReports(work.pool);
  work.saveSession();
  return report;
}

function showReport({ panel }: RankscanWork, report: ReportPoolItem, index: number): void {
  const { title, text, truncated, saved } = report;
  const content = readReportContent(text);
  panel.setReportDraft({ index, title, truncated, ...content });
  if (saved) panel.markSaved(index, content);
}

function reportNotice({ text, incomplete }: ReportPoolItem, isFromMemory: boolean): string {
  const missing = incomplete ? [] : missingOptionalTeardownSections(text);
  const notices = [
    isFromMemory && "这次没有联网检索到资料，报告是模型凭记忆写的，请核对后再保存。",
    missing.length > 0 &&
      `本次报告没拆到「${missing.join("、")}」：旧格式仍可保存；补齐后这份报告更好用（情节结构会进市场情节参考）。`,
  ];
  return notices.filter(Boolean).join("");
}

/** Brings a report of the pool back to the screen; a stored one is read among the materials. */
export async function openPoolReport(work: RankscanWork, id: string): Promise<void> {
  const report = work.pool.find((item) => item.id === id);
  if (!report?.saved) {
    if (report) showReport(work, report, DRAFT_WITHOUT_ENTRY.fromPool);
    return;
  }
  work.panel.setStitchNotice(`《${report.title}》已存入素材箱，可在素材箱「全局」分组查看或编辑。`);
}

/** What the ideas of the report are to be useful for. */
async function teardownProjectBrief({ ctx, root }: RankscanWork, brief: string): Promise<string> {
  const wish = brief.trim();
  if (root === undefined) {
    const lines = [
      "还没有书：这次拆解是为一本没定名的新书找材料。",
      `「${TEARDOWN_SECTIONS.inspirations}」写能挪到新书里的结构和手法，别假定已经有什么设定。`,
      `「${TEARDOWN_SECTIONS.plot}」照这本书真实的节奏写，好跟别的书放在一起比。`,
      wish && `作者对这次选材的定位线索：${wish}`,
    ];
    return lines.filter(Boolean).join("\n");
  }
  const project = await findProjectAt(ctx, root);
  const premise = project ? headByTokens(filledPremise(project.premise), PREMISE_HEAD_TOKENS).trim() : "";
  return [project?.meta.title, wish && `一句话定位：${wish}`, premise].filter(Boolean).join("\n");
}

/** The hints of a form that isn't filled in say nothing of the book. */
function filledPremise(premise: Premise): string {
  const fields = [...PREMISE_SECTION_KEYS].filter(([, field]) => isPremiseFieldFilled(premise[field]));
  return fields.map(([title, field]) => `${title}：${premise[field].trim()}`).join("\n");
}
