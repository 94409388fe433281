/** A long book makes long lists. They begin with a portion, so that what stands below them stays within reach. */
import { formatThousands } from "../../core/text/number-format.ts";
import { button } from "../shell/elements.ts";

export function labelMoreButton(more: HTMLElement, left: number, portion: number, unit: string): void {
  more.hidden = left <= 0;
  more.textContent =
    left > portion ? `再看 ${portion} ${unit}（还有 ${formatThousands(left)} ${unit}）` : `再看其余 ${left} ${unit}`;
}

/** Puts the first rows into the list; the button that it returns adds the next. */
export function fillByPortions<Row>(
  list: HTMLElement,
  rows: readonly Row[],
  draw: (row: Row) => HTMLElement,
  { portion, unit }: { portion: number; unit: string },
): HTMLButtonElement {
  const addRows = () => {
    const from = list.childElementCount;
    list.append(...rows.slice(from, from + portion).map(draw));
    labelMoreButton(more, rows.length - list.childElementCount, portion, unit);
  };
  const more = button("", "page-button", addRows);
  addRows();
  return more;
}
