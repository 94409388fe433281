/** How large and how widely spaced the text of chapters is, in the reader and in the editor alike. */

import { parseJsonRecord } from "../../../text/json-record.ts";
import { html, type Markup, setMarkup } from "../../../text/markup.ts";
import type { Feature } from "../feature.ts";
import { openOverlay } from "../frame/overlays.ts";
import { readStored, writeStored } from "../stored-values.ts";

const STORE_KEY = "novel.reader.prefs.v1";

/**
 * The keys are the values that count as valid, and their order is that of the buttons in the
 * sheet. A size has to stand here to be drawn, to be named in the status line and to survive the
 * next load; the same goes for the spacings below.
 */
const SIZES = new Map([
  [16, "标准"],
  [18, "大"],
  [20, "特大"],
  [22, "超大"],
]);
const LINES = new Map([
  [1.75, "紧凑"],
  [1.95, "标准"],
  [2.15, "宽松"],
]);
/**
 * Both values have to be keys of the lists above, or no button of the row would show as pressed
 * after a reset.
 */
const DEFAULTS = { size: 16, line: 1.95 };

type Preferences = typeof DEFAULTS;

declare global {
  interface Window {
    __novelReaderPrefs?: { get(): Preferences; reset(): void; open(): void };
  }
}

/** Whatever isn't on the lists counts as not chosen. */
function readPreferences(stored: string | null | undefined): Preferences {
  const record = parseJsonRecord(stored ?? "");
  // Each value is judged by itself and comes out as a number: a stored size of "18" gives 18, a
  // size of 17 gives 16, and a listed spacing next to it is kept.
  const listed = (value: unknown, list: ReadonlyMap<number, string>, otherwise: number) =>
    list.has(Number(value)) ? Number(value) : otherwise;
  // A copy, because choose() writes into the object that comes from here: with DEFAULTS itself,
  // the first choice would change what a reset goes back to.
  if (!record) return { ...DEFAULTS };
  return { size: listed(record.size, SIZES, DEFAULTS.size), line: listed(record.line, LINES, DEFAULTS.line) };
}

const preferences = readPreferences(readStored(STORE_KEY));

/**
 * Hands the values to the styles as custom properties of the root element, so a choice needs no
 * redraw of the page. Until the sheet is made there are no options to mark, and the loop has
 * nothing to do.
 */
function apply(): void {
  const { style } = document.documentElement;
  style.setProperty("--reader-font-size", `${preferences.size}px`);
  style.setProperty("--reader-line-height", String(preferences.line));
  for (const option of overlay?.querySelectorAll<HTMLElement>(".rp-opt") ?? []) {
    // An option carries one of the two attributes, and that decides what it is compared with: one
    // with a size of 20 is pressed while the chosen size is 20, whatever the spacing.
    const { rpSize, rpLine } = option.dataset;
    option.setAttribute(
      "aria-pressed",
      String(Number(rpSize ?? rpLine) === (rpSize ? preferences.size : preferences.line)),
    );
  }
}

/**
 * What `next` leaves out stays as it was. Without `said` the status line keeps its last text, as
 * on a reset through the window object.
 */
function choose(next: Partial<Preferences>, said = ""): void {
  Object.assign(preferences, next);
  apply();
  writeStored(STORE_KEY, JSON.stringify(preferences));
  const status = overlay?.querySelector("[role=status]");
  if (status && said) status.textContent = said;
}

/** The way in. The reader has it first in its line of counts, the editor last in its bar. */
export function readingSettingsButton(): Markup {
  return html`<button type="button" class="reader-prefs-btn" data-action="reading-settings" data-rp-open aria-haspopup="dialog" aria-expanded="false" aria-label="阅读设置：调整正文字号与行距" title="阅读设置：字号与行距">Aa</button>`;
}

// The sheet

let overlay: HTMLElement | undefined;
/**
 * Set exactly while the sheet is open, so it also serves as the flag by which openSheet() and
 * closeSheet() ignore a call that comes twice.
 */
let leave: (() => void) | undefined;
let trigger: HTMLElement | undefined;

function drawOption(attribute: "size" | "line", value: number, label: string): Markup {
  const caption = attribute === "size" ? `${value}px` : `×${value}`;
  return html`<button type="button" class="rp-opt" data-rp-${attribute}="${value}" aria-pressed="false"><b>${label}</b><small>${caption}</small></button>`;
}

