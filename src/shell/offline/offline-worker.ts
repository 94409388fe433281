/**
 * Lets the program start and go on without a network: keeps the start page and the program's own files. Requests to
 * other places (AI providers, lookups, an author's proxy) pass it by, and so does whatever carries a key.
 */

/** Written before this script by the build. */
declare const OFFLINE_BUILD: {
  /** Changes with any output of the build. */
  version: string;
  /** Without these the program does not start. */
  startFiles: readonly string[];
  /** The rest of the program. */
  otherFiles: readonly string[];
};

/** The parts of the worker's own world that are used here; the page's types don't know them. */
interface WorkerEvent extends Event {
  waitUntil(work: Promise<unknown>): void;
}
interface WorkerFetchEvent extends WorkerEvent {
  readonly request: Request;
  respondWith(response: Promise<Response>): void;
}
interface WorkerScope {
  skipWaiting(): Promise<void>;
  clients: { claim(): Promise<void> };
  addEventListener(type: "install" | "activate", listener: (event: WorkerEvent) => void): void;
  addEventListener(type: "fetch", listener: (event: WorkerFetchEvent) => void): void;
}

const scope = self as unknown as WorkerScope;
/** All generations of the cache begin with this; other caches of the site are none of our business. */
const PREFIX = "quillery-";
const CACHE_NAME = PREFIX + OFFLINE_BUILD.version;
const START_PAGE = "/";
/** A train's connection often neither answers nor fails. */
const NETWORK_PATIENCE_MS = 4000;

scope.addEventListener("install", (event) => event.waitUntil(install().then(() => scope.skipWaiting())));
scope.addEventListener("activate", (event) => event.waitUntil(prune().then(() => scope.clients.claim())));
scope.addEventListener("fetch", (event) => {
  const { request } = event;
  if (!isOurs(request)) return;
  event.respondWith(request.mode === "navigate" ? openPage(event) : fetchFile(request));
});

async function install(): Promise<void> {
  const cache = await caches.open(CACHE_NAME);
  // Past the browser's own cache: a start page of the last release would name files that are gone.
  const fresh = (file: string) => new Request(file, { cache: "reload" });
  try {
    await cache.addAll([START_PAGE, ...OFFLINE_BUILD.startFiles].map(fresh));
  } catch (error) {
    // Left behind empty, it would pass for the generation that open pages run on.
    await caches.delete(CACHE_NAME);
    throw error;
  }
  await Promise.allSettled(OFFLINE_BUILD.otherFiles.map((file) => cache.add(fresh(file))));
}

/** The generation before this one stays: pages that are still open run on its files, which the server has no more. */
async function prune(): Promise<void> {
  const previous = await previousGeneration();
  const old = (await caches.keys()).filter((name) => name.startsWith(PREFIX) && name !== CACHE_NAME);
  await Promise.all(old.filter((name) => name !== previous).map((name) => caches.delete(name)));
}

/** Caches are listed in the order of their creation; their names say nothing about it. */
async function previousGeneration(): Promise<string | undefined> {
  return (await caches.keys()).filter((name) => name.startsWith(PREFIX) && name !== CACHE_NAME).at(-1);
}

function isOurs(request: Request): boolean {
  const { origin, pathname } = new URL(request.url);
  return (
    request.method === "GET" &&
    origin === location.origin &&
    !request.headers.has("Authorization") &&
    request.cache !== "no-store" &&
    // What the download page offers must be the newest, and a package is not part of the program.
    !/\/version\.json$|\.apk$/.test(pathname)
  );
}

/** From the network while there is one, else the stored start page. */
async function openPage(event: WorkerFetchEvent): Promise<Response> {
  const { request } = event;
  const cache = await caches.open(CACHE_NAME);
  const isStartPage = new URL(request.url).pathname === START_PAGE;
  const fetched = fetch(request);
  // The answer may come too late for this page and still be kept for the next one.
  if (isStartPage) event.waitUntil(fetched.then((response) => keepStartPage(cache, response.clone())).catch(() => {}));
  const stored = isStartPage ? await cache.match(START_PAGE) : undefined;
  if (!stored) return fetched.catch(async () => (await cache.match(START_PAGE)) ?? Response.error());
  const patience = new Promise<Response>((resolve) => setTimeout(resolve, NETWORK_PATIENCE_MS, stored));
  return Promise.race([fetched.catch(() => stored), patience]);
}

/** Only with the program that is stored beside it: a newer release's page could not start before its own worker came. */
async function keepStartPage(cache: Cache, page: Response): Promise<void> {
  const program = /<script type="module"[^>]* src="([^"]+)"/.exec(await page.clone().text())?.[1];
  if (page.status === 200 && program && OFFLINE_BUILD.startFiles.includes(program)) await cache.put(START_PAGE, page);
}

/** This generation's copy, then the one before it, then the network. */
async function fetchFile(request: Request): Promise<Response> {
  const cache = await caches.open(CACHE_NAME);
  const stored = (await cache.match(request, { ignoreVary: true })) ?? (await matchPrevious(request));
  if (stored) return stored;
  const response = await fetch(request);
  // Many servers answer with the start page for a file that is gone; kept, it would hide the file for good.
  const isPage = response.headers.get("Content-Type")?.startsWith("text/html");
  if (response.status === 200 && !isPage) await cache.put(request, response.clone());
  return response;
}

async function matchPrevious(request: Request): Promise<Response | undefined> {
  const cacheName = await previousGeneration();
  // The cache may be deleted while it is being asked.
  return cacheName ? caches.match(request, { cacheName, ignoreVary: true }).catch(() => undefined) : undefined;
}
