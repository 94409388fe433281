/**
 * The page itself: navigation, top bar, content and what floats above them, brought up to date from the record. Every click,
 * every key and every message of the host comes in here and goes to the part of the workbench that knows it.
 */
import type { StudioMessage, StudioState } from "../../../studio/studio-protocol.ts";
import type { Markup } from "../../../text/markup.ts";
import { fillLists } from "../../shared/growing-list.ts";
import { foldExplanations } from "../../shared/help-fold.ts";
import { onHostMessage } from "../../shared/page-channel.ts";
import { page } from "../../shared/page-elements.ts";
import { redraw as putIn } from "../../shared/redraw.ts";
import { dialogLayer } from "../dialogs/dialog-layer.ts";
import { CHECKS_DOCS } from "../doc-table.ts";
import { conflictBar } from "../editing/conflict-bar.ts";
import { fillEditors, keepCarets, typeInEditor } from "../editing/document-editor.ts";
import { chapterKey, materialKey } from "../editing/edit-session.ts";
import { editedKind, requestSave } from "../editing/saving.ts";
import { indentWithTab } from "../editing/tab-indent.ts";
import type { Feature, Field, Screen } from "../feature.ts";
import { drawWith, flushMemory, panel, post, redraw } from "../panel.ts";
import { keepFieldInView } from "../reveal/editor-place.ts";
import { notePlace } from "../reveal/same-place.ts";
import type { ViewId } from "../views.ts";
import { LOADING } from "./loading.ts";
import { keepMenuWithPage, menuLayer, useMenus } from "./menus.ts";
import { placeIndicator, renderNav } from "./navigation.ts";
import { overlayOpen } from "./overlays.ts";
import { placeToast, toastElement } from "./toasts.ts";
import { renderHeader } from "./top-bar.ts";

function element<Tag extends keyof HTMLElementTagNameMap>(tag: Tag, className: string): HTMLElementTagNameMap[Tag] {
  const made = document.createElement(tag);
  made.className = className;
  return made;
}

const sidebar = element("nav", "sidebar");
sidebar.setAttribute("aria-label", "本书");
const topbar = element("header", "topbar");
const content = element("main", "content");
content.tabIndex = -1;
const conflict = element("div", "conflict-bar");

/** Finds a table entry by a name that comes from the page's markup. */
function own<Entry>(table: Readonly<Record<string, Entry>>, name: string | undefined): Entry | undefined {
  return name !== undefined && Object.hasOwn(table, name) ? table[name] : undefined;
}

export function startPage(features: readonly Feature[]): void {
  const merge = <Table extends object>(pick: (feature: Feature) => Table | undefined): Table =>
    Object.assign({}, ...features.map(pick));
  const screens: { readonly [View in ViewId]?: Screen } = merge(({ screens }) => screens);
  const actions = merge(({ actions }) => actions);
  const inputs = merge(({ inputs }) => inputs);
  useMenus(merge(({ menus }) => menus));

  const shell = element("div", "shell");
  const main = element("div", "main");
  main.append(topbar, content);
  shell.append(sidebar, main);
  page.replaceChildren(shell, conflict, toastElement);
  document.body.append(menuLayer, dialogLayer);

  drawWith(() => {
    drawFrame(screens[panel.view]);
    for (const feature of features) feature.redrawn?.();
  });
  redraw();

  document.addEventListener("click", (event) => {
    const control = (event.target as Element).closest<HTMLElement>("[data-action]");
    if (!control || control.matches(":disabled, [aria-disabled=true]")) return;
    own(actions, control.dataset.action)?.(control);
  });
  document.addEventListener("input", ({ target }) => {
    const field = target as Field;
    if (field instanceof HTMLTextAreaElement && field.dataset.editor) typeInEditor(field);
    else own(inputs, field.dataset.input)?.(field);
  });
  document.addEventListener("keydown", indentWithTab);
  document.addEventListener("keydown", (event) => {
    if (event.isComposing || !(event.ctrlKey || event.metaKey) || event.key.toLowerCase() !== "s") return;
    // Nobody wants the page as a file.
    event.preventDefault();
    const kind = overlayOpen() ? undefined : editedKind();
    if (kind) saveButtonPressed(kind);
  });
  window.addEventListener("resize", () => {
    placeIndicator(sidebar);
    placeToast();
    keepFieldInView();
  });
  const leave = () => {
    notePlace();
    flushMemory();
  };
  window.addEventListener("pagehide", leave);
  document.addEventListener("visibilitychange", () => {
    if (document.visibilityState === "hidden") leave();
  });

  onHostMessage<StudioMessage>((message) => {
    for (const { messages } of features) {
      // Each handler takes the type of message that it is entered under.
      const take = own(messages ?? {}, message.type) as ((message: StudioMessage) => void) | undefined;
      take?.(message);
    }
    if (message.type !== "state") return;
    for (const feature of features) feature.stateCame?.(message.data as Partial<StudioState>);
    redraw();
  });
  post({ type: "ready" });
}

/** The key stands for the button, which rests while nothing can be saved. */
function saveButtonPressed(kind: NonNullable<ReturnType<typeof editedKind>>): void {
  const button = kind === "premise" ? page.querySelector<HTMLButtonElement>('[data-action="premise-save"]') : undefined;
  if (!button?.disabled) requestSave(kind, { writesOn: true });
}

// Where the author was in each view, so that he finds his place again
const places = new Map<string, number>();
let shownPlace = "";

function placeKey(): string {
  const { view, chapter, material } = panel;
  // An editor takes the whole page of findings: who has saved a word list is back where he opened it, at what it found.
  if (view === "checks") return `${view} ${CHECKS_DOCS.some((kind) => panel.docs.get(kind)?.mode === "edit")}`;
  if (view === "chapter" && chapter) return `${view} ${chapterKey(chapter)} ${chapter.mode}`;
  return view === "material" && material ? `${view} ${materialKey(material)} ${material.mode}` : view;
}

function drawFrame(screen: Screen | undefined): void {
  const place = placeKey();
  const scrolled = content.scrollTop;
  if (place !== shownPlace) places.set(shownPlace, scrolled);
  keepCarets(content);

  putIn(sidebar, renderNav());
  const header = renderHeader();
  topbar.dataset.actions = String(header.actions);
  putIn(topbar, [header.markup]);
  const drawn = panel.state ? (screen?.draw() ?? []) : LOADING;
  content.dataset.view = panel.view;
  putIn(content, Array.isArray(drawn) ? drawn : [drawn as Markup], foldExplanations);
  fillLists(content);
  fillEditors(content);
  putIn(conflict, panel.conflict ? [conflictBar()] : []);
  conflict.hidden = !panel.conflict;

  const isElsewhere = shownPlace !== "" && place !== shownPlace;
  // A part that is drawn anew is short until its list is back in it, and the page may have slid up meanwhile.
  const top = place === shownPlace ? scrolled : (places.get(place) ?? 0);
  if (content.scrollTop !== top) content.scrollTop = top;
  shownPlace = place;
  if (panel.state) screen?.shown?.(content);
  // What he pressed has gone with the old view: the keys go on in the new one.
  if (isElsewhere && document.hasFocus() && document.activeElement === document.body) {
    // A phone would bring up its keyboard before he wants to write.
    const hasKeyboard = !window.matchMedia("(pointer: coarse)").matches;
    const editor = hasKeyboard && content.querySelector<HTMLElement>(":scope > * > [data-editor]");
    (editor || content).focus({ preventScroll: true });
  }
  keepMenuWithPage(page);
  placeIndicator(sidebar);
  placeToast();
}
