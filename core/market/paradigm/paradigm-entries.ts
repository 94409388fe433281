/** The entries of the pattern library: ideas that worked in successful books, one line each, in a file per category. */

import { splitLines } from "../../text/lines.ts";
import { mentionedText } from "../web-teardown/report-sections.ts";

/** In the order in which they are listed everywhere. */
export const PARADIGM_CATEGORIES = [
  { id: "persona", title: "人设" },
  { id: "plot", title: "剧情结构" },
  { id: "payoff", title: "爽点与兑现" },
  { id: "pacing", title: "节奏" },
  { id: "mechanism", title: "机制" },
  { id: "avoid", title: "雷区" },
] as const;

export type ParadigmCategory = (typeof PARADIGM_CATEGORIES)[number]["id"];

export interface ParadigmEntry {
  category: ParadigmCategory;
  /** "" for an idea that fits any genre. */
  genre: string;
  text: string;
  /** The books that it was found in, in the order of their teardown. */
  books: string[];
  /** Found in more than one. */
  crossBook: boolean;
}

const ANY_GENRE = "通用";
const TAG_RE = /^〔(?:跨书×[0-9]+|单书)〕/;
const SOURCE_LABEL = "｜来源：";

/** What a file begins with: its title, and how many entries follow. */
export function paradigmFileHeader(category: ParadigmCategory, count: number, date: string): string {
  return `${paradigmHead(category, count, date)} · 由拆书报告自动累积，可手改可删\n`;
}

export function emptyParadigmFile(category: ParadigmCategory, date: string): string {
  return `${paradigmHead(category, 0, date)}\n`;
}

function paradigmHead(category: ParadigmCategory, count: number, date: string): string {
  const { title } = PARADIGM_CATEGORIES.find(({ id }) => id === category) ?? PARADIGM_CATEGORIES[0];
  return `# 范式库 · ${title}（拆书沉淀，只借机制与结构；不会注入正文）\n> 最后更新：${date} · 条目 ${count} 条`;
}

export function formatParadigmEntry({ genre, text, books, crossBook }: Omit<ParadigmEntry, "category">): string {
  const tag = crossBook ? `跨书×${books.length}` : "单书";
  const source = books.length ? SOURCE_LABEL + books.map((book) => `《${book}》`).join("") : "";
  return `- 〔${tag}〕${genre || ANY_GENRE}｜${text}${source}`;
}

/** Lines of any other form are the author's notes. */
export function parseParadigmEntries(text: string, category: ParadigmCategory): ParadigmEntry[] {
  return splitLines(text).flatMap((line) => {
    const entry = readEntry(line);
    // Older versions took the reports at their word where they knew nothing.
    return entry && mentionedText(entry.text) ? { category, ...entry } : [];
  });
}

/** Neither an entry nor one of the lines that `paradigmFileHeader` writes. */
export function isParadigmNote(line: string): boolean {
  return !readEntry(line) && !/^(?:# 范式库 · |> 最后更新：)/.test(line);
}

function readEntry(rawLine: string): Omit<ParadigmEntry, "category"> | undefined {
  const line = rawLine.trim();
  const item = line.startsWith("-") ? line.slice(1).trimStart() : "";
  const tag = TAG_RE.exec(item)?.[0];
  const content = item.slice(tag?.length);
  const bar = content.search(/[｜|]/);
  if (!tag || bar < 0) return undefined;
  const genre = content.slice(0, bar).trim();
  const [idea = "", source = ""] = splitOnce(content.slice(bar + 1), SOURCE_LABEL);
  const books = source
    .split("《")
    .slice(1)
    .flatMap((title) => title.split("》", 1)[0]?.trim() || []);
  if (!idea.trim()) return undefined;
  return {
    genre: genre === ANY_GENRE ? "" : genre,
    text: idea.trim(),
    books,
    // The number in the tag may be older than a change by hand.
    crossBook: books.length > 1,
  };
}

function splitOnce(text: string, separator: string): string[] {
  const at = text.indexOf(separator);
  return at < 0 ? [text] : [text.slice(0, at), text.slice(at + separator.length)];
}
