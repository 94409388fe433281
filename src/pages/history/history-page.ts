/** The earlier versions of every chapter: to look at, and to get one back. */
import "./history-page.css";
import { chapterName } from "../../../core/project/outline/outline-model.ts";
import { failureText } from "../../../core/text/failure-text.ts";
import { formatThousands } from "../../../core/text/number-format.ts";
import { bookMemory } from "../../platform/book/book-memory.ts";
import {
  type ChapterSnapshot,
  SNAPSHOT_KEEP_DAYS,
  SNAPSHOT_KEEP_NEWEST,
  type SnapshotReason,
  snapshotKey,
} from "../../platform/book/chapter-history.ts";
import type { Project } from "../../platform/book/project.ts";
import { loadProjectAt } from "../../platform/book/project-loader.ts";
import { button, element } from "../../shell/elements.ts";
import type { HistoryFocus } from "../../shell/router/found-places.ts";
import type { PageHost, PageInputs } from "../../shell/router/view-table.ts";
import { pageHead } from "../page-head.ts";
import { openPageView, restWhile } from "../page-view.ts";
import { buildHistorySummary, type HistoryChapter, type HistorySummary } from "./history-summary.ts";
import { restoreHistoryVersion, viewHistoryVersion } from "./restore-version.ts";
import { formatVersionTime } from "./version-times.ts";

/**
 * Typed as a full record, so a new `SnapshotReason` without a label here fails the type check.
 */
const REASON_LABELS: Readonly<Record<SnapshotReason, string>> = {
  save: "落盘",
  manual: "手写保存",
  ai: "AI 生成",
  proofread: "校对修复",
  typeset: "一键排版",
  structure: "结构调整",
  restore: "恢复前",
};

const FAILED = "操作失败，请重试。";

/** The chapters whose versions the author has opened, by the keys of their histories. */
const openChapters = bookMemory<Set<string>>();

/**
 * The focus is split off from the host because it applies to this first load only; later loads
 * bring their own.
 */
export async function renderHistoryPage(
  slot: HTMLElement,
  root: string,
  { initialFocus, ...host }: PageHost & PageInputs["history"],
): Promise<void> {
  await new HistoryPage(openPageView(slot, "history-page"), root, host).load(initialFocus);
}

/**
 * `load` reads the book and hands it to `#draw`, which builds a `#section` for each chapter, and
 * that builds a `#version` row for each version once it is opened. The buttons of a row act
 * through `#run`. After a restore the whole list is loaded again rather than patched.
 */
class HistoryPage {
  readonly #view: HTMLFieldSetElement;
  readonly #root: string;
  readonly #host: PageHost;
  /**
   * The very set that `openChapters` holds for this book, so chapters opened here are still open
   * when the page is built anew.
   */
  readonly #open: Set<string>;
  readonly #summary = element("p", "history-summary");
  readonly #note = element("p", "page-note");
  readonly #list = element("div", "history-list");

