/**
 * The browser brings the page storage to the disk about once a minute, and one that is killed comes back with what it had
 * there. What goes into the database is there at once: so every change goes there, too, and returns at the next start.
 */
import { onPageHidden } from "../page-hidden.ts";
import type { PageStorage } from "../platform-adapter.ts";
import { ENTRIES_STORE, idbRequest, withStore } from "./web-database.ts";

/** When the page storage was changed last. Both places hold it; where it is later, there is what the other one has lost. */
const CHANGED_AT = "novel.changedAt";
/** Beside the files of the store, which begin with other letters. */
const RECORD = "p:";
const DELAY_MS = 500;

interface KeptEntry {
  /** Epoch milliseconds. No two changes have the same. */
  at: number;
  /** `null` for one that was removed. */
  text: string | null;
}

/** To be asked before anybody reads. Where the database can't be used, the page storage has to do by itself. */
export async function openPageStorage(storage: PageStorage): Promise<PageStorage> {
  const changedAt = () => Number(storage.getItem(CHANGED_AT));
  try {
    const lost = await entriesSince(changedAt());
    // Another window may have put them back meanwhile, and gone on.
    const now = changedAt();
    putBack(
      storage,
      lost.filter(([, { at }]) => at > now),
    );
  } catch (error) {
    console.warn("[platform] page storage not compared with its copy", error);
  }

  const changed = new Map<string, KeptEntry>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const keep = () => {
    clearTimeout(timer);
    timer = undefined;
    if (changed.size === 0) return;
    const entries = [...changed];
    changed.clear();
    keepEntries(entries).catch((error) => {
      console.warn("[platform] page storage not copied", error);
      // They go with the next change.
      for (const [key, entry] of entries) if (!changed.has(key)) changed.set(key, entry);
    });
  };
  onPageHidden(keep);
  const note = (key: string, text: string | null) => {
    const at = Math.max(Date.now(), changedAt() + 1);
    // Where this finds no room, the copy passes for the later one at the next start, and is the same.
    setIfRoom(storage, CHANGED_AT, String(at));
    changed.set(key, { at, text });
    changed.set(CHANGED_AT, { at, text: String(at) });
    timer ??= setTimeout(keep, DELAY_MS);
  };
  return {
    getItem: (key) => storage.getItem(key),
    // First the entry, then the time: the browser may save just between the two.
    setItem(key, text) {
      storage.setItem(key, text);
      note(key, text);
    },
    removeItem(key) {
      if (storage.getItem(key) === null) return;
      storage.removeItem(key);
      note(key, null);
    },
  };
}

function putBack(storage: PageStorage, entries: readonly [key: string, entry: KeptEntry][]): void {
  if (entries.length === 0) return;
  // All go first: the old texts and the new ones together may find no room.
  for (const [key] of entries) storage.removeItem(key);
  for (const [key, { text }] of entries) if (text !== null) setIfRoom(storage, key, text);
  setIfRoom(storage, CHANGED_AT, String(Math.max(...entries.map(([, { at }]) => at))));
}

function setIfRoom(storage: PageStorage, key: string, text: string): void {
  try {
    storage.setItem(key, text);
  } catch {}
}

function keepEntries(entries: readonly [key: string, entry: KeptEntry][]): Promise<void> {
  return withStore(ENTRIES_STORE, "readwrite", async (store) => {
    const keep = async ([key, entry]: (typeof entries)[number]) => {
      const kept = await idbRequest<KeptEntry | undefined>(store.get(RECORD + key));
      // Another window may have been later, and quicker.
      if (!kept || kept.at < entry.at) store.put(entry, RECORD + key);
    };
    await Promise.all(entries.map(keep));
  });
}

/** Costs one look where nothing was lost. */
function entriesSince(time: number): Promise<[key: string, entry: KeptEntry][]> {
  return withStore(ENTRIES_STORE, "readonly", async (store) => {
    const last = await idbRequest<KeptEntry | undefined>(store.get(RECORD + CHANGED_AT));
    if (!last || last.at <= time) return [];
    const all = IDBKeyRange.bound(RECORD, "p;", false, true);
    const [keys, entries] = await Promise.all([
      idbRequest(store.getAllKeys(all)) as Promise<string[]>,
      idbRequest<KeptEntry[]>(store.getAll(all)),
    ]);
    return keys
      .map((key, at): [string, KeptEntry] => [key.slice(RECORD.length), entries[at] as KeptEntry])
      .filter(([key, { at }]) => key !== CHANGED_AT && at > time);
  });
}
