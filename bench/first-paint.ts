/** How soon a new visitor sees the shelf on a slow processor, and how much program text has to arrive for that. */
import { gzipSync } from "node:zlib";
import type { Page, Response } from "playwright-core";
import type { RowFacts } from "./page.ts";
import type { Measure } from "./row.ts";
import type { Visit } from "./visits.ts";

const SLOWDOWN = 4;
const VISITS = 5;
const MOST_PROGRAM_KB = 150;

export const FIRST_PAINT: RowFacts = {
  id: "first-paint",
  title: `first paint of the shelf, nothing cached, processor slowed ${SLOWDOWN} times`,
  bound: 1200,
};

export async function measureFirstPaint(address: string, visit: Visit): Promise<Measure> {
  const starts: Start[] = [];
  for (let count = 0; count < VISITS; count++) starts.push(await visit(address, seeShelf));
  starts.sort((a, b) => a.ms - b.ms);
  const { ms, bytes } = starts[Math.floor(VISITS / 2)] as Start;
  const kilobytes = bytes / 1024;
  const early = [...new Set(starts.flatMap(({ screens }) => screens))];
  return {
    ms,
    rivals: [],
    findings: [
      { text: `${kilobytes.toFixed(0)} KB of program text, compressed`, holds: kilobytes < MOST_PROGRAM_KB },
      { text: `other screens loaded before it: ${early.join(", ") || "none"}`, holds: early.length === 0 },
    ],
  };
}

interface Start {
  ms: number;
  bytes: number;
  /** Scripts of the studio, the panels and the pages that had arrived by then. */
  screens: string[];
}

const SCREEN_SCRIPT_RE = /\/([\w-]*(?:panel|page|studio)[\w-]*)-[^/]*\.js$/;

/** How the page begins to tell of it. */
const SHELF_SHOWN = "shelf shown after";

async function seeShelf(page: Page, origin: string): Promise<Start> {
  const session = await page.context().newCDPSession(page);
  await session.send("Emulation.setCPUThrottlingRate", { rate: SLOWDOWN });
  await page.addInitScript((label) => {
    const look = () => {
      const boot = document.getElementById("boot");
      const isUncovered = !boot || boot.classList.contains("is-out");
      // The frame at hand is still to be drawn.
      if (isUncovered && document.querySelector(".home")) setTimeout(() => console.debug(label, performance.now()));
      else requestAnimationFrame(look);
    };
    look();
  }, SHELF_SHOWN);
  const arrived: Response[] = [];
  page.on("response", (response) => void arrived.push(response));
  // The page tells by itself: whoever keeps asking it takes a good part of its processor.
  const told = page.waitForEvent("console", (message) => message.text().startsWith(SHELF_SHOWN));
  await page.goto(origin, { waitUntil: "commit" });
  const ms = Number((await told).text().slice(SHELF_SHOWN.length));
  const texts = arrived.filter((response) =>
    ["document", "script", "stylesheet"].includes(response.request().resourceType()),
  );
  const sizes = await Promise.all(texts.map(async (response) => gzipSync(await response.body()).length));
  const screens = texts.flatMap((response) => SCREEN_SCRIPT_RE.exec(response.url())?.[1] ?? []);
  return { ms, bytes: sizes.reduce((sum, size) => sum + size, 0), screens };
}
