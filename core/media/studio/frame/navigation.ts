/** The sections of the book: a column beside the page, on a phone a bar below it with the rest behind "更多". */
import { html, type Markup } from "../../../text/markup.ts";
import { isHubDoc } from "../doc-table.ts";
import { panel } from "../panel.ts";
import { NAV, type NavSection, type ViewId } from "../views.ts";
import { navIcon } from "./nav-icons.ts";
import { UNSAVED_MARK, viewDirty } from "./unsaved.ts";

export const MORE_TITLE = "更多功能";

/** The section that the view belongs to. The reader belongs to none: its back button leads out of the book. */
export function activeSection(view: ViewId = panel.view): NavSection | undefined {
  const parent: ViewId =
    view === "material" ? "materials" : view === "premise-edit" ? "overview" : isHubDoc(view) ? "docs" : view;
  return NAV.find((section) => section.view === parent);
}

/** Whether the section's documents exist; nothing where that says little. */
function readiness(view: ViewId): boolean | undefined {
  const ready = panel.state?.ready;
  if (!ready) return undefined;
  if (view === "checks") return ready.entities && ready.profanity && ready.review;
  return view === "outline" ? ready.outline : undefined;
}

/** What stands in a section's button, here and in the drawer. */
export function sectionContent({ view, label }: NavSection): Markup {
  const ready = readiness(view);
  return html`${navIcon(view)}<span class="nav-label">${label}</span>${
    viewDirty(view) && UNSAVED_MARK
  }${ready !== undefined && html`<span class="nav-dot ${ready ? "on" : "off"}" aria-hidden="true">●</span>`}`;
}

export function renderNav(): Markup[] {
  const active = activeSection();
  const items = NAV.map((section) => {
    const isActive = section === active;
    return html`<button type="button" class="nav-item${isActive && " active"}${!section.pinned && " nav-overflow"}" data-action="nav" data-view="${section.view}"${isActive && html` aria-current="page"`}>${sectionContent(section)}</button>`;
  });
  return [html`<div class="brand">墨灯</div>`, ...items, moreButton(active), html`<span class="nav-indicator"></span>`];
}

function moreButton(active: NavSection | undefined): Markup {
  const hidden = active && !active.pinned ? active : undefined;
  const label = hidden ? (hidden.shortLabel ?? hidden.label) : "更多";
  const where =
    hidden &&
    html` title="当前页：${hidden.label}（在「${MORE_TITLE}」里）" aria-label="${MORE_TITLE}，当前页：${hidden.label}"`;
  return html`<button type="button" class="nav-item nav-more${hidden && " active"}" data-action="nav-more" aria-haspopup="dialog"${where}>${navIcon()}<span class="nav-label">${label}</span><span class="nav-caret" aria-hidden="true">▾</span></button>`;
}

const INDICATOR_WIDTH = 0.46;
const INDICATOR_UP_PX = 7;

let placedFor = "";

/** Slides the bar under the active section. Measuring makes the browser lay out the whole page, so it's done when needed. */
export function placeIndicator(nav: HTMLElement): void {
  const place = `${activeSection()?.view} ${window.innerWidth}`;
  if (place === placedFor || !window.matchMedia("(max-width: 640px)").matches) return;
  placedFor = place;
  const indicator = nav.querySelector<HTMLElement>(".nav-indicator");
  // Of a section behind "更多", that button bears the mark.
  const active = [...nav.querySelectorAll<HTMLElement>(".nav-item.active")].find((item) => item.offsetWidth > 0);
  if (!indicator) return;
  indicator.style.opacity = active ? "1" : "0";
  if (!active) return;
  const { offsetLeft, offsetTop, offsetWidth, offsetHeight } = active;
  const width = Math.round(offsetWidth * INDICATOR_WIDTH);
  const left = offsetLeft + Math.round((offsetWidth - width) / 2);
  // The first time it is simply there, instead of flying in.
  if (!indicator.style.width) {
    indicator.dataset.instant = "1";
    requestAnimationFrame(() => delete indicator.dataset.instant);
  }
  indicator.style.width = `${width}px`;
  indicator.style.transform = `translate(${left}px, ${offsetTop + offsetHeight - INDICATOR_UP_PX}px)`;
}
