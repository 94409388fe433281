/**
 * Owns the panels' frames: one main view at a time in a slot of the application, overlays above it. Every frame gets
 * its channel through a token that stops working when the frame goes.
 */
import "./panel-frames.css";
import type { PageChannel } from "../../core/media/shared/page-channel.ts";
import { focusAlong, focusPath } from "../shell/focus-path.ts";
import { coverPage, followComposition, whenKeysAreFree } from "./overlay-keys.ts";
import type { PanelAssets } from "./panel-assets.ts";
import type { PanelChannel, PanelNotices } from "./panel-bus.ts";
import {
  KEEP_ALIVE_PANELS,
  MAIN_VIEW_PANELS,
  newPanelToken,
  OVERLAY_PANELS,
  PANEL_QUEUE_MAX,
  type PanelId,
} from "./panel-ids.ts";
import { buildPanelSrcdoc } from "./panel-page.ts";

interface PanelViewHooks {
  overlayMount: Element;
  loadAssets(id: PanelId): Promise<PanelAssets>;
  notify?: Pick<PanelNotices, "error">;
}

/** One frame in the document. */
interface View {
  readonly token: string;
  readonly frame: HTMLIFrameElement;
  /** Messages that wait for the page to load. */
  readonly queue: unknown[];
  loaded: boolean;
  hidden: boolean;
  /** Where the focus was when an overlay came, from this page inwards. */
  focusedBefore?: readonly HTMLElement[];
  /** For an overlay that waits for the focus. */
  stopWaiting?(): void;
}

interface MainView {
  readonly id: PanelId;
  /** Pending while the page is being built. */
  mounted?: Promise<void>;
}

/** One attempt to build a frame, from its first step until the page has loaded. A later attempt replaces it. */
interface Mounting {
  readonly placeholder: HTMLElement;
}

export class PanelViewManager {
  /** Told when the channel of a panel opens that is a main view. */
  onOpenMain: ((id: PanelId) => void) | undefined;
  onPanelClosed: ((id: PanelId) => void) | undefined;
  /** Told when a kept page is on the screen again. */
  onShowMain: ((id: PanelId) => void) | undefined;

  readonly #hooks: PanelViewHooks;
  /** Where the pages look up their channels, by the token of their frame. */
  readonly #registry: Map<string, { api: PageChannel }>;
  readonly #channels = new Map<PanelId, PanelChannel>();
  readonly #views = new Map<PanelId, View>();
  readonly #mountings = new Map<PanelId, Mounting>();
  /** What each main panel's page was, or is being, built for. */
  readonly #subjects = new Map<PanelId, string | undefined>();
  #main: MainView | undefined;

  constructor(hooks: PanelViewHooks) {
    this.#hooks = hooks;
    followComposition(document);
    window.__novelPanels ??= new Map();
    this.#registry = window.__novelPanels;
  }

  readonly onOpenView = (id: PanelId, channel: PanelChannel): void => {
    this.#channels.set(id, channel);
    if (MAIN_VIEW_PANELS.has(id)) this.onOpenMain?.(id);
    else if (OVERLAY_PANELS.has(id)) void this.#openOverlay(id, channel);
  };

  readonly deliver = (id: PanelId, message: unknown): void => {
    const view = this.#views.get(id);
    if (!view) return;
    if (view.loaded && view.frame.contentWindow?.__deliver) {
      view.frame.contentWindow.__deliver(message);
      return;
    }
    view.queue.push(message);
    if (view.queue.length > PANEL_QUEUE_MAX) view.queue.shift();
  };

  readonly destroyView = (id: PanelId): void => {
    this.#channels.delete(id);
    this.dropMain(id);
    this.onPanelClosed?.(id);
  };

  /** The panel has a page, be it a suspended one. */
  readonly isVisible = (id: PanelId): boolean => this.#views.has(id);

  /** The panel's page is on the screen, and was built for this subject. */
  isShown(id: PanelId, subject?: string): boolean {
    const view = this.#views.get(id);
    return view !== undefined && !view.hidden && this.#subjects.get(id) === subject;
  }

  /** The panel's channel is open now. */
  hasChannel(id: PanelId): boolean {
    return this.#channels.has(id);
  }