  constructor(view: HTMLFieldSetElement, root: string, host: PageHost) {
    this.#view = view;
    this.#root = root;
    this.#host = host;
    this.#open = openChapters.get(root) ?? new Set();
    openChapters.set(root, this.#open);
    this.#summary.setAttribute("role", "status");
    const lead = "每次改写正文落盘前，都会把上一版留在这里。改坏了、被覆盖了，回来看差异再恢复；恢复本身也能再回退。";
    view.append(pageHead("本地留痕 · 零 token", "章节历史", lead), this.#summary, this.#note, this.#list);
  }

  /** Opens the chapter of the focus and shows it first. */
  async load(focus?: HistoryFocus): Promise<void> {
    // Also clears what an earlier failure left, since the retry button and a restore come through
    // here again.
    this.#summary.textContent = "正在读取历史版本…";
    this.#summary.classList.remove("page-note--error");
    this.#note.textContent = "";
    // Failures end in the page itself and aren't thrown on, so the retry button can start a load
    // without awaiting it.
    try {
      const project = await loadProjectAt(this.#host.ctx, this.#root);
      this.#draw(project, await buildHistorySummary(project), focus);
    } catch (error) {
      console.error("[history] versions not listed", error);
      this.#summary.textContent = "历史版本读取失败。";
      this.#summary.classList.add("page-note--error");
      this.#note.textContent = failureText(error, FAILED);
      // Disabled at the first click so that two loads can't run from it. The next outcome replaces
      // the button, whether a list or a new failure.
      const again = button("重新读取", "page-button", () => {
        again.disabled = true;
        void this.load(focus);
      });
      this.#list.replaceChildren(again);
    }
  }

  #draw(project: Project, { chapters, totalVersions, lastAt, orphanVersions }: HistorySummary, focus?: HistoryFocus) {
    const count = `${formatThousands(chapters.length)} 章有历史 · ${formatThousands(totalVersions)} 个版本`;
    this.#summary.replaceChildren(count, ...(lastAt === undefined ? [] : [" · ", inOneLine("最近一次", lastAt)]));
    this.#note.textContent = orphanVersions
      ? `另有 ${formatThousands(orphanVersions)} 个版本对应不到当前章节（删章、结构调整或换过章节身份后的遗留），不会自动清理；它们仍留在项目文件夹里。`
      : `每章保留最近 ${SNAPSHOT_KEEP_NEWEST} 版，更早的每天留 1 版（最多 ${SNAPSHOT_KEEP_DAYS} 天），存放在项目文件夹里。`;
    // The id decides before the number. If a focus has id "a" and number 3, and chapter "a" is now
    // number 5, then 5 is found and not the present 3. An empty id matches nothing, or the first
    // chapter without one could be taken for the wanted one.
    const wanted =
      chapters.find(({ id }) => id !== "" && id === focus?.id) ?? chapters.find(({ index }) => index === focus?.index);
    // Must come before the sections are built, as each reads this set for its first drawing.
    if (wanted) this.#open.add(snapshotKey(wanted.id, wanted.index));
    const sections = chapters.map((chapter) => this.#section(project, chapter));
    // Asked before the list is replaced: removing the focused element takes the focus away from
    // it.
    const hadFocus = this.#list.contains(document.activeElement);
    this.#list.replaceChildren(...(sections.length > 0 ? sections : [emptyCard()]));
    // Sections stand in the order of the chapters, so the index of one finds the other. With no
    // chapter wanted, nothing scrolls and no focus moves.
    const first = wanted && sections[chapters.indexOf(wanted)];
    first?.scrollIntoView({ block: "start" });
    // The focus goes to the chapter's head button only if it was in the list before, and without
    // undoing the scroll just made.
    if (hadFocus) first?.querySelector("button")?.focus({ preventScroll: true });
  }

  #section(project: Project, chapter: HistoryChapter): HTMLElement {
    const { id, index, words, versions } = chapter;
    const key = snapshotKey(id, index);
    const section = element("section", "history-chapter");
    const marker = element("span", "history-chapter__marker");
    // The arrow only repeats for the eye what `aria-expanded` on the button tells a screen reader.
    marker.setAttribute("aria-hidden", "true");
    const head = button("", "history-chapter__head", () => {
      // `delete` returns false if the key wasn't in the set, so this one line closes an open
      // chapter and opens a closed one.
      if (!this.#open.delete(key)) this.#open.add(key);
      draw();
    });
    const text = element("span", "history-chapter__text");
    const facts = element("small", "page-note", `${versions.length} 个版本 · 当前 ${formatThousands(words)} 字`);
    if (versions[0]) facts.append(" · ", inOneLine("最近", versions[0].at));
    text.append(element("strong", "", chapterName(chapter)), facts);
    head.append(text, marker);

    // Versions are drawn with the first look at them: a long book has tens of thousands.
    let list: HTMLElement | undefined;
    // Runs once at the end of `#section` and again at each click. The rows are built at the first
    // opening; after that the list is merely hidden and shown, so closing a chapter costs no
    // rebuilding.
    const draw = () => {
      const isOpen = this.#open.has(key);
      head.setAttribute("aria-expanded", String(isOpen));
      marker.textContent = isOpen ? "▾" : "▸";
      if (isOpen && !list) {
        list = element("ol", "history-versions");
        // The version at position 0 is taken for the newest, here as in the line of facts above.
        list.append(...versions.map((version, at) => this.#version(project, chapter, version, at === 0)));
        section.append(list);
      }
      if (list) list.hidden = !isOpen;
    };
    section.append(head);
    draw();
    return section;
  }

  #version(project: Project, chapter: HistoryChapter, version: ChapterSnapshot, isNewest: boolean): HTMLElement {
    const { ctx } = this.#host;
    const row = element("li", "history-version");
    const facts = element("div", "history-version__facts");
    facts.append(
      element("strong", "", formatVersionTime(version.at)),
      element("span", `page-badge history-tag--${version.reason}`, REASON_LABELS[version.reason]),
      element("span", "page-note", `${formatThousands(version.words)} 字`),
    );
    if (isNewest) facts.append(element("span", "page-note", "最近一次改写前的版本"));
    const buttons = element("div", "page-buttons");
    buttons.append(
      button("看差异", "page-button", () => this.#run(() => viewHistoryVersion(ctx, project, version))),
      button("恢复此版本", "page-button page-button--main", async () => {
        // `#run` gives undefined after a failure, and then the list stays as it is. After a
        // success the chapter itself serves as the focus, so the reloaded page opens it again and
        // scrolls to it.
        if (await this.#run(() => restoreHistoryVersion(ctx, project, version))) await this.load(chapter);
      }),
    );
    row.append(facts, buttons);
    return row;
  }

  /**
   * Turns a failure into a log entry and a toast and returns undefined, so the click handlers need
   * no error handling of their own. The action runs within `restWhile` on the page's fieldset.
   */
  async #run<Result>(action: () => Promise<Result>): Promise<Result | undefined> {
    try {
      return await restWhile(this.#view, action);
    } catch (error) {
      console.error("[history]", error);
      this.#host.toasts.error(failureText(error, FAILED));
      return undefined;
    }
  }
}

/** A date broken in two reads as two numbers. */
function inOneLine(label: string, at: number): HTMLElement {
  return element("span", "history-when", `${label} ${formatVersionTime(at)}`);
}

/**
 * Stands in the list when no chapter has a history, so the page isn't blank below its head.
 */
function emptyCard(): HTMLElement {
  const card = element("section", "page-card");
  card.append(
    element("h3", "page-card__title", "还没有历史版本"),
    element(
      "p",
      "",
      "第一次改写某一章（AI 成章、续写、AI 修改、手写保存、校对、排版都算）之后，被替换掉的正文就会出现在这里。",
    ),
    element("p", "page-note", "想现在生成一份？回工作台打开任意一章，改一个字并保存即可。"),
  );
  return card;
}
