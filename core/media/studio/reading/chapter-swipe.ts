/**
 * Turns chapters with a finger: to the left the next, to the right the one before. It presses the reader's own buttons, and
 * would rather not turn than turn when the author meant something else.
 */
import { html, type Markup } from "../../../text/markup.ts";
import type { Feature } from "../feature.ts";
import { overlayOpen } from "../frame/overlays.ts";
import { redraw } from "../panel.ts";
import { readStored, writeStored } from "../stored-values.ts";

const MIN_DISTANCE_PX = 72;
/** How much wider than high the way of the finger has to be. */
const MIN_RATIO = 1.8;
const HINT_MS = 8000;
const FADE_MS = 400;
const SEEN_KEY = "novel.reader.swipeHint.v1";

/** Fingers that go down on these mean them. */
const CONTROLS = "button, a, input, select, textarea, summary, .entity-chip, .reader-nav";

/** Which way the author turned, if he did. */
function swipeDirection(dx: number, dy: number): "next" | "previous" | undefined {
  if (Math.abs(dx) < MIN_DISTANCE_PX || Math.abs(dx) < MIN_RATIO * Math.abs(dy)) return undefined;
  return dx < 0 ? "next" : "previous";
}

let start: { x: number; y: number } | undefined;

document.addEventListener(
  "touchstart",
  ({ touches, target }) => {
    const [touch] = touches;
    const element = target instanceof Element ? target : undefined;
    const onText = element?.closest(".content") && !element.closest(CONTROLS);
    const reads = document.querySelector(".content > .reader") !== null && !overlayOpen();
    start = touch && touches.length === 1 && onText && reads ? { x: touch.clientX, y: touch.clientY } : undefined;
  },
  { capture: true, passive: true },
);
document.addEventListener(
  "touchcancel",
  () => {
    start = undefined;
  },
  { capture: true, passive: true },
);
document.addEventListener(
  "touchend",
  ({ changedTouches }) => {
    const [end] = changedTouches;
    const begin = start;
    start = undefined;
    // Whoever marks a passage isn't turning the page.
    if (!begin || !end || String(document.getSelection() ?? "")) return;
    const direction = swipeDirection(end.clientX - begin.x, end.clientY - begin.y);
    const buttons = [...document.querySelectorAll<HTMLButtonElement>(".reader-nav button")];
    const button = direction && (direction === "next" ? buttons.at(-1) : buttons[0]);
    if (!button || button.disabled) return;
    learned();
    button.click();
  },
  { capture: true, passive: true },
);

// The hint

let known = readStored(SEEN_KEY) !== null;
let timer: number | undefined;

function learned(): void {
  window.clearTimeout(timer);
  if (known) return;
  known = true;
  writeStored(SEEN_KEY, "1");
}

/** A line for whoever reads a chapter here for the first time. It belongs below the reader's line of counts. */
export function swipeHint(): Markup | undefined {
  return known || navigator.maxTouchPoints === 0
    ? undefined
    : html`<p class="reader-swipe-hint">左右滑动可切换上一章 / 下一章</p>`;
}

export const chapterSwipe: Feature = {
  redrawn() {
    const hint = document.querySelector(".reader-swipe-hint");
    if (!hint) {
      window.clearTimeout(timer);
      timer = undefined;
    } else
      timer ??= window.setTimeout(() => {
        hint.classList.add("is-fading");
        learned();
        window.setTimeout(redraw, FADE_MS);
      }, HINT_MS);
  },
};
