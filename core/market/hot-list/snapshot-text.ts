/**
 * A scanned list as it is kept among the shared materials: written once, read again whenever lists are compared. It has
 * no trigger words, so none of it reaches a request for a chapter.
 */

import { maskMaterialHeaders } from "../../../src/platform/book/materials.ts";
import { splitLines } from "../../text/lines.ts";
import { findHeadingLine, HOT_LIST_SECTIONS, mainGenre } from "../web-teardown/report-sections.ts";
import { type HotListEntry, hotListFieldTexts } from "./hot-list-reply.ts";
import { type HotListScope, snapshotScopeLine } from "./scan-scope.ts";

/** One stored list. */
export interface SnapshotDoc {
  /** YYYY-MM-DD. */
  date: string;
  /** The first of a day is 1. */
  seq: number;
  text: string;
}

export interface SnapshotBook {
  title: string;
  genre?: string;
}

const GENRE_MAX_LENGTH = 24;

export function snapshotFileName(date: string, seq = 1): string {
  return `榜单快照·${date}${seq > 1 ? `-${seq}` : ""}.md`;
}

export function parseSnapshotFileName(name: string): Pick<SnapshotDoc, "date" | "seq"> | undefined {
  const [, date, seq = 1] = /^榜单快照·(\d{4}-\d{2}-\d{2})(?:-(\d+))?\.md$/.exec(name) ?? [];
  return date === undefined ? undefined : { date, seq: Number(seq) };
}

export function renderSnapshotMaterial(
  date: string,
  overview: string,
  entries: readonly HotListEntry[],
  scope: HotListScope,
): string {
  return [
    "分类：榜单快照",
    "",
    `# 榜单快照：${date}`,
    "",
    "> 扫榜拆书自动存档（公开资料整理，可能过时或有错漏）；无触发词头，永不进生成链路，供复扫对比趋势。",
    "",
    snapshotScopeLine(scope),
    "",
    ...(overview ? [`## ${HOT_LIST_SECTIONS.overview}`, maskMaterialHeaders(overview), ""] : []),
    `## ${HOT_LIST_SECTIONS.books}`,
    "",
    ...entries.map((entry) => [`- 《${entry.title}》`, ...hotListFieldTexts(entry)].join("｜")),
    "",
  ].join("\n");
}

/** Each title once, with the main genre of its first line. Older lists have no heading: then every line counts. */
export function parseSnapshotBooks(text: string): SnapshotBook[] {
  const lines = splitLines(text);
  const books = new Map<string, SnapshotBook>();
  for (const line of lines.slice(findHeadingLine(lines, HOT_LIST_SECTIONS.books) + 1)) {
    const [, name = "", rest = ""] = /^[-*·]\s*《([^》]{1,60})》(.*)$/s.exec(line.trim()) ?? [];
    const title = name.trim();
    if (!title || books.has(title)) continue;
    const genre = mainGenre(/题材[：:]([^｜|]*)/.exec(rest)?.[1] ?? "").slice(0, GENRE_MAX_LENGTH);
    books.set(title, { title, ...(genre && { genre }) });
  }
  return [...books.values()];
}
