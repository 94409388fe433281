/**
 * Who lies above whom. The layers live in different places of the page (boot screen and interaction layer beside the
 * application root, overlay panels inside it), so the root must never form a stacking level of its own.
 */
export const STACKING = {
  boot: 25,
  overlayPanels: 30,
  preview: 34,
  previewPill: 36,
  sheets: 40,
  progress: 50,
  toasts: 60,
} as const;
