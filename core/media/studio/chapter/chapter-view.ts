/** One chapter: read, written, or still to be written. */
import { html, type Markup } from "../../../text/markup.ts";
import { formatThousands } from "../../../text/number-format.ts";
import { countWords } from "../../../text/word-count.ts";
import type { ListedChapter } from "../chapter-list.ts";
import { editorBar } from "../editing/document-editor.ts";
import { type ChapterSession, chapterKey } from "../editing/edit-session.ts";
import type { Feature } from "../feature.ts";
import { anyBusy } from "../frame/busy.ts";
import { actionButton, inspireButton } from "../frame/controls.ts";
import { LOADING } from "../frame/loading.ts";
import { overlayOpen } from "../frame/overlays.ts";
import { chapterPlan } from "../outline/chapter-plan.ts";
import { chapters, genRunning, panel } from "../panel.ts";
import { swipeHint } from "../reading/chapter-swipe.ts";
import { readingSettingsButton } from "../reading/reading-settings.ts";
import { readWhereHeWrote } from "../reveal/same-place.ts";
import { paper } from "../text-paper.ts";
import { chapterContext } from "./context-section.ts";
import { craftTips } from "./craft-tips.ts";
import { linkifyEntities } from "./entity-names.ts";

/**
 * The order of the checks matters: `mode` and `found` are looked at only once the chapter is
 * loaded, and edit mode comes before `found`, so a chapter without text can still be written by
 * hand. An unread chapter gets a retry button in place of the loading sign.
 */
function drawChapter(): Markup | Markup[] {
  const { chapter } = panel;
  if (!chapter) return html`<p class="loading">请从书架选择一章。</p>`;
  if (!chapter.loaded) return chapter.isUnread ? drawUnread(chapter) : LOADING;
  if (chapter.mode === "edit") return drawEditor();
  const around = [chapterContext(chapter) ?? html``, craftTips()];
  if (!chapter.found) return [wholeTitle(chapter), drawEmpty(chapter), ...around, chapterTurns(chapter)];
  return [
    html`<div class="reader-meta has-prefs">${readingSettingsButton()}<span>${formatThousands(countWords(chapter.current))} 字　·　目标 ${formatThousands(panel.state?.stats.targetWords ?? 0)} 字</span></div>`,
    swipeHint() ?? html``,
    ...around,
    wholeTitle(chapter),
    paper(chapterKey(chapter), chapter.current, {
      className: "reader",
      inline: linkifyEntities(panel.state?.entityIndex ?? []),
      indentsLines: true,
    }),
    chapterTurns(chapter),
  ];
}

/** A phone's bar has room for a few characters of it. Whoever doesn't see the screen has heard it there. */
function wholeTitle({ index }: ChapterSession): Markup {
  return html`<p class="reader-title" aria-hidden="true">第${index}章 ${chapters().atIndex(index)?.title}</p>`;
}

/**
 * The textarea is drawn without the chapter's text. Its class `chapter-paper` is also what the
 * rewrite button looks for to find the field and its selection, so the two must change together.
 */
function drawEditor(): Markup {
  return html`<section class="reader-editor">${editorBar("chapter", readingSettingsButton())}<textarea class="paper chapter-paper" data-editor="chapter" aria-label="正文" placeholder="在这里写正文，或先让 AI 生成本章。" spellcheck="false" autocomplete="off"></textarea></section>`;
}

/**
 * Retrying is the same `openChapter` action that turning a page uses, with this chapter's own id
 * and number.
 */
function drawUnread({ id, index }: ChapterSession): Markup {
  const retry = actionButton("重试", "openChapter", { data: { id, index } });
  return html`<section class="empty-card"><h2>本章暂时读不出来</h2><p>书稿原封不动，请稍后重试。</p><div class="btn-row">${retry}</div></section>`;
}

/**
 * The outline's summary is looked up by the chapter's number, and its box is left out where there
 * is no plan to show. Only the button for the model is disabled while a generation or another task
 * runs; writing by hand stays open.
 */
function drawEmpty({ id, index }: ChapterSession): Markup {
  const plan = chapterPlan(chapters().atIndex(index)?.summary ?? "");
  return html`<section class="empty-card">
    <h2>本章还没有正文</h2>
    <p>让 AI 根据大纲与前情生成本章，或自己手写。</p>
    ${plan && html`<div class="empty-outline"><p class="empty-outline-label">本章大纲</p>${plan}</div>`}
    <div class="btn-row">
      ${inspireButton("生成本章正文", "novel.writeChapter", {
        primary: true,
        disabled: genRunning() || anyBusy(),
        data: { id, index },
      })}
      ${actionButton("手写本章", "edit", { data: { kind: "chapter" } })}
    </div>
  </section>`;
}

/**
 * Neighbours are taken from the row of all chapters, so turning crosses from one volume into the
 * next. In the first of 12 chapters `at` is 0: the left button has no target, the place reads "1 /
 * 12" and the right one leads to `all[1]`. In the last, `all[12]` is undefined, which disables the
 * right button.
 */
function chapterTurns(chapter: ChapterSession): Markup {
  const { all, position } = chapters();
  const at = position(chapter);
  // Without a target the button is still drawn, but disabled, so there are two buttons at either
  // end of the book as well.
  const turn = (label: string, key: string, to: ListedChapter | undefined) =>
    actionButton(label, "openChapter", {
      disabled: !to,
      title: to && `第${to.index}章 ${to.title}（快捷键 ${key}）`,
      data: { id: to?.id, index: to?.index },
    });
  // The arrow keys below take the first button in here as the previous chapter and the last as the
  // next, so another button may only go between them. A chapter outside the outline has position
  // -1; without the check `at >= 0` its next chapter would be `all[0]`.
  return html`<nav class="reader-nav" aria-label="翻章">
    ${turn("← 上一章", "←", at > 0 ? all[at - 1] : undefined)}
    <span class="reader-place">${at >= 0 && `${at + 1} / ${all.length}`}</span>
    ${turn("下一章 →", "→", at >= 0 ? all[at + 1] : undefined)}
  </nav>`;
}

/**
 * In these places an arrow key moves a caret, a choice or a menu entry, and must not turn the
 * chapter.
 */
const TYPING_PLACES = "input, textarea, select, [contenteditable], .cc-menu-layer, .topbar, .sidebar";

// Listens on the document, once for the life of the page, so it needn't be attached again when the
// buttons are redrawn.
document.addEventListener("keydown", (event) => {
  const { key, altKey, ctrlKey, metaKey, shiftKey } = event;
  // With a modifier the arrows mean something else, such as Alt and left for going back in the
  // browser.
  if ((key !== "ArrowLeft" && key !== "ArrowRight") || altKey || ctrlKey || metaKey || shiftKey) return;
  // While an input method is composing, the arrows belong to it.
  if (event.isComposing || overlayOpen() || (event.target as Element).closest(TYPING_PLACES)) return;
  if (document.querySelector(".cc-menu")) return;
  // The key presses the button that is on the page, so it takes the same way as a click. On a
  // screen without the row the list is empty and nothing happens.
  const buttons = [...document.querySelectorAll<HTMLButtonElement>(".reader-nav button")];
  const button = key === "ArrowLeft" ? buttons[0] : buttons.at(-1);
  if (!button || button.disabled) return;
  // Only now is it certain that the chapter turns; in the cases above the key keeps its usual
  // effect.
  event.preventDefault();
  button.click();
});

export const chapterView: Feature = { screens: { chapter: { draw: drawChapter, shown: readWhereHeWrote } } };
