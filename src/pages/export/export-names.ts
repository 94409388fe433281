/** Names of exported files. They leave the device for others, so every system must be able to write them. */
import { replaceForbiddenCharacters } from "../../../core/text/file-name-characters.ts";
import { trimEndOf } from "../../../core/text/trim-end.ts";
import { cutToBytes, cutToLength, utf8Length } from "../../../core/text/word-count.ts";
import { MAX_FILE_NAME_BYTES } from "../../platform/store-paths.ts";

export const UNTITLED = "未命名";
const MAX_STEM_LENGTH = 60;

/** The part of a file's name before its extension. */
export function sanitizeFileStem(text: string): string {
  const stem = withoutOuterDots(replaceForbiddenCharacters(text, "").replace(/\s+/g, " "));
  return cutToLength(stem, MAX_STEM_LENGTH).trim() || UNTITLED;
}

const MIN_DIGITS = 3;

/** The digits that every number needs for the files of these chapters, the book's written ones, to sort by it. */
export function chapterNumberWidth(chapters: readonly { index: number }[]): number {
  return Math.max(MIN_DIGITS, String(chapters.at(-1)?.index ?? 0).length);
}

/** "第007章-归来.txt": sorts by chapter wherever files are sorted by name. */
export function chapterExportFileName(index: number, title: string, extension: string, width = MIN_DIGITS): string {
  const number = `第${String(index).padStart(width, "0")}章`;
  const cleaned = withoutOuterDots(replaceForbiddenCharacters(title, "").replace(/\s+/g, ""));
  const room = MAX_FILE_NAME_BYTES - utf8Length(`${number}-.${extension}`);
  return `${[number, cutToBytes(cleaned, room)].filter(Boolean).join("-")}.${extension}`;
}

/** A leading dot hides a file, and some systems drop one at the end. */
function withoutOuterDots(name: string): string {
  return trimEndOf(name.replace(/^[. ]+/, ""), ". ");
}
