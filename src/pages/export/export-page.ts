/** The export centre: the book as a manuscript, as an e-book or as a backup, each with one press. */
import "./export-page.css";
import { unsavedTexts } from "../../../core/studio/writing/drafts.ts";
import { failureText } from "../../../core/text/failure-text.ts";
import { formatThousands } from "../../../core/text/number-format.ts";
import { namePlaces } from "../../../core/text/unsaved-places.ts";
import { daysSinceExport, readBackupRecord, recordExport } from "../../shell/bookshelf/backup-record.ts";
import { showTextAreaDialog } from "../../shell/dialogs/sheets.ts";
import { button, element } from "../../shell/elements.ts";
import type { PageHost } from "../../shell/router/view-table.ts";
import { pageHead } from "../page-head.ts";
import { openPageView, restWhile } from "../page-view.ts";
import { NOTHING_WRITTEN, runExport } from "./build-export.ts";
import { totalWords } from "./chapter-text.ts";
import {
  EXPORT_RANGE_LABELS,
  type ExportBook,
  type ExportRange,
  loadExportBook,
  missingChapters,
  selectExportRange,
} from "./export-book.ts";
import { type ExportChoices, exportChoices } from "./export-choices.ts";
import {
  EXPORT_FORMATS,
  EXPORT_GROUPS,
  type ExportFormat,
  type ExportFormatId,
  exportFormatById,
} from "./export-formats.ts";
import { sanitizeFileStem } from "./export-names.ts";
import { leftOut } from "./left-out.ts";
import { splitTagText } from "./submission/tags.ts";

/**
 * Stands on the page while the book is first read, and in the progress dialog while an export
 * reads it anew.
 */
const READING = "正在整理书稿…";

/** Time for the page to show what it says before the work takes it. */
const DRAW_MS = 40;

/** One at a time, whichever page began it: the author may leave and come back meanwhile. */
let running: Promise<void> | undefined;

/**
 * Loads the book before it builds anything. When loading fails, the reason takes the place of the
 * whole page, so an `ExportPage` always starts with a complete book. An export that an earlier
 * page began keeps this view at rest too, and the date of the last export is read again when it is
 * over.
 */
export async function renderExportCenter(slot: HTMLElement, root: string, host: PageHost): Promise<void> {
  const view = openPageView(slot, "export-page");
  view.append(element("p", "page-note", READING));
  const { fs } = host.ctx.adapter;
  let book: ExportBook;
  try {
    book = await loadExportBook(fs, root);
  } catch (error) {
    console.error("[export] book not loaded", error);
    const reason = failureText(error, "项目文件可能已被删除或损坏。回到书架重新打开；若数据重要，先用其它备份恢复。");
    view.replaceChildren(element("h2", "", "这本书打不开了"), element("p", "page-note", reason));
    return;
  }
  const page = new ExportPage(view, book, host);
  await page.showLastExport();
  // Kept in a constant because `running` is cleared when the export ends, while the function given
  // to `restWhile` needs that very promise.
  const earlier = running;
  if (earlier) void restWhile(view, () => earlier).then(() => page.showLastExport());
}

/**
 * Builds its elements once and afterwards changes them in place. While it builds, each part that
 * depends on the book or the choices puts a function into `#updates`; `#refresh` runs them all. So
 * whoever replaces `#book` or changes `#choices` must call `#refresh`, as `#readAgain` and
 * `#choose` do, or the page shows old counts and names.
 */
class ExportPage {
  readonly #view: HTMLFieldSetElement;
  /** As last read: each export reads it anew. */
  #book: ExportBook;
  readonly #host: PageHost;
  /**
   * The record that `exportChoices` remembers for this book, not a copy. It has to be changed in
   * place: a new object here would be forgotten as soon as the author leaves the page.
   */
  readonly #choices: ExportChoices;
  readonly #lastExport = element("p", "page-note");
  /** Each brings one part of the page in line with the book and the present choices. */
  readonly #updates: (() => void)[] = [];

