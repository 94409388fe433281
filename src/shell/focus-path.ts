/** Where the author is with the keyboard, to give it back after whatever has taken it. */

/** Frames first, then what has the focus in the innermost one. */
export function focusPath(): HTMLElement[] {
  const path: HTMLElement[] = [];
  let page: Document | null | undefined = document;
  while (page?.activeElement) {
    const focused = page.activeElement as HTMLElement;
    path.push(focused);
    page = focused.localName === "iframe" ? (focused as HTMLIFrameElement).contentDocument : undefined;
  }
  return path;
}

/** A panel's page forgets which of its controls it was when the focus leaves it. */
export function focusAlong(path: readonly HTMLElement[]): void {
  for (const control of path) {
    if (control.isConnected) control.focus({ preventScroll: true });
  }
}
