/** What every page about one book begins with: a line on what it is, its name, and what it does for the author. */
import "./page-head.css";
import { element } from "../shell/elements.ts";

export function pageHead(line: string, title: string, lead: string): HTMLElement {
  const head = element("header", "page-head");
  head.append(element("p", "page-head__line", line), element("h2", "page-head__title", title));
  if (lead) head.append(element("p", "page-head__lead", lead));
  return head;
}
