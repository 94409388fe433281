/**
 * The ⋯ menus. A page may have thousands of them, so the entries are drawn when a menu opens. It opens in a layer of its
 * own above the page, where nothing cuts it off and a redraw doesn't close it; its entries carry all that they are about.
 */
import { html, type Markup, setMarkup } from "../../../text/markup.ts";
import { findSameControl } from "../../shared/same-control.ts";
import type { Feature } from "../feature.ts";
import { actionButton, type ButtonOptions, type ControlData, dataAttributes } from "./controls.ts";
import { openOverlay } from "./overlays.ts";

/** To the window's edges. */
const MARGIN_PX = 8;
const GAP_PX = 4;

interface MenuOptions {
  /** "⋯" unless given; a label ends with "▾". */
  label?: string;
  title: string;
  disabled?: boolean;
  data?: ControlData;
  /** The entries stand in two columns. */
  layout?: "grid";
  className?: string;
}

/** The button of the menu whose entries the feature's `menus` draw under this name. */
export function moreMenu(menu: string, options: MenuOptions): Markup {
  const { label = "⋯", title, disabled, data, layout, className = "" } = options;
  return html`<span class="cc-more ${className}"><button type="button" class="mini" data-action="st-more" data-menu="${menu}"${dataAttributes(
    { layout, ...data },
  )} aria-haspopup="menu" aria-expanded="false" title="${title}"${label === "⋯" && html` aria-label="${title}"`}${
    disabled && html` disabled`
  }>${label}</button></span>`;
}

export function menuEntry(label: string, action: string, options: ButtonOptions & { danger?: boolean } = {}): Markup {
  const { danger, ...button } = options;
  return actionButton(label, action, {
    className: danger ? "cc-menu-item cc-menu-item--danger" : "cc-menu-item",
    ...button,
  });
}

/** What follows it in the menu is no part of it. */
export function menuGroup(label: string, entries: readonly Markup[]): Markup {
  return html`<div class="cc-menu-group" role="group" aria-label="${label}"><div class="cc-menu-label">${label}</div>${entries}</div>`;
}

export function menuNote(text: string): Markup {
  return html`<div class="cc-menu-hint">${text}</div>`;
}

const layer = document.createElement("div");
layer.className = "cc-menu-layer";
/** Belongs into the page's body once. */
export const menuLayer: HTMLElement = layer;

let open: { toggle: HTMLElement; menu: HTMLElement; leave(): void } | undefined;
let menus: NonNullable<Feature["menus"]> = {};

export function useMenus(all: NonNullable<Feature["menus"]>): void {
  menus = all;
}

function markToggle(toggle: HTMLElement, isOpen: boolean): void {
  toggle.setAttribute("aria-expanded", String(isOpen));
  toggle.closest(".cc-more")?.classList.toggle("open", isOpen);
  toggle.closest(".cc-card, .topbar")?.classList.toggle("menu-open", isOpen);
}

export function toggleMenu(toggle: HTMLElement): void {
  const isOpen = open?.toggle === toggle;
  closeMenu();
  const draw = menus[toggle.dataset.menu ?? ""];
  if (isOpen || !draw) return;
  const menu = document.createElement("div");
  menu.className = "cc-menu cc-menu--portal";
  menu.classList.toggle("cc-menu--grid", toggle.dataset.layout === "grid");
  menu.classList.toggle("topbar-menu", toggle.closest(".topbar-more") !== null);
  menu.setAttribute("role", "menu");
  setMarkup(menu, draw(toggle));
  for (const entry of menu.querySelectorAll("button")) entry.setAttribute("role", "menuitem");
  layer.replaceChildren(menu);
  place(menu, toggle);
  markToggle(toggle, true);
  open = { toggle, menu, leave: openOverlay(() => closeMenu({ giveFocusBack: true })) };
  menu.querySelector<HTMLElement>("button:enabled")?.focus({ preventScroll: true });
}

export function closeMenu({ giveFocusBack = false } = {}): void {
  if (!open) return;
  const { toggle, leave } = open;
  open = undefined;
  leave();
  layer.replaceChildren();
  markToggle(toggle, false);
  if (giveFocusBack && toggle.isConnected) toggle.focus({ preventScroll: true });
}

/**
 * What a running task lays along the lower edge would lie on a menu, so it ends above, as the page does. The page waits a
 * moment before it moves; a menu that opens meanwhile doesn't.
 */
function lowerEdge(): number {
  const { style } = document.documentElement;
  const [card = 0, pill = 0] = ["--card-room", "--pill-room"].map(
    (room) => Number.parseFloat(style.getPropertyValue(room)) || 0,
  );
  const page = card > 0 && document.querySelector(".content")?.parentElement;
  return page ? page.getBoundingClientRect().bottom - card - pill : window.innerHeight;
}

/** Below the button and in line with its right edge; above it where there is no room below. */
function place(menu: HTMLElement, toggle: HTMLElement): void {
  const { right, top, bottom } = toggle.getBoundingClientRect();
  const { offsetWidth: width, offsetHeight: height } = menu;
  const edge = lowerEdge();
  const lowest = edge - MARGIN_PX - height;
  const left = Math.max(MARGIN_PX, Math.min(right - width, window.innerWidth - MARGIN_PX - width));
  const above = top - GAP_PX - height;
  const opensUp = bottom + GAP_PX > lowest && above >= MARGIN_PX;
  menu.classList.toggle("cc-menu--up", opensUp);
  menu.style.left = `${Math.round(left)}px`;
  menu.style.top = `${Math.round(opensUp ? above : Math.max(MARGIN_PX, Math.min(bottom + GAP_PX, lowest)))}px`;
  if (edge < window.innerHeight) menu.style.maxHeight = `${edge - MARGIN_PX - menu.offsetTop}px`;
}

/** The button that the menu belongs to may have been drawn anew, or be gone with what it was about. */
export function keepMenuWithPage(page: HTMLElement): void {
  if (!open || open.toggle.isConnected) return;
  const toggle = findSameControl(open.toggle, page);
  if (!toggle) closeMenu();
  else {
    open.toggle = toggle;
    markToggle(toggle, true);
  }
}

document.addEventListener("click", ({ target }) => {
  const element = target as Element;
  if (!open || open.toggle.contains(element)) return;
  // A choice closes the menu; a note in it doesn't.
  const isChoice = open.menu.contains(element);
  // What the choice opens will give the focus back to where it was: the menu's button is still there then.
  if (!isChoice || element.closest("button:enabled")) closeMenu({ giveFocusBack: isChoice });
});

layer.addEventListener("keydown", (event) => {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  if (!step) return;
  event.preventDefault();
  const entries = [...layer.querySelectorAll<HTMLElement>("button:enabled")];
  const at = entries.indexOf(document.activeElement as HTMLElement) + step;
  entries.at(at % entries.length)?.focus();
});
