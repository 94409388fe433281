/** What a deviation check reads of the book. Much of a long book has no room in one request: the latest stays. */
import type { Project } from "../../../src/platform/book/project.ts";
import { parseFandomArchive, sourceWorkTitle } from "../../project/bible/fandom-archive.ts";
import { parseSynopsis } from "../../project/bible/storyline.ts";
import { toldChapters } from "../../project/ledgers/recap.ts";
import { isVolumeSummaryStale } from "../../project/ledgers/volume-summaries.ts";
import { planLine } from "../../project/outline/outline-excerpt.ts";
import type { OutlineChapter } from "../../project/outline/outline-model.ts";
import { splitChapterSummary } from "../../project/outline/scene-beats.ts";
import { splitLines } from "../../text/lines.ts";
import { estimateTokens } from "../../text/token-budget.ts";

const CHAPTERS_BUDGET = 12_000;
/** For the events and the three materials after them. */
const MATERIAL_BUDGET = 24_000;

interface Trimmed {
  text: string;
  kept: number;
  total: number;
}

const roughTokens = (text: string) => Math.ceil(text.length / 2);

/** Entries from the last one backwards, as long as they fit; the last always. */
function latestWithin<Item>(items: readonly Item[], budget: number, tokensOf: (item: Item) => number): Item[] {
  let left = budget;
  let start = items.length;
  while (start > 0) {
    left -= tokensOf(items[start - 1] as Item);
    if (left < 0 && start < items.length) break;
    start--;
  }
  return items.slice(start);
}

/** The entries of the event ledger, under whatever stands above the first. */
export function trimEventLedger(text: string, budget: number): Trimmed {
  const lines = splitLines(text);
  const first = lines.findIndex((line) => /^-\s*\S/.test(line.trim()));
  if (first < 0) return { text, kept: 0, total: 0 };
  const items = lines.slice(first).filter((line) => line.trim() !== "");
  const kept = latestWithin(items, budget, roughTokens);
  return { text: [...lines.slice(0, first), ...kept].join("\n"), kept: kept.length, total: items.length };
}

export function trimChapterSummaries(blocks: readonly string[], budget: number): Trimmed {
  const kept = latestWithin(blocks, budget, estimateTokens);
  return { text: kept.join("\n\n"), kept: kept.length, total: blocks.length };
}

interface DeviationMaterials {
  sourceWork: string;
  eventsText: string;
  turningPoints?: string;
  outlineBriefs?: string;
  volumeSummariesText?: string;
  chapterSummariesText: string;
  lastWrittenChapter: number;
  /** What the author should know about the material that found no room. */
  warnings: string[];
}

/** `written` in reading order, at least one. */
export function gatherDeviationMaterials(project: Project, written: readonly OutlineChapter[]): DeviationMaterials {
  const archive = parseFandomArchive(project.fandom);
  const warnings: string[] = [];
  const told = new Map(toldChapters(project).map(({ index, summary }) => [index, summary]));
  const blocks = written.map((chapter) => chapterBlock(chapter, told.get(chapter.index)));
  const chapters = trimChapterSummaries(blocks, CHAPTERS_BUDGET);
  if (chapters.kept < chapters.total) {
    warnings.push(`章节梗概超出材料预算，本次只注入了最近 ${chapters.kept}/${chapters.total} 章的梗概。`);
  }

  const notes: string[] = [];
  const events = trimEventLedger(archive.events, MATERIAL_BUDGET);
  if (events.kept < events.total) {
    notes.push(
      `事件台账超出材料预算，本次只注入最新 ${events.kept}/${events.total} 条（体检范围相应收窄，越早的事件不再逐条核对）`,
    );
  }
  let left = MATERIAL_BUDGET - roughTokens(events.text);
  const take = (text: string, label: string) => {
    if (!text.trim()) return undefined;
    if (roughTokens(text) > left) {
      notes.push(`${label}超出材料预算，本次未注入（痕迹来源少一路）`);
      return undefined;
    }
    left -= roughTokens(text);
    return text;
  };
  const volumeSummariesText = take(volumeSummaries(project), "卷摘要");
  const turningPoints = take(parseSynopsis(project.synopsis).turningPoints, "主线关键转折与伏笔");
  const outlineBriefs = take(volumeBriefs(project), "大纲卷走向");
  if (notes.length > 0) {
    warnings.push(`主线偏差体检材料收窄：${notes.join("；")}。可精简 fandom.md 的事件台账或大纲后重跑。`);
  }
  return {
    sourceWork: sourceWorkTitle(archive),
    eventsText: events.text,
    ...(turningPoints && { turningPoints }),
    ...(outlineBriefs && { outlineBriefs }),
    ...(volumeSummariesText && { volumeSummariesText }),
    chapterSummariesText: chapters.text,
    lastWrittenChapter: written.at(-1)?.index ?? 0,
    warnings,
  };
}

/** An aim says what was meant to happen: of a chapter without a summary its recap knows more. */
function chapterBlock(chapter: OutlineChapter, recap = ""): string {
  const told = splitChapterSummary(chapter.summary).prose.trim() || recap.trim() || planLine(chapter);
  return `## 第${chapter.index}章 ${chapter.title}\n${told || "（无梗概）"}`;
}

function volumeBriefs({ outline }: Project): string {
  return outline.volumes.map(({ title, note }) => `## ${title}\n${note?.brief.trim() || "（无卷走向）"}`).join("\n\n");
}

/** Only of volumes that still are what was summed up. */
function volumeSummaries({ outline, volumeSummaries: summaries }: Project): string {
  return summaries
    .filter((summary) => {
      const volume = outline.volumes[summary.volumeIndex - 1];
      return volume && summary.summary.trim() !== "" && !isVolumeSummaryStale(summary, volume);
    })
    .map(({ title, summary }) => `## ${title}\n${summary.trim()}`)
    .join("\n\n");
}
