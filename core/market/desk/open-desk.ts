/**
 * Opens the ranking-scan desk: for the open book, or as the topic desk, where a new one begins. One desk is open at a time. It
 * stays open behind other views, and whoever asks for it again finds it as he left it.
 */

import { hasGlobalMaterial } from "../../../src/platform/book/materials.ts";
import { loadProjectCached } from "../../../src/platform/book/project-loader.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { claimForWindow, type Release } from "../../../src/platform/window-claim.ts";
import { webSearchKind } from "../../ai/provider-options.ts";
import { providerPreset } from "../../ai/provider-presets.ts";
import { getSettings, type SettingKey } from "../../ai/settings/settings-model.ts";
import { readDevPack } from "../development-pack.ts";
import { loadSnapshotHistory } from "../hot-list/snapshot-files.ts";
import { TEARDOWN_REPORT_NAME_RE } from "../web-teardown/saved-report.ts";
import { type DeskOptions, RankscanDesk } from "./rankscan-desk.ts";
import type { RankscanPanelOpener } from "./rankscan-protocol.ts";
import { POOL_LIMIT } from "./session.ts";
import { type ReadSession, readRankscanSession } from "./session-file.ts";

export interface RankScanOptions extends DeskOptions {
  /** The topic desk; else that of the open book. */
  mode?: "topic";
  /** Stored reports that come into the pool at once. */
  seedMaterialNames?: readonly string[] | undefined;
  /** The setting that stands in the way comes along. */
  onOpenSettings?(setting: SettingKey): void;
}

const SEED_REPORT_LIMIT = 6;

const desks = new WeakMap<ProjectContext, RankscanDesk>();

export async function commandRankScanBook(
  ctx: ProjectContext,
  createPanel: RankscanPanelOpener,
  options: RankScanOptions = {},
): Promise<void> {
  const { notify } = ctx.adapter;
  const isTopic = options.mode === "topic";
  if (!isTopic && !(await loadProjectCached(ctx))) {
    notify.warn("请先打开小说项目再扫榜：拆书灵感要贴着你这本书来写。");
    return;
  }
  const root = isTopic ? undefined : ctx.projectRoot;
  const seeds = (options.seedMaterialNames ?? []).filter((name) => name.trim()).slice(0, SEED_REPORT_LIMIT);

  const open = desks.get(ctx);
  if (open && open.work.root === root) {
    open.lookAtBook();
    open.work.panel.show();
    await open.addSeeds(seeds);
    return;
  }
  if (open && !(await open.requestClose())) return;

  const release = await claimWorkspace(ctx, root);
  if (!release) return;
  let desk: RankscanDesk | undefined;
  try {
    desk = await openDesk(ctx, createPanel, { root, seeds, onClosed: release }, options);
  } finally {
    if (!desk) release();
  }
  await desk?.addSeeds(seeds);
}

const GO_ON_HERE = "在这里接着用";

/** Two windows with the same workspace would write over each other's. Nothing when the other window is to keep it. */
function claimWorkspace(ctx: ProjectContext, root: string | undefined): Promise<Release | undefined> {
  const name = root === undefined ? "选题台" : "这本书的扫榜拆书";
  const question = `${name}正开在另一个窗口里。在这里接着用，那边会关上，还没生成完的内容会中断。`;
  const mayTake = async () => (await ctx.adapter.interaction.confirm(question, [GO_ON_HERE, "取消"])) === GO_ON_HERE;
  return claimForWindow(`quillery desk ${root ?? ""}`, mayTake, () => desks.get(ctx)?.leaveToOtherWindow());
}

interface Opening {
  root: string | undefined;
  seeds: readonly string[];
  onClosed(): void;
}

/** Nothing when there is no opening it, which the author has been told. */
async function openDesk(
  ctx: ProjectContext,
  createPanel: RankscanPanelOpener,
  { root, seeds, onClosed }: Opening,
  options: RankScanOptions,
): Promise<RankscanDesk | undefined> {
  const { fs, notify } = ctx.adapter;
  let session: ReadSession;
  try {
    session = await readRankscanSession(fs, root);
  } catch (error) {
    console.error("[rankscan] 工作区读不出来", error);
    notify.error("上次的工作区读不出来，请稍后重试。");
    return undefined;
  }
  const hasPack = root !== undefined && (await readDevPack({ fs, root })) !== "";
  const hasReports = async () => root === undefined && (await hasGlobalMaterial(fs, TEARDOWN_REPORT_NAME_RE));
  const hasWork = seeds.length > 0 || session.loaded !== null || hasPack || (await hasReports());
  if (!hasWork && !webSearchKind(getSettings(ctx))) {
    await refuseWithoutSearch(ctx, root === undefined, options.onOpenSettings);
    return undefined;
  }
  warnOfDroppedReports(ctx, session.loaded?.droppedTitles ?? []);
  // The engines are shown with what the rankings say of them.
  const history = await loadSnapshotHistory(fs);
  const desk = new RankscanDesk(ctx, createPanel, { root, session, hasPack, history }, options, () => {
    desks.delete(ctx);
    onClosed();
  });
  desks.set(ctx, desk);
  return desk;
}

async function refuseWithoutSearch(
  ctx: ProjectContext,
  isTopic: boolean,
  onOpenSettings: RankScanOptions["onOpenSettings"],
): Promise<void> {
  const { notify, interaction } = ctx.adapter;
  const { provider, fandomWebSearch } = getSettings(ctx);
  const { label } = providerPreset(provider);
  const need = fandomWebSearch
    ? `当前供应商（${label}）不支持联网检索，请换到智谱 GLM、阿里百炼或 DeepSeek`
    : `请到设置打开「联网检索」（当前供应商 ${label}）`;
  const message = `${isTopic ? "选题台" : "扫榜拆书"}需要联网检索：${need}。`;
  if (!onOpenSettings) {
    notify.warn(message);
    return;
  }
  const answer = await interaction.confirm(message, ["去设置", "取消"], { level: "warn", modal: true });
  if (answer === "去设置") onOpenSettings(fandomWebSearch ? "provider" : "fandomWebSearch");
}

function warnOfDroppedReports({ adapter }: ProjectContext, titles: readonly string[]): void {
  if (titles.length === 0) return;
  const named = titles.slice(0, 3).map((title) => `《${title}》`);
  const more = titles.length > named.length ? ` 等 ${titles.length} 份` : "";
  adapter.notify.warn(
    `上次的报告池超过 ${POOL_LIMIT} 份上限，本次没有恢复 ${named.join("、")}${more}：下次先「存入素材箱」再把报告留在池里，正文就不会被裁掉。`,
  );
}
