/**
 * Long listings as last read. To name the 2,000 chapters in a folder the browser goes through all of their texts on its
 * disk, and nearly everything the author does asks for them.
 */
import type { DirEntry } from "../file-store.ts";
import { hearsOtherWindows, onChangeInOtherWindows } from "./other-windows.ts";

/** Shorter ones are read sooner than they are worth keeping. */
const LONG = 200;

interface Listing {
  entries: readonly DirEntry[];
  names: ReadonlySet<string>;
}

/** By folder. */
const listings = new Map<string, Listing>();
/** Counts what happened to files, so that no listing is kept that was read before a change and answered after it. */
let changes = 0;

onChangeInOtherWindows((paths) => {
  for (const path of paths) {
    forgetListings(path);
    addToListings(path);
  }
});

export function knownListing(folder: string): readonly DirEntry[] | undefined {
  return listings.get(folder)?.entries;
}

/** To be called before the folder is read; the result takes what was found. */
export function listingKeeper(folder: string): (entries: readonly DirEntry[]) => void {
  const before = changes;
  return (entries) => {
    if (entries.length < LONG || changes !== before || !hearsOtherWindows()) return;
    listings.set(folder, { entries: [...entries], names: new Set(entries.map(({ name }) => name)) });
  };
}

/** After a file or folder was written. Where its name was known, nothing is new. */
export function addToListings(path: string): void {
  changes++;
  if (listings.size === 0) return;
  for (let end = path.length; end > 0; ) {
    const slash = path.lastIndexOf("/", end - 1);
    const folder = path.slice(0, Math.max(0, slash));
    if (!listings.get(folder)?.names.has(path.slice(slash + 1, end))) listings.delete(folder);
    end = slash;
  }
}

/** After the path was deleted or moved away. "/" at its end stands for all that lay below it. */
export function forgetListings(path: string): void {
  changes++;
  if (!path.endsWith("/")) {
    listings.delete(path.slice(0, Math.max(0, path.lastIndexOf("/"))));
    return;
  }
  for (const folder of listings.keys()) {
    if (path === "/" || `${folder}/`.startsWith(path)) listings.delete(folder);
  }
}