  /**
   * The parts are built first and filled last. Building a live part registers its function without
   * running it, so the `#refresh` at the end has to come after all of them; until then they have
   * no text.
   */
  constructor(view: HTMLFieldSetElement, book: ExportBook, host: PageHost) {
    this.#view = view;
    this.#book = book;
    this.#host = host;
    this.#choices = exportChoices(book);
    const head = pageHead("导出中心", book.title, "");
    head.append(
      this.#live(element("p", "page-head__lead"), () => this.#statistics()),
      this.#lastExport,
    );
    view.replaceChildren(
      head,
      this.#fileName(),
      this.#submissionCard(),
      this.#renderRangeChips("正文范围", "range"),
      ...EXPORT_GROUPS.map(({ id, heading, note }) => {
        const group = element("section", "export-group");
        const title = element("h3", "export-group__title", heading);
        title.append(element("small", "page-note", note));
        // The submission package is in the list of formats as well, so besides its card it gets a
        // row among the delivery formats.
        const formats = EXPORT_FORMATS.filter((format) => format.group === id);
        group.append(title, ...formats.map((format) => this.#row(format)));
        return group;
      }),
      element(
        "p",
        "page-note",
        "Web 版保存到浏览器下载列表；Android 版保存到「文档/quillery/导出」。项目备份 zip 可在书架「导入」原样回导。",
      ),
    );
    this.#refresh();
  }

  /**
   * No recorded export and an export today are different answers: `undefined` gives the advice to
   * export once, 0 gives "today". That is why the test is for `undefined` and not for a falsy
   * value.
   */
  async showLastExport(): Promise<void> {
    const days = daysSinceExport(await readBackupRecord(this.#book.fs, this.#book.root));
    if (days === undefined) this.#lastExport.textContent = "还没有导出过——导出一次，换机、清缓存都不怕丢稿";
    else this.#lastExport.textContent = days === 0 ? "今天导出过" : `${days} 天前导出过`;
  }

  /**
   * The plan is mentioned when it goes beyond what is written: 12 written of 40 planned shows both
   * numbers, 12 of 12 the written ones alone. Without a written chapter the line says what to do
   * first.
   */
  #statistics(): string {
    const { chapters, plannedChapters } = this.#book;
    const count = chapters.length;
    if (count === 0) return "还没有已成章的正文：先写一章，或至少生成一次正文再导出";
    const written = `已成章 ${formatThousands(count)} 章 · 约 ${formatThousands(totalWords(chapters))} 字`;
    return plannedChapters > count ? `${written} · 计划 ${formatThousands(plannedChapters)} 章` : written;
  }

  #refresh(): void {
    for (const update of this.#updates) update();
  }

  /**
   * Copies the new values into the remembered record and then refreshes everything, because one
   * choice shows in several places: a range changes the pressed chip, the count beside it, the
   * gaps and the rows of the formats.
   */
  #choose(choice: Partial<ExportChoices>): void {
    Object.assign(this.#choices, choice);
    this.#refresh();
  }

  /** Text that follows the book and the choices. */
  #live<Target extends HTMLElement>(target: Target, text: () => string): Target {
    // Both values are read when the update runs, not now, so the text follows a book that has been
    // replaced since.
    this.#updates.push(() => {
      target.textContent = text();
    });
    return target;
  }

