/*
 * Loads real panel assets and looks for each page's own classes, picked by prefix, in its script
 * text.
 */
import { expect, test } from "vitest";
import { loadPanelAssets } from "./panel-assets.ts";
import type { PanelId } from "./panel-ids.ts";
import { buildPanelSrcdoc } from "./panel-page.ts";

/** What the page's own classes begin with. */
const PAGES: [PanelId, RegExp][] = [
  ["settings", /^(set|api|profile)-/],
  ["diff", /^d-/],
  ["candidates", /^c-/],
  ["paradigm", /^p-/],
  ["rankscan", /^r-/],
  ["studio", /^(nav|og|modal|rp)-/],
];

test.each(PAGES)("%s bears every class that its stylesheets dress", async (id, own) => {
  const assets = await loadPanelAssets(id);
  const dressed = assets.cssTexts.flatMap((css) => [...css.matchAll(/\.([a-z][\w-]*)/g)].map(([, name = ""]) => name));
  const names = new Set(dressed.filter((name) => own.test(name)));
  // An empty set of names would let the next check pass without testing anything.
  expect(names.size).toBeGreaterThan(5);
  // The name must not go on with a letter or hyphen, so "d-row-head" doesn't vouch for "d-row".
  expect([...names].filter((name) => !new RegExp(`\\b${name}(?![\\w-])`).test(assets.jsText))).toEqual([]);
  expect(buildPanelSrcdoc(assets, "")).toContain(`<title>${assets.title}</title>`);
});
