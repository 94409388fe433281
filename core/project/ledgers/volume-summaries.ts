/** A finished volume in one paragraph, so that prompts need not carry the recaps of all its chapters. */
import { spansOf } from "../../text/markdown-sections.ts";
import { collapseBlanks } from "../../text/one-line.ts";
import { estimateTokens, takeWithinBudget } from "../../text/token-budget.ts";
import type { Outline, OutlineVolume } from "../outline/outline-model.ts";
import { readNumberedEntries, withNumberedEntry, withoutOwnText } from "./numbered-entries.ts";

export interface VolumeSummary {
  /** 1-based position of the volume in the outline, unique within the list. */
  volumeIndex: number;
  /** Without its leading "第N卷". */
  title: string;
  /** The volume's chapters when the summary was made; both are null when the heading names no range. */
  fromChapter: number | null;
  toChapter: number | null;
  summary: string;
}

const VOLUME_SUMMARY_HEADING_RE = /^##\s*第([0-9]+)卷\s*(.*)$/s;
const CHAPTER_RANGE_SUFFIX_RE = /[（(]第([0-9]+)[~～\-—]+([0-9]+)章[）)]$/;

const VOLUME_PREFIX_RE = /^\s*第[0-9０-９一二三四五六七八九十百千]+卷[\s:：、·・]*/;

function parseVolumeSummaryTitle(rest: string): Pick<VolumeSummary, "title" | "fromChapter" | "toChapter"> {
  const text = rest.trim();
  const range = CHAPTER_RANGE_SUFFIX_RE.exec(text);
  if (!range) return { title: text, fromChapter: null, toChapter: null };
  return { title: text.slice(0, range.index).trim(), fromChapter: Number(range[1]), toChapter: Number(range[2]) };
}

export function parseVolumeSummaries(text: string): VolumeSummary[] {
  return readNumberedEntries(text, VOLUME_SUMMARY_HEADING_RE).map(({ number, rest, body }) => ({
    volumeIndex: number,
    ...parseVolumeSummaryTitle(rest),
    summary: body,
  }));
}

/** The ledger with the summary in the place of its volume's old one. */
export function withVolumeSummary(text: string, summary: VolumeSummary): string {
  const { volumeIndex: number, title } = summary;
  const block = `## 第${number}卷 ${title}${formatChapterRange(summary)}\n\n${summary.summary.trim()}`;
  return withNumberedEntry(text.trim() ? text : "# 卷摘要\n", VOLUME_SUMMARY_HEADING_RE, { number, block });
}

function byVolume(a: VolumeSummary, b: VolumeSummary): number {
  return a.volumeIndex - b.volumeIndex;
}

function formatChapterRange({ fromChapter, toChapter }: Pick<VolumeSummary, "fromChapter" | "toChapter">): string {
  return fromChapter === null || toChapter === null ? "" : `（第${fromChapter}~${toChapter}章）`;
}

export function stripVolumePrefix(title: string): string {
  return title.replace(VOLUME_PREFIX_RE, "").trim();
}

export function formatVolumeSummaryLines(summaries: readonly VolumeSummary[]): string {
  return summaries
    .map((entry) => {
      const title = stripVolumePrefix(entry.title);
      const name = title && `《${title}》`;
      return `- 第${entry.volumeIndex}卷${name}${formatChapterRange(entry)}：${collapseBlanks(entry.summary)}`;
    })
    .join("\n");
}

/** `chapters` are the written chapters; a chapter whose recap is missing doesn't hold its volume back. */
export function isVolumeFullyRecapped(volume: OutlineVolume, chapters: ReadonlySet<number>): boolean {
  return volume.chapters.length > 0 && volume.chapters.every(({ index }) => chapters.has(index));
}

/** A summary speaks for its volume only while the volume has the chapters it was made from. */
export function isVolumeSummaryStale(summary: VolumeSummary, volume: OutlineVolume): boolean {
  const first = volume.chapters[0];
  const last = volume.chapters.at(-1);
  return !first || !last || summary.fromChapter !== first.index || summary.toChapter !== last.index;
}

/** Whether a summary stands under another volume's number: one that was typed in front may have no chapter to move any. */
export function hasMisplacedSummary(summaries: readonly VolumeSummary[], { volumes }: Outline): boolean {
  return summaries.some((summary) => {
    const at = volumes.findIndex((volume) => !isVolumeSummaryStale(summary, volume));
    return at >= 0 && at !== summary.volumeIndex - 1;
  });
}

