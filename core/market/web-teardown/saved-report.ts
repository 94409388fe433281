/**
 * What a teardown leaves among the shared materials: the report, and a sheet on who learns which secret when. Both hold
 * text from the web. None of their lines may decide what the material is used for, or the file would speak in the chapter
 * requests of every book.
 */

import { maskMaterialHeaders } from "../../../src/platform/book/materials.ts";
import { replaceForbiddenCharacters } from "../../text/file-name-characters.ts";
import { splitLines } from "../../text/lines.ts";
import { joinLines } from "../../text/one-line.ts";
import { cutToLength } from "../../text/word-count.ts";
import { type HotListEntry, hotListFieldTexts } from "../hot-list/hot-list-reply.ts";
import type { DualTimelineRow } from "./dual-timeline.ts";
import { extractTeardownGenre, mainGenre, NOT_MENTIONED, TEARDOWN_SECTIONS } from "./report-sections.ts";

export const TEARDOWN_REPORT_NAME_RE = /^拆书·《(.+)》\.md$/s;

const TITLE_LINE_RE = /^#\s*拆书灵感\s*[：:]\s*《([^》]*)》/;
const GENRE_FIELD = "题材：";
const OVERVIEW_FIELD = "榜单速览：";
const DATE_LINE_RE = /^>\s*(\d{4}-\d{2}-\d{2})/;

const FILE_TITLE_MAX_LENGTH = 40;

export function teardownReportFileName(title: string): string {
  return `拆书·《${fileTitle(title)}》.md`;
}

export function timeDiffFileName(title: string): string {
  return `时间差·《${fileTitle(title)}》.md`;
}

function fileTitle(title: string): string {
  const allowed = replaceForbiddenCharacters(title, "").trim();
  return cutToLength(allowed, FILE_TITLE_MAX_LENGTH).trim() || "未命名";
}

/** `overview` is that of the list which the book stands on. */
export function renderTeardownMaterial(entry: HotListEntry, report: string, overview: string, date: string): string {
  const fields = hotListFieldTexts(entry).join(" · ");
  const line = splitLines(overview).filter(Boolean).join(" ");
  return [
    "分类：拆书灵感",
    "",
    `# 拆书灵感：《${joinLines(entry.title)}》`,
    "",
    `> ${date} · 扫榜拆书（公开资料整理，可能过时或有错漏，借鉴思路不抄桥段）`,
    ...(fields ? [`> ${fields}`] : []),
    ...(line ? [`> ${OVERVIEW_FIELD}${line}`] : []),
    "",
    maskMaterialHeaders(report),
    "",
  ].join("\n");
}

export function renderTimelineMaterial(title: string, rows: readonly DualTimelineRow[]): string {
  const name = joinLines(title);
  return [
    `# 时间差：《${name}》`,
    "",
    `> 来源：拆书报告《${name}》。用途：对照「实际发生 / 读者知道 / 角色知道」三条时间轴，学别人怎么用信息差制造悬念；只借结构，不借桥段。`,
    "",
    `## ${TEARDOWN_SECTIONS.timeline}`,
    "",
    ...rows.flatMap(({ secret, actual, reader, character, effect }) => [
      `### 秘密：${secret}`,
      `- 实际发生：${actual || NOT_MENTIONED}`,
      `- 读者知道：${reader || NOT_MENTIONED}`,
      `- 角色知道：${character || NOT_MENTIONED}`,
      `- 效果：${effect || NOT_MENTIONED}`,
      "",
    ]),
  ].join("\n");
}

/** The title in the heading: a file name lacks the characters that a device refuses. */
export function savedReportTitle(fileName: string, text: string): string {
  const written = firstGroup(text, TITLE_LINE_RE)?.trim();
  return written || (TEARDOWN_REPORT_NAME_RE.exec(fileName)?.[1]?.trim() ?? "");
}

/** YYYY-MM-DD; "" for a report that doesn't say when it was made. */
export function savedReportDate(text: string): string {
  return firstGroup(text, DATE_LINE_RE) ?? "";
}

/**
 * The book's main genre: what the list said of it, which stands in the quote below the heading, or else what the report
 * says. The overview of the list stands there, too, and speaks of other books.
 */
export function savedReportGenre(text: string): string {
  const lines = splitLines(text);
  const ofBook = lines.filter((line) => line.startsWith(">") && !line.includes(OVERVIEW_FIELD));
  const fields = ofBook.flatMap((line) => line.slice(1).trim().split(" · "));
  const listed = fields.find((field) => field.startsWith(GENRE_FIELD))?.slice(GENRE_FIELD.length) ?? "";
  return mainGenre(listed) || extractTeardownGenre(lines.filter((line) => !line.startsWith(">")).join("\n"));
}

function firstGroup(text: string, pattern: RegExp): string | undefined {
  for (const line of splitLines(text)) {
    const match = pattern.exec(line);
    if (match) return match[1];
  }
  return undefined;
}
