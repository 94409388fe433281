/**
 * The boot screen stands in the start page itself, so it shows before the program has loaded. This module only ends it:
 * not before it was long enough on screen to be read, and once for everybody who waits for it.
 */

const BOOT_MIN_VISIBLE_MS = 900;
const BOOT_FADE_MS = 420;

let bootFadePromise: Promise<void> | undefined;

/** Resolves when the boot screen has faded. Later calls share the first one's fade, `immediate` or not. */
export function fadeBootScreen(options: { immediate?: boolean } = {}): Promise<void> {
  bootFadePromise ??= fade(options.immediate === true);
  return bootFadePromise;
}

function fade(immediate: boolean): Promise<void> {
  const boot = document.getElementById("boot");
  if (!boot) return Promise.resolve();
  // performance.now() counts from the document's time origin: the moment the page began loading.
  // A timer drops fractions, and would end a moment early.
  const delay = immediate ? 0 : Math.max(0, Math.ceil(BOOT_MIN_VISIBLE_MS - performance.now()));
  return new Promise((resolve) => {
    const begin = () => {
      boot.classList.add("is-out");
      boot.setAttribute("aria-hidden", "true");
      setTimeout(resolve, BOOT_FADE_MS + 40);
      setTimeout(() => boot.remove(), BOOT_FADE_MS + 120);
    };
    // Even the shortest timer would let a slow device draw the whole screen once more under this one.
    if (delay > 0) setTimeout(begin, delay);
    else begin();
  });
}
