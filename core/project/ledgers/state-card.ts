/**
 * The card an author reads before writing on: where the book stands, what holds throughout, which clues are open, what the
 * outline promises next and what looks wrong. It is rebuilt with every refresh of the studio, so it works on what is
 * loaded already; the byte limits keep its shape the same from chapter to chapter.
 */
import type { Settings } from "../../ai/settings/settings-model.ts";
import { splitNameList } from "../../text/field-lines.ts";
import { splitLines } from "../../text/lines.ts";
import { truncateToBytes, utf8Length } from "../../text/word-count.ts";
import { parsePremise } from "../bible/premise.ts";
import { type Outline, type OutlineChapter, outlineChapters } from "../outline/outline-model.ts";
import { splitChapterSummary } from "../outline/scene-beats.ts";
import type { ForeshadowEntry } from "./foreshadow-ledger.ts";
import { formatForeshadowForWriting, orderForeshadowForWriting } from "./foreshadow-lines.ts";
import { isVolumeSummaryStale, type VolumeSummary } from "./volume-summaries.ts";

/**
 * The order here is the order of the slots on the card. Limits are in UTF-8 bytes, and `emptyLine`
 * stands in when a slot has no lines. `as const` keeps the keys as literals, from which the key
 * type is derived.
 */
const STATE_CARD_SLOTS = [
  { key: "position", label: "当前位置", maxBytes: 512, emptyLine: "（大纲为空）" },
  { key: "constraints", label: "长期约束", maxBytes: 3072, emptyLine: "（还没有长期约束）" },
  { key: "foreshadow", label: "活跃伏笔", maxBytes: 6144, emptyLine: "（没有未回收的伏笔）" },
  { key: "promise", label: "下一章承诺", maxBytes: 1024, emptyLine: "（大纲里还没有下一章）" },
  {
    key: "risks",
    label: "连贯性风险",
    maxBytes: 1536,
    emptyLine: "（本地未发现可判定的连贯性风险；不代表没有问题）",
  },
] as const;

/**
 * A key added to the table widens this union, and the record in `assembleStateCard` then fails to
 * compile until it supplies lines for it.
 */
export type StateCardSlotKey = (typeof STATE_CARD_SLOTS)[number]["key"];

/**
 * Each slot is held to its own limit, so room left in one isn't passed on to another.
 */
export const STATE_CARD_MAX_BYTES = STATE_CARD_SLOTS.reduce((sum, { maxBytes }) => sum + maxBytes, 0);

export interface StateCardSlot {
  key: StateCardSlotKey;
  label: string;
  lines: string[];
  /** UTF-8 bytes of the lines joined with LF. */
  bytes: number;
  /** How many lines found no room. */
  dropped: number;
  /** A line was cut or left out. */
  trimmed: boolean;
}

export interface StateCard {
  /**
   * The chapter the card is for, which in a finished book is one past the last written.
   */
  chapterIndex: number;
  slots: StateCardSlot[];
  /**
   * The sum over the slots. Labels and breaks between slots aren't counted.
   */
  bytes: number;
  maxBytes: number;
  trimmed: boolean;
}

/**
 * The book reduced to what the slots show, so that a card can be assembled without an outline or
 * settings.
 */
export interface StateCardInput {
  /** The first chapter of the outline that isn't written. */
  nextChapter: Pick<OutlineChapter, "index" | "title" | "summary"> | null;
  totalChapters: number;
  writtenChapters: number;
  /**
   * The highest written chapter number, not the count; 0 when nothing is written.
   */
  lastWrittenChapter: number;
  volumeTitle: string;
  /**
   * Finished lines in order of importance for space: when the slot fills up, earlier lines have
   * the first claim.
   */
  constraints: readonly string[];
  foreshadow: readonly ForeshadowEntry[];
  risks: readonly string[];
}

/** How much the local checks found, by kind. */
export interface RiskCounts {
  consistency: number;
  timeline: number;
  knowledge: number;
  degenerationBlocking: number;
  ledgerDrift: number;
}

export interface StateCardSources {
  project: { outline: Outline; foreshadow: readonly ForeshadowEntry[]; volumeSummaries: readonly VolumeSummary[] };
  config: Pick<Settings, "canonTriggerAlwaysInclude" | "targetWordsPerChapter">;
  /** The text of the premise document. */
  premise: string;
  /** Chapters that have text. */
  writtenIndexes: ReadonlySet<number>;
  counts: RiskCounts;
}

/**
 * Derives the card's input from the loaded book and leaves layout and limits to
 * `assembleStateCard`.
 */
