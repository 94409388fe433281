/** What a search found, one card for each text. */
import { formatThousands } from "../../../core/text/number-format.ts";
import { button, element } from "../../shell/elements.ts";
import type { SearchHit } from "../../shell/router/found-places.ts";
import type { SearchSourceResult } from "./book-index.ts";
import { SEARCH_GROUP_LABELS } from "./match-sources.ts";

const SEARCH_COLLAPSED_HITS = 3;

/**
 * The set belongs to the caller and is changed here, so a card drawn again later for the same key
 * comes back folded or open as the author left it.
 */
export interface ResultCardActions {
  open(source: SearchSourceResult, hit: SearchHit): void;
  /** The keys of the texts whose lines are all shown. */
  expanded: Set<string>;
}

/**
 * Draws the card for one state. The toggle does not alter the card but records the new state and
 * replaces the whole element with a fresh one.
 */
export function resultCard(source: SearchSourceResult, actions: ResultCardActions): HTMLElement {
  const { key, group, label, titleMatched, hitCount, hits, truncated } = source;
  const { expanded } = actions;
  const isExpanded = expanded.has(key);
  const card = element("article", "search-card");
  const head = element("header", "search-card__head");
  const count = `${formatThousands(hitCount)}${truncated ? "+" : ""} 处`;
  head.append(
    element("h3", "search-card__label", label),
    element("span", "search-card__tag", SEARCH_GROUP_LABELS[group]),
    ...(titleMatched ? [element("span", "search-card__tag search-card__tag--title", "标题命中")] : []),
    element("span", "search-card__count", count),
  );
  // An undefined end makes slice take all hits, which is the open state.
  card.append(head, ...hits.slice(0, isExpanded ? undefined : SEARCH_COLLAPSED_HITS).map((hit) => hitRow(hit)));

  // With 20 hits, 17 are left to unfold; with three or fewer there is no toggle.
  const rest = hits.length - SEARCH_COLLAPSED_HITS;
  if (rest > 0) {
    const toggle = button(isExpanded ? "收起" : `展开其余 ${rest} 处`, "search-card__toggle", () => {
      if (isExpanded) expanded.delete(key);
      else expanded.add(key);
      // Must follow the change to the set, which the new card reads to decide how many rows it
      // has.
      const redrawn = resultCard(source, actions);
      card.replaceWith(redrawn);
      // Replacing the card removes the button that was just pressed, and keyboard focus with it,
      // so focus moves to its successor. It does so without scrolling, which is left to the next
      // step.
      redrawn.querySelector<HTMLElement>(".search-card__toggle")?.focus({ preventScroll: true });
      // Folded up from far below, the card would leave the author somewhere among the others.
      if (isExpanded) redrawn.scrollIntoView({ block: "nearest" });
    });
    toggle.setAttribute("aria-expanded", String(isExpanded));
    card.append(toggle);
  }
  // Opening the card shows the hits that were passed along, which may be fewer than the lines
  // counted; the note tells the author so.
  if (isExpanded && hitCount > hits.length) {
    const total = `${formatThousands(hitCount)}${truncated ? "+" : ""}`;
    const note = `只显示前 ${hits.length} 处（本来源命中 ${total} 处）——换个更具体的关键词能收窄。`;
    card.append(element("p", "search-card__note", note));
  }
  return card;

  function hitRow(hit: SearchHit): HTMLElement {
    const line = `第 ${hit.line + 1} 行`;
    const row = button("", "search-hit", () => actions.open(source, hit));
    row.title = `跳到${label}${line}`;
    const snippet = element("span", "search-hit__text");
    snippet.append(...renderHitSnippet(hit));
    row.append(element("span", "search-hit__line", line), snippet);
    return row;
  }
}

/**
 * Needs marks in ascending order without overlap, since each piece begins where the last mark
 * ended. For "abcdef" with a mark from 1 to 3 the parts are "a", a marked "bc" and "def"; without
 * marks the whole snippet comes back. The plain parts stay strings, which append() inserts as text
 * and not as HTML.
 */
function renderHitSnippet({ snippet, marks }: SearchHit): (string | HTMLElement)[] {
  const parts: (string | HTMLElement)[] = [];
  let at = 0;
  for (const { start, end } of marks) {
    parts.push(snippet.slice(at, start), element("mark", "", snippet.slice(start, end)));
    at = end;
  }
  return [...parts, snippet.slice(at)];
}
