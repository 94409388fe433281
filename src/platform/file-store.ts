/** The one way to files. A browser database and the phone's documents folder both answer to it. */
import { errorMessage } from "../../core/text/failure-text.ts";

export interface DirEntry {
  /** The entry's own name, without "/". */
  name: string;
  isDirectory: boolean;
  /** Milliseconds since the epoch, changing whenever the file does. Absent where the store can't tell. */
  mtime?: number;
}

export interface TextFile {
  path: string;
  text: string;
}

export interface FileMove {
  from: string;
  to: string;
}

/**
 * Paths are store paths (`joinPath`); the empty path is the root; a ".." segment is refused with "非法路径：<path>".
 * Every file holds one text.
 */
export interface FileStore {
  /** A missing file fails with "文件不存在：<path>". */
  readFile(path: string): Promise<string>;
  /** Creates or replaces the file, and every missing parent folder. */
  writeFile(path: string, text: string): Promise<void>;
  /**
   * Direct children, sorted by name. What is no folder fails with "目录不存在：<path>"; the root always lists. A store may
   * leave out names with none of the given beginnings, where that spares it the way through a long folder.
   */
  readDir(path: string, beginnings?: readonly string[]): Promise<DirEntry[]>;
  exists(path: string): Promise<boolean>;
  /** Creates missing parents too; an existing folder is no error. */
  mkdir(path: string): Promise<void>;
  /** Removes a file, or a folder with everything below it. A missing path is no error. */
  delete(path: string): Promise<void>;
  /**
   * Takes the place of whatever is at the target, but no file that of a folder. A missing source fails with "路径不存在：<from>", a target that would cost
   * the source ("", inside it, or around it) with "非法路径：<to>".
   */
  move(from: string, to: string): Promise<void>;

  // Shortcuts that a store may offer. Callers look for them and know another way.

  /** One result per path, in their order; `undefined` for a file that can't be read. */
  readTextMany?(paths: readonly string[]): Promise<(string | undefined)[]>;
  /** Writes all of the files or none. */
  writeTextMany?(files: readonly TextFile[]): Promise<void>;
  /**
   * Writes a file that nobody reads before the next step of the program: if that never comes, half a text may stay. The
   * quicker way where `writeFile` takes several steps.
   */
  writeUnseenFile?(path: string, text: string): Promise<void>;
  /**
   * Moves files to places where nothing is. Fails with "路径不存在：<from>" for what is no file, and with "「<to>」已存在" for a
   * place that is taken; then nothing has moved. Only trouble with the device may leave some of them moved.
   */
  moveFiles?(moves: readonly FileMove[]): Promise<void>;
  /** Sorted names of everything directly inside the folder. */
  listNames?(path: string): Promise<string[]>;
  /** From each direct subfolder's name to the sorted names inside it. */
  listTree?(path: string): Promise<Map<string, string[]>>;
  /**
   * The next files of all that lie below the folder, in an order of the store's own: those behind the given path, or the
   * first ones. None when there are no more. Spares whoever wants all of them the listing.
   */
  readNextBelow?(path: string, after?: string): Promise<TextFile[]>;
}

/** True only for a file that isn't there: any other failed read must never pass for an empty file. */
export function isMissingFileError(error: unknown): boolean {
  return errorMessage(error).startsWith("文件不存在：");
}

/** The same for a folder. */
export function isMissingFolderError(error: unknown): boolean {
  return errorMessage(error).startsWith("目录不存在：");
}

/** The system has withdrawn access to the files; they are still there. */
export function isPermissionError(error: unknown): boolean {
  if (/EACCES|permission denied/i.test(errorMessage(error))) return true;
  return error instanceof Error && error.cause !== undefined && isPermissionError(error.cause);
}

/** For whoever writes back what it read: a missing file is empty, any other failure is thrown. */
export async function readTextForUpdate(fs: Pick<FileStore, "readFile">, path: string): Promise<string> {
  try {
    return await fs.readFile(path);
  } catch (error) {
    if (isMissingFileError(error)) return "";
    throw error;
  }
}

/** For views and prompts, which do without a text they can't get. Never write back what this returned. */
export async function readTextOrEmpty(fs: Pick<FileStore, "readFile">, path: string): Promise<string> {
  try {
    return await fs.readFile(path);
  } catch {
    return "";
  }
}
