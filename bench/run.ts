/** Builds the bench page and the program into a temporary folder, measures in a real browser and prints the table. */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { build, type InlineConfig, preview } from "vite";
import { panelText } from "../build/panel-text.ts";
import { FIRST_PAINT, measureFirstPaint } from "./first-paint.ts";
import type { BenchPage, ListedRow, MeasureRequest, RowFacts } from "./page.ts";
import { tableHead, tableRow } from "./table.ts";
import { openVisitor } from "./visits.ts";

/**
 * Exists in the browser only. Functions given to `page.evaluate` run there and can't see this
 * module's variables, so what they need is handed over as an argument.
 */
declare const bench: BenchPage;

const CHAPTERS = 2000;

/** Alone in its process, a page gets finer clocks and may ask for its memory. */
const ISOLATED = { "Cross-Origin-Opener-Policy": "same-origin", "Cross-Origin-Embedder-Policy": "require-corp" };

export interface BenchOptions {
  root: string;
  executablePath: string;
  /** Beginnings of row names; without any, all rows are measured. */
  wanted: readonly string[];
}

/** True when every row holds. */
export async function runBench({ root, executablePath, wanted }: BenchOptions): Promise<boolean> {
  const folder = await mkdtemp(join(tmpdir(), "quillery-bench-"));
  const servers: { close(): Promise<void> }[] = [];
  // Builds into a subfolder of its own and serves the result. Port 0 lets the system pick a free
  // one, so the address is known only after the start. The host must be `localhost`, because a
  // visit puts the device's name before it, as in `book-2000.localhost`.
  const serve = async (config: InlineConfig, name: string, headers = {}): Promise<string> => {
    const outDir = join(folder, name);
    await build({ ...config, logLevel: "warn", build: { ...config.build, outDir, emptyOutDir: true } });
    const options = { host: "localhost", port: 0, headers };
    const server = await preview({ ...config, logLevel: "warn", build: { outDir }, preview: options });
    // Noted at once, so that the `finally` below closes it whatever happens later.
    servers.push(server);
    return server.resolvedUrls?.local[0] ?? "";
  };
  const { visit, close } = await openVisitor(executablePath, join(folder, "profile"));

  try {
    const pageConfig: InlineConfig = { root: join(root, "bench"), configFile: false, plugins: [panelText()] };
    const benchBuild = { ...pageConfig, build: { target: "es2022", minify: false } };
    const benchAddress = await serve(benchBuild, "bench", ISOLATED);
    const onBenchPage = <Result>(task: (page: Page) => Promise<Result>, device?: string) => {
      const open = async (page: Page, address: string) => {
        await page.goto(address);
        return task(page);
      };
      return visit(benchAddress, open, device);
    };
    const rows = [...(await onBenchPage((page) => page.evaluate(() => bench.listRows()))), FIRST_PAINT];
    // `diff` picks `diff-chapter` and `diff-outline`. A row needs to match one of the beginnings,
    // not all.
    const chosen = rows.filter(({ id }) => wanted.length === 0 || wanted.some((start) => id.startsWith(start)));
    if (chosen.length === 0) {
      console.error(`No such row. There are: ${rows.map(({ id }) => id).join(", ")}`);
      return false;
    }

    const measure = ({ file, id, sharesBook }: ListedRow, chapters: number, withNotes: boolean) => {
      const request: MeasureRequest = { file, id, chapters, withNotes };
      // Rows that share a book go to the same device for each size, `book-2000` or `book-1000`,
      // and find there what an earlier row stored. The others name no device and get a new one,
      // which is cleared after the visit.
      const device = sharesBook && `book-${chapters}`;
      return onBenchPage((page) => page.evaluate((asked) => bench.measure(asked), request), device);
    };
    let program: Promise<string> | undefined;
    const result = async (row: RowFacts | ListedRow) => {
      if (!("file" in row)) {
        // The program is built when a row first needs it, and not at all if none does. The promise
        // is kept, so a second measurement doesn't build again.
        program ??= serve({ root }, "program");
        return tableRow(row, await measureFirstPaint(await program, visit));
      }
      const full = await measure(row, CHAPTERS, true);
      // Only rows that limit their growth are measured with 1000 chapters as well. For the others
      // `half` is undefined and their cells stay blank.
      const half = row.growth && (await measure(row, CHAPTERS / 2, false));
      return tableRow(row, full, half);
    };

    let allHold = true;
    console.log(tableHead());
    for (const row of chosen) {
      // Another program may have had the processor: only what misses twice counts.
      const first = await result(row);
      // A second measurement replaces the first entirely, and it alone is printed.
      const { text, holds } = first.holds ? first : await result(row);
      console.log(text);
      // Once false, it stays false, but the loop goes on: every chosen row is measured and
      // printed.
      allHold &&= holds;
    }
    return allHold;
  } finally {
    // The browser keeps its profile in the folder and the servers read from it, so both are closed
    // before it is deleted.
    await close();
    for (const server of servers) await server.close();
    await rm(folder, { recursive: true, force: true });
  }
}
