/**
 * What a reply leaves out of a chapter that it copies. Most are asked for its plot and clues alone, and the author has scenes,
 * points and notes below them. Such a line stays, unless
 *
 * 1. the reply has it in another chapter now, or others of its kind in its place;
 * 2. it copies such lines elsewhere, and the wish speaks of this one, or it is a clue: then it was left out on purpose;
 * 3. the author wants it gone;
 * 4. the plot is another one. Then only his notes stay.
 */
import { pairsOf } from "../../text/character-pairs.ts";
import { haveSamePlan, planOf } from "./chapter-identity.ts";
import { asksForHeaders, asksForShorterPlots, namedIn, removalsIn, saidOf } from "./chapter-wish.ts";
import { chapterNumbersIn } from "./omitted-chapters.ts";
import type { OutlineChapter } from "./outline-model.ts";
import { foreshadowMarkerLines, splitChapterSummary } from "./scene-beats.ts";
import { type SummaryLine, summaryLines } from "./summary-lines.ts";

/** What the author's wish and all of the reply say of a chapter. */
export interface ChapterRevision {
  /** The wish is about others: of this one a model may still tell the plot anew. */
  isPassedOver: boolean;
  /** The wish may ask for an aim or a hook where there is none. */
  mayAddHeader: boolean;
  /** True for a line that is to be gone, or stands elsewhere now. */
  isTakenOut(line: SummaryLine): boolean;
}

type ListedChapter = Pick<OutlineChapter, "index" | "title" | "summary">;

/** `old` are the chapters of which a reply lists those in `now`. */
export function chapterRevisions(
  old: readonly ListedChapter[],
  now: readonly Pick<OutlineChapter, "summary">[],
  wish: string,
): (chapter: Pick<OutlineChapter, "index" | "title">) => ChapterRevision {
  const given = new Set(now.flatMap(({ summary }) => summaryLines(summary)).map(({ letters }) => letters));
  const copied = new Set<string>();
  const places = new Map<string, number>();
  for (const { summary } of old) {
    const lines = summaryLines(summary);
    const start = lines.find(isPlot);
    for (const line of lines) {
      const { letters, kind } = line;
      // Every reply has the plot's first line.
      if (line === start || !letters || !given.has(letters)) continue;
      copied.add(kind);
      places.set(letters, (places.get(letters) ?? 0) + 1);
    }
  }
  const isNamed = namedIn(wish);
  const isForAll = !old.some(isNamed);
  // In 铜钥和船票这两个伏笔多余 a clue may bear a chapter's title. A number is clear.
  const isOnLines = chapterNumbersIn(wish).size === 0;
  const saidFor = saidOf(wish, old);
  return (chapter) => {
    const isPassedOver = !isForAll && !isNamed(chapter);
    const said = saidFor(chapter);
    const isTakenOut = (line: SummaryLine) => {
      // It has moved. 视角：林舟 stands in many chapters, and tells nothing of this one there.
      if (places.get(line.letters) === 1) return true;
      const isSpokenOf = isNamed(chapter) || (isOnLines && isCalledIn(wish, line));
      // Else a model may have forgotten the line. Clues are asked for.
      const isMeant = isNote(line)
        ? isSpokenOf && haveWordsInCommon(said, line)
        : isSpokenOf || (!isPassedOver && isClue(line));
      return (copied.has(line.kind) && isMeant) || (!isPassedOver && isUnwanted(line, said));
    };
    return { isPassedOver, mayAddHeader: isNamed(chapter) || (isForAll && asksForHeaders(wish)), isTakenOut };
  };
}

/** A reply's summary with what it leaves out of the old one, in the form that the author gave that. */
export function withOmittedLines(summary: string, old: string, revision: ChapterRevision): string {
  // So it is with nearly all chapters of a long book.
  if (summary === old) return old;
  const before = summaryLines(old);
  const given = summaryLines(withOldClueLines(summary, old)).filter(({ letters }) => letters);
  const now = withOldNames(given, before);
  const isSamePlot = revision.isPassedOver || tellsTheSame(summary, old);
  return inOldForm(before, now, omittedLines(before, now, isSamePlot, revision));
}

