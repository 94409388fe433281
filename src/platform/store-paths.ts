/**
 * Store paths: segments joined by "/", relative to the store root, without a leading or trailing "/".
 * Free text becomes a file or folder name only through the functions here.
 */
import { replaceForbiddenCharacters } from "../../core/text/file-name-characters.ts";
import { cutToBytes } from "../../core/text/word-count.ts";
import type { FileStore } from "./file-store.ts";

/** A file name on the phone holds 255 bytes; the rest is room for prefixes, "-2" endings and temporary suffixes. */
export const MAX_FILE_NAME_BYTES = 240;
const MAX_FOLDER_NAME_BYTES = 200;

/** A backslash, an empty segment, "." or "..": a path without any of them stays as it is. */
const UNTIDY_PATH_RE = /\\|(?:^|\/)\.{0,2}(?:\/|$)/;

function normalizePath(path: string): string {
  // Every file of every listing comes through here, and nearly all are in order.
  if (!UNTIDY_PATH_RE.test(path)) return path;
  const taken: string[] = [];
  for (const segment of path.replaceAll("\\", "/").split("/")) {
    if (segment === "" || segment === ".") continue;
    if (segment === "..") taken.pop();
    else taken.push(segment);
  }
  return taken.join("/");
}

/** Joins parts the program itself chose. A single name from outside goes through `childPath`: here ".." climbs. */
export function joinPath(...parts: string[]): string {
  return normalizePath(parts.join("/"));
}

/** The path of one entry directly inside a folder; anything but a plain name is refused before it can point elsewhere. */
export function childPath(folder: string, name: string): string {
  if (name === "" || name === "." || name === ".." || /[\\/]/.test(name)) throw new Error(`非法路径：${name}`);
  return joinPath(folder, name);
}

/**
 * Equal for two paths that some device takes for one: the phone's documents folder looks past capital letters, and a
 * computer may have written an é as two characters.
 */
export function pathKey(path: string): string {
  return path.normalize("NFC").toLowerCase();
}

/** The same place, or one inside the other. */
export function isSameOrInside(a: string, b: string): boolean {
  return a === b || a.startsWith(`${b}/`) || b.startsWith(`${a}/`);
}

/** The same name but for its capital letters: two files for one storage, the same file for another. */
export function differsInCaseOnly(a: string, b: string): boolean {
  const folder = a.slice(0, a.lastIndexOf("/") + 1);
  return a !== b && pathKey(a) === pathKey(b) && b.startsWith(folder);
}

/** Whether a move would destroy what it moves: to the root, into itself, or over a folder that it lies in. */
export function isMoveLossy(source: string, target: string): boolean {
  return target === "" || (!differsInCaseOnly(source, target) && isSameOrInside(pathKey(source), pathKey(target)));
}

export function baseName(path: string): string {
  const normalized = normalizePath(path);
  return normalized.slice(normalized.lastIndexOf("/") + 1);
}

/**
 * "007-雨夜来客.md": the chapter's 1-based index and its title without what file systems refuse. Its id stands behind them
 * only where another file has that name: "007-雨夜来客-k3x9m2ab.md".
 */
export function chapterFileName(index: number, title: string, id = ""): string {
  const number = String(index).padStart(3, "0");
  const cleaned = replaceForbiddenCharacters(title, "").replace(/\s+/g, "");
  const ending = id ? `-${id}.md` : ".md";
  const room = MAX_FILE_NAME_BYTES - number.length - "-".length - ending.length;
  return `${number}-${cutToBytes(cleaned, room) || "未命名"}${ending}`;
}

/** The name without the id of its chapter, for whoever reads the title in it. */
export function plainChapterFileName(name: string, id: string): string {
  const ending = `-${id}.md`;
  return id && name.endsWith(ending) ? `${name.slice(0, -ending.length)}.md` : name;
}

export function chapterIndexFromFileName(name: string): number | undefined {
  const match = /^(\d{3,})-.+\.md$/s.exec(name);
  return match ? Number(match[1]) : undefined;
}

/** A safe folder name; also the label part of file names. */
export function sanitizeFolderName(text: string): string {
  const allowed = replaceForbiddenCharacters(text, "");
  // White space and dots go together, or "　.书" would leave the hidden folder ".书".
  const cleaned = cutToBytes(allowed.replace(/^[\s.]+/, ""), MAX_FOLDER_NAME_BYTES).replace(/[\s.]+$/, "");
  return cleaned || "未命名项目";
}

/** The path itself, else the path with "-2", "-3" …: the first at which nothing exists. */
export async function uniquePath(fs: Pick<FileStore, "exists">, path: string): Promise<string> {
  let candidate = path;
  for (let number = 2; await fs.exists(candidate); number++) candidate = `${path}-${number}`;
  return candidate;
}
