/** Short fingerprints of texts. Ids made from them stand in the authors' books: their values must never change. */

/** FNV-1a over the UTF-16 code units, as an unsigned 32-bit number. Another seed gives an independent one. */
export function fnv1a32(text: string, seed = 0): number {
  let hash = 2166136261 ^ seed;
  for (let i = 0; i < text.length; i++) hash = Math.imul(hash ^ text.charCodeAt(i), 16777619);
  return hash >>> 0;
}

/** djb2 over the UTF-16 code units, as a signed 32-bit number. */
export function djb2(text: string): number {
  let hash = 5381;
  for (let i = 0; i < text.length; i++) hash = (Math.imul(hash, 33) + text.charCodeAt(i)) | 0;
  return hash;
}

/** Six characters of 0-9 and a-z. */
export function shortHash36(text: string): string {
  return fnv1a32(text).toString(36).padStart(6, "0").slice(-6);
}
