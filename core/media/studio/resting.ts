/**
 * Presses that a second press would take back, such as dismissing a finding. The host answers them with a new state, which
 * can take a second in a long book; until then their buttons rest.
 */
import type { Feature } from "./feature.ts";
import { redraw } from "./panel.ts";

/** Longer than any answer takes: a button whose press was lost comes back. */
const LONGEST_MS = 8000;

const pressed = new Map<string, number>();

export function isResting(key: string): boolean {
  return pressed.has(key);
}

/** Says whether the press counts. `undone` names the press that this one takes back. */
export function restAfterPress(key: string, undone?: string): boolean {
  if (pressed.has(key)) return false;
  if (undone !== undefined) wake(undone);
  pressed.set(
    key,
    window.setTimeout(() => {
      wake(key);
      redraw();
    }, LONGEST_MS),
  );
  redraw();
  return true;
}

function wake(key: string): void {
  window.clearTimeout(pressed.get(key));
  pressed.delete(key);
}

export const restingPresses: Feature = {
  messages: {
    notice: ({ level }) => {
      if (level !== "error" || pressed.size === 0) return;
      for (const key of [...pressed.keys()]) wake(key);
      redraw();
    },
  },
};
