/** Looks at the graph from nearer: with two fingers, with the wheel, or with its buttons. */
import type { Box, Point } from "./relation-layout.ts";

/**
 * The lower limit is 1, the whole picture; clampScale keeps the camera between the two.
 */
const ZOOM_MAX = 4.5;
/** Anything nearer counts as the whole picture. */
const ZOOMED = 1.001;
/**
 * Zooming in multiplies by a step and zooming out divides by it, so one of each cancel out unless
 * a limit or the picture's edge intervenes.
 */
const WHEEL_STEP = 1.18;
export const BUTTON_STEP = 1.4;
/** Less is a tap with an unsteady finger. */
const MOVE_PX = 6;

/**
 * A point p of the scene is drawn at p * scale + x, and likewise with y. The shift is in units of
 * the viewBox, not in pixels.
 */
interface Camera {
  scale: number;
  x: number;
  y: number;
  /** Of the graph that it looks at. */
  signature: string;
}

/**
 * Kept outside the SVG element, so that the view survives when a redraw puts a new element in its
 * place.
 */
const camera: Camera = { scale: 1, x: 0, y: 0, signature: "" };
let svg: SVGSVGElement | undefined;
/**
 * Stays set after the finger is lifted, because the click that ends a drag comes later and asks
 * wasDragged. The next gesture resets it.
 */
let hasMoved = false;

/** The last gesture moved the picture, and so was no tap. */
export function wasDragged(): boolean {
  return hasMoved;
}

const HINTS = {
  whole: "点人物看他的关系（再点一次打开人物卡）· 双指放大看细节",
  near: "已放大 · 点「全图」看整体 · 点人物看关系",
};
const isTouched = window.matchMedia("(pointer: coarse)").matches;

/**
 * Writes the camera into the present elements without a redraw, so it can run on each pointer
 * move.
 */
function apply(): void {
  const isZoomed = camera.scale > ZOOMED;
  const { x, y, scale } = camera;
  svg
    ?.querySelector(".rg-scene")
    ?.setAttribute("transform", `translate(${x.toFixed(1)} ${y.toFixed(1)}) scale(${scale.toFixed(3)})`);
  svg?.classList.toggle("is-zoomed", isZoomed);
  const hint = document.querySelector(".rg-hint");
  if (hint) hint.textContent = isZoomed ? HINTS.near : HINTS.whole.replace("双指", isTouched ? "双指" : "滚轮");
}

function viewBox(): Box {
  // Without a mounted picture all four are zero.
  const { x = 0, y = 0, width = 0, height = 0 } = svg?.viewBox.baseVal ?? {};
  return { x, y, width, height };
}

/** The picture's middle stays in sight. */
function keepInView(): void {
  if (camera.scale <= ZOOMED) Object.assign(camera, { x: 0, y: 0 });
  else {
    const box = viewBox();
    // Limits the shift so that the picture's middle is drawn between 15% and 85% of the view. With
    // start 0, size 100 and scale 2 the middle lies at 100 before the shift, so the shift stays
    // between -85 and -15.
    const within = (value: number, start: number, size: number) => {
      const middle = (start + size / 2) * camera.scale;
      return Math.min(start + 0.85 * size - middle, Math.max(start + 0.15 * size - middle, value));
    };
    camera.x = within(camera.x, box.x, box.width);
    camera.y = within(camera.y, box.y, box.height);
  }
  apply();
}

const clampScale = (scale: number) => Math.min(ZOOM_MAX, Math.max(1, scale));

/** From the window to the picture, before the camera moves it. */
function toPicture(place: Point): Point {
  // The matrix is that of the SVG root. The camera's transform sits on the scene inside it and
  // therefore isn't part of the result.
  const matrix = svg?.getScreenCTM()?.inverse();
  return matrix ? new DOMPoint(place.x, place.y).matrixTransform(matrix) : place;
}

export function zoom(factor: number, place?: Point): void {
  const scale = clampScale(camera.scale * factor);
  // Already at a limit, or nearly no change: leaves the picture as it is.
  if (Math.abs(scale - camera.scale) < 0.001) return;
  const box = viewBox();
  const anchor = place ? toPicture(place) : { x: box.x + box.width / 2, y: box.y + box.height / 2 };
  const ratio = scale / camera.scale;
  // Keeps the anchor where it is on the screen. From scale 1 to 1.4 with anchor 100 and x 0, x
  // becomes 100 - 100 * 1.4 = -40, and the point 100 is drawn at 140 - 40 = 100 again. The old
  // scale is needed for the ratio, so it is replaced last.
  camera.x = anchor.x - (anchor.x - camera.x) * ratio;
  camera.y = anchor.y - (anchor.y - camera.y) * ratio;
  camera.scale = scale;
  keepInView();
}

export function showAll(): void {
  Object.assign(camera, { scale: 1, x: 0, y: 0 });
  apply();
}

