/**
 * Completes and corrects the archive's key events, and nothing else of it, by what the web says. The deviation check holds
 * the book against them.
 */
import type { Project } from "../../src/platform/book/project.ts";
import { docPath } from "../../src/platform/book/project-docs.ts";
import { clearReviewFingerprints } from "../../src/platform/book/project-meta.ts";
import { notifyProjectChanged } from "../../src/platform/change-notification.ts";
import { readTextForUpdate } from "../../src/platform/file-store.ts";
import type { ProjectContext } from "../../src/platform/platform-adapter.ts";
import { requireFandomSource, withProject } from "../ai/command-kit.ts";
import { reviewDocument } from "../ai/generation/document-generation.ts";
import { offerVersions } from "../ai/generation/offer-versions.ts";
import { webSearchKind } from "../ai/provider-options.ts";
import { providerPreset } from "../ai/provider-presets.ts";
import { getSettings } from "../ai/settings/settings-model.ts";
import { rejectToRawFile, reportGenerateOnlyFailure, reportUnmatched } from "../ai/task-reports.ts";
import { buildFandomEventsAuditPrompt } from "../craft/prompts/fandom-research.ts";
import { parseFandomArchive, sourceWorkTitle } from "../project/bible/fandom-archive.ts";
import { splitLines } from "../text/lines.ts";
import { askArchivist } from "./fandom-request.ts";
import { latinWordsWarning } from "./latin-words.ts";
import { auditArchive, type CanonAudit, findEntryLines, parseCanonAudit } from "./replies/canon-audit.ts";
import { searchFailure } from "./research-stage.ts";
import { searchSourceWork } from "./sources/source-queries.ts";

const ACTION = "补全原作关键事件";
const MAX_TOKENS = 4096;

export async function auditFandomEvents(ctx: ProjectContext): Promise<void> {
  await withProject(ctx, async (project) => {
    if (!(await requireFandomSource(ctx, project, ACTION))) return;
    const settings = getSettings(ctx);
    if (webSearchKind(settings)) await auditEvents(ctx, project);
    else {
      const { label } = providerPreset(settings.provider);
      ctx.adapter.notify.warn(
        `补全原作事件需要联网检索：请先开启「联网检索」并使用智谱、百炼或 DeepSeek 供应商（当前：${label}）。`,
      );
    }
  });
}

async function auditEvents(ctx: ProjectContext, project: Project): Promise<void> {
  const { notify } = ctx.adapter;
  let [before, after] = ["", ""];
  const decision = await offerVersions(
    async () => {
      const audit = await requestAudit(ctx, project);
      if (!audit) return undefined;
      const current = await readArchive(project);
      const next = auditArchive(current, audit, ["events"]);
      if (next === current) {
        notify.info("事件台账无需更新（模型没有报出任何有效修改）。");
        return undefined;
      }
      const latin = latinWordsWarning("补全后的原作档案", next);
      if (latin) notify.warn(latin);
      return audit;
    },
    (audit, isFurther) =>
      reviewDocument(
        ctx,
        project,
        { kind: "fandom", label: ACTION, gate: missingSource, showUnchanged: isFurther },
        (text) => {
          [before, after] = [text, auditArchive(text, audit, ["events"])];
          return after;
        },
      ),
  );
  if (!decision) return;
  const { choice, version: audit } = decision;
  if (choice === "reject") {
    notify.info("已放弃本次补全，原作档案未更新。");
    return;
  }
  if (typeof choice === "object") {
    const message = (path: string) =>
      `补全后的原作档案不合规（${choice.problem}），原始输出已存为 ${path}，原作档案未更新。`;
    await rejectToRawFile(ctx, project, "fandom", after, message, ACTION);
    return;
  }
  await clearReviewFingerprints(project);
  notifyProjectChanged();
  reportUpdated(ctx, before, audit);
}

/** Nothing else of the archive changes, so nothing else can be wrong with it now. */
function missingSource(text: string): string | undefined {
  return sourceWorkTitle(parseFandomArchive(text)) ? undefined : "原著名称丢失";
}

/** Undefined when there is nothing to go by; the author knows why. */
async function requestAudit(ctx: ProjectContext, project: Project): Promise<CanonAudit | undefined> {
  const { interaction, notify } = ctx.adapter;
  const settings = getSettings(ctx);
  const archive = parseFandomArchive(await readArchive(project));
  const { events, deviation } = archive;
  const sourceWork = sourceWorkTitle(archive);
  const isSearchedHere = webSearchKind(settings) === "deepseek-search-api";
  const refuse = (reason: string) => notify.warn(`联网检索没有返回可用资料（${reason}），事件台账未更新。`);

  let material: string | undefined;
  let hostSearchCalls: number | undefined;
  if (isSearchedHere) {
    const title = `${ACTION} · 联网检索（DeepSeek 搜索）`;
    const found = await interaction.withProgress({ title, cancellable: true }, (progress, signal) =>
      searchSourceWork(ctx, { sourceWork, signal, onProgress: (text) => progress.report(text) }),
    );
    if (found.aborted) notify.info("已取消，原作档案未更新。");
    else if (!found.material) refuse(searchFailure(found.error));
    if (!found.material) return undefined;
    ({ material, calls: hostSearchCalls } = found);
  }

  const webSearch = !isSearchedHere;
  const prompt = buildFandomEventsAuditPrompt({ sourceWork, events, deviation, material, webSearch });
  const reply = await askArchivist(ctx, prompt, {
    label: ACTION,
    category: "原作档案(事件补全)",
    maxTokens: MAX_TOKENS,
    autoContinue: true,
    webSearch,
    ...(hostSearchCalls !== undefined && { hostSearchCalls }),
  });
  if (!reply.ok) {
    reportGenerateOnlyFailure(ctx, reply);
    return undefined;
  }
  if (webSearch && !reply.webSearchUsed) {
    refuse("当前模型没有联网检索");
    return undefined;
  }
  const audit = parseCanonAudit(reply.text, () => "events");
  if (audit.verdict || audit.fixes.length > 0 || audit.removals.length > 0) {
    await reportUnmatched(ctx, project, "fandom", reply.text, audit.unplaced ?? []);
    return audit;
  }
  const message = (path: string) =>
    `补全原作事件输出不合规（解析不到任何校对报告内容），原始输出已存为 ${path}，原作档案未更新。`;
  await rejectToRawFile(ctx, project, "fandom", reply.text, message);
  return undefined;
}

function readArchive(project: Project): Promise<string> {
  return readTextForUpdate(project.fs, docPath(project, "fandom"));
}

function eventLines(archive: string): string[] {
  return splitLines(parseFandomArchive(archive).events).filter((line) => line.trim() !== "");
}

function reportUpdated(ctx: ProjectContext, before: string, { verdict, fixes, removals }: CanonAudit): void {
  const { notify } = ctx.adapter;
  const known = eventLines(before);
  const eventFixes = fixes.filter(({ kind }) => kind === "events");
  const corrected = eventFixes.filter(({ name }) => findEntryLines(known, name).length > 0).length;
  const removed = removals.filter(({ kind }) => kind === "events").length;
  const counts = `（补 ${eventFixes.length - corrected}、修正 ${corrected}、删误收 ${removed}）`;
  if (/了解有限|部分存疑/.test(verdict)) {
    notify.warn(`事件台账已更新${counts}，但校对结论「${verdict}」——请务必人工核对后再继续。`);
  } else notify.info(`事件台账已更新${counts}。主线偏差体检与写作注入都会以它为准。`);
}
