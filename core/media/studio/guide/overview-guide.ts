/**
 * The tour of the overview. It comes by itself once for each installation and can be had again from the navigation. What it
 * shows stays alive: the light lets clicks through, and only the card takes them.
 */
import { html, setMarkup } from "../../../text/markup.ts";
import type { Feature } from "../feature.ts";
import { openOverlay, overlayOpen } from "../frame/overlays.ts";
import { panel, show } from "../panel.ts";
import { readStored, writeStored } from "../stored-values.ts";
import { type Box, cardPlace, scrollDistance, spotlight } from "./guide-layout.ts";
import { GUIDE_STEPS } from "./guide-steps.ts";

/**
 * Holds "1" from the first end of a tour; `start` clears it, which lets the tour count as unseen
 * again.
 */
const SEEN_KEY = "novel.overviewGuide.v1";
const AUTO_DELAY_MS = 600;
/** A redraw may take the part away for a moment. */
const MISSING_MS = 450;
/** A smooth scroll has settled by then. */
const SETTLE_MS = 360;
const ROTATE_MS = 260;
const PULSE_MS = 2400;
/**
 * In pixels. If less than this shows of the part, in width or in height, the ring is hidden and
 * the shades close over the whole window.
 */
const MIN_LIGHT = 8;

declare global {
  interface Window {
    __novelOverviewGuide?: { start(): boolean; replay(): boolean; dismiss(): void; seen(): boolean };
  }
}

/**
 * The state of the one running tour. `missing` is the timer that waits for a part that has gone;
 * `leave` and `stopListening` undo what `begin` set up, and `end` calls both.
 */
interface Tour {
  root: HTMLElement;
  card: HTMLElement;
  step: number;
  missing: number | undefined;
  leave(): void;
  stopListening(): void;
}

let tour: Tour | undefined;
/** One try for each life of the page. */
let tried = false;

const matches = (query: string) => window.matchMedia(query).matches;
const isNarrow = () => matches("(max-width: 640px)");
const behavior = (): ScrollBehavior => (matches("(prefers-reduced-motion: reduce)") ? "auto" : "smooth");

/**
 * Looked up anew at each use, since a redraw may put another element in the place of the one found
 * before.
 */
const partOf = (step: number) => document.querySelector<HTMLElement>(`.content ${GUIDE_STEPS[step]?.target}`);
/**
 * Only the first and the last part are asked for. If one between them is absent, the tour does
 * begin, and `place` ends it when its step comes and the part stays away.
 */
const isShowing = () => panel.view === "overview" && partOf(0) !== null && partOf(GUIDE_STEPS.length - 1) !== null;
// Where nothing can be stored, the tour would come at every start.
const isSeen = () => readStored(SEEN_KEY) === "1" || readStored(SEEN_KEY) === undefined;

/**
 * Builds the layer and starts at the first step. Gives false, with nothing added to the page, when
 * a tour is running already or the overview isn't fully drawn.
 */
function begin(): boolean {
  if (tour || !isShowing()) return false;
  const root = document.createElement("div");
  root.className = "og-root";
  setMarkup(
    root,
    html`${["top", "bottom", "left", "right"].map((side) => html`<div class="og-shade" data-side="${side}"></div>`)}
      <div class="og-ring"></div>
      <section class="og-card" role="dialog" aria-labelledby="og-title" aria-describedby="og-text">
        <div class="og-head"><h2 id="og-title"></h2><span class="og-dots" aria-hidden="true">${GUIDE_STEPS.map(() => html`<i></i>`)}</span><span class="og-count" aria-hidden="true"></span></div>
        <div class="og-live" role="status"></div>
        <p id="og-text"></p>
        <div class="og-foot">
          <button type="button" class="og-skip" data-og="skip">跳过引导</button>
          <button type="button" class="secondary" data-og="back">上一步</button>
          <button type="button" class="primary" data-og="next"></button>
        </div>
      </section>`,
  );
  const card = root.querySelector<HTMLElement>(".og-card");
  if (!card) return false;
  // One listener serves all three buttons. A click on the card beside them finds no `data-og` and
  // does nothing.
  card.addEventListener("click", ({ target }) => {
    const button = (target as Element).closest<HTMLElement>("[data-og]")?.dataset.og;
    if (button === "skip") end();
    else if (button) move(button === "next" ? 1 : -1);
  });
  card.addEventListener("keydown", (event) => {
    // Any other key gives undefined here and keeps its usual effect.
    const by = { ArrowRight: 1, ArrowLeft: -1 }[event.key];
    if (!by) return;
    event.preventDefault();
    move(by);
  });
  document.body.append(root);
  const listening = new AbortController();
  const { signal } = listening;
  // Scroll events of an element don't bubble, so only the capture phase lets the window hear
  // `.content` scroll.
  window.addEventListener("scroll", place, { capture: true, passive: true, signal });
  window.addEventListener("resize", place, { signal });
  // The sizes are measured a little after the turn. `layOut` and not just `place`, because the
  // part may have left the view.
  window.addEventListener("orientationchange", () => window.setTimeout(layOut, ROTATE_MS), { signal });
  const stopListening = () => listening.abort();
  // Must be set before `fill` and `layOut`, which do nothing without a tour. `fill` goes first of
  // the two, as the height of the card depends on its text.
  tour = { root, card, step: 0, missing: undefined, leave: openOverlay(end, undefined, true), stopListening };
  fill();
  layOut();
  card.querySelector<HTMLElement>('[data-og="next"]')?.focus({ preventScroll: true });
  return true;
}