function makeSheet(): HTMLElement {
  const made = document.createElement("div");
  made.className = "rp-overlay";
  made.hidden = true;
  setMarkup(
    made,
    html`<div class="rp-backdrop" data-rp-close></div>
      <section class="rp-sheet" role="dialog" aria-modal="true" aria-labelledby="rp-title">
        <div class="rp-grab" aria-hidden="true"></div>
        <div class="rp-head"><h2 id="rp-title">阅读设置</h2><button type="button" class="rp-done" data-rp-close>完成</button></div>
        <div class="rp-row" role="group" aria-label="字号"><span class="rp-label">字号</span>${[...SIZES].map(([value, label]) => drawOption("size", value, label))}</div>
        <div class="rp-row" role="group" aria-label="行距"><span class="rp-label">行距</span>${[...LINES].map(([value, label]) => drawOption("line", value, label))}</div>
        <figure class="rp-sample"><figcaption>实时预览</figcaption><p>夜色落在窗台上。她把台灯拧亮了一点，纸上的字便清楚起来。</p></figure>
        <div class="rp-foot"><span>${navigator.maxTouchPoints > 0 && "正文页左右滑动可切换上一章 / 下一章"}</span><button type="button" class="rp-reset" data-rp-reset>恢复默认</button></div>
        <div class="rp-status" role="status"></div>
      </section>`,
  );
  made.addEventListener("click", ({ target }) => {
    const control = (target as Element).closest<HTMLElement>("[data-rp-close], [data-rp-reset], .rp-opt");
    if (!control) return;
    // The reset attribute has no value and reads as an empty string, so it is compared with
    // undefined, while the other two can be tested directly. What is left after these three closes
    // the sheet.
    const { rpSize, rpLine } = control.dataset;
    if (rpSize) choose({ size: Number(rpSize) }, `字号已设为${SIZES.get(Number(rpSize))}`);
    else if (rpLine) choose({ line: Number(rpLine) }, `行距已设为${LINES.get(Number(rpLine))}`);
    else if (control.dataset.rpReset !== undefined) choose(DEFAULTS, "已恢复默认：字号标准，行距标准");
    else closeSheet();
  });
  document.body.append(made);
  const [sheet, grab] = [made.querySelector<HTMLElement>(".rp-sheet"), made.querySelector<HTMLElement>(".rp-grab")];
  if (sheet && grab) window.__novelAttachSwipe?.(sheet, grab, closeSheet);
  return made;
}

function openSheet(from?: HTMLElement): void {
  if (leave) return;
  overlay ??= makeSheet();
  trigger = from;
  trigger?.setAttribute("aria-expanded", "true");
  // Options are drawn unpressed. This has to run before the first focus is chosen below, which
  // looks for the pressed size.
  apply();
  // An element inside a hidden one can't take the focus, so the sheet has to show before
  // first.focus().
  overlay.hidden = false;
  const sheet = overlay.querySelector<HTMLElement>(".rp-sheet") ?? overlay;
  leave = openOverlay(closeSheet, sheet);
  const first = sheet.querySelector<HTMLElement>("[data-rp-size][aria-pressed=true]") ?? sheet.querySelector("button");
  first?.focus({ preventScroll: true });
}

function closeSheet(): void {
  if (!leave || !overlay) return;
  leave();
  leave = undefined;
  overlay.hidden = true;
  trigger?.setAttribute("aria-expanded", "false");
  // A redraw may have replaced the button while the sheet was open; one that has left the page
  // can't take the focus back.
  if (trigger?.isConnected) trigger.focus({ preventScroll: true });
  trigger = undefined;
}

// Has to stand below the declaration of `overlay`: apply() reads it, and a `let` that is read
// before its line has run throws.
apply();
window.__novelReaderPrefs = {
  // A copy, so that callers can't change the current values past choose(), which also applies and
  // stores them.
  get: () => ({ ...preferences }),
  reset: () => choose(DEFAULTS),
  open: () => openSheet(),
};

export const readingSettings: Feature = {
  actions: { "reading-settings": openSheet },
  // It must not cover the text when the author comes back.
  messages: { suspend: closeSheet },
};
