/** The page on which the author looks for a word in everything that belongs to his book. */
import "./search-page.css";
import { isForInputMethod } from "../../../core/media/shared/input-method.ts";
import { failureText } from "../../../core/text/failure-text.ts";
import { html, setMarkup } from "../../../core/text/markup.ts";
import { formatThousands } from "../../../core/text/number-format.ts";
import { bookMemory } from "../../platform/book/book-memory.ts";
import { MODAL_SELECTOR } from "../../shell/dialogs/sheet-frame.ts";
import { button, element } from "../../shell/elements.ts";
import type { SearchGroup } from "../../shell/router/found-places.ts";
import type { RenderPage } from "../../shell/router/view-table.ts";
import { pageHead } from "../page-head.ts";
import { unsavedNote } from "../unsaved-chapters.ts";
import { getBookSearchIndex, type SearchResponse, type SearchResult, searchBook } from "./book-index.ts";
import { SEARCH_GROUP_LABELS, SEARCH_GROUPS } from "./match-sources.ts";
import { type ResultCardActions, resultCard } from "./result-cards.ts";

/**
 * Each input event starts this wait anew, so quick typing leads to one search once the author
 * pauses. Enter, the clear button and the retry button don't wait for it.
 */
const SEARCH_DEBOUNCE_MS = 220;
/**
 * The search gets this limit, and the note under cut results names it, so the two numbers agree.
 */
const SEARCH_PAGE_HIT_LIMIT = 20;
const MAGNIFIER = html`<svg class="search-bar__icon" viewBox="0 0 24 24" aria-hidden="true" focusable="false"><circle cx="11" cy="11" r="6.5" /><path d="M16 16l4.5 4.5" /></svg>`;

/** What is found again when the author comes back to the page. */
interface SearchPageState {
  query: string;
  group: SearchGroup | "all";
}

/**
 * One state object is kept per root and changed in place. What a page writes into it is there for
 * the next rendering without another set().
 */
const pageStates = bookMemory<SearchPageState>();

