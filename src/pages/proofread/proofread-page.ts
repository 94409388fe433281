/** Proofreading and typesetting of the whole book, on the device and without a model. */
import "./proofread-page.css";
import { chapterName } from "../../../core/project/outline/outline-model.ts";
import { failureText } from "../../../core/text/failure-text.ts";
import { formatThousands } from "../../../core/text/number-format.ts";
import { bookMemory } from "../../platform/book/book-memory.ts";
import type { ChapterFile } from "../../platform/book/chapter-store.ts";
import type { Project } from "../../platform/book/project.ts";
import { loadProjectAt } from "../../platform/book/project-loader.ts";
import { button, element } from "../../shell/elements.ts";
import type { PageHost } from "../../shell/router/view-table.ts";
import { fillByPortions } from "../more-rows.ts";
import { pageHead } from "../page-head.ts";
import { openPageView, restWhile } from "../page-view.ts";
import { refusalToWrite, unsavedNote } from "../unsaved-chapters.ts";
import { fixProofreadBook, fixProofreadChapter, type LongChange } from "./fix-chapters.ts";
import { type IssueFilter, IssueList } from "./issue-list.ts";
import { PROOF_PLATFORM_PRESETS, proofPresetById } from "./platform-presets.ts";
import { type ProofBookReport, type ProofChapterReport, proofreadBook } from "./proofread-book.ts";
import { PROOF_RULE_LABELS } from "./proofread-text.ts";
import type { ProofRule } from "./rules/finding.ts";
import { applyTypeset, planTypeset } from "./typeset-book.ts";
import { TypesetCard } from "./typeset-card.ts";
import { DEFAULT_TYPESET_OPTIONS, type TypesetOptions } from "./typeset-text.ts";

/**
 * One object per book, shared and changed in place: the page writes presetId and filter into it,
 * and the typesetting card is given its typeset part.
 */
interface ProofChoices {
  presetId: string;
  filter: IssueFilter;
  typeset: TypesetOptions;
}

/** Kept while the program runs: the author comes back to the page as he left it. */
const choicesByBook = bookMemory<ProofChoices>();

/**
 * Counted in chapters, not in notices: a chapter with two notices takes one row.
 */
const NOTICES_AT_ONCE = 30;
const FAILED = "操作失败，请重试。";

/**
 * Loads the book, scans it and hands the report to a new page. A failure in any of these steps, or
 * in a later rescan, puts the error screen in place of the whole view; its button starts again
 * from the loading.
 */
export async function renderProofreadCenter(slot: HTMLElement, root: string, host: PageHost): Promise<void> {
  const view = openPageView(slot, "proof-page");
  const choices = choicesByBook.get(root) ?? {
    presetId: "general",
    filter: "all",
    typeset: { ...DEFAULT_TYPESET_OPTIONS },
  };
  // Stored at once and just once: later choices change this same object, so nothing has to be
  // saved when the author leaves.
  choicesByBook.set(root, choices);
  const open = async () => {
    const waiting = element("p", "proof-status", "正在扫描全书…");
    waiting.setAttribute("role", "status");
    view.replaceChildren(waiting);
    try {
      const project = await loadProjectAt(host.ctx, root);
      const report = await proofreadBook(project, choices.presetId);
      new ProofreadPage(view, project, host, choices, showFailure).show(report);
    } catch (error) {
      showFailure(error);
    }
  };
  const showFailure = (error: unknown) => {
    console.error("[proofread] book not scanned", error);
    view.replaceChildren(
      element("h2", "", "这本书打不开了"),
      element("p", "page-note", failureText(error, "项目文件可能已被删除或损坏。")),
      button("重试", "page-button", () => void open()),
    );
  };
  await open();
}

/**
 * Holds the last report and draws it. Scans, previews and writes go through #run, which rests the
 * view while the work runs and then draws the new report, if there is one. Writes go through
 * #write, which adds a scan, so the figures on the page are those after the change. The elements
 * that change are made once and refilled, not made anew.
 */
