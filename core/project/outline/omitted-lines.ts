/** What a reply leaves out of a chapter that it copies: most are asked for in one form, and the author's holds more. */
import { pairsOf } from "../../text/character-pairs.ts";
import { haveSamePlan, planOf } from "./chapter-identity.ts";
import { asksForRemoval, leftAloneBy, saidOf } from "./chapter-wish.ts";
import type { OutlineChapter } from "./outline-model.ts";
import { foreshadowMarkerLines, splitChapterSummary } from "./scene-beats.ts";
import { type SummaryLine, summaryLines } from "./summary-lines.ts";

/** What the author wants of a chapter, and what the reply has of all. */
export interface ChapterRevision {
  /** Without what he says of other chapters. */
  wish: string;
  /** The wish is about other chapters: of this one a model may still tell the plot anew. */
  isLeftAlone: boolean;
  /** True for a line that the reply has somewhere else now, or lacks on purpose. */
  isTakenOut(line: SummaryLine): boolean;
}

type ListedChapter = Pick<OutlineChapter, "index" | "title" | "summary">;

/** `old` are the chapters of which a reply lists those in `now`. */
export function chapterRevisions(
  old: readonly ListedChapter[],
  now: readonly Pick<OutlineChapter, "summary">[],
  wish: string,
): (chapter: Pick<OutlineChapter, "index" | "title">) => ChapterRevision {
  const isLeftAlone = leftAloneBy(wish, old);
  const given = new Set(now.flatMap(({ summary }) => summaryLines(summary)).map(({ letters }) => letters));
  const lines = old.flatMap(({ summary }) => ownLines(summary));
  const count = new Map<string, number>();
  for (const { letters } of lines) count.set(letters, (count.get(letters) ?? 0) + 1);
  // Most models copy none of his notes. Who copies them left out what the wish speaks of.
  const copied = lines.filter(({ letters }) => given.has(letters)).length;
  const isTakenOut = ({ letters }: SummaryLine) =>
    given.has(letters) ? count.get(letters) === 1 : copied * 2 > lines.length && haveWordsInCommon(letters, wish);
  const wishFor = saidOf(wish, old);
  return (chapter) => ({ wish: wishFor(chapter), isLeftAlone: isLeftAlone(chapter), isTakenOut });
}

/** All but the plot's first line. */
function ownLines(summary: string): SummaryLine[] {
  const lines = summaryLines(summary).filter(({ letters }) => letters);
  const start = lines.find(({ kind }) => !kind);
  return lines.filter((line) => line !== start);
}

/**
 * While the plot tells the same, a summary without beats, foreshadowing or notes takes none of them away, and what it copies
 * keeps the form in which the author has it. With another plot his notes stay.
 */
export function withOmittedLines(summary: string, old: string, revision: ChapterRevision): string {
  // So it is with nearly all chapters of a long book.
  if (summary === old) return old;
  const before = summaryLines(old);
  // With the same clues, their lines are his.
  const clues = cluesIn(summary) === cluesIn(old) ? [summary, old].flatMap(foreshadowMarkerLines) : [];
  const now = summaryLines(summary).filter(({ text, letters }) => letters && !clues.includes(text));
  const kinds = new Set(now.map(({ kind }) => kind));
  const plot = now.map(({ letters, kind }) => (kind ? "" : letters)).join("");
  const start = before.find(({ letters, kind }) => letters && !kind);
  const isSamePlot = revision.isLeftAlone || tellsTheSame(summary, old);
  const isOmitted = (line: SummaryLine) => {
    if (!line.kind) return !plot || (line !== start && !isToldIn(plot, line));
    // Two paragraphs may have become one.
    return !kinds.has(line.kind) && !(line.kind === "¶" && isToldIn(plot, line));
  };
  const isGone = (line: SummaryLine) =>
    revision.isTakenOut(line) || (!revision.isLeftAlone && wantsGone(line, revision.wish));
  const stays = (line: SummaryLine) =>
    clues.includes(line.text) || (isOmitted(line) && (isSamePlot || isNote(line.kind)) && !isGone(line));
  return inHisForm(before, now, stays);
}

interface Entry {
  line: SummaryLine;
  /** The reply has something else for it, or nothing. */
  isOpen: boolean;
  /** As the reply has it. */
  given?: SummaryLine;
}

