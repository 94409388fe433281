/** A bar of chips above the long settings form, one per group: tap to go there, and see where you are. */

/** The bar's height and some air below it. */
const OFFSET = 64;
const POLL_MS = 100;
const POLL_LIMIT = 60;
/** A group is reached when its top is at most this far below the bar. */
const ACTIVE_TOLERANCE = 8;
const BOTTOM_TOLERANCE = 4;
const CENTRING_MARGIN = 4;

const page = document.getElementById("app");

function groups(): HTMLElement[] {
  return [...(page?.querySelectorAll<HTMLElement>("section.set-group") ?? [])];
}

function labelOf(group: HTMLElement | undefined): string {
  return group?.querySelector("h2")?.textContent?.trim() ?? "";
}

function prefersStillness(): boolean {
  try {
    return window.matchMedia("(prefers-reduced-motion: reduce)").matches;
  } catch {
    return false;
  }
}
const scrollBehavior: ScrollBehavior = prefersStillness() ? "auto" : "smooth";

function scrollToGroup(index: number): void {
  const group = groups()[index];
  if (!group) return;
  const top = Math.max(0, group.getBoundingClientRect().top + window.scrollY - OFFSET);
  window.scrollTo({ top, behavior: scrollBehavior });
  // Whoever goes on with the keyboard goes on from there.
  group.tabIndex = -1;
  group.focus({ preventScroll: true });
}

function synchronise(bar: HTMLElement): void {
  const current = groups();
  const chips = [...bar.children] as HTMLElement[];
  if (current.length === 0 || chips.length === 0) return;

  for (const [index, chip] of chips.entries()) {
    const label = labelOf(current[index]);
    if (label && chip.textContent !== label) chip.textContent = label;
  }

  // A last group shorter than the screen never reaches the bar, yet it is what the end of the page shows.
  const atEnd = window.innerHeight + window.scrollY >= document.documentElement.scrollHeight - BOTTOM_TOLERANCE;
  const reached = current.findLastIndex((group) => group.getBoundingClientRect().top - OFFSET <= ACTIVE_TOLERANCE);
  const active = atEnd ? current.length - 1 : Math.max(0, reached);
  for (const [index, chip] of chips.entries()) {
    if (chip.classList.contains("active") !== (index === active)) chip.classList.toggle("active");
  }

  const chip = chips[active];
  if (chip && bar.scrollWidth > bar.clientWidth + CENTRING_MARGIN) {
    const left = chip.offsetLeft - (bar.clientWidth - chip.offsetWidth) / 2;
    bar.scrollLeft = Math.min(bar.scrollWidth - bar.clientWidth, Math.max(0, left));
  }
}

/** The panel draws its form when its state arrives; until then there is nothing to navigate. */
function build(): boolean {
  const current = groups();
  if (current.length < 2 || !labelOf(current[0])) return false;

  const bar = document.createElement("nav");
  bar.className = "set-nav";
  bar.setAttribute("aria-label", "设置分组");
  for (const [index, group] of current.entries()) {
    const chip = document.createElement("button");
    chip.type = "button";
    chip.className = "set-nav__chip";
    chip.textContent = labelOf(group);
    chip.addEventListener("click", () => scrollToGroup(index));
    bar.append(chip);
  }
  // First on the page, so that the keyboard meets it before the form.
  document.body.prepend(bar);
  document.body.classList.add("has-set-nav");

  window.addEventListener("scroll", () => synchronise(bar), { passive: true });
  synchronise(bar);
  followRenders(() => synchronise(bar));
  return true;
}

/** Once per frame, however much a render changes. The bar lies outside what is watched. */
function followRenders(follow: () => void): void {
  let scheduled = false;
  try {
    new MutationObserver(() => {
      if (scheduled) return;
      scheduled = true;
      requestAnimationFrame(() => {
        scheduled = false;
        follow();
      });
    }).observe(page as HTMLElement, { childList: true, characterData: true, subtree: true });
  } catch {
    // Labels then follow scrolling only.
  }
}

let attempts = 0;
const poll = window.setInterval(() => {
  attempts++;
  if (build() || attempts >= POLL_LIMIT) window.clearInterval(poll);
}, POLL_MS);
