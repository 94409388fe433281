/** Writes the development pack to the book's materials, where planning finds it. */

import { isFileMissing, writeTextFile } from "../../../../src/platform/book/text-files.ts";
import { notifyProjectChanged } from "../../../../src/platform/change-notification.ts";
import { DEV_PACK_FILE, MATERIALS_DIR } from "../../../../src/platform/project-layout.ts";
import { localDayKey } from "../../../text/dates.ts";
import { failureText } from "../../../text/failure-text.ts";
import { askToOverwrite } from "../../ask-to-overwrite.ts";
import { devPackPath } from "../../development-pack.ts";
import { renderDevelopmentPack } from "../../topic/pack-document.ts";
import type { RankscanWork } from "../rankscan-work.ts";
import {
  deskBook,
  devStepInspiration,
  referenceTitles,
  requireEngine,
  selectedEngine,
  workingTitle,
} from "../references.ts";
import { loadPayoffInfo } from "./payoff.ts";

/** The pack as a document; nothing while there are neither people nor a world. */
export async function renderCurrentDevPack(work: RankscanWork, title: string): Promise<string | undefined> {
  const engine = selectedEngine(work);
  const { stitch } = work.panel;
  const { bible, worldStructure: world, openingPlan: plan, readerSimulation: reader } = stitch;
  if (!engine || !(bible || world)) return undefined;
  return renderDevelopmentPack({
    title,
    date: localDayKey(Date.now()),
    references: referenceTitles(work),
    engine,
    premiseText: stitch.premiseText,
    bible,
    world,
    opening: plan && reader && { plan, reader },
    devReview: stitch.devReview,
    devRevision: stitch.devRevision,
    inspirations: await devStepInspiration(work),
  });
}

export async function saveDevPack(work: RankscanWork): Promise<void> {
  const { ctx, panel, root } = work;
  const { fs, notify } = ctx.adapter;
  if (!requireEngine(work)) return;
  const place = `${MATERIALS_DIR}/${DEV_PACK_FILE}`;
  if (root === undefined) {
    panel.setStitchNotice(`选题台还没开书：开发包会在「就开这本书」时一起写进新书的 ${place}。`);
    return;
  }
  const { bible, worldStructure } = panel.stitch;
  if (!bible && !worldStructure) {
    panel.setStitchError("还没有可保存的开发包：先生成人物圣经或世界/结构。");
    return;
  }
  try {
    const path = devPackPath(root);
    if (!(await isFileMissing(fs, path)) && !(await askToOverwrite(ctx, DEV_PACK_FILE, "素材箱"))) {
      panel.setStitchNotice("已取消覆盖，原开发包未改动。");
      return;
    }
    const text = await renderCurrentDevPack(work, workingTitle(await deskBook(work)));
    if (!text) return;
    // A step may have brought a newer pack while the question stood open; what is written is that one.
    await writeTextFile(fs, path, text);
    panel.markDevPackSaved(path);
    notifyProjectChanged();
    await loadPayoffInfo(work);
    notify.info(`选题开发包已存入素材箱：${place}。`);
  } catch (error) {
    const failure = `保存开发包失败：${failureText(error, "文件写不进去，请稍后重试。")}`;
    panel.setStitchError(failure);
    notify.error(failure);
  }
}
