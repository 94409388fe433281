/** How soon a new visitor sees the shelf on a slow processor, and how much program text has to arrive for that. */
import { gzipSync } from "node:zlib";
import type { Page, Response } from "playwright-core";
import type { RowFacts } from "./page.ts";
import type { Measure } from "./row.ts";

const SLOWDOWN = 4;
const VISITS = 5;
const MOST_PROGRAM_KB = 150;

export const FIRST_PAINT: RowFacts = {
  id: "first-paint",
  title: `first paint of the shelf, nothing cached, processor slowed ${SLOWDOWN} times`,
  bound: 1200,
};

declare global {
  var shelfShownAt: number | undefined;
}

/** `visit` opens an empty page on a device that has never seen the program. */
export async function measureFirstPaint(
  address: string,
  visit: <Result>(task: (page: Page) => Promise<Result>) => Promise<Result>,
): Promise<Measure> {
  const visits: Visit[] = [];
  for (let count = 0; count < VISITS; count++) visits.push(await visit((page) => seeShelf(page, address)));
  visits.sort((a, b) => a.ms - b.ms);
  const { ms, bytes } = visits[Math.floor(VISITS / 2)] as Visit;
  const kilobytes = bytes / 1024;
  const early = [...new Set(visits.flatMap(({ screens }) => screens))];
  return {
    ms,
    rivals: [],
    findings: [
      { text: `${kilobytes.toFixed(0)} KB of program text, compressed`, holds: kilobytes < MOST_PROGRAM_KB },
      { text: `other screens loaded before it: ${early.join(", ") || "none"}`, holds: early.length === 0 },
    ],
  };
}

interface Visit {
  ms: number;
  bytes: number;
  /** Scripts of the studio, the panels and the pages that had arrived by then. */
  screens: string[];
}

const SCREEN_SCRIPT_RE = /\/([\w-]*(?:panel|page|studio)[\w-]*)-[^/]*\.js$/;

async function seeShelf(page: Page, address: string): Promise<Visit> {
  const session = await page.context().newCDPSession(page);
  await session.send("Emulation.setCPUThrottlingRate", { rate: SLOWDOWN });
  await page.addInitScript(() => {
    const look = () => {
      const boot = document.getElementById("boot");
      const isUncovered = !boot || boot.classList.contains("is-out");
      if (isUncovered && document.querySelector(".home")) globalThis.shelfShownAt = performance.now();
      else requestAnimationFrame(look);
    };
    look();
  });
  const arrived: Response[] = [];
  page.on("response", (response) => void arrived.push(response));
  await page.goto(address);
  const shown = await page.waitForFunction(() => globalThis.shelfShownAt);
  const texts = arrived.filter((response) =>
    ["document", "script", "stylesheet"].includes(response.request().resourceType()),
  );
  const sizes = await Promise.all(texts.map(async (response) => gzipSync(await response.body()).length));
  const screens = texts.flatMap((response) => SCREEN_SCRIPT_RE.exec(response.url())?.[1] ?? []);
  return { ms: (await shown.jsonValue()) ?? 0, bytes: sizes.reduce((sum, size) => sum + size, 0), screens };
}
