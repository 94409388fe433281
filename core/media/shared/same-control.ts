/** Finds a control again after its part of the page was drawn anew. Names from books stand in `data-` attributes, so they are compared, never made a selector. */
export function findSameControl(control: HTMLElement, root: ParentNode): HTMLElement | undefined {
  const marks = Object.entries(control.dataset);
  if (!control.id && marks.length === 0) return undefined;
  return [...root.querySelectorAll<HTMLElement>(control.tagName)].find(
    (other) =>
      other.id === control.id &&
      Object.keys(other.dataset).length === marks.length &&
      marks.every(([name, value]) => other.dataset[name] === value),
  );
}
