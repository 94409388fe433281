/** The pages about one book. Each is fetched when it is first shown, or in a quiet moment before. */
import {
  type AssistantSeed,
  attachmentOf,
  type FoundPlace,
  type HistoryFocus,
  searchHitPlace,
} from "./found-places.ts";
import { showViewError } from "./view-notices.ts";
import {
  PAGE_LOAD_FAILURES,
  type PageHost,
  type PageInputs,
  type PageLoaders,
  type PageName,
  type RenderPage,
  VIEWS,
} from "./view-table.ts";

/**
 * For browsers without `requestIdleCallback`: a fixed wait in place of a quiet moment.
 */
const PREFETCH_DELAY_MS = 1500;

export class ProjectPages {
  /** Handed to the next rendering of their page, once. A page that can't be fetched leaves them for the next try. */
  searchQuery: string | undefined;
  historyFocus: HistoryFocus | undefined;
  assistantSeed: AssistantSeed | undefined;

  readonly #host: PageHost;
  readonly #loaders: PageLoaders;
  readonly #openPlace: (place: FoundPlace) => void;

  /**
   * Picks the three fields out, because `#show` spreads the host into each page's options and
   * anything else on the object would go along.
   */
  constructor({ ctx, interaction, toasts }: PageHost, loaders: PageLoaders, openPlace: (place: FoundPlace) => void) {
    this.#host = { ctx, interaction, toasts };
    this.#loaders = loaders;
    this.#openPlace = openPlace;
  }

  has(name: PageName): boolean {
    return this.#loaders[name] !== undefined;
  }

  /**
   * Failures are dropped here, since nobody is waiting for a page yet. `render` calls the loader
   * again and reports what goes wrong then.
   */
  prefetch(): void {
    const fetchAll = () => {
      for (const load of Object.values(this.#loaders)) load().catch(() => {});
    };
    if ("requestIdleCallback" in window) requestIdleCallback(fetchAll);
    else setTimeout(fetchAll, PREFETCH_DELAY_MS);
  }

  /** `isCurrent` tells whether the window still wants this page once it is there. */
  async render(name: PageName, slot: HTMLElement, isCurrent: () => boolean, retry: () => void): Promise<void> {
    // The inputs come as a function, which `#show` calls after the page has loaded and is still
    // wanted. Read any earlier, a query or focus would be used up by a page that the author left
    // before it appeared.
    const show = <Name extends PageName>(page: Name, inputs: () => PageInputs[Name]) =>
      this.#show(page, slot, isCurrent, retry, inputs);
    switch (name) {
      case "search":
        return show(name, () => {
          const initialQuery = this.searchQuery;
          this.searchQuery = undefined;
          const onOpenHit: PageInputs["search"]["onOpenHit"] = (source, hit) => {
            const place = searchHitPlace(source, hit);
            // A hit that yields no place is ignored.
            if (place) this.#openPlace(place);
          };
          return { initialQuery, onOpenHit };
        });
      case "history":
        return show(name, () => {
          const initialFocus = this.historyFocus;
          this.historyFocus = undefined;
          return { initialFocus };
        });
      case "assistant":
        return show(name, () => {
          const initialAttachment = attachmentOf(this.assistantSeed);
          this.assistantSeed = undefined;
          return { initialAttachment, onOpenSource: this.#openPlace };
        });
      default:
        return show(name, () => ({}));
    }
  }

  async #show<Name extends PageName>(
    name: Name,
    slot: HTMLElement,
    isCurrent: () => boolean,
    retry: () => void,
    inputs: () => PageInputs[Name],
  ): Promise<void> {
    const { ctx, toasts } = this.#host;
    let renderPage: RenderPage<Name> | undefined;
    try {
      renderPage = await this.#loaders[name]?.();
    } catch (error) {
      // Logged before `isCurrent` is asked, so a failure leaves a trace even when the author has
      // moved on. The toast and the retry block are for the page he still looks at.
      console.error(`[shell] ${name} 页加载失败`, error);
      if (!isCurrent()) return;
      toasts.error(PAGE_LOAD_FAILURES[name]);
      showViewError(slot, VIEWS[name].title, retry);
      return;
    }
    if (!isCurrent()) return;
    // Taken before the book is looked for, so a query meant for a book that is gone doesn't turn
    // up in the next one.
    const given = inputs();
    // The root is read after the wait, as the book may have been deleted or changed meanwhile. An
    // error from `renderPage` itself isn't caught here: it reaches the caller of `render`.
    if (ctx.projectRoot) await renderPage?.(slot, ctx.projectRoot, { ...this.#host, ...given });
    else toasts.error("这本书已经不在书架上了，请回书架重新打开。");
  }
}