export function buildStateCard({ project, config, premise, writtenIndexes, counts }: StateCardSources): StateCard {
  const chapters = outlineChapters(project.outline);
  // Counted among the outline's chapters, so a written number that the outline no longer has
  // doesn't push the progress above 100%.
  const written = chapters.filter(({ index }) => writtenIndexes.has(index));
  // The first gap, not the chapter after the last written: with 1, 2, 4 and 5 written it is 3.
  const nextChapter = chapters.find(({ index }) => !writtenIndexes.has(index)) ?? null;
  // `includes` compares by identity, so this needs `outlineChapters` to hand out the very objects
  // that the volumes hold. With copies no volume would be found and its title would be empty.
  const volume = nextChapter && project.outline.volumes.find((candidate) => candidate.chapters.includes(nextChapter));
  return assembleStateCard({
    nextChapter,
    totalChapters: chapters.length,
    writtenChapters: written.length,
    lastWrittenChapter: written.reduce((last, { index }) => Math.max(last, index), 0),
    volumeTitle: volume?.title ?? "",
    constraints: stateCardConstraintLines(config, premise),
    foreshadow: project.foreshadow,
    risks: stateCardRiskLines(counts, project),
  });
}

/**
 * Gathers the lines for each slot and fits them to its limit. It does no lookups of its own, so
 * the same input gives the same card.
 */
export function assembleStateCard(input: StateCardInput): StateCard {
  // Without a next chapter the number goes one past the last written, and an empty book gets 1.
  // The open clues are ordered and worded relative to this number.
  const chapterIndex = input.nextChapter?.index ?? Math.max(1, input.lastWrittenChapter + 1);
  // The order matters beyond display, because `fillSlot` gives room to the first entries. Clues
  // are formatted one by one below, so that one can be dropped without touching the others.
  const openClues = orderForeshadowForWriting(input.foreshadow, chapterIndex);
  const lines: Record<StateCardSlotKey, readonly string[]> = {
    position: stateCardPositionLines(input),
    constraints: input.constraints,
    foreshadow: openClues.map((entry) => formatForeshadowForWriting([entry], chapterIndex)),
    promise: nextChapterPromiseLines(input.nextChapter),
    risks: input.risks,
  };
  const slots = STATE_CARD_SLOTS.map((slot) => fillSlot(slot, lines[slot.key]));
  return {
    chapterIndex,
    slots,
    bytes: slots.reduce((sum, { bytes }) => sum + bytes, 0),
    maxBytes: STATE_CARD_MAX_BYTES,
    trimmed: slots.some(({ trimmed }) => trimmed),
  };
}

/**
 * Takes lines in order as long as they fit in `maxBytes`. Only a first line that is too long is
 * cut, so a slot that has something to say shows at least part of it; later lines go in whole or
 * not at all.
 */
function fillSlot(
  { key, label, maxBytes, emptyLine }: (typeof STATE_CARD_SLOTS)[number],
  lines: readonly string[],
): StateCardSlot {
  const slot: StateCardSlot = { key, label, lines: [], bytes: 0, dropped: 0, trimmed: false };
  // Blank lines are removed beforehand, so they neither use up bytes nor count as dropped.
  for (const line of lines.map((raw) => raw.trim()).filter((trimmed) => trimmed !== "")) {
    const isFirst = slot.lines.length === 0;
    // One byte more for the LF before each line but the first: lines of 6 and 9 bytes take 6 + 10
    // = 16.
    const cost = utf8Length(line) + (isFirst ? 0 : 1);
    if (slot.bytes + cost <= maxBytes) {
      slot.lines.push(line);
      slot.bytes += cost;
    } else if (isFirst) {
      // The byte count is measured again, since the cut can end below the limit when a character
      // of several bytes no longer fits.
      const cut = truncateToBytes(line, maxBytes);
      slot.lines.push(cut);
      slot.bytes = utf8Length(cut);
      slot.trimmed = true;
    } else {
      // The loop goes on after a line without room, so a shorter one further down may still be
      // taken. The dropped lines needn't be the last ones.
      slot.dropped++;
      slot.trimmed = true;
    }
  }
  // No lines here means there were none to begin with, so `dropped` is 0 and `trimmed` false, and
  // the placeholder's bytes are counted in their place.
  return slot.lines.length > 0 ? slot : { ...slot, lines: [emptyLine], bytes: utf8Length(emptyLine) };
}

/**
 * Where the book stands: the chapter count, the volume if it has a title, and the progress.
 */
