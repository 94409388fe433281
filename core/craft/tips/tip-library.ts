/**
 * The built-in craft tips, one Markdown text each under texts/.
 *
 * texts/<id>.md, UTF-8, named after the tip's id ("alive-text.md"). Four kinds of lines:
 *
 *     ## 降AI味：活人质感
 *     标签：审校
 *     触发词：铺垫、蓄势          (left out where the tip has none)
 *     题材：玄幻仙侠              (left out where it serves every book)
 *
 *     正文……
 *
 * No line of the advice may begin with "## " or with one of the three labels. Several tips share a section of 2,000
 * characters, so each keeps to its length in the table of tip-library.test.ts.
 */
import { type CraftTip, parseCraftTip } from "./tip-source.ts";

const TEXTS = import.meta.glob<string>("./texts/*.md", { query: "?raw", import: "default", eager: true });

let library: readonly CraftTip[] | undefined;

/** In the order of their file names, which decides between tips of equal weight. */
export function loadCraftTips(): readonly CraftTip[] {
  library ??= Object.keys(TEXTS)
    .sort()
    .flatMap((path) => parseCraftTip(path.slice("./texts/".length, -".md".length), TEXTS[path] ?? "") ?? []);
  return library;
}
