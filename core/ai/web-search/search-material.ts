/** What web searches found, as material for a prompt: the best hits first, each page once, within a fixed room. */
import { collapseBlanks } from "../../text/one-line.ts";
import { truncateWithEllipsis } from "../../text/word-count.ts";

export interface SearchHit {
  title: string;
  url: string;
  snippet?: string;
  summary?: string;
  content?: string;
  siteName?: string;
  date?: string;
  rerankScore?: number;
  authority?: number;
}

const MAX_BLOCKS = 14;
const MAX_BLOCK_TEXT = 1200;
const MAX_MATERIAL = 16_000;

export function renderSearchMaterial(hits: readonly SearchHit[]): string {
  const ranked = [...hits].sort(
    (a, b) => (b.rerankScore ?? 0) - (a.rerankScore ?? 0) || (b.authority ?? 0) - (a.authority ?? 0),
  );
  const seen = new Set([""]);
  const blocks: string[] = [];
  let length = 0;
  for (const hit of ranked) {
    const key = pageKey(hit.url);
    if (seen.has(key)) continue;
    seen.add(key);
    const block = renderHit(hit);
    if (!block) continue;
    if (blocks.length === MAX_BLOCKS || length + block.length > MAX_MATERIAL) break;
    blocks.push(block);
    length += block.length + 2;
  }
  return blocks.join("\n\n");
}

/** The same page has the same key, however a search engine writes its address. */
function pageKey(url: string): string {
  const address = (url.trim().split("#")[0] ?? "").replace(/\/+$/, "");
  return address.replace(/^https?:\/\/[^/?]*/i, (origin) => origin.toLowerCase());
}

function renderHit(hit: SearchHit): string {
  const text = [hit.summary, hit.snippet, hit.content].map((part) => collapseBlanks(part ?? "")).find(Boolean);
  if (!text) return "";
  // A line break in a title would open a section of its own in the prompt.
  const site = collapseBlanks(hit.siteName ?? "");
  const date = collapseBlanks(hit.date ?? "").slice(0, 10);
  const meta = [site && `站点：${site}`, date && `日期：${date}`].filter(Boolean).join("\u3000");
  const lines = [`### ${collapseBlanks(hit.title)}`, meta && `（${meta}）`, `链接：${collapseBlanks(hit.url)}`];
  return [...lines.filter(Boolean), truncateWithEllipsis(text, MAX_BLOCK_TEXT)].join("\n");
}