/** The same for where a volume goes. All that a model may leave out of that are the author's notes. */
export function withOmittedNotes(text: string, old: string, wish: string): string {
  const [before, now] = [summaryLines(old), summaryLines(text).filter(({ letters }) => letters)];
  const given = new Set(now.map(({ letters }) => letters));
  const notes = before.filter((line) => isNote(line) && !given.has(line.letters) && !isUnwanted(line, wish));
  return notes.length > 0 ? inOldForm(before, now, new Set(notes)) : text;
}

/** What the reply lacks, but has not taken out. */
function omittedLines(
  before: readonly SummaryLine[],
  now: readonly SummaryLine[],
  isSamePlot: boolean,
  { isTakenOut }: ChapterRevision,
): Set<SummaryLine> {
  const kinds = new Set(now.flatMap((line) => (isPlot(line) ? [] : line.kind)));
  const missing = before.filter(({ kind }) => !kinds.has(kind));
  const start = before.find(isPlot);
  const plot = now.flatMap((line) => (isPlot(line) ? line.letters : [])).join("");
  // An aim or clues alone say nothing of the plot, nor of the rest.
  if (start && !plot) return new Set(missing);
  const areScenesOld = hasOldScenes(before, plot);
  const fitsPlot = (line: SummaryLine) => {
    if (isPlot(line)) return isSamePlot && line !== start && !isToldIn(plot, line);
    return isNote(line) || (isSamePlot && !(isScene(line) && areScenesOld));
  };
  return new Set(missing.filter((line) => fitsPlot(line) && !isTakenOut(line)));
}

/** Also a paragraph below the others. */
const isPlot = ({ letters, kind }: SummaryLine) => letters !== "" && (kind === "" || kind === "¶");
const isClue = ({ kind }: SummaryLine) => kind === "伏笔";
const isScene = ({ kind }: SummaryLine) => kind === "节拍";
const isNote = ({ kind }: SummaryLine) => /^(?:[>（【]|备?注)/.test(kind);

