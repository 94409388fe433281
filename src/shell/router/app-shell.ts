/**
 * Owns the window: which view shows, and where "back" leads. The address names the view; whoever wants another view
 * changes the address.
 */
import type { SettingKey } from "../../../core/ai/settings/settings-model.ts";
import { focusStudioView, requestStudioAutoEdit } from "../../panels/panel-state.ts";
import type { PanelViewManager } from "../../panels/panel-view-manager.ts";
import type { DocKind } from "../../platform/project-layout.ts";
import { returnToHash, setOwnHash, startInside } from "../back/back-guard.ts";
import { nudgeBackupOnce } from "../bookshelf/backup-notice.ts";
import type { HomeDeps } from "../bookshelf/home-deps.ts";
import { renderHome } from "../bookshelf/home-page.ts";
import { MODAL_SELECTOR, VIEW_CHANGE_EVENT } from "../dialogs/sheet-frame.ts";
import { type AssistantSeed, type FoundPlace, type HistoryFocus, revealMessage } from "./found-places.ts";
import type { AppLayout } from "./layout.ts";
import { reviewPendingDiffs } from "./leftover-output.ts";
import { OpenBook, type OpenBookDeps } from "./open-book.ts";
import { ProjectPages } from "./project-pages.ts";
import { type ReturnTarget, TopBar } from "./top-bar.ts";
import { drawTopicOpening, showViewError } from "./view-notices.ts";
import {
  isPageName,
  PAGE_LOADERS,
  type PageHost,
  type PageLoaders,
  type PageName,
  VIEW_NAMES,
  VIEWS,
  type ViewName,
} from "./view-table.ts";

interface AppShellDeps extends PageHost, OpenBookDeps {
  layout: AppLayout;
  views: PanelViewManager;
  postStudioMessage(message: object): void;
  /** Opens the topic desk's panel. Without it there is no topic desk. */
  startTopicSelection?(): Promise<void>;
  pages?: PageLoaders;
}

const PROGRAM_NAME = "墨灯";
const PANEL_FAILURE = "面板资源加载失败，请检查网络后重试。";

function hashOf(view: ViewName): string {
  return view === "home" ? "#/" : `#/${view}`;
}

export class AppShell {
  readonly book: OpenBook;

  readonly #deps: AppShellDeps;
  readonly #pages: ProjectPages;
  readonly #bar: TopBar;
  readonly #returns = new Map<ViewName, ReturnTarget>();

  #view: ViewName = "home";
  /** Counts renderings: one that waited for a module and finds a later one leaves the window to it. */
  #turn = 0;
  /** The topic desk was asked for and not closed since. */
  #topicRequested = false;
  #topicOpening = false;
  #shownSetting: SettingKey | undefined;

