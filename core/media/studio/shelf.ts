/**
 * The book's chapters in a row. Searching and folding hide and show what is drawn already: the field keeps its caret and the
 * list its place.
 */
import type { ChapterState, VolumeState } from "../../studio/studio-protocol.ts";
import { html, type Markup } from "../../text/markup.ts";
import { formatThousands } from "../../text/number-format.ts";
import { firstUnwritten } from "./chapter-list.ts";
import { chapterKey } from "./editing/edit-session.ts";
import type { Feature } from "./feature.ts";
import { actionButton } from "./frame/controls.ts";
import { UNSAVED_MARK } from "./frame/unsaved.ts";
import { chapters, panel, persist, redraw } from "./panel.ts";

function drawShelf(): Markup | Markup[] {
  const { volumes = [], progress } = panel.state ?? {};
  if (volumes.length === 0) {
    const outline = actionButton("打开大纲", "nav", { data: { view: "outline" } });
    return html`<section class="empty-card"><p>大纲里还没有章节。</p><div class="btn-row">${outline}</div></section>`;
  }
  const next = firstUnwritten(chapters());
  const writing = progress?.running ? progress.currentIndex : 0;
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
    ...volumes.map((volume, at) => drawVolume(volume, at, writing)),
    html`<p class="shelf-empty">没有匹配的章节。</p>`,
  ];
}

function drawVolume({ title, chapters: rows }: VolumeState, at: number, writing: number): Markup {
  const written = rows.filter((chapter) => chapter.written).length;
  // The section's mark in the navigation would lead nowhere among 2,000 chapters.
  const isUnsaved = (chapter: ChapterState) => panel.chapters.get(chapterKey(chapter))?.dirty === true;
  return html`<section class="volume" data-volume="${at}">
    <button type="button" class="volume-title" data-action="shelf-collapse" data-volume="${at}"><span class="volume-chevron" aria-hidden="true">▾</span><span>${title}</span>${rows.some(isUnsaved) && UNSAVED_MARK}<span class="volume-progress">${written}/${rows.length}</span></button>
    ${rows.map((chapter) => {
      const isBeingWritten = chapter.index === writing;
      return html`<button type="button" class="chapter-row ${chapter.written ? "written" : "pending"}${isBeingWritten && " generating"}" data-action="openChapter" data-id="${chapter.id}" data-index="${chapter.index}"><span class="chapter-mark" role="img" aria-label="${chapter.written ? "已写" : "未写"}"></span><span class="chapter-name">第${chapter.index}章 ${chapter.title}</span>${isUnsaved(chapter) && UNSAVED_MARK}<span class="chapter-words">${
        isBeingWritten
          ? html`<span class="spinner"></span>生成中…`
          : chapter.written
            ? `${formatThousands(chapter.words)} 字`
            : "未写"
      }</span></button>`;
    })}
  </section>`;
}

function filterShelf(content: Element): void {
  const { query, onlyUnwritten, collapsed } = panel.shelf;
  const wanted = query.trim().toLowerCase();
  const isActive = wanted !== "" || onlyUnwritten;
  const field = content.querySelector<HTMLInputElement>(".shelf-search");
  if (field && field.value !== query) field.value = query;
  let anyShown = false;
  for (const volume of content.querySelectorAll<HTMLElement>(".volume")) {
    let isEmpty = true;
    for (const row of volume.querySelectorAll<HTMLElement>(".chapter-row")) {
      const name = row.querySelector(".chapter-name")?.textContent ?? "";
      const isShown = name.toLowerCase().includes(wanted) && !(onlyUnwritten && row.classList.contains("written"));
      row.classList.toggle("filtered-out", !isShown);
      if (isShown) isEmpty = false;
    }
    // A search looks into folded volumes, too.
    const isFolded = !isActive && collapsed.has(volume.dataset.volume ?? "");
    volume.classList.toggle("collapsed", isFolded);
    volume.classList.toggle("volume-empty", isEmpty && isActive);
    volume.querySelector(".volume-title")?.setAttribute("aria-expanded", String(!isFolded));
    anyShown ||= !isEmpty;
  }
  content.querySelector(".shelf-empty")?.classList.toggle("show", !anyShown && isActive);
}

function refilter(): void {
  persist();
  const content = document.querySelector(".content");
  if (content) filterShelf(content);
}

export const shelf: Feature = {
  screens: { shelf: { draw: drawShelf, shown: filterShelf } },
  actions: {
    "shelf-only-unwritten": () => {
      panel.shelf.onlyUnwritten = !panel.shelf.onlyUnwritten;
      persist();
      redraw();
    },
    "shelf-collapse": ({ dataset: { volume = "" } }) => {
      const { collapsed } = panel.shelf;
      if (!collapsed.delete(volume)) collapsed.add(volume);
      refilter();
    },
  },
  inputs: {
    "shelf-query": ({ value }) => {
      panel.shelf.query = value;
      refilter();
    },
  },
};