  /**
   * Makes the panel the main view. `subject` names what its page is about, such as the open book: a page that was kept
   * alive for another subject is built anew, so that no text of one book is ever offered to another.
   */
  async mountMain(id: PanelId, mount: Element, subject?: string): Promise<void> {
    if (this.#subjects.get(id) !== subject) this.dropMain(id);
    this.#subjects.set(id, subject);

    const current = this.#main?.id === id ? this.#main : undefined;
    if (current?.mounted) return current.mounted;
    const view = this.#views.get(id);
    if (current && view) return;
    this.unmountMain();
    if (view) {
      this.#resumeMain(id, view);
      return;
    }
    const main: MainView = { id };
    this.#main = main;
    main.mounted = this.#openIframe(id, mount).finally(() => {
      delete main.mounted;
    });
    return main.mounted;
  }

  /** Leaves the main view: a page that is kept alive is suspended, any other goes. */
  unmountMain(): void {
    const id = this.#main?.id;
    this.#main = undefined;
    if (!id) return;
    const view = this.#views.get(id);
    if (view && KEEP_ALIVE_PANELS.has(id)) {
      this.deliver(id, { type: "suspend" });
      view.hidden = true;
    } else {
      this.#removeIframe(id);
    }
  }

  /** Removes the panel's page even if it would be kept alive. */
  dropMain(id: PanelId): void {
    if (this.#main?.id === id) this.#main = undefined;
    this.#removeIframe(id);
  }

  #resumeMain(id: PanelId, view: View): void {
    view.hidden = false;
    this.#main = { id };
    this.deliver(id, { type: "resume" });
    this.onShowMain?.(id);
  }

  /** Whoever opened an overlay waits for its answer: when there will be no page to give one, the panel closes. */
  async #openOverlay(id: PanelId, channel: PanelChannel): Promise<void> {
    try {
      await this.#openIframe(id, this.#hooks.overlayMount);
    } catch (error) {
      console.error(`[panels] overlay ${id} 装配失败`, error);
      if (this.#channels.get(id) !== channel) return;
      this.#hooks.notify?.error("面板资源加载失败，请检查网络后重试。");
      channel.api.postMessage({ type: "close", isMissing: true });
    }
  }

  async #openIframe(id: PanelId, mount: Element): Promise<void> {
    const channel = this.#channels.get(id);
    if (!channel) return;
    this.#removeIframe(id);
    const mounting: Mounting = { placeholder: drawPlaceholder() };
    this.#mountings.set(id, mounting);
    mount.append(mounting.placeholder);
    try {
      const assets = await this.#hooks.loadAssets(id);
      if (this.#mountings.get(id) !== mounting) return;

      // First the page's text, which may be refused, then whatever takes the panel for shown.
      const token = newPanelToken();
      const frame = document.createElement("iframe");
      frame.className = `panel-frame panel-frame--${id}`;
      frame.title = assets.title;
      if (OVERLAY_PANELS.has(id)) frame.dataset.overlayPanel = "1";
      frame.srcdoc = buildPanelSrcdoc(assets, token);

      const view: View = { token, frame, queue: [], loaded: false, hidden: false };
      this.#views.set(id, view);
      this.#registry.set(token, { api: channel.api });
      const text = mounting.placeholder.lastElementChild;
      if (text) text.textContent = `正在进入${assets.title}…`;
      frame.addEventListener("load", () => this.#onLoad(id, view), { once: true });
      mount.append(frame);
    } catch (error) {
      if (this.#mountings.get(id) !== mounting) return;
      this.#removeIframe(id);
      throw error;
    }
  }

  #onLoad(id: PanelId, view: View): void {
    if (this.#views.get(id) !== view) return;
    this.#endMounting(id);
    const page = view.frame.contentWindow;
    // The page may answer, and the host post more, while the queue is handed over: all of it goes through the queue.
    while (page?.__deliver && view.queue.length > 0) page.__deliver(view.queue.shift());
    view.loaded = true;
    if (page) followComposition(page.document);
    if (!OVERLAY_PANELS.has(id)) return;
    view.focusedBefore = focusPath();
    view.stopWaiting = whenKeysAreFree(() => this.#takeKeys(view));
  }

  /** The keys of a panel that covers everything must reach it, and nothing else. */
  #takeKeys(view: View): void {
    // A sheet that stood above it has given the focus back meanwhile.
    if (!hasFocus(view)) view.focusedBefore = focusPath();
    coverPage(this.#hooks.overlayMount, true);
    // Its window would lose the focus again with the field that had it.
    view.frame.focus();
  }

  #endMounting(id: PanelId): void {
    this.#mountings.get(id)?.placeholder.remove();
    this.#mountings.delete(id);
  }

  #removeIframe(id: PanelId): void {
    this.#endMounting(id);
    const view = this.#views.get(id);
    if (!view) return;
    // A field that still has the focus hasn't told the page of its last change yet.
    const focused = view.frame.contentDocument?.activeElement as HTMLElement | null | undefined;
    focused?.blur?.();
    view.stopWaiting?.();
    this.#views.delete(id);
    this.#registry.delete(view.token);
    const hadFocus = hasFocus(view);
    view.frame.remove();
    if (![...this.#views.keys()].some((open) => OVERLAY_PANELS.has(open))) coverPage(this.#hooks.overlayMount, false);
    // A field in a covered frame has lost it for good.
    if (hadFocus) focusAlong(view.focusedBefore ?? []);
  }
}

/** After a press into another frame, the page may still name the one that had the focus before. */
function hasFocus({ frame }: View): boolean {
  return document.activeElement === frame || frame.contentDocument?.hasFocus() === true;
}

function drawPlaceholder(): HTMLElement {
  const placeholder = document.createElement("div");
  placeholder.className = "panel-loading";
  placeholder.setAttribute("role", "status");
  const spinner = document.createElement("span");
  spinner.className = "panel-loading__spinner";
  spinner.setAttribute("aria-hidden", "true");
  const text = document.createElement("span");
  text.textContent = "正在加载…";
  placeholder.append(spinner, text);
  return placeholder;
}
