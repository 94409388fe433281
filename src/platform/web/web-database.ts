/** The browser's database: one connection for the run, reopened when the browser drops it. */
import { mapQuotaError } from "../quota-error.ts";

export const WEB_DB_NAME = "quillery";
const WEB_DB_VERSION = 1;
export const ENTRIES_STORE = "entries";
export const SECRETS_STORE = "secrets";

let connection: Promise<IDBDatabase> | undefined;

/** The open connection, the same for every caller. A failed open is forgotten, so that the next call tries again. */
export function openWebDatabase(): Promise<IDBDatabase> {
  if (connection) return connection;
  const forget = () => {
    if (connection === opening) connection = undefined;
  };
  const opening = openConnection(forget);
  opening.catch(forget);
  connection = opening;
  return opening;
}

/** `onLost` is called once the open connection can't be used any longer. */
function openConnection(onLost: () => void): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const request = indexedDB.open(WEB_DB_NAME, WEB_DB_VERSION);
    request.onupgradeneeded = () => {
      for (const name of [ENTRIES_STORE, SECRETS_STORE]) {
        if (!request.result.objectStoreNames.contains(name)) request.result.createObjectStore(name);
      }
    };
    request.onerror = () => reject(request.error ?? new Error("IndexedDB 打开失败"));
    request.onsuccess = () => {
      const database = request.result;
      // Browsers drop connections of pages in the background.
      database.onclose = onLost;
      database.onversionchange = () => {
        database.close();
        onLost();
      };
      resolve(database);
    };
  });
}

export function idbRequest<Result>(request: IDBRequest<Result>): Promise<Result> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error ?? new Error("IndexedDB 请求失败"));
  });
}

/**
 * Runs the operation in one transaction and answers once that has landed. The operation may await nothing but its own
 * requests; when it fails, nothing of it lands.
 */
export async function withStore<Result>(
  storeName: string,
  mode: "readonly" | "readwrite",
  operation: (store: IDBObjectStore) => Result | Promise<Result>,
  /** What to report when the browser gives no reason. */
  failureMessage?: string,
): Promise<Result> {
  const transaction = await beginTransaction(storeName, mode);
  const outcome = transactionOutcome(transaction, failureMessage);
  let result: Result;
  try {
    result = await operation(transaction.objectStore(storeName));
  } catch (error) {
    abort(transaction);
    const { failure } = await outcome;
    // Requests of an aborted transaction only say that it was aborted; the transaction says why.
    throw mapQuotaError(isAbortError(error) && failure ? failure : error);
  }
  const { failure } = await outcome;
  if (failure) throw mapQuotaError(failure);
  return result;
}

async function beginTransaction(storeName: string, mode: "readonly" | "readwrite"): Promise<IDBTransaction> {
  const start = (database: IDBDatabase) =>
    // By default browsers report success before the data has reached the disk.
    database.transaction(storeName, mode, mode === "readwrite" ? { durability: "strict" } : {});
  const opened = openWebDatabase();
  try {
    return start(await opened);
  } catch (error) {
    if (!(error instanceof DOMException && error.name === "InvalidStateError")) throw error;
    // The connection was closed without a word.
    if (connection === opened) connection = undefined;
    return start(await openWebDatabase());
  }
}

function transactionOutcome(transaction: IDBTransaction, failureMessage?: string): Promise<{ failure?: Error }> {
  return new Promise((resolve) => {
    let message = "IndexedDB 事务中止";
    transaction.onerror = () => {
      message = "IndexedDB 事务失败";
    };
    transaction.oncomplete = () => resolve({});
    transaction.onabort = () => resolve({ failure: transaction.error ?? new Error(failureMessage ?? message) });
  });
}

function abort(transaction: IDBTransaction): void {
  try {
    transaction.abort();
  } catch {
    // It has ended by itself.
  }
}

function isAbortError(error: unknown): boolean {
  return error instanceof DOMException && error.name === "AbortError";
}