/** After each drawing: another graph is looked at anew, the same one as before. */
export function mountRelationsGraph(drawn: SVGSVGElement): void {
  const { signature = "" } = drawn.dataset;
  if (signature !== camera.signature) Object.assign(camera, { scale: 1, x: 0, y: 0, signature });
  // The same element may be mounted repeatedly; binding again would reset a gesture in progress.
  if (drawn !== svg) {
    svg = drawn;
    bindGestures(drawn);
  }
  apply();
}

/**
 * The pointers held down, by their id, at their latest place in the window.
 */
const pointers = new Map<number, Point>();
/**
 * Where the finger started in the window, and the camera's shift at that moment. Moves are
 * reckoned from here, not from one another, so no rounding adds up.
 */
let pan: { start: Point; x: number; y: number } | undefined;
/**
 * The state when the second finger came down; `point` is the place of the scene that lay between
 * the fingers.
 */
let pinch: { distance: number; scale: number; point: Point } | undefined;

function midpoint(): { middle: Point; distance: number } {
  // With one pointer `b` equals `a`: the middle is the pointer itself. The distance is at least 1,
  // so that move can divide by it.
  const [a = { x: 0, y: 0 }, b = a] = [...pointers.values()];
  return {
    middle: { x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 },
    distance: Math.max(1, Math.hypot(a.x - b.x, a.y - b.y)),
  };
}

function bindGestures(graph: SVGSVGElement): void {
  // What was begun on the former element must not go on in the new one.
  pointers.clear();
  pan = undefined;
  pinch = undefined;
  graph.addEventListener("pointerdown", begin);
  graph.addEventListener("pointermove", move);
  graph.addEventListener("pointerup", end);
  graph.addEventListener("pointercancel", end);
  graph.addEventListener(
    "wheel",
    (event) => {
      // A trackpad's pinch arrives as a turn of the wheel with the key held.
      if (!event.ctrlKey && !event.metaKey) return;
      // Keeps the browser from zooming the page. It works because the listener is registered as
      // not passive.
      event.preventDefault();
      zoom(event.deltaY < 0 ? WHEEL_STEP : 1 / WHEEL_STEP, { x: event.clientX, y: event.clientY });
    },
    { passive: false },
  );
}

function begin(event: PointerEvent): void {
  // Only the first finger begins a new gesture; a second one must not turn a drag back into a tap.
  if (pointers.size === 0) hasMoved = false;
  const onPerson = (event.target as Element).closest(".rg-node") !== null;
  // A first finger on a person is left to the tap. Once another finger is down, a person may be
  // touched as well, so that a pinch works in a crowded picture.
  if (event.button !== 0 || (onPerson && pointers.size === 0)) return;
  pointers.set(event.pointerId, { x: event.clientX, y: event.clientY });
  svg?.setPointerCapture(event.pointerId);
  const { middle, distance } = midpoint();
  if (pointers.size === 2) {
    const { x, y } = toPicture(middle);
    // Undoes the camera: with x 20 and scale 2, the place 120 shows the scene's point 50.
    const point = { x: (x - camera.x) / camera.scale, y: (y - camera.y) / camera.scale };
    pinch = { distance, scale: camera.scale, point };
    pan = undefined;
  } else if (pointers.size === 1 && camera.scale > ZOOMED) pan = { start: middle, x: camera.x, y: camera.y };
}

function move(event: PointerEvent): void {
  if (!pointers.has(event.pointerId)) return;
  const place = { x: event.clientX, y: event.clientY };
  pointers.set(event.pointerId, place);
  if (pinch && pointers.size >= 2) {
    const { middle, distance } = midpoint();
    const { x, y } = toPicture(middle);
    // Fingers twice as far apart as at the start give twice the starting scale, within the limits.
    camera.scale = clampScale((pinch.scale * distance) / pinch.distance);
    // Puts the remembered point back under the middle of the fingers, so two fingers move the
    // picture as well as scale it.
    camera.x = x - pinch.point.x * camera.scale;
    camera.y = y - pinch.point.y * camera.scale;
    hasMoved = true;
    keepInView();
  } else if (pan) {
    const [dx, dy] = [place.x - pan.start.x, place.y - pan.start.y];
    // The threshold counts until it is passed once; after that small moves back towards the start
    // are followed, too.
    if (!hasMoved && Math.hypot(dx, dy) <= MOVE_PX) return;
    hasMoved = true;
    // Pixels per unit of the viewBox: the finger moves in pixels, the camera in units.
    const perUnit = svg?.getScreenCTM()?.a || 1;
    camera.x = pan.x + dx / perUnit;
    camera.y = pan.y + dy / perUnit;
    keepInView();
  }
}

/** A finger that stays after a pinch doesn't drag the picture along. */
function end({ pointerId }: PointerEvent): void {
  if (!pointers.delete(pointerId)) return;
  if (svg?.hasPointerCapture(pointerId)) svg.releasePointerCapture(pointerId);
  if (pointers.size < 2) pinch = undefined;
  if (pointers.size === 0) pan = undefined;
}