class ProofreadPage {
  readonly #view: HTMLFieldSetElement;
  readonly #project: Project;
  readonly #host: PageHost;
  readonly #choices: ProofChoices;
  /**
   * Used when a rescan fails. It replaces the whole page, while other failures show a toast and
   * leave the page standing.
   */
  readonly #onScanFailed: (error: unknown) => void;
  readonly #figures = element("dl", "proof-figures");
  readonly #status = element("p", "proof-status");
  readonly #presets = chipGroup("平台规范参考");
  readonly #presetNote = element("p", "page-note");
  readonly #summary = element("p", "");
  readonly #unsaved = element("p", "page-note");
  readonly #fixBook: HTMLButtonElement;
  readonly #filters = chipGroup("按规则筛选");
  readonly #nothing = element("p", "page-note");
  readonly #issues: IssueList;
  readonly #typeset: TypesetCard;
  readonly #platformLead = element("p", "page-note");
  readonly #platform = element("div");
  /**
   * Read by the click handlers and the drawing methods, so show() sets it before it calls them.
   */
  #found: ProofBookReport = { chapters: [], totalIssues: 0, totalFixable: 0, totalWords: 0 };

  constructor(
    view: HTMLFieldSetElement,
    project: Project,
    host: PageHost,
    choices: ProofChoices,
    onScanFailed: (error: unknown) => void,
  ) {
    this.#view = view;
    this.#project = project;
    this.#host = host;
    this.#choices = choices;
    this.#onScanFailed = onScanFailed;
    this.#status.setAttribute("role", "status");
    // A read-only comparison: the answer is dropped, and the view rests while it is open.
    const compare = (label: string, baseline: string, modified: string) =>
      void restWhile(view, () => host.interaction.diffConfirm({ label, baseline, modified, readonly: true }));
    this.#issues = new IssueList({ compare, fix: (chapter) => void this.#fixChapter(chapter) });
    this.#typeset = new TypesetCard(choices.typeset, {
      compare,
      preview: () => void this.#preview(),
      apply: () => void this.#apply(),
    });
    this.#fixBook = button("", "page-button page-button--main", () => void this.#fixWholeBook());

    const head = pageHead(
      "本地校对 · 零 token",
      "校对与排版",
      "先看问题清单，再决定改不改。标点、错别字、空白可以一键修；排版只动版式，不合并段落、不改情节。",
    );
    head.append(this.#figures);
    const toolbar = element("div", "proof-toolbar");
    toolbar.append(
      this.#presets,
      button("重新扫描", "page-button", () => void this.#rescan()),
    );
    const proofCard = element("section", "page-card");
    proofCard.append(
      element("h3", "page-card__title", "正文校对"),
      element(
        "p",
        "page-note",
        "只做确定性修复：半角标点、省略号/破折号、英文直引号、重复标点、多余空格、常见错别字、Markdown 残留。拿不准的只提示，不自动改。",
      ),
      this.#fixBook,
      this.#filters,
      this.#nothing,
      this.#issues.element,
    );
    const platformCard = element("section", "page-card");
    platformCard.append(
      element("h3", "page-card__title", "平台规范"),
      this.#platformLead,
      this.#platform,
      element("p", "page-note", "各平台规则会调整，这里只是写作时的参考区间；投稿前以后台最新要求为准。"),
    );
    const footer = "校对与排版全部在本机完成，不调用 AI、不消耗 token。改动前可先看差异；完成后仍建议到导出中心备份。";
    view.replaceChildren(
      head,
      this.#status,
      toolbar,
      this.#presetNote,
      this.#summary,
      this.#unsaved,
      proofCard,
      this.#typeset.element,
      platformCard,
      element("p", "page-note", footer),
    );
  }

  show(report: ProofBookReport): void {
    this.#found = report;
    const { chapters, totalIssues, totalFixable, totalWords } = report;
    const figures: [value: string, label: string][] = [
      [formatThousands(chapters.length), "章"],
      [formatThousands(totalWords), "字"],
      [String(totalIssues), "处问题"],
      [String(totalFixable), "处可修"],
    ];
    this.#figures.replaceChildren(
      ...figures.map(([value, label]) => {
        const figure = element("div");
        figure.append(element("dd", "", value), element("dt", "page-note", label));
        return figure;
      }),
    );
    const notices = chapters.reduce((sum, { platformIssues }) => sum + platformIssues.length, 0);
    const hints = notices > 0 ? ` · 平台提示 ${notices} 条` : "";
    this.#summary.textContent = `共 ${formatThousands(totalWords)} 字 · 正文问题 ${totalIssues} 处（可修 ${totalFixable} 处）${hints}`;
    this.#unsaved.textContent = unsavedNote(this.#host.ctx, this.#project);
    this.#unsaved.hidden = !this.#unsaved.textContent;
    this.#fixBook.textContent = totalFixable > 0 ? `修复全书（${totalFixable}）` : "修复全书";
    this.#fixBook.disabled = totalFixable === 0;
    this.#showPresets();
    this.#showIssues();
    this.#showPlatform();
  }

  #showPresets(): void {
    const { presetId } = this.#choices;
    const { label, note } = proofPresetById(presetId);
    this.#presetNote.textContent = `${label}：${note}`;
    setChips(
      this.#presets,
      PROOF_PLATFORM_PRESETS.map((preset) => [preset.id, preset.label]),
      presetId,
      (id) => {
        // Compared with the current choice and not with presetId above: a chip keeps the handler
        // of its first drawing, where presetId may be long out of date. With the old value
        // "general", a click from 起点 back to 通用 would do nothing.
        if (id === this.#choices.presetId) return;
        this.#choices.presetId = id;
        this.#typeset.show(undefined);
        // Shows the new choice before the scan ends. The scan that follows counts no unchanged
        // chapter again, since proofreadBook keeps those counts; it works out the platform notices
        // anew.
        this.#showPresets();
        void this.#rescan();
      },
    );
  }

  #showIssues(): void {
    const { chapters, totalIssues } = this.#found;
    const { filter } = this.#choices;
    const counts = new Map<ProofRule, number>();
    for (const chapter of chapters) {
      for (const [rule, count] of chapter.counts.byRule) counts.set(rule, (counts.get(rule) ?? 0) + count);
    }
    // Largest count first; rules with equal counts go by their id, so the chips keep one order
    // however the chapters came to be counted.
    const rules = [...counts].sort(([a, countA], [b, countB]) => countB - countA || (a < b ? -1 : 1));
    setChips<IssueFilter>(
      this.#filters,
      [
        ["all", `全部 ${totalIssues}`],
        ...rules.map(([rule, count]): [ProofRule, string] => [rule, `${PROOF_RULE_LABELS[rule]} ${count}`]),
      ],
      filter,
      (chosen) => {
        this.#choices.filter = chosen;
        this.#showIssues();
      },
    );
    this.#issues.show(chapters, filter);
    // A filter can outlive its findings: once the last one of a rule is fixed, its chip is gone
    // and the list is empty, yet the filter stays. If the book has other findings, the note then
    // points to 「全部」.
    this.#nothing.hidden = filter === "all" ? totalIssues > 0 : counts.has(filter);
    this.#nothing.textContent =
      totalIssues === 0 ? "没有发现可自动判断的问题。平台规范另见下方。" : "当前筛选下没有内容，点「全部」看所有问题。";
  }

  #showPlatform(): void {
    const { label } = proofPresetById(this.#choices.presetId);
    this.#platformLead.textContent = `按「${label}」的常见区间检查章节字数；标题里自带的章号与大纲不一致也会提示。只提示，不改文。`;
    const noticed = this.#found.chapters.filter(({ platformIssues }) => platformIssues.length > 0);
    const draw = ({ file, words, platformIssues }: ProofChapterReport) => {
      const row = element("li");
      row.append(
        element("strong", "", chapterName(file)),
        element("span", "page-note", `${formatThousands(words)} 字`),
        ...platformIssues.map(({ rule, message }) =>
          element("p", "page-note", `${PROOF_RULE_LABELS[rule]}：${message}`),
        ),
      );
      return row;
    };
    const list = element("ul", "proof-platform");
    const more = fillByPortions(list, noticed, draw, { portion: NOTICES_AT_ONCE, unit: "章" });
    const none = element("p", "page-note", `按「${label}」的参考区间：没有明显问题。`);
    this.#platform.replaceChildren(...(noticed.length > 0 ? [list, more] : [none]));
  }

  // What the author does

  async #rescan(): Promise<void> {
    await this.#run("正在重新扫描全书…", () => this.#scan(), this.#onScanFailed);
  }

  #scan(): Promise<ProofBookReport> {
    return proofreadBook(this.#project, this.#choices.presetId);
  }

  /**
   * Whether these chapters are to be written: none has unsaved text, and the answer to the question is the one choice that it
   * offers.
   */
  async #isConfirmed(chapters: readonly ChapterFile[], question: string, choice: string): Promise<boolean> {
    // Asked first, so that the author isn't questioned about a change that would be refused
    // anyway.
    const refusal = refusalToWrite(this.#host.ctx, this.#project, chapters);
    if (refusal) {
      this.#host.toasts.error(refusal);
      return false;
    }
    return (await this.#host.interaction.confirm(question, [choice], { level: "warn" })) === choice;
  }

  async #fixChapter({ file, counts }: ProofChapterReport): Promise<void> {
    const question = `修复第${file.index}章？会改 ${counts.fixable} 处标点/错别字/空白/Markdown 标记，不改情节，也不改 cid。`;
    if (!(await this.#isConfirmed([file], question, "修复本章"))) return;
    await this.#write(async () => {
      // The question names the count of the last scan, but the chapter is read again here, so the
      // number of fixes can differ and can be 0.
      const fixes = await fixProofreadChapter(this.#project, file);
      return fixes > 0 ? `第${file.index}章已修复 ${fixes} 处。` : `第${file.index}章已经没有可自动修复项。`;
    });
  }

  async #fixWholeBook(): Promise<void> {
    // Chapters without anything to fix are left out, so unsaved text in one of them doesn't stop
    // the rest.
    const rough = this.#found.chapters.filter(({ counts }) => counts.fixable > 0).map(({ file }) => file);
    const question = `修复全书 ${this.#found.totalFixable} 处可修项？只改标点、错别字、多余空格与 Markdown 标记，不改情节；每章写回前都会重新读盘。`;
    if (!(await this.#isConfirmed(rough, question, "修复全书"))) return;
    await this.#write(async () => {
      const work = (change: LongChange) => fixProofreadBook(this.#project, change);
      const { chapters, fixes, left } = await this.#withCard("正在修复全书…", work);
      const fixed = `已修复 ${chapters} 章，共 ${fixes} 处。`;
      // A count above 0 means that the author stopped the work: of 100 chapters with two fixes
      // each, a stop after 32 reports 32 chapters, 64 fixes and 68 left. What is written stays
      // written.
      if (left > 0) return `${fixed}按你的意思停下了，还有 ${left} 章没有修。`;
      return fixes > 0 ? fixed : "全书没有可自动修复项。";
    });
  }

  async #preview(): Promise<void> {
    await this.#run("正在处理，请稍候…", async () => {
      const plan = await planTypeset(this.#project, this.#choices.typeset);
      this.#typeset.show(plan);
      const { chapters, totalChanges } = plan;
      this.#host.toasts.info(
        chapters.length > 0
          ? `排版预览已生成：${chapters.length} 章有改动，共 ${totalChanges} 处。`
          : "按当前选项排版后没有变化。",
      );
      // No report: a preview writes nothing, so the figures and lists stay as they are.
      return undefined;
    });
  }

  async #apply(): Promise<void> {
    // Taken before the question and used to the end, so what is applied is the plan the author was
    // asked about.
    const { plan } = this.#typeset;
    if (!plan?.chapters.length) return;
    const question = `应用排版到 ${plan.chapters.length} 章？只调整空行/缩进/行尾空白/Markdown 标记（按当前选项），不合并段落；预览后若有章节被改动，会拒绝覆盖并提示重新预览。`;
    const files = plan.chapters.map(({ file }) => file);
    if (!(await this.#isConfirmed(files, question, "应用排版"))) return;
    await this.#write(async () => {
      const done = await this.#withCard("正在排版…", (change) => applyTypeset(this.#project, plan, change));
      // applyTypeset answers how many chapters it wrote. With 5 planned and 3 done, the message
      // says that 2 are left.
      const left = plan.chapters.length - done;
      return `已排版 ${done} 章。${left > 0 ? `按你的意思停下了，还有 ${left} 章没有排。` : ""}`;
    });
  }

  /** Shows how far the work is, and lets the author stop it. */
  #withCard<Result>(title: string, work: (change: LongChange) => Promise<Result>): Promise<Result> {
    return this.#host.interaction.withProgress({ title, cancellable: true }, (card, signal) =>
      work({ signal, report: (done, total) => card.report(`${done} / ${total} 章`) }),
    );
  }

  /** The task answers what the author reads once it is done. The book has changed then, and a preview is out of date. */
  async #write(task: () => Promise<string>): Promise<void> {
    await this.#run("正在处理，请稍候…", async () => {
      // The order matters: the result is said as soon as the files are written, the outdated
      // preview goes, and the scan comes last to read the new texts. If the task throws, none of
      // this happens and #sayFailure takes over.
      this.#host.toasts.info(await task());
      this.#typeset.show(undefined);
      return this.#scan();
    });
  }

  /** Drawn when the page is in use again: only then the focus is somewhere. */
  async #run(
    status: string,
    task: () => Promise<ProofBookReport | undefined>,
    onFailure = (error: unknown) => this.#sayFailure(error),
  ): Promise<void> {
    // The view is a fieldset that is disabled while it rests. This keeps a second task from
    // starting beside the first, for example from a click that was already on its way.
    if (this.#view.disabled) return;
    this.#status.textContent = status;
    let report: ProofBookReport | undefined;
    try {
      report = await restWhile(this.#view, task);
    } catch (error) {
      // The error is handled here and goes no further, so callers may drop the promise. The report
      // stays undefined then, and nothing is drawn anew.
      onFailure(error);
    }
    // Reached after a failure as well, so the page doesn't go on saying that it works.
    this.#status.textContent = "";
    if (report) this.show(report);
  }

  /** A chapter may have changed since the preview: the next try begins with a new one. */
  #sayFailure(error: unknown): void {
    console.error("[proofread]", error);
    this.#typeset.show(undefined);
    this.#host.toasts.error(failureText(error, FAILED));
  }
}

