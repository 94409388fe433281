/**
 * Opens the ranking-scan desk: for the open book, or as the topic desk, where a new one begins. One desk is open at a time. It
 * stays open behind other views, and whoever asks for it again finds it as he left it.
 */

import { hasGlobalMaterial } from "../../../src/platform/book/materials.ts";
import { loadProjectCached } from "../../../src/platform/book/project-loader.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { webSearchKind } from "../../ai/provider-options.ts";
import { providerPreset } from "../../ai/provider-presets.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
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
  onOpenSettings?(): void;
}

const SEED_REPORT_LIMIT = 6;

const desks = new WeakMap<ProjectContext, RankscanDesk>();

export async function commandRankScanBook(
  ctx: ProjectContext,
  createPanel: RankscanPanelOpener,
  options: RankScanOptions = {},
): Promise<void> {
  const { fs, notify } = ctx.adapter;
  const isTopic = options.mode === "topic";
  if (!isTopic && !(await loadProjectCached(ctx))) {
    notify.warn("请先打开小说项目再扫榜：拆书灵感要贴着你这本书来写。");
    return;
  }
  const root = isTopic ? undefined : ctx.projectRoot;
  const seeds = (options.seedMaterialNames ?? []).filter((name) => name.trim()).slice(0, SEED_REPORT_LIMIT);

  const open = desks.get(ctx);
  if (open && open.work.root === root) {
    open.work.panel.show();
    await open.addSeeds(seeds);
    return;
  }
  if (open && !(await open.requestClose())) return;

  let session: ReadSession;
  try {
    session = await readRankscanSession(fs, root);
  } catch (error) {
    console.error("[rankscan] 工作区读不出来", error);
    notify.error("上次的工作区读不出来，请稍后重试。");
    return;
  }
  const hasWork = seeds.length > 0 || session.loaded !== null || (await hasMaterial(ctx, root));
  if (!hasWork && !webSearchKind(getSettings(ctx))) {
    await refuseWithoutSearch(ctx, isTopic, options.onOpenSettings);
    return;
  }
  warnOfDroppedReports(ctx, session.loaded?.droppedTitles ?? []);
  // The engines are shown with what the rankings say of them.
  const history = await loadSnapshotHistory(fs);
  const desk = new RankscanDesk(ctx, createPanel, { root, session, history }, options, () => desks.delete(ctx));
  desks.set(ctx, desk);
  await desk.addSeeds(seeds);
}

/** There is something to work with that no search has to bring. */
async function hasMaterial({ adapter: { fs } }: ProjectContext, root: string | undefined): Promise<boolean> {
  if (root === undefined) return hasGlobalMaterial(fs, TEARDOWN_REPORT_NAME_RE);
  return (await readDevPack({ fs, root })) !== "";
}

async function refuseWithoutSearch(
  ctx: ProjectContext,
  isTopic: boolean,
  onOpenSettings: (() => void) | undefined,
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
  if (answer === "去设置") onOpenSettings();
}

function warnOfDroppedReports({ adapter }: ProjectContext, titles: readonly string[]): void {
  if (titles.length === 0) return;
  const named = titles.slice(0, 3).map((title) => `《${title}》`);
  const more = titles.length > named.length ? ` 等 ${titles.length} 份` : "";
  adapter.notify.warn(
    `上次的报告池超过 ${POOL_LIMIT} 份上限，本次没有恢复 ${named.join("、")}${more}：下次先「存入素材箱」再把报告留在池里，正文就不会被裁掉。`,
  );
}
