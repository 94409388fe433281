/** Every notice of the program ends up here, for a few seconds. */
import { COVERED_MARK } from "../../../core/media/shared/covered-mark.ts";
import { readingTime } from "../../../core/text/reading-time.ts";
import { truncateWithEllipsis } from "../../../core/text/word-count.ts";
import type { NoticeLevel } from "../../platform/interaction.ts";
import type { NoticeListener } from "../../platform/platform-adapter.ts";
import { MODAL_SELECTOR } from "../dialogs/sheet-frame.ts";
import { button, element, leaveFocus } from "../elements.ts";

const TOAST_DURATION_MS = 3600;
const TOAST_ERROR_MS = 8000;
const TOAST_MAX_VISIBLE = 3;
/** More than anybody reads in that time. Names out of a stranger's zip may be of any length. */
const TOAST_MAX_LENGTH = 600;
const TOAST_LEVEL_PREFIX: Record<NoticeLevel, string> = { info: "", warn: "⚠ ", error: "✕ " };

export class ToastStack {
  readonly #stack = element("div", "ui-toast-stack");

  constructor(mount: HTMLElement) {
    mount.append(this.#stack);
    leaveFocus(this.#stack);
    this.#place();
    const place = () => this.#place();
    const observer = new MutationObserver(place);
    observer.observe(mount, { childList: true });
    observer.observe(document.body, { childList: true });
    // A frame without a size is hidden, or gone.
    const sizes = new ResizeObserver(place);
    const onLoad = ({ target }: Event) => {
      if (!(target instanceof HTMLIFrameElement) || !target.contentDocument) return;
      observer.observe(target.contentDocument.documentElement, { attributeFilter: [COVERED_MARK] });
      sizes.observe(target);
      const bar = barOf(target);
      if (bar) sizes.observe(bar);
    };
    document.addEventListener("load", onLoad, true);
  }

  readonly listener: NoticeListener = (level, message) => this.show(level, message);

  info(message: string): void {
    this.show("info", message);
  }

  warn(message: string): void {
    this.show("warn", message);
  }

  error(message: string): void {
    this.show("error", message);
  }

  show(level: NoticeLevel, message: string): void {
    const text = TOAST_LEVEL_PREFIX[level] + truncateWithEllipsis(message, TOAST_MAX_LENGTH);
    this.#place();
    // Said again, perhaps with more to it: the older one only takes the room.
    for (const older of [...this.#stack.children])
      if (text.includes(older.textContent.replace(/^[⚠✕] /, ""))) older.remove();
    while (this.#stack.childElementCount >= TOAST_MAX_VISIBLE) this.#stack.firstElementChild?.remove();
    const toast = element("div", `ui-toast ui-toast--${level}`);
    toast.setAttribute("role", level === "error" ? "alert" : "status");
    toast.setAttribute("aria-atomic", "true");
    const putAside = button(text, "ui-toast__text", () => toast.remove());
    // It is read out, and goes by itself: who moves on by key stays within the page or the question that he is at.
    putAside.tabIndex = -1;
    toast.append(putAside);
    this.#stack.append(toast);
    const shortest = level === "error" ? TOAST_ERROR_MS : TOAST_DURATION_MS;
    setTimeout(() => toast.remove(), Math.max(shortest, readingTime(text)));
  }

  /** A question has its buttons along the lower edge, so notices and the progress card stand at the top meanwhile. */
  #place(): void {
    const asks = document.querySelector(MODAL_SELECTOR) !== null || panelAsks();
    this.#stack.classList.toggle("ui-toast-stack--above-modal", asks);
    // Above a phone's keyboard the studio does without its bar, and nothing has to stand clear of it.
    const isBarAway = shownFrames().some((frame) => barOf(frame)?.getClientRects().length === 0);
    document.body.classList.toggle("is-bar-away", isBarAway);
  }
}

const shownFrames = () => [...document.querySelectorAll("iframe")].filter((frame) => frame.getClientRects().length > 0);
const barOf = ({ contentDocument }: HTMLIFrameElement) => contentDocument?.querySelector(".sidebar");

/** A panel's page draws its dialogs itself, inside its frame. For a moment while it loads, the page has no element at all. */
function panelAsks(): boolean {
  return shownFrames().some((frame) => frame.contentDocument?.documentElement?.hasAttribute(COVERED_MARK));
}