function chipGroup(label: string): HTMLElement {
  const group = element("div", "page-chips");
  group.setAttribute("role", "group");
  group.setAttribute("aria-label", label);
  return group;
}

/** Chips that are there already only change their text and state. */
function setChips<Id extends string>(
  group: HTMLElement,
  items: readonly (readonly [id: Id, label: string])[],
  current: string,
  choose: (id: Id) => void,
): void {
  // The chips on the page by their id, so that one can be found again though its text, such as a
  // count, has changed.
  const present = new Map([...group.children].map((chip) => [(chip as HTMLElement).dataset.id, chip as HTMLElement]));
  const chips = items.map(([id, label]) => {
    // A chip found again keeps its first click handler; the choose passed now goes to new chips
    // alone. Handlers must therefore read the current state when they run and not rely on values
    // of the drawing that made them.
    const chip = present.get(id) ?? button("", "page-chip", () => choose(id));
    chip.dataset.id = id;
    chip.textContent = label;
    chip.setAttribute("aria-pressed", String(id === current));
    return chip;
  });
  // With the same chips in the same order the DOM is left alone. Putting them in again would take
  // the focus from the chip the author has just pressed.
  const isSame = chips.length === group.childElementCount && chips.every((chip, at) => group.children[at] === chip);
  if (!isSame) group.replaceChildren(...chips);
}
