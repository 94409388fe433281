/** The strip above the views: the way back, the name of the view, and the way to the settings. */
import { html, setMarkup } from "../../../core/text/markup.ts";
import { element } from "../elements.ts";
import { VIEW_NAMES, VIEWS, type ViewName } from "./view-table.ts";

export type ReturnTarget = "home" | "studio";

/**
 * Both icons are hidden from screen readers; the buttons get their names from `aria-label`.
 */
const BACK_ICON = html`<svg class="app-topbar__icon" viewBox="0 0 24 24" aria-hidden="true" focusable="false"><path d="M15 5l-7 7 7 7" /></svg>`;
const SETTINGS_ICON = html`<svg class="app-topbar__icon" viewBox="0 0 24 24" aria-hidden="true" focusable="false"><circle cx="12" cy="12" r="3" /><path d="M10.0 5.4L10.3 3.0L13.7 3.0L14.0 5.4L15.2 5.9L17.2 4.4L19.6 6.8L18.1 8.8L18.6 10.0L21.0 10.3L21.0 13.7L18.6 14.0L18.1 15.2L19.6 17.2L17.2 19.6L15.2 18.1L14.0 18.6L13.7 21.0L10.3 21.0L10.0 18.6L8.8 18.1L6.8 19.6L4.4 17.2L5.9 15.2L5.4 14.0L3.0 13.7L3.0 10.3L5.4 10.0L5.9 8.8L4.4 6.8L6.8 4.4L8.8 5.9Z" /></svg>`;

/**
 * Builds its elements once and keeps them; `update` rewrites their texts and states for each view.
 * Where the buttons lead is up to the two actions.
 */
export class TopBar {
  readonly element = element("header", "app-topbar");
  readonly #back = element("button", "app-topbar__button app-topbar__back");
  readonly #backLabel = element("span");
  readonly #title = element("h1", "app-topbar__title");
  readonly #settings = element("button", "app-topbar__button");

  constructor(actions: { back(): void; settings(): void }) {
    this.#back.type = "button";
    setMarkup(this.#back, BACK_ICON);
    this.#back.append(this.#backLabel);
    this.#back.addEventListener("click", actions.back);
    this.#settings.type = "button";
    this.#settings.setAttribute("aria-label", "设置");
    setMarkup(this.#settings, SETTINGS_ICON);
    this.#settings.addEventListener("click", actions.settings);
    // A heading takes no focus by itself. With -1 `focusTitle` can reach it, while the Tab key
    // passes it by.
    this.#title.tabIndex = -1;
    this.element.append(this.#back, this.#title, this.#settings);
  }

  focusTitle(): void {
    this.#title.focus({ preventScroll: true });
  }

  /**
   * For `search` with target `studio` the bar has the class `is-search`, the back button reads 工作台
   * and is announced as 返回工作台, and the title is 全书检索.
   */
  update(view: ViewName, target: ReturnTarget): void {
    // Goes through all names, so that the class of the view before is taken off.
    for (const name of VIEW_NAMES) this.element.classList.toggle(`is-${name}`, name === view);
    const place = target === "studio" ? "工作台" : "书架";
    this.#back.hidden = view === "home";
    this.#backLabel.textContent = place;
    this.#back.setAttribute("aria-label", `返回${place}`);
    this.#title.textContent = VIEWS[view].title;
    // Null removes the attribute.
    this.#settings.ariaCurrent = view === "settings" ? "page" : null;
  }
}
