/** The way from chapters that the author wrote elsewhere to a new book. */
import { failureText } from "../../../../core/text/failure-text.ts";
import { makeBook } from "../../../platform/book/new-book-folder.ts";
import { askNewTitle } from "../book-title.ts";
import type { HomeDeps } from "../home-deps.ts";
import { fileStem, readPickedTexts } from "../picked-texts.ts";
import { inNumberedOrder } from "./file-order.ts";
import { buildChapterImportPlan, renderChapterImportSummary, UNTITLED } from "./import-plan.ts";
import { importChaptersAsProject } from "./write-book.ts";

/** The new book's folder, or nothing when there is none. */
export async function importWrittenChapters(deps: HomeDeps, picked: readonly File[]): Promise<string | undefined> {
  const files = inNumberedOrder(picked);
  const { ctx, interaction, toasts } = deps;
  try {
    const plan = await interaction.withProgress({ title: "正在识别章节…" }, async () =>
      buildChapterImportPlan(await readPickedTexts(files)),
    );
    const { chapters, totalWords } = plan;
    if (chapters.length === 0) {
      toasts.warn("没有认出任何有正文的章节。设定文档请改用「txt 设定文档」导入。");
      return undefined;
    }
    const confirm = `确认，导入 ${chapters.length} 章`;
    const summary = renderChapterImportSummary(plan);
    if ((await interaction.confirm(summary, [confirm], { modal: true })) !== confirm) return undefined;
    const proposed = fileStem(files[0]?.name ?? "") || chapters[0]?.title || UNTITLED;
    const title = await askNewTitle(deps, "导入已有正文：书名", proposed);
    if (!title) return undefined;
    const { fs } = ctx.adapter;
    const made = await interaction.withProgress({ title: `正在导入 ${chapters.length} 章…` }, () =>
      makeBook(ctx.adapter, title, (root) => importChaptersAsProject(fs, root, title, plan)),
    );
    if (!made) return undefined;
    toasts.info(
      `已导入 ${chapters.length} 章 / ${totalWords} 字到「${title}」。设定还是空的：人物/世界观走概览的「同步设定增量」，实体词表/时间线/伏笔台账走检查中心和设定页的「提取」，都会逐份 diff 让你确认。`,
    );
    return made.root;
  } catch (error) {
    toasts.error(failureText(error, "正文导入失败。"));
    return undefined;
  }
}
