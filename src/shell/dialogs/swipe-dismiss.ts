/** Drags a bottom sheet down to close it. Panel pages borrow this gesture for the sheets inside their frames. */

const SWIPE_DISMISS_DISTANCE = 84;
/** In pixels per millisecond. */
const SWIPE_DISMISS_VELOCITY = 0.5;
/** A shorter movement is no flick, however fast. */
const SWIPE_FLICK_DISTANCE = 16;
const SWIPE_ANIMATION_MS = 180;
/** For a browser that never reports the end of the animation. */
const ANIMATION_GRACE_MS = 80;
/** Beyond the sheet's own height it follows the finger reluctantly. */
const OVERDRAG = 0.2;
const HEIGHT_UNKNOWN = 320;
const SCROLL_GUARD_DISTANCE = 6;

interface SwipeOptions {
  /** Where a drag begins; the sheet itself by default. */
  handle?: HTMLElement;
  onDismiss: () => void;
}

function shouldDismissSwipe(distance: number, speed: number): boolean {
  if (distance >= SWIPE_DISMISS_DISTANCE) return true;
  return distance >= SWIPE_FLICK_DISTANCE && speed >= SWIPE_DISMISS_VELOCITY;
}

/** Returns what takes the gesture away again. */
export function attachSwipeDismiss(sheet: HTMLElement, { handle = sheet, onDismiss }: SwipeOptions): () => void {
  let drag: { pointer: number; startY: number; startTime: number; distance: number } | undefined;
  let leaving = false;
  /** Stops the animation that runs, and with it what was to follow. */
  let stopAnimation: (() => void) | undefined;

  const resetStyles = () => {
    for (const property of ["transform", "transition", "opacity"]) sheet.style.removeProperty(property);
  };
  const animate = (easing: string, transform: string, opacity: string, done: () => void) => {
    if (matchMedia("(prefers-reduced-motion: reduce)").matches) {
      done();
      return;
    }
    stopAnimation = () => {
      clearTimeout(timer);
      sheet.removeEventListener("transitionend", onTransitionEnd);
      stopAnimation = undefined;
    };
    const finish = () => {
      stopAnimation?.();
      done();
    };
    const onTransitionEnd = (event: Event) => {
      if (event.target === sheet) finish();
    };
    const timer = setTimeout(finish, SWIPE_ANIMATION_MS + ANIMATION_GRACE_MS);
    sheet.addEventListener("transitionend", onTransitionEnd);
    sheet.style.transition = `transform ${SWIPE_ANIMATION_MS}ms ${easing}, opacity ${SWIPE_ANIMATION_MS}ms ${easing}`;
    sheet.style.transform = transform;
    sheet.style.opacity = opacity;
  };

  const onDown = (event: PointerEvent) => {
    // Further down in a scrolled sheet, the same movement scrolls it.
    if (drag || leaving || (event.pointerType === "mouse" && event.button !== 0) || sheet.scrollTop > 0) return;
    stopAnimation?.();
    drag = { pointer: event.pointerId, startY: event.clientY, startTime: event.timeStamp, distance: 0 };
    sheet.style.transition = "none";
    try {
      handle.setPointerCapture(event.pointerId);
    } catch {
      // The drag then ends where the pointer leaves the handle.
    }
  };
  const onMove = (event: PointerEvent) => {
    if (drag?.pointer !== event.pointerId) return;
    drag.distance = Math.max(0, event.clientY - drag.startY);
    const height = sheet.offsetHeight || HEIGHT_UNKNOWN;
    const shift = Math.min(drag.distance, height) + Math.max(0, drag.distance - height) * OVERDRAG;
    sheet.style.transform = `translateY(${shift}px)`;
    if (drag.distance > SCROLL_GUARD_DISTANCE && event.cancelable) event.preventDefault();
  };
  const onEnd = (event: PointerEvent) => {
    if (drag?.pointer !== event.pointerId) return;
    const { distance, startTime } = drag;
    drag = undefined;
    const speed = distance / Math.max(1, event.timeStamp - startTime);
    if (event.type !== "pointerup" || !shouldDismissSwipe(distance, speed)) {
      animate("ease-out", "translateY(0)", "1", resetStyles);
      return;
    }
    leaving = true;
    animate("ease-in", "translateY(110%)", "0", () => {
      leaving = false;
      resetStyles();
      onDismiss();
    });
  };

  const listeners = { pointerdown: onDown, pointermove: onMove, pointerup: onEnd, pointercancel: onEnd };
  const names = ["pointerdown", "pointermove", "pointerup", "pointercancel"] as const;
  for (const name of names) handle.addEventListener(name, listeners[name]);
  return () => {
    drag = undefined;
    stopAnimation?.();
    for (const name of names) handle.removeEventListener(name, listeners[name]);
    resetStyles();
  };
}
