/** A model that changes one chapter of a volume likes to say of the others that they stay as they are: they do. */
import { NUMERAL_PATTERN, parseChineseNumber } from "../../text/chinese-number.ts";
import { areOthersLeftAsIs, isLeftAsIs, withoutLeftNote } from "../../text/left-as-is.ts";
import { splitLines } from "../../text/lines.ts";
import { isKnownAgain } from "./chapter-identity.ts";
import { volumeKey } from "./outline-merge.ts";
import type { Outline, OutlineChapter, OutlineVolume } from "./outline-model.ts";

const REMARK_MAX_LENGTH = 60;
const REMOVAL = "删除|删去|删掉|移除|去掉|去除|已删";
const NUMBERS_ONLY_RE = /^[第章0-9两〇零一二三四五六七八九十百千\s~～—–至到、-]+$/;
const NUMBERS_RE = new RegExp(
  `(${NUMERAL_PATTERN})(?:\\s?章?\\s?[~～—–至到-]{1,2}\\s?第?\\s?(${NUMERAL_PATTERN}))?`,
  "g",
);
/** 第6章已删除, 已删去第3、4章, 第2~4章已按要求删除. 第6章删去了打斗 takes no chapter away. */
const REMOVED_RE = new RegExp(
  `^(?=.*(?:${REMOVAL}))(?=.*章)(?:${REMOVAL}|注[：:]|(?:按|按照|根据)?[你您]?的?要求|[第章节原整体将把：:0-9两〇零一二三四五六七八九十百千已经被均都了\\s~～—–至到、和与及-])+$`,
);

interface Omissions {
  /** The reply without the lines that stand for chapters. */
  text: string;
  omits: boolean;
  /** Numbers and titles of the chapters that the reply says are gone. */
  removed: (number | string)[];
}

/** 卷走向：（不变） What a volume's note leaves out stays as it is. */
const NOTE_RE = /^\s*(?:卷走向|节奏相位|原作进度|卷灵感)\s?[：:]/;

export function readOmissions(reply: string): Omissions {
  const lines = splitLines(reply).filter((line) => !(NOTE_RE.test(line) && isLeftAsIs(line.replace(NOTE_RE, ""))));
  const removedTitles: string[] = [];
  let omits = false;
  const written: string[] = [];
  for (const [at, line] of lines.entries()) {
    const below = lines.slice(at + 1).find((other) => other.trim()) ?? "";
    const title = removedTitle(line, below);
    if (title) removedTitles.push(title);
    const isOut = title !== undefined || isOmission(line) || GONE_RE.test(line) || isOmittedHeading(line, below);
    const heading = withoutHeadingRemark(line);
    omits ||= isOut || (heading !== line && !STATUS_RE.test(line));
    if (!isOut) written.push(heading);
  }
  const remarks = lines.filter(isOmission).join("\n");
  return { text: written.join("\n"), omits, removed: [...removedChapters(remarks), ...removedTitles] };
}

/** （已删除） alone */
const GONE_RE = new RegExp(`^\\s*[（(【[]?(?:本章|该章|此章)?(?:已|已经)?(?:按要求)?(?:${REMOVAL})[）)】\\]]?。?\\s*$`);

