/**
 * Kills the browser, not the tab politely: no chapter may come out of it torn or empty, and nothing that the author has
 * typed may be missing.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, readdir, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { chromium, type Page } from "playwright-core";
import { createServer, type ViteDevServer } from "vite";
import { afterAll, beforeAll, expect, inject, test } from "vitest";
import { findChromium, NO_CHROMIUM } from "../scripts/workshop.mjs";
import { bookFiles } from "../testing/written-book.ts";
import { putBook } from "./book-kit.ts";
import { press, studioOf } from "./shelf-kit.ts";

const FILES = 50;

let server: ViteDevServer;
let profile: string;
let running: ChildProcess | undefined;

beforeAll(async () => {
  profile = await mkdtemp(join(tmpdir(), "quillery-killed-"));
  server = await createServer({
    configFile: false,
    appType: "custom",
    logLevel: "error",
    server: { port: 0, host: "localhost", hmr: false, watch: null },
    plugins: [
      {
        name: "blank-page",
        configureServer: ({ middlewares }) =>
          void middlewares.use("/blank", (_, reply) => void reply.end("<!doctype html>")),
      },
    ],
  });
  await server.listen();
});

afterAll(async () => {
  await killBrowser();
  await server.close();
  await rm(profile, { recursive: true, force: true, maxRetries: 5 });
});

async function openBrowser(address = new URL("/blank", server.resolvedUrls?.local[0]).href): Promise<Page> {
  const executable = findChromium();
  if (!executable) throw new Error(NO_CHROMIUM);
  const portFile = join(profile, "DevToolsActivePort");
  await rm(portFile, { force: true });
  const options = ["--headless=new", "--no-sandbox", "--no-first-run", "--disable-background-networking"];
  // A process group of its own, so that one signal ends all of the browser's processes at once.
  running = spawn(executable, [...options, "--remote-debugging-port=0", `--user-data-dir=${profile}`, "about:blank"], {
    detached: true,
    stdio: "ignore",
  });
  let port = "";
  for (let attempt = 0; port === "" && attempt < 500; attempt++) {
    await wait(100);
    port = (await readFile(portFile, "utf8").catch(() => "")).split("\n", 1)[0] ?? "";
  }
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  const page = await (browser.contexts()[0] ?? (await browser.newContext())).newPage();
  await page.goto(address);
  return page;
}

async function killBrowser(): Promise<void> {
  const victim = running;
  running = undefined;
  if (!victim?.pid || victim.exitCode !== null) return;
  const ended = once(victim, "exit");
  process.kill(-victim.pid, "SIGKILL");
  await ended;
}

/** The page loads the store as the application does; the test runner must not rewrite this import. */
function inPage<Result>(page: Page, body: string): Promise<Result> {
  return page.evaluate(`(async () => {
    const { WebFileStore } = await import("/src/platform/web/web-file-store.ts");
    const { WebSecretStore } = await import("/src/platform/web/web-secret-store.ts");
    const store = new WebFileStore();
    const paths = Array.from({ length: ${FILES} }, (_, index) => "书/chapters/" + index + ".md");
    const draft = (path, number) => (number + path + "。").repeat(5000);
    ${body}
  })()`);
}

test.each([1, 20, 90])("killed at save %i, every chapter holds one of its drafts, whole", async (saves) => {
  const page = await openBrowser();
  const saved = new Map<string, number>();
  let count = 0;
  const reached = new Promise<void>((resolve) => {
    page.on("console", (message) => {
      const [path = "", number] = message.text().split(" ");
      saved.set(path, Number(number));
      if (++count === saves) resolve();
    });
  });
  // It never ends by itself: however slow this machine is, the browser dies in the middle of a save.
  await inPage(
    page,
    `const save = (path, number) => store.writeFile(path, draft(path, number)).then(() => console.log(path, number));
     const saveAll = (number) => Promise.all(paths.map((path) => save(path, number))).then(() => saveAll(number + 1));
     await store.delete("");
     saveAll(1);`,
  );
  await reached;
  await killBrowser();

  const found = await inPage<(number | "torn" | undefined)[]>(
    await openBrowser(),
    `return (await store.readTextMany(paths)).map((text, at) => {
       const number = text && Number.parseInt(text);
       return text === undefined || text === draft(paths[at], number) ? number : "torn";
     });`,
  );
  await killBrowser();
  expect(found).toHaveLength(FILES);
  for (const [at, number] of found.entries()) {
    const path = `书/chapters/${at}.md`;
    expect(number, path).not.toBe("torn");
    expect(number ?? 0, `${path} as it was reported saved`).toBeGreaterThanOrEqual(saved.get(path) ?? 0);
  }
});

test("an API key outlives the browser, and none of its files holds it readable", async () => {
  const [name, key] = ["novel.apiKey.deepseek", "sk-0123456789abcdef"];
  await inPage(
    await openBrowser(),
    `await store.writeFile("a.md", "marker-of-a-file"); await new WebSecretStore().set("${name}", "${key}");`,
  );
  await killBrowser();
  const files = await readdir(join(profile, "Default", "IndexedDB"), { recursive: true, withFileTypes: true });
  const contents = await Promise.all(
    files.filter((file) => file.isFile()).map((file) => readFile(join(file.parentPath, file.name), "latin1")),
  );
  expect(contents.some((content) => content.includes("marker-of-a-file"))).toBe(true);
  expect(contents.some((content) => content.includes(key))).toBe(false);
  expect(await inPage(await openBrowser(), `return new WebSecretStore().get("${name}");`)).toBe(key);
  await killBrowser();
});

/** By then the browser has brought the page storage to the disk, and won't do so again within the minute. */
const PAGE_STORAGE_SAVED_MS = 11_000;
/** What the author may lose. */
const LAST_WORDS_MS = 3000;

test("what the author typed last outlives the browser, and what he saved is no draft any more", async () => {
  const address = inject("appUrl");
  let page = await openBrowser(address);
  await page.evaluate(() => localStorage.setItem("novel.overviewGuide.v1", "1"));
  await putBook(page, bookFiles());
  await press(page, /^雨夜$/);
  await press(studioOf(page), /^书架/);
  await press(studioOf(page), /第3章/);
  await press(studioOf(page), /^编辑$/);
  const paper = () => studioOf(page).locator(".chapter-paper");
  await paper().fill("他走了一里。");
  await wait(PAGE_STORAGE_SAVED_MS);
  await paper().fill("他走了两里。");
  await wait(LAST_WORDS_MS);
  await killBrowser();

  page = await openBrowser(address);
  await expect.poll(() => paper().inputValue()).toBe("他走了两里。");
  await wait(PAGE_STORAGE_SAVED_MS);
  await press(studioOf(page), /^保存$/);
  await studioOf(page).getByText("已保存", { exact: true }).waitFor();
  await wait(LAST_WORDS_MS);
  await killBrowser();

  page = await openBrowser(address);
  await studioOf(page).locator(".reader").getByText("他走了两里。").waitFor();
  expect(await paper().count()).toBe(0);
  await killBrowser();
});
