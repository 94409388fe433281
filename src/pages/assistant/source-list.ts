/** What an answer rests on, each a way into the book. */
import { cutToTail } from "../../../core/text/word-count.ts";
import { button, element } from "../../shell/elements.ts";
import type { AssistantSource } from "../../shell/router/found-places.ts";

const OPEN_UP_TO = 3;
/** A phone shows some twenty characters of a source. */
const LEAD_MAX = 8;

export function sourceList(
  sources: readonly AssistantSource[],
  {
    isOpen = sources.length <= OPEN_UP_TO,
    onToggle,
    onOpen,
  }: {
    isOpen?: boolean | undefined;
    onToggle(isOpen: boolean): void;
    onOpen(source: AssistantSource): void;
  },
): HTMLElement {
  const list = element("details", "assistant-sources");
  list.open = isOpen;
  list.addEventListener("toggle", () => onToggle(list.open));
  const summary = element("summary", "assistant-sources__summary");
  summary.append(
    element("span", "assistant-sources__count", `依据 ${sources.length} 条`),
    element("span", "assistant-sources__hint", "点一条跳到原文"),
  );
  list.append(summary, ...sources.map((source) => sourceRow(source, () => onOpen(source))));
  return list;
}

/** The line that the source opens, from shortly before the words that it was found by. */
export function sourcePreview({ snippet, lineText, needle }: AssistantSource): string {
  const at = needle ? lineText.indexOf(needle) : -1;
  if (at < 0) return snippet;
  const before = lineText.slice(0, at).replace(/^#+\s*/, "");
  const lead = cutToTail(before, LEAD_MAX);
  return `${lead === before ? "" : "…"}${lead}${lineText.slice(at)}`;
}

function sourceRow(source: AssistantSource, open: () => void): HTMLElement {
  const { index, label, kind } = source;
  const row = button("", "assistant-source", open);
  const head = element("span", "assistant-source__head");
  head.append(element("span", "assistant-source__label", label), element("span", "assistant-source__tag", kind));
  const body = element("span", "assistant-source__body");
  body.append(head, element("span", "assistant-source__snippet", sourcePreview(source)));
  const go = element("span", "assistant-source__go", "›");
  go.setAttribute("aria-hidden", "true");
  row.append(element("span", "assistant-source__index", `[${index}]`), body, go);
  return row;
}