/**
 * The single way out for every kind of ending. `tour` is emptied before anything else, so that a
 * second call, even one made while `leave` runs, returns at once.
 */
function end(): void {
  if (!tour) return;
  const { root, missing, leave, stopListening } = tour;
  tour = undefined;
  window.clearTimeout(missing);
  leave();
  stopListening();
  root.remove();
  // Written however the tour ended: skipped, finished, covered by another overlay or left without
  // its part.
  writeStored(SEEN_KEY, "1");
}

function move(by: number): void {
  if (!tour) return;
  const next = tour.step + by;
  // The back button is hidden at the first step, but the left arrow key still gets here.
  if (next < 0) return;
  // One step past the last is the end: with five steps, `next` is 5 while the last index is 4.
  if (next >= GUIDE_STEPS.length) {
    handOver();
    return;
  }
  tour.step = next;
  fill();
  layOut();
}

function fill(): void {
  const step = GUIDE_STEPS[tour?.step ?? 0];
  if (!tour || !step) return;
  const { card } = tour;
  const say = (selector: string, text: string) => {
    const place = card.querySelector(selector);
    if (place) place.textContent = text;
  };
  const [number, count] = [tour.step + 1, GUIDE_STEPS.length];
  say("#og-title", step.title);
  say("#og-text", step.text);
  say(".og-count", `${number} / ${count}`);
  say(".og-live", `第 ${number} 步，共 ${count} 步：${step.title}`);
  say('[data-og="next"]', number === count ? "开始创作" : "下一步");
  for (const [at, dot] of [...card.querySelectorAll(".og-dots i")].entries()) {
    dot.className = at === tour.step ? "current" : at < tour.step ? "earlier" : "";
  }
  const back = card.querySelector<HTMLElement>('[data-og="back"]');
  // Hidden by visibility, so that the button keeps its room and the row doesn't shift at the
  // second step.
  if (back) back.style.visibility = tour.step === 0 ? "hidden" : "";
}

/** Brings the part into view, once for each step: scrolling again and again would fight the author's own. */
function layOut(): void {
  const step = GUIDE_STEPS[tour?.step ?? 0];
  const part = tour && partOf(tour.step);
  if (!tour || !step) return;
  if (part) {
    const room = { width: window.innerWidth, height: window.innerHeight };
    // In a narrow window the height of the card goes along, as the card takes up a share of the
    // room there.
    const distance = scrollDistance(boxOf(part), room, step.align, isNarrow() ? tour.card.offsetHeight : undefined);
    if (Math.abs(distance) >= 1) part.closest(".content")?.scrollBy({ top: distance, behavior: behavior() });
    // Placed once now and once after the scroll. If the tour has ended by then, `place` finds none
    // and returns.
    window.setTimeout(place, SETTLE_MS);
  }
  place();
}

function boxOf(element: Element): Box {
  const { left, top, right, bottom } = element.getBoundingClientRect();
  return { left, top, right, bottom };
}

/**
 * Lays the shades, the ring and the card around the part as it stands now. It changes nothing but
 * styles and the timer, so it may run at every scroll, resize and redraw.
 */
