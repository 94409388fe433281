/**
 * What the program asks of the phone around its web view. The phone's shell builds a `Device` and puts it on the page as
 * `quilleryDevice` before any script of the page runs; its presence is what makes this the phone build. The shell also
 * keeps the sizes of the system bars in the page's variables `--safe-area-inset-top`, `-right`, `-bottom` and `-left`.
 *
 * A call that can't be done rejects with an `Error`. The program reads two things from its message: "not exist",
 * "not found" or "no such" say that nothing is at the path; "EACCES" or "Permission denied" that the system refuses
 * access. Confusing the two makes a book look deleted that is only locked.
 */

export interface DeviceFileTarget {
  /** The phone's public documents folder, which survives the removal of the app. */
  directory: "documents";
  /** Relative to that folder. */
  path: string;
}

export interface DeviceDirEntry {
  name: string;
  type: "file" | "directory";
  /** Milliseconds since the epoch. */
  mtime: number;
}

export interface DeviceFileSystem {
  /** The content as UTF-8 text, or as a blob of its bytes. */
  readFile(target: DeviceFileTarget & { encoding: "utf8" }): Promise<{ data: string | Blob }>;
  /** Without an encoding, `data` is base64 of the bytes. `recursive` creates missing folders. */
  writeFile(target: DeviceFileTarget & { data: string; encoding?: "utf8"; recursive?: boolean }): Promise<void>;
  appendFile(target: DeviceFileTarget & { data: string; encoding?: "utf8" }): Promise<void>;
  deleteFile(target: DeviceFileTarget): Promise<void>;
  /** May fail for a folder that is there already. */
  mkdir(target: DeviceFileTarget & { recursive?: boolean }): Promise<void>;
  rmdir(target: DeviceFileTarget & { recursive?: boolean }): Promise<void>;
  readdir(target: DeviceFileTarget): Promise<{ files: DeviceDirEntry[] }>;
  stat(target: DeviceFileTarget): Promise<{ type: "file" | "directory"; mtime: number }>;
  /** Puts a file in the place of another in one step; a device that can't do that refuses and changes nothing. */
  rename(request: { directory: "documents"; from: string; to: string }): Promise<void>;
}

/** Paths of the two readers below are relative to the documents folder. */
export interface DirectoryLister {
  /** Names of everything directly inside the folder. */
  list(request: { path: string }): Promise<{ files: string[] }>;
  /** From each direct subfolder to the names inside it. */
  listTree(request: { path: string }): Promise<{ tree?: Record<string, string[]> }>;
}

export interface BatchTextReader {
  /** One text per path, null for what can't be read; `missing` names the positions of paths that don't exist. */
  readTexts(request: { paths: string[] }): Promise<{ texts: (string | null)[]; missing: number[] }>;
}

/** Backed by the device's keystore, whose keys can become unreadable. */
export interface SecureStorage {
  get(key: string): Promise<string | null>;
  set(key: string, value: string): Promise<void>;
  remove(key: string): Promise<void>;
}

export interface NativeHttpRequest {
  url: string;
  method: string;
  headers: Record<string, string>;
  data?: string;
  responseType: "text";
  /** How long the device waits for the server, from the request to the end of the reply. */
  timeoutMs: number;
}

export interface NativeHttpResponse {
  status: number;
  headers: Record<string, string>;
  data: unknown;
}

/**
 * Not bound by the web view's cross-origin rules; the reply arrives whole. As in a web view, a request that is sent on to
 * another server goes there without its `Authorization`.
 */
export type NativeHttp = (request: NativeHttpRequest) => Promise<NativeHttpResponse>;

export interface StorageAccess {
  isGranted(): Promise<{ granted: boolean }>;
  /** Opens the system's page for this permission and answers at once, not when the author comes back. */
  request(): Promise<void>;
}

export interface DeviceListener {
  remove(): Promise<void>;
}

export interface DeviceApp {
  /**
   * `active` is true when the app returns to the foreground. The listener hears every change from the moment of this
   * call, whenever the promise settles.
   */
  onStateChange(listener: (state: { active: boolean }) => void): Promise<DeviceListener>;
  /** The hardware back button. */
  onBackButton(listener: () => void): Promise<DeviceListener>;
  exit(): Promise<void>;
}

export interface StatusBar {
  /** "dark" asks for light icons on a dark bar. */
  setStyle(request: { style: "dark" | "light" }): Promise<void>;
  setBackgroundColor(request: { color: string }): Promise<void>;
}

export interface Device {
  files: DeviceFileSystem;
  directories: DirectoryLister;
  texts: BatchTextReader;
  secureStorage: SecureStorage;
  http: NativeHttp;
  storageAccess: StorageAccess;
  app: DeviceApp;
  statusBar: StatusBar;
}
