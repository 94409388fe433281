/** Moves chapter cards by hand: a mouse takes the whole card, a finger its handle, so that the page still scrolls. */
import type { ListedChapter } from "../chapter-list.ts";
import { chapters } from "../panel.ts";
import { moveTo } from "./structure-actions.ts";
import { changeStructure } from "./structure-requests.ts";
import { unfoldVolume } from "./volume-card.ts";

/** Less is a click with an unsteady hand. */
const START_PX = 6;
/** So close to the edge, the page scrolls along. */
const EDGE_PX = 70;
const SCROLL_PX = 14;

/** The chapter before which the card would land; none at its volume's end. */
interface Landing {
  volumeIndex: number;
  before: ListedChapter | undefined;
}

interface Drag {
  card: HTMLElement;
  pointer: number;
  start: { x: number; y: number };
  at: { x: number; y: number };
  isMoving: boolean;
  landing: Landing | undefined;
}

let drag: Drag | undefined;

const indicator = document.createElement("div");
indicator.className = "drop-indicator";

const chapterOf = ({ dataset: { id, index } }: HTMLElement) => chapters().find({ id, index: Number(index) });

function begin(event: PointerEvent): void {
  const target = event.target as Element;
  const card = target.closest<HTMLElement>(".cc-card");
  const byHandle = target.closest(".cc-handle") !== null;
  if (!card || event.button !== 0 || (!byHandle && (event.pointerType !== "mouse" || target.closest("button")))) return;
  const place = { x: event.clientX, y: event.clientY };
  drag = { card, pointer: event.pointerId, start: place, at: place, isMoving: false, landing: undefined };
}

function moveOn(event: PointerEvent): void {
  if (!drag || event.pointerId !== drag.pointer) return;
  drag.at = { x: event.clientX, y: event.clientY };
  if (!drag.isMoving) {
    if (Math.hypot(drag.at.x - drag.start.x, drag.at.y - drag.start.y) < START_PX) return;
    drag.isMoving = true;
    drag.card.classList.add("dragging");
    drag.card.setPointerCapture(drag.pointer);
    document.getSelection()?.removeAllRanges();
    requestAnimationFrame(follow);
  }
  event.preventDefault();
}

/** In every frame: the page may scroll below a hand that rests. */
function follow(): void {
  if (!drag?.isMoving) return;
  const { x, y } = drag.at;
  const content = document.querySelector(".content");
  const { top = 0, bottom = 0 } = content?.getBoundingClientRect() ?? {};
  if (y < top + EDGE_PX) content?.scrollBy(0, -SCROLL_PX);
  else if (y > bottom - EDGE_PX) content?.scrollBy(0, SCROLL_PX);
  drag.landing = landingAt(x, y);
  requestAnimationFrame(follow);
}

function landingAt(x: number, y: number): Landing | undefined {
  const below = document.elementFromPoint(x, y);
  const end = below?.closest<HTMLElement>(".vol-end");
  if (end) {
    showIndicator(end, "top");
    return { volumeIndex: Number(end.dataset.volume), before: undefined };
  }
  const card = below?.closest<HTMLElement>(".cc-card");
  const chapter = card && chapterOf(card);
  if (!card || !chapter) {
    indicator.remove();
    return undefined;
  }
  const { top, height } = card.getBoundingClientRect();
  const { volumeIndex } = chapter;
  if (y < top + height / 2) {
    showIndicator(card, "top");
    return { volumeIndex, before: chapter };
  }
  showIndicator(card, "bottom");
  const { all, position } = chapters();
  const next = all[position(chapter) + 1];
  return { volumeIndex, before: next?.volumeIndex === volumeIndex ? next : undefined };
}

/** Lies above the page: a gap between the cards would move them away from under the pointer. */
function showIndicator(element: HTMLElement, side: "top" | "bottom"): void {
  const place = element.getBoundingClientRect();
  indicator.style.left = `${place.left}px`;
  indicator.style.width = `${place.width}px`;
  indicator.style.top = `${place[side] + (side === "top" ? -5 : 2)}px`;
  if (!indicator.isConnected) document.body.append(indicator);
}

function end(event: PointerEvent): void {
  if (!drag || event.pointerId !== drag.pointer) return;
  const { card, isMoving, landing } = drag;
  drag = undefined;
  indicator.remove();
  card.classList.remove("dragging");
  if (!isMoving) return;
  // The card under the pointer must not open now.
  window.addEventListener("click", swallow, { capture: true, once: true });
  setTimeout(() => window.removeEventListener("click", swallow, { capture: true }));
  const moved = event.type === "pointerup" ? chapterOf(card) : undefined;
  if (moved && landing) land(moved, landing);
}

function swallow(event: Event): void {
  event.stopPropagation();
  event.preventDefault();
}

function land(moved: ListedChapter, { volumeIndex, before }: Landing): void {
  unfoldVolume(volumeIndex);
  changeStructure({
    make: () => {
      const list = chapters();
      const now = (chapter: ListedChapter) => list.find(chapter.id ? { id: chapter.id } : { index: chapter.index });
      const chapter = now(moved);
      const place = before && now(before);
      if (!chapter || (before && !place)) return undefined;
      return moveTo(list, chapter, { volumeIndex, before: place });
    },
  });
}

document.addEventListener("pointerdown", begin);
document.addEventListener("pointermove", moveOn);
document.addEventListener("pointerup", end);
document.addEventListener("pointercancel", end);
document.addEventListener("keydown", (event) => {
  if (event.key !== "Escape" || !drag?.isMoving) return;
  event.stopPropagation();
  drag.landing = undefined;
  drag.card.releasePointerCapture(drag.pointer);
  end(new PointerEvent("pointercancel", { pointerId: drag.pointer }));
});
