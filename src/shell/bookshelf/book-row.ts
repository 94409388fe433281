/** One book on the shelf. */
import { button, element } from "../elements.ts";
import { coverGradient, coverInitials, formatRelativeDay, formatShelfWords } from "./covers.ts";
import type { HomeDeps } from "./home-deps.ts";
import type { BookEntry } from "./known-books.ts";
import { withShelfActions } from "./shelf-actions.ts";

export function renderProjectRow(book: BookEntry, isLast: boolean, deps: HomeDeps, redraw: () => void): HTMLElement {
  const { root, title, shelf, hasTwin } = book;
  const row = element("article", "book");
  const cover = element("div", "book__cover", coverInitials(title));
  cover.style.background = coverGradient(title);
  cover.setAttribute("aria-hidden", "true");

  const text = element("div", "book__text");
  const meta = element("p", "book__meta");
  if (isLast) meta.append(element("span", "book__last", "上次写到这"));
  const hint = shelf
    ? `${formatShelfWords(shelf.words)} · 已写 ${shelf.written} 章 · ${formatRelativeDay(shelf.updatedAt)}`
    : "打开工作台";
  meta.append(element("span", "", hint));
  if (hasTwin) meta.append(element("span", "", `文件夹「${root}」`));
  // Its click reaches the row, which opens the book wherever it is touched.
  text.append(
    button(title, "book__title", () => {}),
    meta,
  );

  /** The first menu has to be fetched: who presses again meanwhile wants no second one behind it. */
  let isFetching = false;
  const more = button("⋯", "book__more", async () => {
    if (isFetching) return;
    isFetching = true;
    const openBookMenu = await withShelfActions(deps.toasts, (actions) => actions.openBookMenu);
    isFetching = false;
    await openBookMenu?.(deps, book, redraw);
  });
  more.setAttribute("aria-label", `《${title}》更多操作`);
  row.append(cover, text, more);
  row.addEventListener("click", (event) => {
    if (!more.contains(event.target as Node)) void deps.onOpenProject(root);
  });
  return row;
}
