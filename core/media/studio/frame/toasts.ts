/** Notices of the page itself, one at a time. */
import { readingTime } from "../../../text/reading-time.ts";

const INFO_MS = 2600;
/** For what somebody may have to act on. */
const LONG_MS = 8000;
const TOAST_QUEUE_MAX = 3;
/** Between the window's lower edge and the toast. */
const BOTTOM_PX = 56;
const ABOVE_BAR_PX = 8;
/** A notice of a word has room beside the buttons of an editor. */
const WORD_PX = 120;

interface Toast {
  text: string;
  isError: boolean;
  /** Takes back what the notice tells of. */
  undo?: (() => void) | undefined;
}

const element = document.createElement("div");
element.id = "toast";
element.className = "toast";
element.setAttribute("role", "status");
element.addEventListener("click", () => dismiss());

let shown: Toast | undefined;
let timer: number | undefined;
const queue: Toast[] = [];

/** Belongs into the page once, at its end. */
export const toastElement: HTMLElement = element;

export function toast(text: string, { level, undo }: { level?: "info" | "error"; undo?: () => void } = {}): void {
  const next: Toast = { text, isError: level === "error", undo };
  const waiting = queue.findIndex((other) => other.text === text);
  // The same words may offer to take back something else by now.
  if (!shown || (shown.text === text && undo)) show(next);
  else if (shown.text === text) stay(next);
  else if (waiting >= 0) queue[waiting] = next;
  else {
    queue.push(next);
    if (queue.length > TOAST_QUEUE_MAX) queue.shift();
  }
}

/** For a notice that is true no longer. */
export function withdrawToast(text: string): void {
  const waiting = queue.findIndex((other) => other.text === text);
  if (waiting >= 0) queue.splice(waiting, 1);
  if (shown?.text === text) dismiss();
}

function show(next: Toast): void {
  element.textContent = next.text;
  if (next.undo) {
    const button = document.createElement("button");
    button.type = "button";
    button.className = "secondary toast-undo";
    button.textContent = "恢复";
    button.addEventListener("click", next.undo);
    element.append(button);
  }
  element.classList.toggle("toast-error", next.isError);
  element.setAttribute("role", next.isError ? "alert" : "status");
  element.classList.add("show");
  placeToast();
  stay(next);
}

function stay(next: Toast): void {
  shown = next;
  window.clearTimeout(timer);
  timer = window.setTimeout(dismiss, Math.max(next.isError || next.undo ? LONG_MS : INFO_MS, readingTime(next.text)));
}

function dismiss(): void {
  window.clearTimeout(timer);
  shown = undefined;
  const next = queue.shift();
  if (next) show(next);
  else element.classList.remove("show");
}

/** Above the bar that asks about a save, while there is one. */
export function placeToast(): void {
  const bar = document.querySelector(".conflict-bar:not([hidden])")?.getBoundingClientRect();
  const editorBar = document.querySelector(".content > * > .editor-bar");
  if (bar?.height) {
    element.style.bottom = `${Math.max(BOTTOM_PX, Math.round(window.innerHeight - bar.top) + ABOVE_BAR_PX)}px`;
  } else if (editorBar && element.offsetWidth <= WORD_PX) {
    // Who saves while he writes has his line at the window's lower edge.
    element.style.bottom = `${Math.round(window.innerHeight - editorBar.getBoundingClientRect().top - element.offsetHeight)}px`;
  } else element.style.bottom = "";
}
