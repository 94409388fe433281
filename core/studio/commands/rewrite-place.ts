/**
 * The passage of a chapter that the author wants rewritten, found again in the chapter's file. The page names it by its
 * place in the text that it shows; whatever was saved since may have moved it.
 */

import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { CHAPTERS_DIR } from "../../../src/platform/project-layout.ts";
import { baseName, joinPath } from "../../../src/platform/store-paths.ts";
import { withProject } from "../../ai/command-kit.ts";
import { findOutlineChapter, findOwnFile } from "../../chapters/chapter-reference.ts";
import type { RewriteSelection } from "../../checks/rewrite/rewrite-selection.ts";
import { readChapterIdMarker } from "../../project/outline/chapter-id.ts";
import { isPosition, isPositiveInteger } from "../message-checks.ts";

const SELECTION_MIN_CHARS = 2;
const SENTENCE_MIN_CHARS = 12;
const SELECTION_MAX_CHARS = 1200;
/** A passage that would grow beyond this is taken as it was marked. */
const SENTENCE_MAX_CHARS = 200;

export const REWRITE_REASON_MESSAGES = {
  "bad-index": "章号不对，请重新打开这一章。",
  "no-chapter": "找不到这一章的文件。",
  "bad-range": "选区范围不对，请重新划选。",
  stale: "选区已过期（正文刚被改过），请重新划选。",
  "too-short": "选中太短：至少 2 个字。",
  "short-sentence": "这一句太短：至少 12 个字才能单独改写。",
  "too-long": "选中太长：一次最多改 1200 字；长段落请用整章「AI 修改」。",
  crlf: "这一章是 Windows 换行，局部改写会算错位置；请先用整章「AI 修改」。",
} as const;

type RewriteReason = keyof typeof REWRITE_REASON_MESSAGES;
export type RewritePlace = { ok: true; selection: RewriteSelection } | { ok: false; reason: RewriteReason };

const refused = (reason: RewriteReason): RewritePlace => ({ ok: false, reason });

/** Undefined when no book is open; the author has been told. */
export function validateRewriteSelection(
  ctx: ProjectContext,
  { index, start, end, text }: { index: number; start: number; end: number; text: string },
): Promise<RewritePlace | undefined> {
  return inChapter(ctx, index, (body) => {
    if (!isPosition(start) || !isPosition(end) || start >= end || end > body.length) return "bad-range";
    if (body.slice(start, end) !== text) return "stale";
    return { start, end, least: SELECTION_MIN_CHARS, tooShort: "too-short" };
  });
}

/** The same for a place that a check has marked: the sentence around it. */
export function validateRewriteIssue(
  ctx: ProjectContext,
  place: { index: number; line: number; character: number; length: number; quote: string },
): Promise<RewritePlace | undefined> {
  const { index, line, character, length, quote } = place;
  return inChapter(ctx, index, (body) => {
    const start = offsetOfLineColumn(body, line, character);
    if (!isPositiveInteger(length) || start < 0 || start + length > body.length) return "bad-range";
    // A finding quotes a long passage by its beginning, and an indented line without its blanks.
    if (
      !body
        .slice(start, start + length)
        .trim()
        .startsWith(quote.trim())
    )
      return "stale";
    return { ...expandToSentence(body, start, start + length), least: SENTENCE_MIN_CHARS, tooShort: "short-sentence" };
  });
}

interface FoundRange {
  start: number;
  end: number;
  /** Fewer characters are not worth a request. */
  least: number;
  tooShort: RewriteReason;
}

function inChapter(
  ctx: ProjectContext,
  index: number,
  find: (body: string) => FoundRange | RewriteReason,
): Promise<RewritePlace | undefined> {
  if (!isPositiveInteger(index)) return Promise.resolve(refused("bad-index"));
  return withProject(ctx, async (project) => {
    // The reader shows the chapter of this number, whatever its file is called.
    const chapter = findOutlineChapter(project, { index });
    const file = chapter && (await findOwnFile(project, chapter, { fresh: true }));
    if (!file) return refused("no-chapter");
    const raw = await project.fs.readFile(file.path);
    const body = readChapterIdMarker(raw)?.body ?? raw;
    if (body.includes("\r")) return refused("crlf");
    const found = find(body);
    if (typeof found === "string") return refused(found);
    const text = body.slice(found.start, found.end);
    if (text.trim().length < found.least) return refused(found.tooShort);
    if (text.trim().length > SELECTION_MAX_CHARS) return refused("too-long");
    const before = raw.length - body.length;
    const path = joinPath(CHAPTERS_DIR, baseName(file.path));
    return { ok: true, selection: { file: path, text, start: found.start + before, end: found.end + before } };
  });
}

/** −1 for what is no place of the text; a character behind the line's end counts as its end. */
export function offsetOfLineColumn(text: string, line: number, character: number): number {
  if (!isPosition(line) || !isPosition(character)) return -1;
  let start = 0;
  for (let at = 0; at < line; at++) {
    start = text.indexOf("\n", start) + 1;
    if (start === 0) return -1;
  }
  const end = text.indexOf("\n", start);
  return Math.min(start + character, end < 0 ? text.length : end);
}

const isSentenceEnd = (character: string | undefined) => character !== undefined && "。！？…\n".includes(character);
const isClosingMark = (character: string | undefined) => character !== undefined && '」』”）)"'.includes(character);

/** Unlike the sentences of the checks, these are for the eye: speech marks behind the end belong to them. */
export function expandToSentence(text: string, start: number, end: number): { start: number; end: number } {
  let from = start;
  while (from > 0 && !isSentenceEnd(text[from - 1])) from--;
  let to = end;
  if (!isSentenceEnd(text[to - 1])) {
    while (to < text.length && !isSentenceEnd(text[to])) to++;
    if (to < text.length && text[to] !== "\n") to++;
  }
  while (isClosingMark(text[to])) to++;
  const length = text.slice(from, to).trim().length;
  return to - from > SENTENCE_MAX_CHARS || length < SENTENCE_MIN_CHARS ? { start, end } : { start: from, end: to };
}