export const renderSearchPage: RenderPage<"search"> = async (slot, root, { ctx, initialQuery, onOpenHit }) => {
  const state = pageStates.get(root) ?? { query: "", group: "all" };
  pageStates.set(root, state);
  // A query handed in replaces the remembered one. The group goes back to "all" with it, because a
  // group chosen for an earlier word could hide the new hits. An empty string counts as handed in,
  // too.
  if (initialQuery !== undefined) {
    state.query = initialQuery;
    state.group = "all";
  }

  let response: SearchResponse | undefined;
  let loading = false;
  /** What the response can't hold. */
  let unsaved = "";
  let failure = "";
  /** Only the newest search may say what it found. */
  let latest = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  // True between compositionstart and compositionend, while the field may hold half-typed
  // syllables that aren't worth a search.
  let composing = false;
  // Every card that draw() makes gets this same object, so the set lasts from one redraw to the
  // next. A new rendering of the page starts with an empty one.
  const cardActions: ResultCardActions = { open: onOpenHit, expanded: new Set() };

  const page = element("main", "search-page");
  const status = element("div", "search-status");
  status.setAttribute("role", "status");
  const chips = element("div", "search-chips");
  chips.setAttribute("role", "group");
  chips.setAttribute("aria-label", "检索范围");
  const results = element("div", "search-results");

  const field = searchField(state.query);
  // Setting the value from a script fires no input event, so the handler itself hides the button
  // and starts the search. An empty search brings the introduction back at once.
  const clear = button("×", "search-bar__clear", () => {
    field.value = "";
    clear.hidden = true;
    clearTimeout(timer);
    void search("");
    field.focus();
  });
  clear.setAttribute("aria-label", "清空关键词");
  clear.hidden = !state.query;
  const bar = element("div", "search-bar");
  setMarkup(bar, MAGNIFIER);
  bar.append(field, clear);

  const searchSoon = () => {
    clearTimeout(timer);
    timer = setTimeout(() => void search(field.value), SEARCH_DEBOUNCE_MS);
  };
  field.addEventListener("input", () => {
    clear.hidden = !field.value;
    if (!composing) searchSoon();
  });
  // A wait begun by earlier letters would otherwise run out in the middle of the composition and
  // search for its half-typed text. The end of the composition starts a new wait.
  field.addEventListener("compositionstart", () => {
    composing = true;
    clearTimeout(timer);
  });
  field.addEventListener("compositionend", () => {
    composing = false;
    searchSoon();
  });
  field.addEventListener("keydown", (event) => {
    // Enter also confirms a candidate in an input method. Such a press must neither search nor
    // lose its default action.
    if (event.key !== "Enter" || composing || isForInputMethod(event)) return;
    event.preventDefault();
    clearTimeout(timer);
    void search(field.value);
  });

  const lead = "正文、设定、素材、报告一起搜，点结果直接跳到那一行。空格分隔多个词 = 都要包含；「引号」里可以写整句。";
  page.append(pageHead("本地检索 · 零 token", "全书检索", lead), bar, status, chips, results);
  // The page has to be in the document before search() is called, since search() gives up on a
  // page that isn't connected.
  slot.replaceChildren(page);
  // The state holds the words but no results, so a remembered query is searched again. In this
  // case the field doesn't take the focus.
  if (state.query.trim()) {
    await search(state.query);
    return;
  }
  draw();
  // He has come to type a word.
  if (!document.querySelector(MODAL_SELECTOR)) field.focus({ preventScroll: true });

  // Runs one search from the field's text to the drawn result. It draws twice: first the busy
  // state, then what was found or what went wrong. Blank text ends after the first drawing.
  async function search(text: string): Promise<void> {
    // A timer may fire after the page has been replaced. The state is shared with later renderings
    // for the same root, so the old page must not write its query there.
    if (!page.isConnected) return;
    state.query = text;
    // Counted up for blank text as well, so that clearing the field also outdates a search that is
    // still running.
    latest += 1;
    const turn = latest;
    const query = text.trim();
    failure = "";
    loading = query !== "";
    // While a new word is being searched, the older results stay in view and the status line alone
    // shows the work. Blank text removes them.
    if (!query) response = undefined;
    draw();
    if (!query) return;
    // The outcome is gathered in local variables, because a search that has been overtaken must
    // not touch what draw() reads.
    let found: SearchResponse | undefined;
    let note = "";
    let trouble = "";
    try {
      found = await searchBook(ctx, root, query, { maxHitsPerSource: SEARCH_PAGE_HIT_LIMIT });
      const { outline } = await getBookSearchIndex(ctx, root);
      note = unsavedNote(ctx, { root, outline });
    } catch (error) {
      console.error("[search]", error);
      trouble = failureText(error, "检索失败，请重试。");
    }
    // If "林" is turn 1 and "林风" turn 2, and turn 1 finishes last, 1 no longer equals 2 and its
    // outcome is dropped. The loading flag then belongs to the newer turn, too.
    if (turn !== latest) return;
    // When searchBook() fails, this is undefined, so results of an earlier word don't stand under
    // the error.
    response = found;
    unsaved = note;
    failure = trouble;
    loading = false;
    draw();
  }

  // Rebuilds the status, the chips and the results from the variables above. The search bar is
  // left alone, so the field keeps its focus and cursor while results come in.
  function draw(): void {
    status.classList.toggle("search-status--error", failure !== "");
    status.replaceChildren(...statusLine());
    const shown = response?.result;
    chips.hidden = !shown;
    chips.replaceChildren(...(shown ? groupChips(shown) : []));
    const notes = shown && unsaved ? [element("p", "search-note", unsaved)] : [];
    results.replaceChildren(...notes, ...(shown ? resultList(shown) : loading ? [busyLine("正在建立索引…")] : []));
  }

  // A failure outranks the busy line, and that outranks the counts of an older response that is
  // still in view.
  function statusLine(): HTMLElement[] {
    if (failure) {
      return [element("span", "", failure), button("重试", "search-status__retry", () => void search(state.query))];
    }
    if (loading) return [busyLine("正在检索全书…")];
    if (!response) return [element("span", "", "一次搜完正文、设定、素材与报告；全部在本机完成，不花 token。")];
    const { result, elapsedMs, stats } = response;
    const found = `找到 ${formatThousands(result.totalHits)} 处 · ${formatThousands(result.sourceCount)} 个来源`;
    const others = formatThousands(stats.materials + stats.reports);
    return [
      element("span", "", `${found} · 用时 ${formatElapsed(elapsedMs)}`),
      element(
        "span",
        "search-status__scope",
        `覆盖 ${formatThousands(stats.chapters)} 章 · ${formatThousands(stats.docs)} 份设定 · ${others} 份素材/报告`,
      ),
    ];
  }

  function groupChips({ totalHits, groups }: SearchResult): HTMLElement[] {
    const chip = (group: SearchPageState["group"], label: string, hits: number) => {
      const made = button(`${label} ${formatThousands(hits)}`, "search-chip", () => {
        state.group = group;
        draw();
        // draw() has replaced the chip that was pressed, and the focus went with it. The new
        // pressed chip takes it over for keyboard users.
        chips.querySelector<HTMLElement>('[aria-pressed="true"]')?.focus({ preventScroll: true });
      });
      made.setAttribute("aria-pressed", String(state.group === group));
      return made;
    };
    // A group without hits gets no chip, even if it is still the chosen one after a new query. The
    // chip for all groups is there in any case, as the way back.
    const withHits = SEARCH_GROUPS.filter((group) => groups[group].hits > 0);
    return [
      chip("all", "全部", totalHits),
      ...withHits.map((group) => chip(group, SEARCH_GROUP_LABELS[group], groups[group].hits)),
    ];
  }

  function resultList(result: SearchResult): HTMLElement[] {
    const { query, sources, sourceCount, totalHits, truncated } = result;
    // The choice of a group filters the response at hand and needs no new search.
    const chosen = sources.filter(({ group }) => state.group === "all" || state.group === group);
    if (chosen.length === 0) {
      const hint = totalHits
        ? `其他范围还有 ${formatThousands(totalHits)} 处，可以切回「全部」看看。`
        : "试试更短的关键词（人名只搜名），或换一个同义词；也可以检查一下是不是错别字。";
      const empty = element("div", "search-empty");
      empty.append(element("p", "", `「${query}」在这个范围没有命中`), element("p", "search-empty__hint", hint));
      return [empty];
    }
    const cards = chosen.map((source) => resultCard(source, cardActions));
    if (!truncated) return cards;
    // Two limits can cut a result. With 81 of 101 sources listed, the first note appears; with all
    // sources listed, the hits within a source were cut. If both apply, the sources are named.
    const note =
      sources.length < sourceCount
        ? `结果太多，只显示前 ${formatThousands(sources.length)} 个来源（共 ${formatThousands(sourceCount)} 个）——加一个关键词收窄试试。`
        : `命中太多，每个来源最多显示 ${SEARCH_PAGE_HIT_LIMIT} 处——加一个关键词收窄试试。`;
    return [...cards, element("p", "search-note", note)];
  }
};

function searchField(query: string): HTMLInputElement {
  const field = element("input", "search-bar__field");
  field.type = "text";
  field.value = query;
  field.placeholder = "搜人名 / 道具 / 地名 / 一句台词…";
  field.enterKeyHint = "search";
  field.autocomplete = "off";
  field.autocapitalize = "off";
  field.spellcheck = false;
  field.setAttribute("autocorrect", "off");
  field.setAttribute("aria-label", "全书检索关键词");
  return field;
}

function busyLine(text: string): HTMLElement {
  const line = element("span", "search-busy", text);
  line.prepend(element("span", "search-busy__spinner"));
  return line;
}

/**
 * 999 gives "999 ms", 1000 gives "1.0 s" and 1540 gives "1.5 s".
 */
function formatElapsed(milliseconds: number): string {
  return milliseconds < 1000 ? `${milliseconds} ms` : `${(milliseconds / 1000).toFixed(1)} s`;
}
