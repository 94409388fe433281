/** On a phone, the sections that have no place in the bar below the page. */
import { html, setMarkup } from "../../../text/markup.ts";
import type { Feature } from "../feature.ts";
import { replayGuide } from "../guide/overview-guide.ts";
import { NAV } from "../views.ts";
import { activeSection, MORE_TITLE, sectionContent } from "./navigation.ts";
import { openOverlay } from "./overlays.ts";

let sheet: HTMLElement | undefined;
let leave: (() => void) | undefined;

function makeSheet(): HTMLElement {
  const made = document.createElement("div");
  made.className = "nav-sheet";
  setMarkup(
    made,
    html`<div class="nav-sheet__backdrop" data-nav-sheet-close></div>
      <div class="nav-sheet__panel" role="dialog" aria-modal="true" aria-label="${MORE_TITLE}" tabindex="-1">
        <div class="nav-sheet__grab" aria-hidden="true"></div>
        <div class="nav-sheet__head"><h2>${MORE_TITLE}</h2><button type="button" class="nav-sheet__close" data-nav-sheet-close aria-label="关闭">✕</button></div>
        <div class="nav-sheet__list"></div>
        <button type="button" class="nav-sheet__help" data-nav-sheet-help>回顾新手引导</button>
        <button type="button" class="nav-sheet__cancel" data-nav-sheet-close>取消</button>
      </div>`,
  );
  made.addEventListener("click", ({ target }) => {
    const element = target as Element;
    const help = element.closest("[data-nav-sheet-help]");
    if (help || element.closest("[data-nav-sheet-close], [data-action]")) closeDrawer();
    if (help) replayGuide();
  });
  document.body.append(made);
  const panelElement = made.querySelector<HTMLElement>(".nav-sheet__panel");
  const handle = made.querySelector<HTMLElement>(".nav-sheet__grab");
  if (panelElement && handle) window.__novelAttachSwipe?.(panelElement, handle, closeDrawer);
  return made;
}

function openDrawer(): void {
  window.__novelOverviewGuide?.dismiss();
  sheet ??= makeSheet();
  const surface = sheet.querySelector<HTMLElement>(".nav-sheet__panel");
  const list = sheet.querySelector(".nav-sheet__list");
  const active = activeSection();
  if (!surface || !list || leave) return;
  setMarkup(
    list,
    html`${NAV.filter((section) => !section.pinned).map(
      (section) =>
        html`<button type="button" class="nav-sheet__item${section === active && " active"}" data-action="nav" data-view="${section.view}">${sectionContent(section)}</button>`,
    )}`,
  );
  sheet.classList.add("open");
  leave = openOverlay(closeDrawer, surface);
  surface.focus({ preventScroll: true });
}

function closeDrawer(): void {
  leave?.();
  leave = undefined;
  sheet?.classList.remove("open");
}

export const moreDrawer: Feature = { actions: { "nav-more": openDrawer } };
