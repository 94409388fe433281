/**
 * The book's chapters in a row. Of a long book only those near the window are drawn; the others keep their place free, so
 * that the way down is as long as the book.
 */
import type { ChapterState, VolumeState } from "../../studio/studio-protocol.ts";
import { html, type Markup } from "../../text/markup.ts";
import { formatThousands } from "../../text/number-format.ts";
import { growing } from "../shared/growing-list.ts";
import { firstUnwritten } from "./chapter-list.ts";
import { chapterKey } from "./editing/edit-session.ts";
import type { Feature } from "./feature.ts";
import { actionButton } from "./frame/controls.ts";
import { UNSAVED_MARK } from "./frame/unsaved.ts";
import { chapters, panel, persist, redraw } from "./panel.ts";

/** All of their height is within what the page looks ahead: wherever the author lands, the rows around him are drawn. */
const ROWS_PER_PART = 20;
/** So many chapters are drawn at once. */
const FEW_CHAPTERS = 200;

function drawShelf(): Markup | Markup[] {
  const { volumes = [], progress } = panel.state ?? {};
  if (volumes.length === 0) {
    const outline = actionButton("打开大纲", "nav", { data: { view: "outline" } });
    return html`<section class="empty-card"><p>大纲里还没有章节。</p><div class="btn-row">${outline}</div></section>`;
  }
  const next = firstUnwritten(chapters());
  const writing = progress?.running ? progress.currentIndex : 0;
  const sections = volumes.flatMap((volume, at) => drawVolume(volume, at, writing) ?? []);
  return [
    html`<div class="shelf-tools">
      <input class="shelf-search" type="search" data-input="shelf-query" placeholder="搜索章节标题 / 序号" aria-label="搜索章节" autocomplete="off">
      <button type="button" class="shelf-only" data-action="shelf-only-unwritten" aria-pressed="${String(panel.shelf.onlyUnwritten)}">只看未写</button>
    </div>`,
    next
      ? actionButton(`下一未写章节：第${next.index}章 ${next.title} →`, "openChapter", {
          className: "secondary shelf-next",
          data: { id: next.id, index: next.index },
        })
      : html``,
    ...sections,
    ...(sections.length === 0 ? [html`<p class="shelf-empty">没有匹配的章节。</p>`] : []),
  ];
}

const nameOf = ({ index, title }: ChapterState) => `第${index}章 ${title}`;

/** Nothing for a volume without what the author looks for. */
function drawVolume({ title, chapters: all }: VolumeState, at: number, writing: number): Markup | undefined {
  const { query, onlyUnwritten, collapsed } = panel.shelf;
  const wanted = query.trim().toLowerCase();
  const isSearch = wanted !== "" || onlyUnwritten;
  const rows = isSearch
    ? all.filter((chapter) => nameOf(chapter).toLowerCase().includes(wanted) && !(onlyUnwritten && chapter.written))
    : all;
  if (isSearch && rows.length === 0) return undefined;
  // A search looks into folded volumes, too.
  const isFolded = !isSearch && collapsed.has(String(at));
  const written = all.filter((chapter) => chapter.written).length;
  return html`<section class="volume${isFolded && " collapsed"}" data-volume="${at}">
    <button type="button" class="volume-title" data-action="shelf-collapse" data-volume="${at}" aria-expanded="${String(!isFolded)}"><span class="volume-chevron" aria-hidden="true">▾</span><span>${title}</span>${all.some(isUnsaved) && UNSAVED_MARK}<span class="volume-progress">${written}/${all.length}</span></button>
    ${!isFolded && drawRows(rows, at, writing)}
  </section>`;
}

function drawRows(rows: readonly ChapterState[], volume: number, writing: number): Markup[] {
  const parts = Array.from({ length: Math.ceil(rows.length / ROWS_PER_PART) }, (_, number) => number * ROWS_PER_PART);
  return parts.map((start) => {
    const part = rows.slice(start, start + ROWS_PER_PART);
    const isFirst = volume === 0 && start < 2 * ROWS_PER_PART;
    const items = {
      count: part.length,
      draw: (at: number) => (part[at] ? drawRow(part[at], writing) : html``),
      portion: isFirst || chapters().all.length <= FEW_CHAPTERS ? ROWS_PER_PART : 0,
    };
    return html`<div style="--rows: ${part.length}"><div class="chapter-rows"${growing(`shelf ${volume} ${start}`, items)}></div></div>`;
  });
}

/** The section's mark in the navigation would lead nowhere among 2,000 chapters. */
const isUnsaved = (chapter: ChapterState) => panel.chapters.get(chapterKey(chapter))?.dirty === true;

function drawRow(chapter: ChapterState, writing: number): Markup {
  const isBeingWritten = chapter.index === writing;
  return html`<button type="button" class="chapter-row ${chapter.written ? "written" : "pending"}${isBeingWritten && " generating"}" data-action="openChapter" data-id="${chapter.id}" data-index="${chapter.index}"><span class="chapter-mark" role="img" aria-label="${chapter.written ? "已写" : "未写"}"></span><span class="chapter-name">${nameOf(chapter)}</span>${isUnsaved(chapter) && UNSAVED_MARK}<span class="chapter-words">${
    isBeingWritten
      ? html`<span class="spinner"></span>生成中…`
      : chapter.written
        ? panel.state?.chaptersRead && `${formatThousands(chapter.words)} 字`
        : "未写"
  }</span></button>`;
}

function fillSearch(content: Element): void {
  const field = content.querySelector<HTMLInputElement>(".shelf-search");
  if (field && field.value !== panel.shelf.query) field.value = panel.shelf.query;
}

function look(change: () => void): void {
  change();
  persist();
  redraw();
}

export const shelf: Feature = {
  screens: { shelf: { draw: drawShelf, shown: fillSearch } },
  actions: {
    "shelf-only-unwritten": () =>
      look(() => {
        panel.shelf.onlyUnwritten = !panel.shelf.onlyUnwritten;
      }),
    "shelf-collapse": ({ dataset: { volume = "" } }) =>
      look(() => {
        const { collapsed } = panel.shelf;
        if (!collapsed.delete(volume)) collapsed.add(volume);
      }),
  },
  inputs: {
    "shelf-query": ({ value }) =>
      look(() => {
        panel.shelf.query = value;
      }),
  },
};
