import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import type { Page } from "playwright-core";
import { afterEach, beforeEach, expect, inject, test } from "vitest";
import { offlineWorkerText } from "../build/offline-worker.ts";
import { DESKTOP, useBrowser } from "./browser.ts";

const browser = useBrowser({ wholeStart: true });
/** Answers the page's requests; none at all while the network is gone. */
let answer: ((request: IncomingMessage, response: ServerResponse) => void) | undefined;
let server: Server;
let url: string;

beforeEach(async () => {
  server = createServer((request, response) => (answer ? answer(request, response) : response.destroy()));
  await new Promise<void>((resolve) => server.listen(0, "localhost", resolve));
  url = `http://localhost:${(server.address() as AddressInfo).port}/`;
});
afterEach(() => {
  server.closeAllConnections();
  server.close();
});

/** The test browser's driver now and then leaves a new worker paused. Nothing loads then, and only a new try helps. */
const NEW_WORKERS = { retry: 2 };

/** The site's page, once its worker is at work. */
async function openSite(): Promise<Page> {
  const page = await browser.open(DESKTOP, url);
  page.setDefaultNavigationTimeout(10_000);
  await page.waitForFunction(() => navigator.serviceWorker.controller !== null);
  return page;
}

test("the program starts without a network", async () => {
  answer = async (request, response) => {
    const original = await fetch(new URL(request.url ?? "/", inject("appUrl")));
    response.writeHead(original.status, { "content-type": original.headers.get("content-type") ?? "" });
    response.end(Buffer.from(await original.arrayBuffer()));
  };
  const page = await openSite();
  answer = undefined;
  await page.reload();
  await page.getByText("三步开始").waitFor();
  // A panel that was never opened before is there as well.
  await page.getByRole("button", { name: "设置" }).click();
  await page.frameLocator("iframe").getByText("接口与模型").first().waitFor();
});

/** A site of one page, whose files are named by their release as the build names them by their content. */
async function release(version: string) {
  const worker = { version, startFiles: [`/app-${version}.js`], otherFiles: [`/late-${version}.js`] };
  const files = new Map([
    ["/", `<title>none</title><script type="module" src="/app-${version}.js"></script>`],
    ["/download.html", "<title>download</title>"],
    [`/app-${version}.js`, `document.title = "${version}"; navigator.serviceWorker.register("/offline-worker.js");`],
    [`/late-${version}.js`, `export const version = "${version}";`],
    ["/icon.txt", version],
    ["/version.json", JSON.stringify({ version })],
    ["/models", version],
    ["/offline-worker.js", await offlineWorkerText(worker, false)],
  ]);
  answer = ({ url: path = "" }, response) => {
    const body = files.get(path);
    const type = path.endsWith(".js") ? "text/javascript" : path.endsWith(".txt") ? "text/plain" : "text/html";
    response
      .writeHead(body === undefined ? 404 : 200, { "content-type": type, "cache-control": "max-age=600" })
      .end(body);
  };
}

const caches = (page: Page) => page.evaluate(() => window.caches.keys());

test("a page left open over a release keeps its files, and the next start has the new", NEW_WORKERS, async () => {
  await release("1.5.8");
  const page = await openSite();
  for (const version of ["1.5.9", "1.5.10"]) {
    await release(version);
    await page.reload();
    await page.evaluate(() => navigator.serviceWorker.ready.then((registration) => registration.update()));
    // The new worker has everything before it takes over from this page's own, and then clears up.
    const hasAll = (file: string) => window.caches.match(file).then(Boolean);
    await expect.poll(() => page.evaluate(hasAll, `/late-${version}.js`)).toBe(true);
    await expect.poll(async () => (await caches(page)).length).toBe(2);
  }
  expect(await caches(page)).toEqual(["quillery-1.5.9", "quillery-1.5.10"]);
  // As a text: the test runner would put its own import in the place of the browser's.
  const late = (version: string) => page.evaluate(`import("/late-${version}.js").then((late) => late.version)`);
  expect(await late("1.5.9")).toBe("1.5.9");

  answer = undefined;
  await page.reload();
  await expect.poll(() => page.title()).toBe("1.5.10");
  expect(await late("1.5.10")).toBe("1.5.10");
});

test("only the program is kept: no download page as start page, no old release record, nothing that carries a key", async () => {
  await release("1");
  const page = await openSite();
  await page.goto(`${url}download.html`);
  const read = (path: string, init?: RequestInit) =>
    page.evaluate(([file, options]) => fetch(file, options).then((response) => response.text()), [path, init] as const);
  const key = { headers: { Authorization: "Bearer sk-1" } };
  const readAll = async () => [await read("/icon.txt"), await read("/version.json"), await read("/models", key)];
  expect(await readAll()).toEqual(["1", '{"version":"1"}', "1"]);

  const { headers } = key;
  answer = (_, response) => void response.writeHead(200, { "content-type": "text/plain" }).end("new");
  expect([await read("/icon.txt"), await read("/version.json", { cache: "no-store" })]).toEqual(["1", "new"]);
  expect(await read("/models", { headers, cache: "reload" })).toBe("new");

  answer = undefined;
  await page.goto(url);
  await expect.poll(() => page.title()).toBe("1");
});

test("a connection that neither answers nor fails does not hold the start up", async () => {
  await release("1");
  const page = await openSite();
  answer = () => {};
  await page.reload();
  await expect.poll(() => page.title()).toBe("1");
});

test("a release that is cut off half-way leaves the old program, which still starts", NEW_WORKERS, async () => {
  await release("1");
  const page = await openSite();
  await release("2");
  const whole = answer;
  answer = (request, response) => (request.url === "/app-2.js" ? response.destroy() : whole?.(request, response));
  await page.reload();
  await page.evaluate(async () => {
    const registration = await navigator.serviceWorker.ready;
    await registration.update().catch(() => {});
    const { installing } = registration;
    if (installing) await new Promise((resolve) => installing.addEventListener("statechange", resolve));
  });
  await expect.poll(() => caches(page)).toEqual(["quillery-1"]);
  answer = undefined;
  await page.reload();
  await expect.poll(() => page.title()).toBe("1");
});
