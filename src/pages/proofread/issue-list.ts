/** The findings of a book, chapter by chapter. A chapter's own are made when the author opens it. */
import { chapterName } from "../../../core/project/outline/outline-model.ts";
import { formatThousands } from "../../../core/text/number-format.ts";
import { button, element } from "../../shell/elements.ts";
import { fillByPortions, labelMoreButton } from "../more-rows.ts";
import { type ProofChapterReport, proofreadChapter } from "./proofread-book.ts";
import { PROOF_RULE_LABELS, type ProofIssue } from "./proofread-text.ts";
import type { ProofRule } from "./rules/finding.ts";

export type IssueFilter = "all" | ProofRule;

interface IssueListActions {
  compare(label: string, before: string, after: string): void;
  fix(chapter: ProofChapterReport): void;
}

interface Block {
  chapter: ProofChapterReport;
  element: HTMLDetailsElement;
  /** Draws the findings that the filter lets through, when the block is open and doesn't show them yet. */
  draw(): void;
}

/** A text pasted in from elsewhere may have thousands in one chapter. */
const ROWS_AT_ONCE = 200;
const CHAPTERS_AT_ONCE = 30;

export class IssueList {
  readonly element = element("div", "proof-list");
  readonly #actions: IssueListActions;
  /** By the chapter's path. They outlive a change of the filter: a long book has thousands. */
  readonly #blocks = new Map<string, Block>();
  readonly #open = new Set<string>();
  readonly #more = button("", "page-button", () => this.#showMore());
  #filter: IssueFilter | undefined;
  /** Those that the filter lets through. */
  #listed: readonly ProofChapterReport[] = [];
  /** How many of them the author wants to see. */
  #wanted = CHAPTERS_AT_ONCE;

  constructor(actions: IssueListActions) {
    this.#actions = actions;
  }

  /** Blocks of chapters whose text is the same stay as they are. */
  show(chapters: readonly ProofChapterReport[], filter: IssueFilter): void {
    const listed = chapters.filter(({ counts }) => (filter === "all" ? counts.issues > 0 : counts.byRule.has(filter)));
    this.#listed = listed;
    if (this.#filter !== filter) {
      this.#filter = filter;
      this.#wanted = CHAPTERS_AT_ONCE;
      for (const path of this.#open) this.#blocks.get(path)?.element.removeAttribute("open");
      this.#open.clear();
      if (listed[0]) this.#open.add(listed[0].file.path);
    }
    const focused = [...this.element.children].findIndex((block) => block.contains(document.activeElement));
    this.#draw();
    // The chapter that the author was at, or the one that took its place.
    if (focused >= 0 && !this.element.contains(document.activeElement)) {
      const next = this.element.children[Math.min(focused, listed.length - 1)]?.querySelector("summary");
      next?.focus({ preventScroll: true });
      next?.scrollIntoView({ block: "nearest" });
    }
  }

  #draw(): void {
    const blocks = this.#listed.slice(0, this.#wanted).map((chapter) => this.#blockOf(chapter).element);
    labelMoreButton(this.#more, this.#listed.length - blocks.length, CHAPTERS_AT_ONCE, "章");
    this.#putIn([...blocks, this.#more]);
  }

  #showMore(): void {
    const first = this.#wanted;
    this.#wanted += CHAPTERS_AT_ONCE;
    this.#draw();
    this.element.children[first]?.querySelector("summary")?.focus({ preventScroll: true });
  }

  #blockOf(chapter: ProofChapterReport): Block {
    const { path, title } = chapter.file;
    let block = this.#blocks.get(path);
    if (block?.chapter.counts !== chapter.counts || block.chapter.file.title !== title) {
      block = this.#newBlock(chapter);
      this.#blocks.set(path, block);
    }
    if (this.#open.has(path)) {
      block.element.open = true;
      block.draw();
    }
    return block;
  }

  /** Moves no element that is in its place: one that moves loses the focus and the page its place. */
  #putIn(wanted: readonly HTMLElement[]): void {
    const staying = new Set<Element>(wanted);
    for (const present of [...this.element.children]) if (!staying.has(present)) present.remove();
    wanted.forEach((block, at) => {
      const present = this.element.children[at] ?? null;
      if (present !== block) this.element.insertBefore(block, present);
    });
  }

  #newBlock(chapter: ProofChapterReport): Block {
    const { file, words, counts } = chapter;
    const block = element("details", "proof-chapter");
    const summary = element("summary", "proof-chapter__head");
    summary.append(
      element("strong", "", chapterName(file)),
      element("span", "page-note", `${formatThousands(words)} 字 · ${counts.issues} 处`),
    );
    if (counts.fixable > 0) summary.append(element("span", "page-badge", `本章 ${counts.fixable} 可修`));
    block.append(summary);
    let drawn: IssueFilter | undefined;
    const draw = () => {
      if (!block.open || drawn === this.#filter) return;
      drawn = this.#filter;
      block.replaceChildren(summary, ...this.#content(chapter));
    };
    block.addEventListener("toggle", () => {
      if (block.open) this.#open.add(file.path);
      else this.#open.delete(file.path);
      draw();
    });
    return { chapter, element: block, draw };
  }

  #content(chapter: ProofChapterReport): HTMLElement[] {
    const { file, counts } = chapter;
    const { issues, fixed } = proofreadChapter(file.content);
    const shown = issues.filter(({ rule }) => this.#filter === "all" || rule === this.#filter);
    const rows = element("ul", "proof-issues");
    const more = fillByPortions(rows, shown, renderProofIssue, { portion: ROWS_AT_ONCE, unit: "处" });
    const buttons = element("div", "page-buttons");
    const compare = button("看差异", "page-button", () =>
      this.#actions.compare(`${chapterName(file)} · 校对预览`, file.content, fixed),
    );
    compare.disabled = fixed === file.content;
    buttons.append(more, compare);
    if (counts.fixable > 0) {
      buttons.append(button("修复本章", "page-button page-button--main", () => this.#actions.fix(chapter)));
    }
    return [rows, buttons];
  }
}

function renderProofIssue({ rule, line, before, after, fixable, message }: ProofIssue): HTMLElement {
  const row = element("li", "proof-issue");
  const place = element("p", "proof-issue__place");
  place.append(element("span", "page-badge", PROOF_RULE_LABELS[rule]), element("span", "page-note", `第${line}行`));
  if (before || after) {
    const change = element("span", "proof-issue__change");
    change.append(element("del", "", visibleBlanks(before)));
    if (fixable) change.append(" → ", element("ins", "", visibleBlanks(after)));
    place.append(change);
  }
  row.append(place, element("p", "page-note", message));
  return row;
}

function visibleBlanks(text: string): string {
  return text.replaceAll(" ", "␠").replaceAll("\t", "⇥").replaceAll("　", "␣") || "（空）";
}
