/** The element in which a page about a book is drawn, and how it rests while something runs. */
import "./page-view.css";
import { element } from "../shell/elements.ts";

/**
 * Empties the slot for the page. It draws in this element alone: by the time its book is loaded, the slot may have gone to
 * another page.
 */
export function openPageView(slot: HTMLElement, className: string): HTMLFieldSetElement {
  const view = element("fieldset", `page-view ${className}`);
  slot.replaceChildren(view);
  return view;
}

/** Nothing on the page can be pressed until the task has ended. Then the focus is where it was. */
export async function restWhile<Result>(view: HTMLFieldSetElement, task: () => Promise<Result>): Promise<Result> {
  const focused = document.activeElement;
  view.disabled = true;
  view.setAttribute("aria-busy", "true");
  view.title = "正在处理上一个操作";
  try {
    return await task();
  } finally {
    view.disabled = false;
    view.removeAttribute("aria-busy");
    view.removeAttribute("title");
    // A control loses the focus with its use; whoever took it since keeps it.
    if (document.activeElement === document.body && focused instanceof HTMLElement && view.contains(focused)) {
      focused.focus({ preventScroll: true });
    }
  }
}
