/**
 * What the program lays along the lower edge for as long as a task runs. Pages end above it, those in frames included, so
 * that nothing which the author needs meanwhile lies under it.
 */

/**
 * Keeps the height that the surface takes, with its distance to the edge, in a variable for the stylesheets. Returns what
 * gives the room back: nobody tells of a surface that is gone.
 */
export function takeEdgeRoom(
  surface: HTMLElement,
  variable: "--card-room" | "--pill-room",
  marginPx: number,
): () => void {
  const { style } = document.documentElement;
  const observer = new ResizeObserver(() => {
    style.setProperty(variable, `${surface.offsetHeight && surface.offsetHeight + marginPx}px`);
  });
  observer.observe(surface);
  return () => {
    observer.disconnect();
    style.setProperty(variable, "0px");
  };
}
