/** What can be done with a book from the shelf. */
import { isTaskLockHeld } from "../../../core/ai/task-lock.ts";
import { failureText } from "../../../core/text/failure-text.ts";
import { isOpenElsewhere } from "../../platform/book/open-here.ts";
import { enqueueByKey } from "../../platform/keyed-queue.ts";
import { PROJECT_META_FILE } from "../../platform/project-layout.ts";
import { joinPath } from "../../platform/store-paths.ts";
import type { HomeDeps } from "./home-deps.ts";
import type { BookEntry } from "./known-books.ts";
import { renameProject } from "./rename-book.ts";
import { saveAsSeriesTemplate, syncFromSeriesTemplate } from "./series-flows.ts";

/** `redraw` shows the shelf as it is now. */
export async function openBookMenu(deps: HomeDeps, book: BookEntry, redraw: () => void): Promise<void> {
  const { ctx, interaction, toasts } = deps;
  const { root, title } = book;
  const entries: [label: string, action: (() => unknown) | undefined][] = [
    ["导出", deps.onExport && (() => deps.onExport?.(root))],
    ["创作助手", deps.onAssistant && (() => deps.onAssistant?.(root))],
    ["全书检索", deps.onSearch && (() => deps.onSearch?.(root))],
    ["历史版本", deps.onHistory && (() => deps.onHistory?.(root))],
    ["校对与排版", deps.onProofread && (() => deps.onProofread?.(root))],
    ["存为系列模板", () => runSeriesFlow(deps, () => saveAsSeriesTemplate(deps, book))],
    ["从系列同步设定", () => runSeriesFlow(deps, () => syncFromSeriesTemplate(deps, book))],
    [
      "改名",
      async () => {
        if (await renameProject(ctx, root)) redraw();
      },
    ],
    ["删除", () => deleteBook(deps, book, redraw)],
  ];
  const existing = entries.filter(([, action]) => action);
  const choice = await interaction.confirm(
    `《${title}》`,
    existing.map(([label]) => label),
    { modal: true },
  );
  try {
    await existing.find(([label]) => label === choice)?.[1]?.();
  } catch (error) {
    toasts.error(failureText(error, `「${choice}」没有完成，请重试。`));
  }
}

/** Declining to overwrite something is an answer, not a failure. */
async function runSeriesFlow({ toasts }: HomeDeps, flow: () => Promise<void>): Promise<void> {
  try {
    await flow();
  } catch (error) {
    const text = failureText(error, "系列模板操作没有完成，请重试。");
    toasts.show(text.includes("取消") ? "info" : "warn", text);
  }
}

async function deleteBook(deps: HomeDeps, { root, title, hasTwin }: BookEntry, redraw: () => void): Promise<void> {
  const { ctx, interaction, toasts } = deps;
  // A running task would go on writing, and leave a book without its settings on the shelf.
  const isBusy = async () => {
    const busy = root === ctx.projectRoot && isTaskLockHeld();
    if (busy) toasts.warn("有任务正在进行中（生成/批量/问答），请等它结束（或先停止）再删除。");
    // What he has typed there would have no book to go to.
    const isOpen = !busy && (await isOpenElsewhere(root));
    if (isOpen) toasts.warn(`《${title}》还开在另一个窗口里：请先关掉那个窗口，再回来删除。`);
    return busy || isOpen;
  };
  if (await isBusy()) return;
  const question = `删除项目《${title}》？书稿与设定将一并删除，不可恢复（建议先导出 zip 备份）。`;
  const which = hasTwin ? `\n书架上有同名的书，这一本在文件夹「${root}」。` : "";
  const answer = await interaction.confirm(question + which, ["确认删除"], { modal: true, level: "warn" });
  if (!answer || (await isBusy())) return;
  // In the turn of the book's record: a save that is under way would else bring it back as an empty book.
  await enqueueByKey(joinPath(root, PROJECT_META_FILE), () => ctx.adapter.fs.delete(root));
  await deps.onProjectRemoved(root);
  toasts.info(`《${title}》已删除。`);
  redraw();
}