/**
 * What is new comes in the place of what goes, or behind the line that it follows in the reply. Lines of one kind are in the
 * reply's order: he may have wanted another one.
 */
function inHisForm(
  before: readonly SummaryLine[],
  now: readonly SummaryLine[],
  stays: (line: SummaryLine) => boolean,
): string {
  const copies = copiesOf(now, before);
  const originals = new Set(copies.values());
  const lines: Entry[] = before.map((line) => ({
    line,
    isOpen: line.letters !== "" && !originals.has(line) && !stays(line),
  }));
  const listed: Entry[] = [];
  let next = 0;
  for (const line of now) {
    const original = copies.get(line);
    const place = original
      ? lines.findIndex((entry) => entry.line === original)
      : lines.findIndex((entry) => entry.isOpen && entry.line.kind === line.kind);
    // In the plot a mark more or less is a part of the text.
    const isHis = original && (line.kind ? !isRenamed(line, original) : line.words === original.words);
    const entry = { line: isHis ? original : line, isOpen: false, given: line };
    listed.push(entry);
    if (place < 0) lines.splice(next, 0, entry);
    else lines[place] = entry;
    next = (place < 0 ? next : place) + 1;
  }
  const texts = lines.flatMap((entry) => {
    if (entry.isOpen) return [];
    const at = entry.given ? listed.findIndex(({ line }) => line.kind === entry.line.kind) : -1;
    const [moved = entry] = at < 0 ? [] : listed.splice(at, 1);
    // In another place it may have another number.
    return moved !== entry && moved.given ? moved.given.text : entry.line.text;
  });
  return texts.join("\n").trim();
}

/** 爽点：夺刀 is 低谷：夺刀 now. */
function isRenamed(line: SummaryLine, original: SummaryLine): boolean {
  return line.kind !== original.kind && line.kind.length > 1 && original.kind.length > 1;
}

/** Below the plot's first line there may be more of it, or a note of the author's: of that a model's plot has nothing. */
function isToldIn(plot: string, { letters }: SummaryLine): boolean {
  const pairs = pairsOf(letters);
  return plot.includes(letters) || pairs.filter((pair) => plot.includes(pair)).length * 3 >= pairs.length;
}

/** Of the reply's lines those that the chapter has, too, in whatever notation. */
function copiesOf(now: readonly SummaryLine[], before: readonly SummaryLine[]): Map<SummaryLine, SummaryLine> {
  const open = new Map(before.map((line) => [line.letters, line]));
  const copies = new Map<SummaryLine, SummaryLine>();
  for (const line of now) {
    const original = open.get(line.letters);
    if (original) copies.set(line, original);
    open.delete(line.letters);
  }
  return copies;
}

/** 埋甲、乙 in one line, or in two. */
function cluesIn(summary: string): string {
  const { plant, resolve } = splitChapterSummary(summary).foreshadow;
  return [plant, resolve].map((names) => [...names].sort().join("、")).join("｜");
}

function haveWordsInCommon(letters: string, text: string): boolean {
  return pairsOf(letters).some((pair) => text.includes(pair));
}

/** One that has no plot, or none yet, tells no other. */
function tellsTheSame(summary: string, old: string): boolean {
  const [now, before] = [summary, old].map((text) => ({ title: "", summary: text }));
  return !now || !before || !planOf(now) || !planOf(before) || haveSamePlan(now, before);
}

/** What belongs to the plot goes with it. */
function isNote(kind: string): boolean {
  return /^(?:[>（【]|备?注)/.test(kind);
}

const SHORTENING_RE = /^(?!.*(?:标题|章名))(?=.*(?:梗概|情节|章)).*(?:短|简|缩|一句)/;

/** 第3章的伏笔去掉 takes the clues away, 待定的都删掉 what has that word. 节奏不要太慢 takes nothing away. */
function wantsGone({ letters, kind }: SummaryLine, wish: string): boolean {
  const isNamed = (said: string) => (kind ? kind.length > 1 && said.includes(kind) : /第.{1,4}章/.test(said));
  const speaksOfIt = (said: string) =>
    said.split(/[，,]/).some((part) => asksForRemoval(part) && haveWordsInCommon(letters, part));
  return wish
    .split(/[。；;！!\n]/)
    .some((said) => (asksForRemoval(said) && isNamed(said)) || speaksOfIt(said) || (!kind && SHORTENING_RE.test(said)));
}