/** What an author calls lines that bear no name, beside 备注. */
const MARK_NAMES: ReadonlyMap<string, string> = new Map([
  ["-", "要点"],
  ["（", "括号"],
  ["(", "括号"],
]);
/** 【待定】要不要下雨, "> 史料：一引约三百斤" */
const NOTE_NAME_RE = /^[>（(【]\s*([^】：:，。]{2,8})[】：:]/;
const QUOTE_LENGTH = 4;

function namesOf({ words, kind }: SummaryLine): string[] {
  if (kind.length > 1) return [kind];
  const [, name] = NOTE_NAME_RE.exec(words) ?? [];
  return name && kind === "【" ? [name] : ["备注", MARK_NAMES.get(kind), name].flatMap((each) => each ?? []);
}

/** By its name, or by some of its words in a row: 「哭点放在最后一句」 */
function isCalledIn(said: string, line: SummaryLine): boolean {
  const quotes = Array.from(line.letters.slice(QUOTE_LENGTH - 1), (_, at) => line.letters.slice(at, at + QUOTE_LENGTH));
  return [...namesOf(line), ...quotes].some((words) => said.includes(words));
}

function haveWordsInCommon(said: string, line: SummaryLine): boolean {
  return isCalledIn(said, line) || pairsOf(line.letters).some((pair) => said.includes(pair));
}

function isUnwanted(line: SummaryLine, said: string): boolean {
  return line.kind ? removalsIn(said).some((removal) => isCalledIn(removal, line)) : asksForShorterPlots(said);
}

/** One that has no plot, or none yet, tells no other. */
function tellsTheSame(summary: string, old: string): boolean {
  const now = { title: "", summary };
  const before = { title: "", summary: old };
  return !planOf(now) || !planOf(before) || haveSamePlan(now, before);
}

/** Below the plot's first line there may be more of it, or a remark of the author's: of that a model's plot has nothing. */
function isToldIn(plot: string, { letters }: SummaryLine): boolean {
  const pairs = pairsOf(letters);
  return plot.includes(letters) || pairs.filter((pair) => plot.includes(pair)).length * 3 >= pairs.length;
}

/** 对手换成秦岳: the plot is much the same, but its scenes are still about 阴九, and the chapter would be written by them. */
function hasOldScenes(before: readonly SummaryLine[], plot: string): boolean {
  const told = before.flatMap((line) => (isPlot(line) ? pairsOf(line.letters) : []));
  const lost = told.filter((pair) => !plot.includes(pair));
  return before.some((line) => isScene(line) && lost.some((pair) => line.letters.includes(pair)));
}

/** A line of his may come back without its name, and a note with another mark. */
function withOldNames(now: readonly SummaryLine[], before: readonly SummaryLine[]): SummaryLine[] {
  const hasName = (line: SummaryLine) => line.kind.length > 1 && !isNote(line);
  const names = new Map(before.flatMap((line) => (hasName(line) || isNote(line) ? [[line.letters, line.kind]] : [])));
  return now.map((line) => ({ ...line, kind: (!hasName(line) && names.get(line.letters)) || line.kind }));
}

/** 埋甲、乙 in one line or in two: with the same clues, their lines are the author's. */
function withOldClueLines(summary: string, old: string): string {
  if (cluesIn(summary) !== cluesIn(old)) return summary;
  const given = foreshadowMarkerLines(summary);
  const others = summary.split("\n").filter((line) => !given.includes(line));
  return [...others, ...foreshadowMarkerLines(old)].join("\n");
}

function cluesIn(summary: string): string {
  const { plant, resolve } = splitChapterSummary(summary).foreshadow;
  return [plant, resolve].map((names) => [...names].sort().join("、")).join("｜");
}

/**
 * What stays keeps its place. Each line of the reply takes that of the next old one of its kind. What is new beyond these comes
 * behind the last of its kind, else behind the line that it follows.
 */
function inOldForm(
  before: readonly SummaryLine[],
  now: readonly SummaryLine[],
  staying: ReadonlySet<SummaryLine>,
): string {
  const isOpen = (line: SummaryLine) => line.letters !== "" && !staying.has(line);
  const open = before.filter(isOpen);
  const places = new Map<SummaryLine, string[]>();
  const lastOfKind = new Map<string, string[]>();
  const top: string[] = [];
  let place = top;
  for (const line of now) {
    const kind = kindInForm(line);
    const at = open.findIndex((old) => kindInForm(old) === kind);
    const [old] = at < 0 ? [] : open.splice(at, 1);
    place = old ? [] : (lastOfKind.get(kind) ?? place);
    if (old) places.set(old, place);
    lastOfKind.set(kind, place);
    place.push(old && isCopy(line, old) ? old.text : line.text);
  }
  const lines = before.flatMap((line) => (isOpen(line) ? (places.get(line) ?? []) : line.text));
  // Where a paragraph is gone there were blank lines on both sides.
  return [...top, ...lines]
    .join("\n")
    .replace(/\n{3,}/g, "\n\n")
    .trim();
}

/** A note may come back with another mark, and a paragraph without the blank line above it. */
function kindInForm(line: SummaryLine): string {
  if (isPlot(line)) return "";
  return isNote(line) ? ">" : line.kind;
}

/** In whatever notation. In the plot a mark more or less is a part of the text. */
function isCopy(line: SummaryLine, old: SummaryLine): boolean {
  return line.words === old.words || (!isPlot(line) && line.letters === old.letters);
}
