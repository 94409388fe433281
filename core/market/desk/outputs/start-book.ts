/**
 * Makes a book of what the topic desk has worked out. Premise, development pack and workspace come along while the folder is
 * filled, so a new book has all of them, or there is none.
 */

import { createProjectFiles } from "../../../../src/platform/book/book-creation.ts";
import { refuseWhileTaskRuns } from "../../../../src/platform/book/busy-book.ts";
import { makeBook } from "../../../../src/platform/book/new-book-folder.ts";
import type { TextFile } from "../../../../src/platform/file-store.ts";
import {
  DEV_PACK_FILE,
  DOC_FILES,
  MATERIALS_DIR,
  RANKSCAN_SESSION_FILE,
} from "../../../../src/platform/project-layout.ts";
import { isPremiseFilled, parsePremise } from "../../../project/bible/premise.ts";
import { bareTitle } from "../../../text/bare-title.ts";
import { failureText } from "../../../text/failure-text.ts";
import type { RankscanWork } from "../rankscan-work.ts";
import { selectedEngine } from "../references.ts";
import { buildRankscanSession } from "../session.ts";
import { renderCurrentDevPack } from "./save-pack.ts";

export interface NewBook {
  root: string;
  title: string;
  /** The development pack came along. */
  hasPack: boolean;
}

const START_ANYWAY = "仍然开书";

/** Nothing when no book was made, which the author has been told. */
export async function startBookFromTopic(work: RankscanWork): Promise<NewBook | undefined> {
  const { ctx, panel } = work;
  const { interaction, notify } = ctx.adapter;
  const { premiseText } = panel.stitch;
  if (!premiseText.trim()) {
    panel.setStitchNotice("还差一步：先把选中的引擎展开成创作要求（阶段 3），再开书。", true);
    return undefined;
  }
  if (refuseWhileTaskRuns(ctx)) return undefined;
  const name = bareTitle(selectedEngine(work)?.title ?? "");
  const prompt = "就开这本书：书名（之后可在书架「⋯ → 改名」改）";
  const answer = await interaction.input(prompt, name || "未命名", "请输入书名");
  if (answer === undefined) {
    panel.setStitchNotice("已取消开书：这一轮选材还在，想好了再点。", true);
    return undefined;
  }
  const title = bareTitle(answer);
  if (!title) {
    notify.warn("书名不能为空。");
    return undefined;
  }
  if (!isPremiseFilled(parsePremise(premiseText))) {
    const question =
      "这份创作要求没有完全匹配模板（可能缺字段）。开书后要自己补全，之后的世界观/大纲生成会按现有内容走。仍要开这本书？";
    const options = { level: "warn", modal: true } as const;
    if ((await interaction.confirm(question, [START_ANYWAY, "先回去改"], options)) !== START_ANYWAY) {
      panel.setStitchNotice("已取消开书：先补创作要求，再点「就开这本书」。", true);
      return undefined;
    }
  }
  // A task may have begun while the questions stood open.
  if (refuseWhileTaskRuns(ctx)) return undefined;
  try {
    const pack = await renderCurrentDevPack(work, title);
    const files: TextFile[] = [
      { path: DOC_FILES.premise, text: premiseText },
      ...(pack ? [{ path: `${MATERIALS_DIR}/${DEV_PACK_FILE}`, text: pack }] : []),
      { path: RANKSCAN_SESSION_FILE, text: JSON.stringify(buildRankscanSession(work, pack !== undefined)) },
    ];
    const made = await makeBook(ctx.adapter, title, (root) =>
      createProjectFiles(ctx.adapter.fs, root, title, undefined, files),
    );
    return made && { root: made.root, title, hasPack: pack !== undefined };
  } catch (error) {
    panel.setStitchError(`开书失败：${failureText(error, "文件写不进去，请稍后重试。")}`);
    return undefined;
  }
}