  /**
   * Counts what the range really yields: with two written chapters the first three are 2.
   */
  #chapterCount(range: ExportRange): string {
    return `${formatThousands(selectExportRange(this.#book.chapters, range).length)} 章`;
  }

  /** An editor must not be the first to see that a chapter is missing in the middle. */
  #gaps(range: ExportRange): string {
    // Gaps are looked for inside the chosen range. With chapters 1, 2, 5 and 9 written, the first
    // three are 1, 2 and 5, so 3 and 4 are missing, while 6 to 8 are not mentioned. A single gap
    // is named by its number, several are counted.
    const missing = missingChapters(selectExportRange(this.#book.chapters, range));
    if (missing.length === 0) return "";
    return missing.length === 1 ? ` · 缺第 ${missing[0]} 章` : ` · 中间缺 ${formatThousands(missing.length)} 章`;
  }

  #fileName(): HTMLElement {
    const { input } = this.#host.interaction;
    // The button starts without a label because its content is appended below. `undefined` from
    // the dialog means that the author cancelled, and changes nothing; an empty name is an answer,
    // which `sanitizeFileStem` turns into the name for untitled books.
    const change = button("", "export-name", async () => {
      const name = await input("导出文件名（不含扩展名）", this.#choices.fileStem, "例如：剑与灯");
      if (name !== undefined) this.#choose({ fileStem: sanitizeFileStem(name) });
    });
    change.append(
      element("span", "page-note", "文件名"),
      this.#live(element("strong", "export-name__stem"), () => this.#choices.fileStem),
      element("span", "export-name__change", "修改"),
    );
    // The label is what a screen reader says in place of the button's content, so it must follow
    // the file name just as the visible text does.
    this.#updates.push(() => change.setAttribute("aria-label", `修改导出文件名，当前为 ${this.#choices.fileStem}`));
    return change;
  }

  #submissionCard(): HTMLElement {
    const card = element("section", "page-card");
    const writeSynopsis = this.#live(
      button("", "page-button", async () => {
        const synopsis = await showTextAreaDialog(document.body, {
          prompt: "投稿包简介（建议 100–300 字；留空则使用创作要求里的一句话简介）",
          value: this.#choices.synopsis,
          placeHolder: "例：少年提灯夜行，以寿命为引点亮一盏灯……",
          rows: 8,
        });
        // An emptied text is stored as "" and so clears the synopsis, while cancelling keeps the
        // earlier one. The button's own label follows from this: it offers to fill in or to edit.
        if (synopsis !== undefined) this.#choose({ synopsis: synopsis.trim() });
      }),
      () => (this.#choices.synopsis ? "编辑简介" : "填写简介"),
    );
    const editTags = button("编辑标签", "page-button", async () => {
      const prompt = "投稿标签（逗号或顿号分隔，按平台标签库调整）";
      const tags = await this.#host.interaction.input(prompt, this.#choices.tagsText, "例如：仙侠，热血，升级流");
      // Split and joined again, so that the remembered text has one separator whatever the author
      // typed. `#run` splits it once more for the export.
      if (tags !== undefined) this.#choose({ tagsText: splitTagText(tags).join("，") });
    });
    const texts = element("div", "page-buttons");
    texts.append(writeSynopsis, editTags);
    card.append(
      element("span", "page-badge", "投稿包"),
      element("h3", "page-card__title", "一键备齐投稿材料"),
      element("p", "page-note", "简介、标签、大纲、人物设定、正文样章、全文合本与 AI 使用说明，打包成一个 zip。"),
      this.#renderRangeChips("正文样章", "submissionRange"),
      labelled("文案", texts),
      button("生成投稿包", "page-button page-button--main", () => void this.#export("submission")),
    );
    return card;
  }

  /** A range to choose, with the number of chapters in it. */
  #renderRangeChips(label: string, choice: "range" | "submissionRange"): HTMLElement {
    const chips = element("div", "page-chips");
    chips.setAttribute("role", "group");
    chips.setAttribute("aria-label", "导出范围");
    // `Object.entries` gives plain strings as keys, hence the cast. The chips stand in the order
    // in which the labels are declared.
    for (const [range, name] of Object.entries(EXPORT_RANGE_LABELS) as [ExportRange, string][]) {
      // The computed key is either `range` or `submissionRange`, so the two groups of chips on the
      // page don't change each other.
      const chip = button(name, "page-chip", () => this.#choose({ [choice]: range }));
      // Pressed is derived from the stored choice and not from the click, so choosing one chip
      // releases the one before it.
      this.#updates.push(() => chip.setAttribute("aria-pressed", String(this.#choices[choice] === range)));
      chips.append(chip);
    }
    const count = this.#live(element("span", "page-note"), () => {
      const range = this.#choices[choice];
      return this.#chapterCount(range) + this.#gaps(range);
    });
    return labelled(label, chips, count);
  }

  /**
   * The whole row is the button. Its label names format and description, leaving out the extension
   * and the count. For a format that needs no chapters the count stays empty, since the range has
   * no bearing on it.
   */
  #row({ id, label, description, extension, needsChapters }: ExportFormat): HTMLElement {
    const row = button("", "export-row", () => void this.#export(id));
    row.setAttribute("aria-label", `${label}：${description}`);
    // It can still be pressed, and then says why nothing comes of it.
    if (needsChapters) {
      this.#updates.push(() => row.setAttribute("aria-disabled", String(this.#book.chapters.length === 0)));
    }
    const text = element("span", "export-row__text");
    text.append(element("strong", "", label), element("small", "page-note", description));
    const side = element("span", "export-row__side");
    const count = element("span", "export-row__count");
    side.append(
      element("span", "export-row__extension", `.${extension}`),
      needsChapters ? this.#live(count, () => this.#chapterCount(this.#choices.range)) : count,
    );
    row.append(text, side);
    return row;
  }

  /**
   * A press during a running export does nothing, even if another page began it. `running` is set
   * before the first `await`, so two quick presses can't both get past the check, and `finally`
   * clears it after a failure too; otherwise no further export could start.
   */
  async #export(id: ExportFormatId): Promise<void> {
    if (running) return;
    running = restWhile(this.#view, () => this.#run(id)).finally(() => {
      running = undefined;
    });
    await running;
  }

  /** While the page stands there, chapters are accepted and saved, in this window and in others. */
  async #readAgain(): Promise<void> {
    // The new book replaces the old one after it has loaded completely. If loading fails, the page
    // keeps the book it had, and the error goes to the caller.
    this.#book = await loadExportBook(this.#book.fs, this.#book.root);
    this.#refresh();
  }

  /**
   * Takes one export from the press to its message: check that there is something to export, read
   * the book anew, write the file, say where it went and what it lacks, then record it. Nothing
   * written, a cancelled run and a failure each end early with their own message and leave no
   * record.
   */
  async #run(id: ExportFormatId): Promise<void> {
    const { ctx, interaction, toasts } = this.#host;
    // Read once at the start, so the run keeps these values even if the shared record changes
    // before it ends.
    const { range, submissionRange, fileStem, synopsis, tagsText } = this.#choices;
    const options = {
      range: id === "submission" ? submissionRange : range,
      fileStem,
      synopsis,
      tags: splitTagText(tagsText),
    };
    const { label, needsChapters } = exportFormatById(id);
    // A function and not a value, because `#readAgain` replaces the book between the two calls.
    const hasNothing = () => needsChapters && this.#book.chapters.length === 0;
    try {
      // The page may have been opened before the first chapter was saved, so an empty book is read
      // again before the author is told that nothing is written.
      if (hasNothing()) await this.#readAgain();
      if (hasNothing()) {
        toasts.warn(NOTHING_WRITTEN);
        return;
      }
      const saved = await interaction.withProgress(
        { title: `正在生成${label}…`, cancellable: id === "backup" },
        async (progress, signal) => {
          // Has to be awaited: the pause gives the browser a chance to draw the message before
          // work that blocks the thread.
          const report = (message: string) => {
            progress.report(message);
            return new Promise<void>((resolve) => setTimeout(resolve, DRAW_MS));
          };
          await report(READING);
          await this.#readAgain();
          // Worked out from the same reading of the book that goes into the file, and before the
          // file is made. A text saved during the export is therefore still named, as the file
          // doesn't have it.
          const missing = leftOut(this.#book, unsavedTexts(ctx, this.#book), id, options.range);
          const file = await runExport(this.#book, id, options, report, signal);
          // An empty result means cancelled and is passed on as it is; otherwise the missing
          // places travel with the name and the place.
          return file && { ...file, missing };
        },
      );
      if (!saved) {
        toasts.info("已取消导出，没有留下文件。");
        return;
      }
      const { name, place, missing } = saved;
      const done = `已导出「${name}」到${place}。`;
      // The export has succeeded in both cases. Unsaved texts turn the message into a warning,
      // because the file looks complete without them.
      if (missing.length === 0) toasts.info(done);
      else toasts.warn(`${done}${namePlaces(missing)}有未保存的修改，没有导出进去：请先保存，再导出一次。`);
    } catch (error) {
      console.error(`[export] ${id} failed`, error);
      toasts.error(failureText(error, "导出失败，请重试。"));
      return;
    }
    // Reached after a finished file only, since the other outcomes have returned above. The record
    // has to be written before `showLastExport`, which reads it back.
    await recordExport(this.#book.fs, this.#book.root, id);
    await this.showLastExport();
  }
}

function labelled(label: string, ...content: HTMLElement[]): HTMLElement {
  const field = element("div", "export-field");
  field.append(element("span", "export-field__label", label), ...content);
  return field;
}
