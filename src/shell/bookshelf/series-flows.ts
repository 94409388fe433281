/** Settings that several books of one world share: out of a book into a template, and from there into another book. */
import {
  compareSeriesTemplate,
  importSeriesTemplate,
  listSeriesTemplates,
  saveSeriesTemplate,
  seriesDocStatus,
} from "../../../core/project/notes/series-template-file.ts";
import { formatThousands } from "../../../core/text/number-format.ts";
import type { HomeDeps } from "./home-deps.ts";
import type { BookEntry } from "./known-books.ts";

/**
 * Nothing is saved until both questions are answered; leaving either one, choosing no document or
 * typing a blank name ends it.
 */
export async function saveAsSeriesTemplate({ ctx, interaction, toasts }: HomeDeps, book: BookEntry): Promise<void> {
  const docs = (await seriesDocStatus(ctx, book.root)).map((doc) => ({
    ...doc,
    item: `${doc.label}（${formatThousands(doc.words)} 字${doc.filled ? "" : "，模板未填"}）`,
  }));
  const chosen = await interaction.pickMany(
    docs.map((doc) => doc.item),
    "存哪些进系列模板？（实体词表/时间线/伏笔台账没写过就没有内容）",
  );
  if (!chosen?.length) return;
  const name = (await interaction.input("系列模板名称（同一世界观起一个系列名）", book.title))?.trim();
  if (!name) return;
  // The text of an item is the only way back to its document, so two items must not read alike.
  // The kinds keep the order of `docs`, not that of the choosing.
  const kinds = docs.filter((doc) => chosen.includes(doc.item)).map((doc) => doc.kind);
  await saveSeriesTemplate(ctx, book.root, name, kinds);
  toasts.info("系列模板已存入素材箱（全局）。建新书时可选「从系列模板带入设定」。");
}

/**
 * Compares first, then asks, and writes to the book only after the warning is confirmed.
 */
export async function syncFromSeriesTemplate({ ctx, interaction, toasts }: HomeDeps, book: BookEntry): Promise<void> {
  const names = (await listSeriesTemplates(ctx.adapter.fs)).map((template) => template.name);
  if (!names.length) {
    toasts.info("还没有系列模板：先在某本书的「⋯ → 存为系列模板」里存一份。");
    return;
  }
  const name = await interaction.pick(names, "从哪个系列模板同步？（单向：系列 → 本书）");
  if (!name) return;
  const docs = (await compareSeriesTemplate(ctx, book.root, name)).map((doc) => ({
    ...doc,
    item: comparisonItem(doc),
  }));
  const chosen = await interaction.pickMany(
    docs.map((doc) => doc.item),
    "选择要带入本书的文档（会覆盖本书现有内容）",
  );
  if (!chosen?.length) return;
  // Documents that the template lacks are listed too, so that the author sees the gap, but they
  // are dropped here: of three chosen with one missing, two go on.
  const kinds = docs.filter((doc) => doc.hasSeries && chosen.includes(doc.item)).map((doc) => doc.kind);
  if (!kinds.length) {
    toasts.info("所选文档在系列模板里都没有内容，没有可同步的。");
    return;
  }
  const question = "同步会用系列模板的版本覆盖本书对应设定，所选文档在本书里的改动会丢失。继续？";
  if (!(await interaction.confirm(question, ["继续同步"], { modal: true, level: "warn" }))) return;
  const written = await importSeriesTemplate(ctx, book.root, name, kinds);
  // Counts what the import reports as written, not what was chosen.
  const labels = docs.filter((doc) => written.includes(doc.kind)).map((doc) => doc.label);
  toasts.info(`已同步 ${labels.length} 份设定：${labels.join("、")}。`);
}

type Comparison = Awaited<ReturnType<typeof compareSeriesTemplate>>[number];

/**
 * The order matters: a document missing on both sides is reported as missing from the template,
 * since there is nothing to bring in. `same` is looked at only when both sides have one.
 */
function comparisonItem({ label, hasProject, hasSeries, projectWords, seriesWords, same }: Comparison): string {
  if (!hasSeries) return `${label}：系列模板里没有`;
  if (!hasProject) return `${label}：本书还没有这份设定（系列 ${seriesWords} 字）`;
  return `${label}：书里 ${projectWords} 字 ｜ 系列 ${seriesWords} 字${same ? "（一致）" : ""}`;
}
