/** Looks for many names in one long text. Most of them are not in it, and that should cost nothing. */

const SLOTS = 1 << 20;

function slotOf(text: string, at: number): number {
  return (Math.imul(text.charCodeAt(at), 0x9e3d) ^ text.charCodeAt(at + 1)) & (SLOTS - 1);
}

/** Answers whether the text contains a name, after one look at every pair of neighbouring characters in it. */
export function nameFinder(text: string): (name: string) => boolean {
  const pairs = new Uint8Array(SLOTS);
  for (let at = 0; at + 1 < text.length; at++) pairs[slotOf(text, at)] = 1;
  return (name) => (name.length < 2 || pairs[slotOf(name, 0)] === 1) && text.includes(name);
}
