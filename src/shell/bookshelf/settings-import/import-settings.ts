/** The way from an author's text files to a new book with its settings filled in. */
import { failureText } from "../../../../core/text/failure-text.ts";
import { makeBook } from "../../../platform/book/new-book-folder.ts";
import { askNewTitle } from "../book-title.ts";
import type { HomeDeps } from "../home-deps.ts";
import { readPickedTexts } from "../picked-texts.ts";
import { planTxtSettingsImport, renderTxtImportSummary } from "./import-plan.ts";
import { writeTxtImportProject } from "./write-book.ts";

const CONFIRM = "确认，继续建项目";

/** The new book's folder and the document to open first, or nothing when there is no new book. */
export async function importTxtSettings(deps: HomeDeps, files: readonly File[]) {
  const { ctx, interaction, toasts } = deps;
  const { fs } = ctx.adapter;
  try {
    const plan = planTxtSettingsImport(await readPickedTexts(files));
    if (!plan.fileCount) {
      toasts.warn("没有读到有效文本，请检查所选文件。");
      return undefined;
    }
    const summary = renderTxtImportSummary(plan);
    if ((await interaction.confirm(summary, [CONFIRM], { modal: true, level: "info" })) !== CONFIRM) return undefined;
    const title = await askNewTitle(deps, "导入 txt 设定：书名", plan.suggestedTitle);
    if (!title) return undefined;
    const made = await makeBook(ctx.adapter, title, (folder) => writeTxtImportProject(fs, folder, title, plan));
    if (!made) return undefined;
    const left = plan.stashes.length ? `，${plan.stashes.length} 处未归类内容已存入素材箱` : "";
    toasts.info(`已从 ${plan.fileCount} 个文件建立项目「${title}」${left}。`);
    return { folder: made.root, autoEditDoc: plan.docs[0]?.doc };
  } catch (error) {
    toasts.error(failureText(error, "txt 导入失败。"));
    return undefined;
  }
}
