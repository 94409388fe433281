/** Hands the premise to the book's editor, where the author looks through it before it counts. */

import { sendDocDraft } from "../../../ai/host-registry.ts";
import { setPremiseSection } from "../../../project/bible/premise.ts";
import type { RankscanWork } from "../rankscan-work.ts";
import { deskBook } from "../references.ts";

/** The panel stays open when the author opens another book, which its work must not reach. */
export async function isOwnBookOpen(work: RankscanWork): Promise<boolean> {
  const { ctx, root, panel } = work;
  if (root !== undefined && ctx.projectRoot === root) return true;
  const title = (await deskBook(work))?.meta.title ?? "";
  panel.setStitchError(`这个面板属于《${title}》，请先打开那本书。`);
  return false;
}

export async function writePremiseToEditor(work: RankscanWork): Promise<void> {
  const { ctx, panel, root } = work;
  const { premiseText } = panel.stitch;
  if (!premiseText.trim()) {
    panel.setStitchError("还没有可写入的创作要求，先生成预览。");
    return;
  }
  if (root === undefined) {
    panel.setStitchNotice("还没有书可写入：点「就开这本书」，创作要求会直接写进新书的 premise.md。");
    return;
  }
  if (!(await isOwnBookOpen(work))) return;
  // How the book is to be written is the author's own word, which no draft replaces.
  const directives = (await deskBook(work))?.premise.directives ?? "";
  sendDocDraft("premise", directives.trim() ? setPremiseSection(premiseText, "directives", directives) : premiseText);
  panel.setStitchNotice("创作要求草稿已写入编辑器：检查修订后点「保存」才会写入 premise.md。");
  ctx.adapter.notify.info("创作要求草稿已填入编辑器，检查修订后点「保存」写入 premise.md。");
}
