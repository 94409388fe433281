/** Kills the browser, not the tab politely, while it saves: no chapter may come out of it torn or empty. */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, readdir, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { chromium, type Page } from "playwright-core";
import { createServer, type ViteDevServer } from "vite";
import { afterAll, beforeAll, expect, test } from "vitest";
import { findChromium } from "../scripts/workshop.mjs";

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

async function openBrowser(): Promise<Page> {
  const executable = findChromium();
  if (!executable) throw new Error("no Chromium found: name one in QUILLERY_CHROMIUM");
  const portFile = join(profile, "DevToolsActivePort");
  await rm(portFile, { force: true });
  const options = ["--headless=new", "--no-sandbox", "--no-first-run", "--disable-background-networking"];
  // A process group of its own, so that one signal ends all of the browser's processes at once.
  running = spawn(executable, [...options, "--remote-debugging-port=0", `--user-data-dir=${profile}`, "about:blank"], {
    detached: true,
    stdio: "ignore",
  });
  let port = "";
  for (let attempt = 0; port === "" && attempt < 200; attempt++) {
    await wait(100);
    port = (await readFile(portFile, "utf8").catch(() => "")).split("\n", 1)[0] ?? "";
  }
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  const page = await (browser.contexts()[0] ?? (await browser.newContext())).newPage();
  await page.goto(new URL("/blank", server.resolvedUrls?.local[0]).href);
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
    const draft = (name, path) => (name + path + "。").repeat(5000);
    ${body}
  })()`);
}

test.each([1, 15, 30])(
  "killed after %i of 50 saves, every chapter holds its old or its new text, whole",
  async (saves) => {
    const [before, after] = [`旧稿${saves}`, `新稿${saves}`];
    const page = await openBrowser();
    await inPage(page, `await Promise.all(paths.map((path) => store.writeFile(path, draft("${before}", path))));`);
    const saved: string[] = [];
    const reached = new Promise<void>((resolve) => {
      page.on("console", (message) => {
        saved.push(message.text());
        if (saved.length === saves) resolve();
      });
    });
    await inPage(
      page,
      `for (const path of paths) store.writeFile(path, draft("${after}", path)).then(() => console.log(path));`,
    );
    await reached;
    await killBrowser();

    const found = await inPage<Record<string, string>>(
      await openBrowser(),
      `const texts = await store.readTextMany(paths);
     const nameOf = (path, text) => ["${before}", "${after}"].find((name) => text === draft(name, path)) ?? "torn";
     return Object.fromEntries(paths.map((path, index) => [path, nameOf(path, texts[index])]));`,
    );
    await killBrowser();
    expect(Object.values(found)).toHaveLength(FILES);
    expect(Object.values(found)).not.toContain("torn");
    expect(saved.length).toBeLessThan(FILES);
    for (const path of saved) expect(found[path], `${path} was reported as saved`).toBe(after);
  },
);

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