/** "### 第7章 老艄公（已删除）", "### ~~老艄公~~", or the remark stands below the heading. */
function removedTitle(line: string, below: string): string | undefined {
  const [, title = ""] = /^###+\s*(\S.*)$/s.exec(line) ?? [];
  const [, struck] = /^~~(.+)~~/.exec(title) ?? [];
  const [, noted = "", note = ""] = /^([^（(]*)([（(][^（()）]*[）)])\s*$/.exec(title) ?? [];
  if (struck) return struck;
  if (GONE_RE.test(note)) return noted.trim();
  return title && GONE_RE.test(below) ? title : undefined;
}

/** "### 第6~8章" above nothing but 保持不变 */
function isOmittedHeading(line: string, below: string): boolean {
  const title = /^#+\s*(第.*章)\s*$/.exec(line)?.[1];
  return title !== undefined && NUMBERS_ONLY_RE.test(title) && isLeftAsIs(below);
}

/** What a model notes behind a title about its own work. */
const STATUS_RE = /[（(](?:新增|新章|已?修改|有改动|微调|原第\s?[0-9一二三四五六七八九十]{1,4}\s?章)[）)]\s*$/;

/** "### 渡口（不变）" */
function withoutHeadingRemark(line: string): string {
  if (!line.startsWith("#")) return line;
  return STATUS_RE.test(line) ? line.replace(STATUS_RE, "").trimEnd() : withoutLeftNote(line);
}

/** What is said of chapters, without their titles. */
function partsOf(line: string): string[] {
  return line.replace(/《[^《》\n]*》|「[^「」\n]*」|“[^“”\n]*”|[*~]/g, "").split(/[，,；;。（()）【】[\]\n]/);
}

function removedChapters(remarks: string): number[] {
  const numbers = partsOf(remarks)
    .filter((part) => REMOVED_RE.test(part))
    .flatMap((part) => [...part.matchAll(NUMBERS_RE)]);
  return numbers.flatMap(([, first = "", last = first]) => {
    const from = parseChineseNumber(first) ?? 0;
    const count = Math.min(1000, (parseChineseNumber(last) ?? 0) - from + 1);
    return Array.from({ length: Math.max(0, count) }, (_, at) => from + at);
  });
}

function isOmission(line: string): boolean {
  // In a heading 略 and 同原文 are a chapter's title.
  if (line.startsWith("#") ? areOthersLeftAsIs(line) : isLeftAsIs(line)) return true;
  if (line.length > REMARK_MAX_LENGTH) return false;
  // 第6章已删除，其余章节保持不变
  const parts = partsOf(line);
  const told = parts.filter((part) => !REMOVED_RE.test(part));
  // 注：已删除第7章，后续章节序号顺延。
  if (told.length < parts.length && told.every((part) => !part.trim() || isLeftAsIs(`${part}不变`))) return true;
  const isAside = /^[\s>*]*[（(【[]/.test(line);
  return [told.join("，"), ...told].some((part) => areOthersLeftAsIs(part) && (isAside || part.includes("章")));
}

/**
 * Puts the omitted chapters back into the volumes of such a reply. Takes out the volumes of which nobody can tell what is
 * to change, and gives back their titles.
 */
export function restoreOmittedChapters(patch: Outline, current: Outline, removed: Omissions["removed"]): string[] {
  const unclear: OutlineVolume[] = [];
  for (const volume of patch.volumes) {
    const old = current.volumes.find(({ title }) => volumeKey(title) === volumeKey(volume.title));
    if (!old || volume.chapters.length === 0) continue;
    const chapters = withOmittedChapters(volume.chapters, old.chapters, removed);
    if (chapters.length > 0) volume.chapters = chapters;
    else unclear.push(volume);
  }
  patch.volumes = patch.volumes.filter((volume) => !unclear.includes(volume));
  return unclear.map(({ title }) => title);
}

/**
 * The chapters of one volume, none when nobody can tell what is to change. One that wasn't there before needs another beside
 * it that was: there it belongs.
 */
export function withOmittedChapters(
  written: readonly OutlineChapter[],
  old: readonly OutlineChapter[],
  removed: Omissions["removed"],
): OutlineChapter[] {
  const originals = written.map((chapter) => old.filter((before) => isKnownAgain(chapter, before)));
  // Of a bare heading the model left out the plan.
  const revised = written.map((chapter, at) => {
    const [before, another] = originals[at] ?? [];
    return !chapter.summary.trim() && before && !another ? before : chapter;
  });
  const known = originals.filter(({ length }) => length === 1).length;
  if (known * 2 > old.length) return revised;
  // Two new chapters instead of four are what was asked for.
  if (known === 0 && revised.length > 1 && revised.length * 2 >= old.length) return revised;
  if (originals.some(({ length }) => length > 1) || (known === 0 && revised.length > 0)) return [];
  const isGone = (chapter: OutlineChapter) =>
    removed.some((gone) =>
      typeof gone === "number" ? gone === chapter.index : isKnownAgain({ title: gone }, chapter),
    );
  const chapters = old.filter((chapter) => !isGone(chapter));
  let place = chapters.indexOf(originals.flat()[0] as OutlineChapter);
  for (const [at, chapter] of revised.entries()) {
    const present = chapters.indexOf(originals[at]?.[0] ?? chapter);
    if (present >= 0) chapters[present] = chapter;
    else chapters.splice(place, 0, chapter);
    place = (present >= 0 ? present : place) + 1;
  }
  return chapters;
}
