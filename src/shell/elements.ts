/** The small parts that the shell's pages are drawn from. Texts are always set as text. */

export function element<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  className = "",
  text = "",
): HTMLElementTagNameMap[Tag] {
  const made = document.createElement(tag);
  if (className) made.className = className;
  if (text) made.textContent = text;
  return made;
}

/** A press on it takes the focus from nobody: whoever writes while he puts something aside goes on writing. */
export function leaveFocus(surface: HTMLElement): void {
  surface.addEventListener("mousedown", (event) => event.preventDefault());
}

export function button(label: string, className: string, onClick: () => void): HTMLButtonElement {
  const made = element("button", className, label);
  made.type = "button";
  made.addEventListener("click", onClick);
  return made;
}
