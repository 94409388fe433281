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
  /** The wish names it. */
  isNamed: boolean;
  /** The wish is about others: of this one a model may still tell the plot anew. */
  isPassedOver: boolean;
  /** The wish may ask for an aim or a hook where there is none. */
  mayAddHeader: boolean;
  /** True for a 目的 or 钩子 that is to be gone. */
  isFieldUnwanted(name: string): boolean;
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
  /** Kinds of lines that the reply copies. To his notes a model pays the same attention, whatever their marks. */
  const copied = new Set<string>();
  const places = new Map<string, number>();
  for (const { summary } of old) {
    const lines = summaryLines(summary);
    const start = lines.find(isPlot);
    for (const line of lines) {
      const { letters } = line;
      // Every reply has the plot's first line.
      if (line === start || !letters || !given.has(letters)) continue;
      copied.add(familyOf(line));
      places.set(letters, (places.get(letters) ?? 0) + 1);
    }
  }
  const isNamed = namedIn(wish);
  const isForAll = !old.some(isNamed);
  // In 铜钥和船票这两个伏笔多余 a clue may bear a chapter's title. A number is clear.
  const isOnLines = chapterNumbersIn(wish).size === 0;
  const saidFor = saidOf(wish, old);
  /** Whether a line has such words: of thousands of chapters they are looked for once. */
  const areWordsKnown = new Map<string, boolean>();
  return (chapter) => {
    const isPassedOver = !isForAll && !isNamed(chapter);
    const said = saidFor(chapter);
    const hasLineWith = (words: string) => {
      const key = `${said}\n${words}`;
      const known = areWordsKnown.get(key);
      if (known !== undefined) return known;
      const isLine = (line: SummaryLine) => haveWordsInCommon(words, line);
      const isKnown = old.some((other) => saidFor(other) === said && summaryLines(other.summary).some(isLine));
      areWordsKnown.set(key, isKnown);
      return isKnown;
    };
    const isTakenOut = (line: SummaryLine) => {
      // It has moved. 视角：林舟 stands in many chapters, and tells nothing of this one there.
      if (places.get(line.letters) === 1) return true;
      const isSpokenOf = isNamed(chapter) || (isOnLines && isCalledIn(wish, line));
      // Else a model may have forgotten the line. Clues are asked for.
      const isMeant = isNote(line)
        ? isSpokenOf && (isCalledIn(said, line) || haveWordsInCommon(said, line))
        : isSpokenOf || (!isPassedOver && isClue(line));
      return (copied.has(familyOf(line)) && isMeant) || isUnwanted(line, said, hasLineWith);
    };
    const mayAddHeader = isNamed(chapter) || (isForAll && asksForHeaders(wish));
    const isFieldUnwanted = (name: string) =>
      !isPassedOver && removalsIn(said).some((removal) => removal.includes(name));
    return { isNamed: isNamed(chapter), isPassedOver, mayAddHeader, isFieldUnwanted, isTakenOut };
  };
}

/** A reply's summary with what it leaves out of the old one, in the form that the author gave that. */
export function withOmittedLines(summary: string, old: string, revision: ChapterRevision): string {
  // So it is with nearly all chapters of a long book.
  if (summary === old) return old;
  const lines = summaryLines(old);
  const given = withOldNames(summaryLines(withOldClueLines(summary, old)), lines).filter(({ letters }) => letters);
  const before = withPlotInPoints(lines, plotIn(given));
  const plot = before.filter(isPlot);
  // The form asks for a sentence, and the wish for nothing here.
  const isFormAlone = before !== lines && revision.isPassedOver && plot.every((line) => isToldIn(plotIn(given), line));
  const now = isFormAlone ? [...plot, ...given.filter((line) => !isPlot(line))] : given;
  const isSamePlot = revision.isPassedOver || tellsTheSame(summary, old);
  return inOldForm(before, now, omittedLines(before, now, isSamePlot, revision));
}

/** Who plans in points has his plot there, and a model tells it in a sentence. */
function withPlotInPoints(before: readonly SummaryLine[], plot: string): readonly SummaryLine[] {
  const points = before.filter(({ kind }) => kind === "-");
  const told = points.filter((line) => isToldIn(plot, line));
  if (before.some(isPlot) || told.length === 0 || told.length * 2 < points.length) return before;
  return before.map((line) => (line.kind === "-" ? { ...line, kind: "" } : line));
}