  constructor(deps: AppShellDeps) {
    this.#deps = deps;
    this.book = new OpenBook(deps);
    this.#pages = new ProjectPages(deps, deps.pages ?? PAGE_LOADERS, (place) => void this.jumpToPlace(place));
    this.#bar = new TopBar({
      back: () => returnToHash(hashOf(this.#returnTarget(this.#view))),
      settings: () => this.openSettings(this.#view === "studio" ? "studio" : "home"),
    });
    deps.layout.viewHost.before(this.#bar.element);
  }

  async start(): Promise<void> {
    // The shelf has one address, so that a way back to it is found again.
    if (!location.hash) history.replaceState(history.state, "", hashOf("home"));
    window.addEventListener("hashchange", () => this.#onHashChange());
    const root = await this.book.reopenLast();
    if (root) startInside(hashOf("studio"));
    await this.#showOpened(root);
  }

  /** For when the first screen stands: the pages would take the processor from it. */
  prefetchPages(): void {
    this.#pages.prefetch();
  }

  // Routing

  navigate(view: ViewName): void {
    if (this.#currentHash() !== view) setOwnHash(hashOf(view));
  }

  #currentHash(): ViewName {
    const name = location.hash.replace(/^#\/?/, "");
    return VIEW_NAMES.find((view) => view === name && this.#exists(view)) ?? "home";
  }

  #exists(view: ViewName): boolean {
    if (view === "topic") return this.#deps.startTopicSelection !== undefined;
    return !isPageName(view) || this.#pages.has(view);
  }

  /** A view that needs a book shows the shelf while none is open; the address keeps its hash. */
  #addressedView(): ViewName {
    const view = this.#currentHash();
    return VIEWS[view].needsBook && !this.#deps.ctx.projectRoot ? "home" : view;
  }

  /** An address that leads to what is shown already, as after a step that was taken back, changes nothing. */
  #onHashChange(): void {
    if (this.#addressedView() !== this.#view) void this.render();
  }

  async render(): Promise<void> {
    const { layout, views } = this.#deps;
    const turn = ++this.#turn;
    const view = this.#addressedView();
    const isEntered = view !== this.#view;
    if (isEntered) {
      // While it still has its size: it notes where the author is in it.
      views.unmountMain();
      this.#clearPage(this.#view);
      this.#view = view;
      window.dispatchEvent(new Event(VIEW_CHANGE_EVENT));
      requestAnimationFrame(() => requestAnimationFrame(() => this.#animateEnteringView()));
    }
    for (const name of VIEW_NAMES) layout[`${name}Slot`].hidden = name !== view;
    document.body.classList.toggle("app-view--studio", view === "studio");
    this.#bar.update(view, this.#returnTarget(view));
    // The studio and the topic desk have their own bar, once they are there.
    this.#bar.element.hidden = this.#coversWindow(view);
    document.title = view === "home" ? PROGRAM_NAME : `${VIEWS[view].title} · ${PROGRAM_NAME}`;
    if (isEntered) this.#focusView(view);

    if (view === "studio") await this.#renderStudio(turn);
    else if (view === "settings") await this.#mountPanel(turn, "settings");
    else if (view === "topic") await this.#renderTopic(turn);
    else {
      const isCurrent = () => turn === this.#turn;
      if (isPageName(view)) await this.#pages.render(view, layout[`${view}Slot`], isCurrent, () => void this.render());
      else await renderHome(layout.homeSlot, this.#homeDeps());
    }
  }

  /** A page is built anew each time, and one about a long book is large. */
  #clearPage(view: ViewName): void {
    if (!isPageName(view)) return;
    const slot = this.#deps.layout[`${view}Slot`];
    const { activeElement } = document;
    // A field that still has the focus hasn't told the page of its last change yet.
    if (activeElement instanceof HTMLElement && slot.contains(activeElement)) activeElement.blur();
    slot.replaceChildren();
  }

  #coversWindow(view: ViewName): boolean {
    const { views } = this.#deps;
    if (view === "studio") return views.isShown("studio", this.book.studioRoot);
    return view === "topic" && views.isShown("rankscan");
  }

  async #renderStudio(turn: number): Promise<void> {
    const root = this.#deps.ctx.requireProjectRoot();
    this.book.prepareStudio(root);
    await this.#mountPanel(turn, "studio", root);
  }

  async #mountPanel(turn: number, id: "studio" | "settings", subject?: string): Promise<void> {
    const { layout, views, toasts } = this.#deps;
    try {
      await views.mountMain(id, layout[`${id}Slot`], subject);
    } catch (error) {
      console.error(`[shell] ${id} 面板装配失败`, error);
      if (turn === this.#turn) toasts.error(PANEL_FAILURE);
      return;
    }
    if (turn !== this.#turn) return;
    this.#bar.element.hidden = this.#coversWindow(id);
    if (this.#bar.element.hidden) this.#focusView(id);
  }

  /** Whoever doesn't see the screen hears where he is now. A question that stands open keeps the focus. */
  #focusView(view: ViewName): void {
    const slot = this.#deps.layout[`${view}Slot`];
    if (document.querySelector(MODAL_SELECTOR) || slot.contains(document.activeElement)) return;
    if (this.#bar.element.hidden) slot.querySelector("iframe")?.focus();
    else this.#bar.focusTitle();
  }

  async #renderTopic(turn: number): Promise<void> {
    const { layout, views, toasts, startTopicSelection } = this.#deps;
    const slot = layout.topicSlot;
    if (this.#topicOpening) return;
    if (!this.#topicRequested) {
      this.#topicRequested = true;
      this.#topicOpening = true;
      const placeholder = drawTopicOpening(slot);
      let failed = false;
      try {
        await startTopicSelection?.();
      } catch (error) {
        console.error("[shell] 选题台没能打开", error);
        failed = true;
      }
      placeholder.remove();
      this.#topicOpening = false;
      if (failed || !views.hasChannel("rankscan")) {
        this.#topicRequested = false;
        if (this.#currentHash() !== "topic") return;
        if (failed) toasts.error("选题台没能打开，请稍后重试。");
        returnToHash(hashOf(this.#returnTarget("topic")));
        return;
      }
    }
    try {
      await views.mountMain("rankscan", slot);
    } catch (error) {
      console.error("[shell] 选题台加载失败", error);
      if (turn !== this.#turn) return;
      toasts.error("选题台加载失败，请检查网络后重试。");
      showViewError(slot, VIEWS.topic.title, () => void this.render());
      return;
    }
    if (turn === this.#turn) this.#bar.element.hidden = this.#coversWindow("topic");
  }

  #animateEnteringView(): void {
    if (matchMedia("(prefers-reduced-motion: reduce)").matches || this.#view === "topic") return;
    const slot = this.#deps.layout[`${this.#view}Slot`];
    slot.classList.remove("is-entering");
    // Reading the layout in between is what makes the animation begin anew.
    void slot.offsetWidth;
    slot.classList.add("is-entering");
  }

  #returnTarget(view: ViewName): ReturnTarget {
    return this.#returns.get(view) === "studio" && this.#deps.ctx.projectRoot ? "studio" : "home";
  }

  // Opening a book

  #homeDeps(): HomeDeps {
    const { ctx, interaction, toasts } = this.#deps;
    const opener = (name: PageName, open: (root: string) => Promise<void>) =>
      this.#pages.has(name) ? (root: string) => void open(root) : undefined;
    return {
      ctx,
      interaction,
      toasts,
      onOpenProject: (root, options) => this.openProject(root, options),
      onProjectRemoved: (root) => this.book.projectRemoved(root),
      onExport: opener("export", (root) => this.openExport(root)),
      onProofread: opener("proofread", (root) => this.openProofread(root)),
      onSearch: opener("search", (root) => this.openSearch(root)),
      onHistory: opener("history", (root) => this.openHistory(root)),
      onAssistant: opener("assistant", (root) => this.openAssistant(root)),
      onPickTopic: this.#exists("topic") ? () => this.openTopic("home") : undefined,
    };
  }

  /** False when the open book could not be left. */
  async openProject(root: string, { autoEditDoc }: { autoEditDoc?: DocKind } = {}): Promise<boolean> {
    if (!(await this.book.open(root, autoEditDoc))) return false;
    this.navigate("studio");
    await this.#showOpened(root);
    return true;
  }

  /** Without a book, the shelf. First the view, then the questions: a change of view would close them. */
  async #showOpened(root: string | undefined): Promise<void> {
    const { ctx } = this.#deps;
    const rendered = this.render();
    await reviewPendingDiffs(ctx);
    await rendered;
    if (root && this.#pages.has("export")) await nudgeBackupOnce(ctx, root);
  }

  // From the shelf: these lead back to it.

  openExport(root: string): Promise<void> {
    return this.#openFromShelf("export", root);
  }

  openProofread(root: string): Promise<void> {
    return this.#openFromShelf("proofread", root);
  }

  openSearch(root: string, query?: string): Promise<void> {
    return this.#openFromShelf("search", root, () => {
      this.#pages.searchQuery = query?.trim() || undefined;
    });
  }

  openHistory(root: string): Promise<void> {
    return this.#openFromShelf("history", root, () => {
      this.#pages.historyFocus = undefined;
    });
  }

  openAssistant(root: string, seed?: AssistantSeed): Promise<void> {
    return this.#openFromShelf("assistant", root, () => {
      this.#pages.assistantSeed = seed;
    });
  }

  async #openFromShelf(view: PageName, root: string, prepare?: () => void): Promise<void> {
    if (!this.book.switchTo(root)) return;
    this.#returns.set(view, "home");
    prepare?.();
    if (this.#currentHash() === view) await this.render();
    else this.navigate(view);
  }

  // From the studio: these lead back to it.

  openExportCurrent(): void {
    this.#openFromStudio("export");
  }

  openProofreadCurrent(): void {
    this.#openFromStudio("proofread");
  }

  openSearchCurrent(query?: string): void {
    this.#openFromStudio("search", () => {
      this.#pages.searchQuery = query?.trim() || undefined;
    });
  }

