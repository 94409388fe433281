/** Readers know a book by its identifier: the same chapters under the same title are the same book, however often exported. */
import { fnv1a32 } from "../../../../core/text/text-hash.ts";
import type { ExportChapter } from "../chapter-text.ts";

const SEEDS = [0, 0x9e37, 0x85eb, 0xc2b2];

/** In the form of a random UUID. */
export function epubIdentifier(title: string, chapters: readonly Pick<ExportChapter, "index" | "title">[]): string {
  const input = `${title}|${chapters.length}|${chapters.map((chapter) => `${chapter.index}:${chapter.title}`).join("|")}`;
  const digits = SEEDS.map((seed) => fnv1a32(input, seed).toString(16).padStart(8, "0")).join("");
  const variant = "89ab"[Number.parseInt(digits.charAt(16), 16) & 3];
  const part = (from: number, to: number) => digits.slice(from, to);
  return `${part(0, 8)}-${part(8, 12)}-4${part(13, 16)}-${variant}${part(17, 20)}-${part(20, 32)}`;
}