/**
 * "volume-summaries.md" after a change of the outline. `numbers` gives the new number of an old chapter, or null. A summary
 * belongs to the volume that has exactly its chapters, wherever that stands now and whatever their numbers are. One that
 * belongs to none loses its range when its chapters have moved: with one gone and another one come, the old range would fit
 * again. It goes to the volume that has most of its chapters, unless that has another one.
 */
export function renumberVolumeSummaries(
  text: string,
  numbers: ReadonlyMap<number, number | null>,
  { volumes }: Outline,
): string {
  const entries = spansOf(text, (line) => (VOLUME_SUMMARY_HEADING_RE.test(line) ? line : null)).map((section) => {
    const [, written, rest = ""] = VOLUME_SUMMARY_HEADING_RE.exec(section.heading) ?? [];
    const number = Number(written);
    const { title, fromChapter, toChapter } = parseVolumeSummaryTitle(rest);
    const entry = { ...section, number, now: number, fits: false, ending: "" };
    if (fromChapter === null || toChapter === null || toChapter - fromChapter >= numbers.size) return entry;
    const told = new Set<number | null | undefined>();
    let isSame = true;
    for (let old = fromChapter; old <= toChapter; old++) {
      const chapter = numbers.get(old);
      told.add(chapter);
      isSame &&= chapter === old;
    }
    const at = volumes.findIndex(
      ({ chapters }) => chapters.length === told.size && chapters.every(({ index }) => told.has(index)),
    );
    const [first, last] = [volumes[at]?.chapters[0], volumes[at]?.chapters.at(-1)];
    const fits = first !== undefined && last !== undefined;
    if (isSame && (!fits || at + 1 === number)) return { ...entry, fits };
    const range = fits ? formatChapterRange({ fromChapter: first.index, toChapter: last.index }) : "";
    const mostly = volumes.findIndex(
      ({ chapters }) => chapters.filter(({ index }) => told.has(index)).length * 2 > told.size,
    );
    return { ...entry, ending: ` ${title}${range}`, now: (fits ? at : mostly) + 1 || number, fits };
  });
  for (const entry of entries) {
    const isContested = entries.some((other) => other !== entry && other.now === entry.now);
    if (!entry.fits && isContested) entry.now = entry.number;
  }

  let renumbered = text;
  for (const entry of [...entries].reverse()) {
    const { start, headingEnd, heading, now, ending } = entry;
    const others = entries.filter((other) => other.now === now);
    const isTaken = others.some(({ number }) => number !== now);
    const owner =
      others.findLast(({ fits, number }) => fits && number === now) ??
      others.findLast(({ fits }) => fits) ??
      others.find(({ number }) => number !== now);
    renumbered =
      isTaken && entry !== owner
        ? renumbered.slice(0, start) + renumbered.slice(withoutOwnText(text, entry).end)
        : renumbered.slice(0, start) + (ending ? `## 第${now}卷${ending}` : heading) + renumbered.slice(headingEnd);
  }
  return renumbered;
}

/** The volumes that are written whole and end before the given chapter. */
export function summarizableVolumes(
  outline: Outline,
  written: ReadonlySet<number>,
  chapterIndex: number,
): { volumeIndex: number; volume: OutlineVolume }[] {
  return outline.volumes
    .map((volume, position) => ({ volumeIndex: position + 1, volume }))
    .filter(({ volume }) => {
      const last = volume.chapters.at(-1);
      return last !== undefined && last.index < chapterIndex && isVolumeFullyRecapped(volume, written);
    });
}

/** The newest volumes first. */
export function pickVolumeSummaries(
  pairs: readonly { volume: OutlineVolume; entry: VolumeSummary }[],
  tokenBudget: number,
): { picked: VolumeSummary[]; coveredChapters: Set<number> } {
  const newestFirst = [...pairs].sort((a, b) => byVolume(b.entry, a.entry));
  const picked = takeWithinBudget(newestFirst, tokenBudget, ({ entry }) =>
    estimateTokens(formatVolumeSummaryLines([entry])),
  );
  return {
    picked: picked.map(({ entry }) => entry).sort(byVolume),
    coveredChapters: new Set(picked.flatMap(({ volume }) => volume.chapters.map(({ index }) => index))),
  };
}
