/** Texts typed into dialogs that were closed without being sent. They come back when the same dialog opens again. */

interface KeptText {
  /** What the dialog began with. A text that was written into another beginning no longer fits. */
  initial: string;
  text: string;
}

const kept = new Map<string, KeptText>();

export function keepText(key: string, initial: string, text: string): void {
  if (text.trim() && text !== initial) kept.set(key, { initial, text });
  else kept.delete(key);
}

export function forgetText(key: string): void {
  kept.delete(key);
}

/** What the dialog shows: the kept text, unless the dialog begins with another text than it did then. */
export function recallText(key: string, initial: string): string {
  const known = kept.get(key);
  return known && (initial === "" || initial === known.initial) ? known.text : initial;
}