  openHistoryCurrent(focus?: HistoryFocus): void {
    this.#openFromStudio("history", () => {
      this.#pages.historyFocus = focus;
    });
  }

  openAssistantCurrent(seed?: AssistantSeed): void {
    this.#openFromStudio("assistant", () => {
      this.#pages.assistantSeed = seed;
    });
  }

  #openFromStudio(view: PageName, prepare?: () => void): void {
    if (!this.#deps.ctx.projectRoot) return;
    this.#returns.set(view, "studio");
    prepare?.();
    this.navigate(view);
  }

  openSettings(from: ReturnTarget = "home", shown?: SettingKey): void {
    if (this.#currentHash() === "settings") return;
    this.#shownSetting = shown;
    this.#returns.set("settings", from);
    this.navigate("settings");
  }

  /** The setting that the author was sent to. Whoever comes back later finds the form at its top. */
  takeShownSetting(): SettingKey | undefined {
    const shown = this.#shownSetting;
    this.#shownSetting = undefined;
    return shown;
  }

  // The topic desk

  openTopic(from: ReturnTarget = this.#view === "studio" ? "studio" : "home"): void {
    this.#returns.set("topic", from);
    // The panel that is open may belong to a book.
    this.#topicRequested = false;
    if (this.#currentHash() === "topic") void this.render();
    else this.navigate("topic");
  }

  /** The ranking scan's panel opened: it takes the window, wherever it was started. */
  onRankscanOpened(): void {
    this.#topicOpening = false;
    this.#topicRequested = true;
    if (this.#currentHash() === "topic") void this.render();
    else {
      if (this.#view === "studio") this.#returns.set("topic", "studio");
      this.navigate("topic");
    }
  }

  onRankscanClosed(): void {
    this.#topicRequested = false;
    if (!this.#topicOpening && this.#view === "topic") returnToHash(hashOf(this.#returnTarget("topic")));
  }

  // Places in the book

  /** Both ways: the saved state carries a page that is still to be built, the message moves one that is there. */
  focusDoc(kind: DocKind): void {
    const { ctx, storage, postStudioMessage } = this.#deps;
    // The premise lies on the overview, where he mostly is: nothing would seem to happen.
    if (kind === "premise") {
      requestStudioAutoEdit(storage, ctx.projectRoot, kind);
      postStudioMessage({ type: "focusView", view: "premise-edit" });
    } else {
      postStudioMessage({ type: "focusView", view: focusStudioView(storage, ctx.projectRoot, kind) });
    }
    this.navigate("studio");
  }

  async jumpToPlace(place: FoundPlace): Promise<void> {
    this.navigate("studio");
    await this.render();
    this.#deps.postStudioMessage(revealMessage(place));
  }
}
