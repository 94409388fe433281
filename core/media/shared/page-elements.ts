/** Where a panel's script draws, and how it finds again what it has drawn. */

export const page = document.getElementById("app") as HTMLElement;

/** For what the page always holds. Where it may be missing, ask `page.querySelector`. */
export function find<E extends HTMLElement = HTMLElement>(selector: string): E {
  return page.querySelector(selector) as E;
}

/** One of several buttons of which one holds. */
export function showPressed(button: HTMLElement, isPressed: boolean): void {
  button.classList.toggle("active", isPressed);
  button.setAttribute("aria-pressed", String(isPressed));
}
