/** Long work on texts goes on in slices, so that the page can draw and answer in between. */

/** A frame. With the step at hand, two are lost at most. */
const PAUSE_AFTER_MS = 16;

let pause: Promise<void> | undefined;
let lastPause = 0;

/**
 * Awaited between the steps. All work in a page has one clock, and pauses together: what waits for its turn would otherwise
 * wait for a slice of each.
 */
export function pauseWhenDue(): Promise<void> | undefined {
  if (!pause && performance.now() - lastPause >= PAUSE_AFTER_MS) {
    pause = yieldToPage().then(() => {
      pause = undefined;
      lastPause = performance.now();
    });
  }
  return pause;
}

/**
 * For a step that takes longer than one chapter does. The clock is read right before it: of all that went on after the same
 * pause, each would find time left, and together they would take far more.
 */
export async function inSlice<Result>(step: () => Result): Promise<Result> {
  for (let due = pauseWhenDue(); due; due = pauseWhenDue()) await due;
  return step();
}

/**
 * The browser's own way to yield goes on before anything else that waits, such as what the author has just tapped in a panel;
 * a timer waits longer each time. A message takes its turn, yet comes before the timers that ran out in the meantime: the
 * second one lets them go first.
 */
async function yieldToPage(): Promise<void> {
  await nextMessage();
  await nextMessage();
}

function nextMessage(): Promise<void> {
  return new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => {
      port1.close();
      resolve();
    };
    port2.postMessage(null);
  });
}