/** Where a volume goes, with the author's notes on that: all that a model may leave out of it. */
export function withOmittedNotes(text: string, old: string, wish: string): string {
  const before = summaryLines(old);
  const kinds = new Set(summaryLines(text).map(({ kind }) => kind));
  // 【起】进城。【合】出城。 is the plan itself, if there is no other.
  const isPlan = ({ kind }: SummaryLine) => /^[（(【]/.test(kind) && !before.some(isPlot);
  // 第一卷第2章的备注去掉 speaks of others, as 许三更话少那条备注 may.
  const isOnChapters = wish.includes("章") && wish.lastIndexOf("卷") < wish.lastIndexOf("章");
  const isGone = (line: SummaryLine) => !isOnChapters && isUnwanted(line, wish, () => true);
  const isOmitted = (line: SummaryLine) => isNote(line) && !isPlan(line) && !kinds.has(line.kind) && !isGone(line);
  const first = before.findIndex(isOmitted);
  if (first < 0) return text;
  const gap = before[first - 1]?.letters ? "\n" : "\n\n";
  return `${text}${gap}${before.flatMap((line) => (isOmitted(line) ? line.text : [])).join("\n")}`;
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
  const plot = plotIn(now);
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
const plotIn = (lines: readonly SummaryLine[]) => lines.flatMap((line) => (isPlot(line) ? line.letters : [])).join("");
const isClue = ({ kind }: SummaryLine) => kind === "伏笔";
const isScene = ({ kind }: SummaryLine) => kind === "节拍";
const isNote = ({ kind }: SummaryLine) => /^(?:[>（【]|备?注)/.test(kind);

/** 【待定】要不要下雨, "> 史料：一引约三百斤" */
const NOTE_NAME_RE = /^[>（(【]\s*([^】：:，。]{2,8})[】：:]/;
const QUOTE_LENGTH = 4;

function namesOf({ words, kind }: SummaryLine): string[] {
  if (kind.length > 1) return [kind];
  if (kind === "-") return ["要点"];
  const [, name] = NOTE_NAME_RE.exec(words) ?? [];
  if (name && kind === "【") return [name];
  return ["备注", ...(/[（(]/.test(kind) ? ["括号"] : []), ...(name ? [name] : [])];
}

/** Some of its words stand there in a row: 「哭点放在最后一句」 */
function isQuotedIn(said: string, { letters }: SummaryLine): boolean {
  return Array.from(letters.slice(QUOTE_LENGTH - 1), (_, at) => letters.slice(at, at + QUOTE_LENGTH)).some((words) =>
    said.includes(words),
  );
}

function haveWordsInCommon(said: string, { letters }: SummaryLine): boolean {
  return pairsOf(letters).some((pair) => said.includes(pair));
}

function isCalledIn(said: string, line: SummaryLine): boolean {
  return namesOf(line).some((name) => said.includes(name)) || isQuotedIn(said, line);
}

/** 备注都删掉 means all of them, 许三更话少那条备注删掉 only one with such words, if there is any. */
function isUnwanted(line: SummaryLine, said: string, hasLineWith: (words: string) => boolean): boolean {
  if (!line.kind) return asksForShorterPlots(said);
  return removalsIn(said).some((removal) => {
    if (isQuotedIn(removal, line) || namesItsClues(removal, line)) return true;
    const name = namesOf(line).find((each) => removal.includes(each));
    if (!name) return false;
    const told = removal.replace(name, "");
    const [words = ""] = told
      .slice(0, Math.max(0, told.search(/那[条句行]/)))
      .split(/[，,]/)
      .slice(-1);
    return !words || haveWordsInCommon(words, line) || !hasLineWith(words);
  });
}

/** 不要铜钥了 takes 埋铜钥 away, but not 埋铜钥、玉佩: the reply has forgotten the other one. */
function namesItsClues(said: string, { text }: SummaryLine): boolean {
  const { plant, resolve } = splitChapterSummary(text).foreshadow;
  const clues = [...plant, ...resolve];
  return clues.length > 0 && clues.every((clue) => said.includes(clue));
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
    const kind = familyOf(line);
    const at = open.findIndex((old) => familyOf(old) === kind);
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
function familyOf(line: SummaryLine): string {
  if (isPlot(line)) return "";
  return isNote(line) ? ">" : line.kind;
}

/** In whatever notation. In the plot a mark more or less is a part of the text. */
function isCopy(line: SummaryLine, old: SummaryLine): boolean {
  return line.words === old.words || (!isPlot(line) && line.letters === old.letters);
}
