/**
 * Who lies above whom. The layers live in different places of the page (boot screen and interaction layer beside the
 * application root, overlay panels inside it), so the root must never form a stacking level of its own.
 */
const STACKING = {
  /** The start page itself says so too: it is drawn before any program runs. */
  boot: 25,
  "overlay-panels": 30,
  preview: 34,
  "preview-pill": 36,
  sheets: 40,
  progress: 50,
  toasts: 60,
} as const;

/** Hands the table to the stylesheets, as `--layer-boot` and so on. */
export function publishStacking(root: HTMLElement): void {
  for (const [layer, level] of Object.entries(STACKING)) root.style.setProperty(`--layer-${layer}`, String(level));
}