function stateCardPositionLines(input: StateCardInput): string[] {
  const { nextChapter, totalChapters: total, writtenChapters: written, lastWrittenChapter: last } = input;
  const volume = input.volumeTitle.trim();
  const volumeLine = volume ? [`本卷：${volume}`] : [];
  // Returning here also keeps the percentage below from dividing by zero.
  if (total <= 0) return ["还没有章节：大纲为空，或还没有生成大纲。", ...volumeLine];
  return [
    nextChapter
      ? `第${nextChapter.index}章 / 共${total}章 · 已写 ${written} 章（最新第 ${last} 章）`
      : `全书 ${total} 章都已写完（已写 ${written} 章，最新第 ${last} 章）。`,
    ...volumeLine,
    `进度：${Math.round((written / total) * 100)}%${nextChapter ? "，下一章待写" : ""}`,
  ];
}

/**
 * Without a chapter the list is empty and `fillSlot` puts in the slot's placeholder. A chapter
 * without prose still shows its title, with a note of its own.
 */
function nextChapterPromiseLines(chapter: StateCardInput["nextChapter"]): string[] {
  if (!chapter) return [];
  // Beats are split off first, so a summary made of beats alone counts as having no prose.
  const prose = splitLines(splitChapterSummary(chapter.summary).prose)
    .map((line) => line.trim())
    .filter((line) => line !== "");
  return [`第${chapter.index}章《${chapter.title}》`, ...(prose.length > 0 ? prose : ["（大纲里这一章还没有梗概）"])];
}

/**
 * The author's standing names come first, then the premise, then the chapter length, so the names
 * have the first claim on the slot's room.
 */
function stateCardConstraintLines(config: StateCardSources["config"], premiseText: string): string[] {
  const premise = parsePremise(premiseText);
  // An empty value marks a setting that isn't there, and its line is left out. Counts of 0 are
  // turned into that too.
  const lines: [label: string, value: string][] = [
    ["常驻设定", splitNameList(config.canonTriggerAlwaysInclude).join("、")],
    ["题材", firstNonEmptyLine(premise.genre)],
    ["视角", firstNonEmptyLine(premise.pov)],
    ["基调", firstNonEmptyLine(premise.tone)],
    ["主题", firstNonEmptyLine(premise.theme)],
    ["计划章数", premise.chapterCount > 0 ? String(premise.chapterCount) : ""],
    ["每章目标", config.targetWordsPerChapter > 0 ? `约 ${config.targetWordsPerChapter} 字` : ""],
  ];
  return lines.filter(([, value]) => value !== "").map(([label, value]) => `${label}：${value}`);
}

/**
 * Premise fields may run over several lines, and the card has room for one: "悬疑" followed by "古代"
 * gives "悬疑". A blank text gives "".
 */
function firstNonEmptyLine(text: string): string {
  return (
    splitLines(text)
      .find((line) => line.trim() !== "")
      ?.trim() ?? ""
  );
}

/**
 * Words the counts of the local checks and adds one of its own, the volume summaries that no
 * longer fit the outline. Kinds with a count of 0 are left out, so a book without findings falls
 * back to the slot's placeholder.
 */
function stateCardRiskLines(counts: RiskCounts, { outline, volumeSummaries }: StateCardSources["project"]): string[] {
  const mismatched = volumeSummaries.filter((summary) => {
    // `volumeIndex` counts from 1. For a volume past the end the lookup gives undefined, which the
    // test below rules out before the summary is compared.
    const volume = outline.volumes[summary.volumeIndex - 1];
    // For a volume that is gone, or has no chapters left, none can be made anew.
    return volume !== undefined && volume.chapters.length > 0 && isVolumeSummaryStale(summary, volume);
  });
  // The count is kept beside its text so that the filter needn't read it back from the wording.
  const lines: [count: number, line: string][] = [
    [counts.consistency, `一致性：${counts.consistency} 处写法漂移或复活（检查中心 → 一致性）`],
    [counts.timeline, `时间线：${counts.timeline} 处冲突（检查中心 → 时间线冲突）`],
    [counts.knowledge, `知情边界：${counts.knowledge} 处提前知情（检查中心 → 知情边界）`],
    [counts.degenerationBlocking, `退化硬伤：${counts.degenerationBlocking} 处（存入正文前会再问一次）`],
    [counts.ledgerDrift, `伏笔台账：${counts.ledgerDrift} 条机器字段落后（检查中心 → 台账同步）`],
    [mismatched.length, `卷摘要：${mismatched.length} 份与大纲范围失配，注入时会跳过（重新生成可修复）`],
  ];
  return lines.filter(([count]) => count > 0).map(([, line]) => line);
}