function place(): void {
  if (!tour) return;
  const part = partOf(tour.step);
  if (!part) {
    // Only the first call starts the timer; later ones during the same gap don't prolong it. When
    // it fires it looks again, because the part may have come back without a call of `place`.
    tour.missing ??= window.setTimeout(() => {
      if (tour) tour.missing = undefined;
      if (tour && !partOf(tour.step)) end();
    }, MISSING_MS);
    return;
  }
  window.clearTimeout(tour.missing);
  tour.missing = undefined;
  const { root, card } = tour;
  // There the style sheet places it, and what a wider window had set would go before that.
  if (isNarrow()) card.style.left = card.style.top = "";
  const room = { width: window.innerWidth, height: window.innerHeight };
  const target = boxOf(part);
  const light = spotlight(target, room, isNarrow() ? boxOf(card).top : undefined);
  const isVisible = light.bottom - light.top >= MIN_LIGHT && light.right - light.left >= MIN_LIGHT;
  // Shrinks the light to no height at a line within the window, where the upper and lower shades
  // meet. In a window 800 high, a light that begins at 900 gives 800: the upper shade covers 0 to
  // 800 and the lower one nothing.
  if (!isVisible) light.bottom = light.top = Math.max(0, Math.min(light.top, room.height));
  const set = (selector: string, { left, top, right, bottom }: Box) => {
    const element = root.querySelector<HTMLElement>(selector);
    if (!element) return;
    const { style } = element;
    style.left = `${left}px`;
    style.top = `${top}px`;
    // A negative length would be refused by the style, and the value of the last placing would
    // stay.
    style.width = `${Math.max(0, right - left)}px`;
    style.height = `${Math.max(0, bottom - top)}px`;
  };
  const whole: Box = { left: 0, top: 0, right: room.width, bottom: room.height };
  // Upper and lower shades span the full width, the side ones just the height of the light, so
  // none overlap. In a window of 1000 by 800 with a light from 200, 100 to 600, 300, they are
  // 1000×100, 1000×500, 200×200 and 400×200.
  set('[data-side="top"]', { ...whole, bottom: light.top });
  set('[data-side="bottom"]', { ...whole, top: light.bottom });
  set('[data-side="left"]', { ...light, left: 0, right: light.left });
  set('[data-side="right"]', { ...light, left: light.right, right: room.width });
  set(".og-ring", light);
  root.querySelector<HTMLElement>(".og-ring")?.toggleAttribute("hidden", !isVisible);
  if (isNarrow()) return;
  const at = cardPlace(target, { width: card.offsetWidth, height: card.offsetHeight }, room);
  card.style.left = `${at.left}px`;
  card.style.top = `${at.top}px`;
}

/** The tour ends at what the book needs next. */
function handOver(): void {
  const find = (selector: string) => document.querySelector<HTMLElement>(`.content ${selector}`);
  // The first of these that is on the page wins, in this order.
  const current = find(".wizard-step.current") ?? find(".continue-writing") ?? find(".hero");
  end();
  if (!current) return;
  current.scrollIntoView({ block: "center", behavior: behavior() });
  // Those who want less motion get the jump without the pulse.
  if (behavior() === "auto") return;
  current.classList.add("og-pulse");
  window.setTimeout(() => current.classList.remove("og-pulse"), PULSE_MS);
}

function replay(): boolean {
  // Keeps a later redraw from starting the automatic tour as well.
  tried = true;
  return begin();
}

/** Wherever the author is: the tour belongs to the overview. */
export function replayGuide(): void {
  // `begin` refuses every other view, so the change has to come first.
  if (panel.view !== "overview") show("overview");
  replay();
}

window.__novelOverviewGuide = {
  // Clears the mark before it begins, unlike `replay`, which leaves it.
  start() {
    writeStored(SEEN_KEY, null);
    return replay();
  },
  replay,
  dismiss: end,
  seen: isSeen,
};

export const overviewGuide: Feature = {
  redrawn() {
    if (tour) {
      // Two that cover the page never stack.
      if (overlayOpen()) end();
      else place();
      return;
    }
    // The try isn't used up while another view is showing: `tried` is set only once the overview
    // is there.
    if (tried || isSeen() || !isShowing()) return;
    tried = true;
    // Things may have changed during the delay, so the mark and the overlays are asked about
    // again, and `begin` itself checks the view.
    window.setTimeout(() => {
      if (!isSeen() && !overlayOpen()) begin();
    }, AUTO_DELAY_MS);
  },
};
