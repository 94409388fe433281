/** Parts of the page that open and close. What the author has opened stays so, also when he comes back to its zone. */

const chosen = new Map<string, boolean>();

export function setFold(key: string, isOpen: boolean): void {
  chosen.set(key, isOpen);
}

/** They open again as they are drawn. */
export function forgetFolds(beginning: string): void {
  for (const key of chosen.keys()) if (key.startsWith(beginning)) chosen.delete(key);
}

/** The author is about to turn the fold that this is the summary of. */
export function turnFold(summary: Element): void {
  const fold = summary.parentElement as HTMLDetailsElement;
  if (fold.dataset.key) chosen.set(fold.dataset.key, !fold.open);
}

export function showFolds(root: ParentNode): void {
  for (const fold of root.querySelectorAll<HTMLDetailsElement>("details[data-key]")) {
    const { key = "", open } = fold.dataset;
    const isOpen = chosen.get(key) ?? open === "true";
    if (fold.open !== isOpen) fold.open = isOpen;
  }
}
