/** Reads what a model answers when it plans the book's volumes, and then the chapters of one volume. */
import { NUMERAL_PATTERN, parseChineseNumber } from "../../text/chinese-number.ts";
import { normalizeMetaLine } from "./chapter-header.ts";
import { parseOutline } from "./outline-document.ts";
import { readHeading, withoutNumber } from "./outline-headings.ts";
import { type OutlineChapter, outlineChapters } from "./outline-model.ts";
import { outlineReplyLines, VOLUME_NUMBER_RE } from "./outline-reply.ts";
import { RHYTHM_PHASES, type RhythmPhase } from "./story-vocabulary.ts";

export interface VolumePlan {
  title: string;
  /** Where the volume goes. */
  brief: string;
  /** The chapter count the model proposes, at least 1. */
  suggestedCount?: number;
  phase?: RhythmPhase;
  canonProgress?: string;
}

const COUNT_RE = /^建议章数\s*[:：]([^（(]*)/;
const PHASE_RE = /^节奏相位\s*[:：]\s*(.*)$/s;
const CANON_PROGRESS_RE = /^原作进度\s*[:：](.*)$/s;
const CHAPTER_COUNT_RE = new RegExp(
  `^约?\\s*(${NUMERAL_PATTERN})\\s*(?:章?[~～\\-—–至到]\\s*(${NUMERAL_PATTERN})\\s*)?章?(?:左右)?[。，,；;]?$`,
);

/** A count, or the middle of a range; 0 for anything else. */
export function readChapterCount(text: string): number {
  const [, from = "", to = from] = CHAPTER_COUNT_RE.exec(text.trim()) ?? [];
  return Math.round(((parseChineseNumber(from) ?? 0) + (parseChineseNumber(to) ?? 0)) / 2);
}

/** An empty list means that the reply does not follow the form. */
export function parseVolumePlan(reply: string): VolumePlan[] {
  const volumes: { title: string; lines: string[] }[] = [];
  const lines = outlineReplyLines(reply);
  const isLeveled = lines.some((line) => readHeading(line)?.level === 2);
  for (const line of lines) {
    const heading = readHeading(line);
    const isVolume = heading && (isLeveled ? heading.level === 2 : VOLUME_NUMBER_RE.test(heading.text));
    if (isVolume) volumes.push({ title: heading.text, lines: [] });
    else if (heading?.level !== 1) volumes.at(-1)?.lines.push(line);
  }
  const plans = volumes.map((volume) => readVolumePlan(volume.title, volume.lines));
  // What a model says about its plan, before or after it, comes under a heading, too.
  const isNumbered = plans.some(({ title }) => VOLUME_NUMBER_RE.test(title));
  const isRemark = ({ title, suggestedCount, phase }: VolumePlan) =>
    isNumbered && !title.includes("卷") && !suggestedCount && !phase;
  return plans.filter((plan) => !isRemark(plan));
}

function readVolumePlan(title: string, lines: readonly string[]): VolumePlan {
  const plan: VolumePlan = { title, brief: "" };
  const brief = lines.filter((line) => {
    const plain = normalizeMetaLine(line, /^本卷的?\s*/);
    const count = COUNT_RE.exec(plain);
    const phase = PHASE_RE.exec(plain);
    const progress = CANON_PROGRESS_RE.exec(plain);
    // The first usable value counts; a labelled line is no part of the direction either way.
    if (count) plan.suggestedCount ??= readChapterCount(count[1] ?? "") || undefined;
    else if (phase) plan.phase ??= RHYTHM_PHASES.find((known) => phase[1]?.startsWith(known));
    else if (progress) plan.canonProgress ||= progress[1]?.trim() || undefined;
    return !count && !phase && !progress;
  });
  return { ...plan, brief: brief.join("\n").trim() };
}

function isCount(value: number | undefined): value is number {
  return value !== undefined && Number.isInteger(value) && value >= 1;
}

/** Volumes keep the counts they asked for; the others share what is left of the planned total. */
export function distributeVolumeChapters(plans: readonly VolumePlan[], plannedTotal: number): number[] {
  const given = plans.map((plan) => plan.suggestedCount).filter(isCount);
  const open = plans.length - given.length;
  if (!given.length) return evenSplit(plannedTotal, plans.length);
  const left = plannedTotal - given.reduce((sum, count) => sum + count, 0);
  const shares = evenSplit(Math.max(left, open), open).values();
  return plans.map(({ suggestedCount }) => (isCount(suggestedCount) ? suggestedCount : (shares.next().value ?? 1)));
}

/** Parts of at least 1; the first ones take the remainder. */
function evenSplit(total: number, parts: number): number[] {
  const count = Math.max(1, parts);
  const base = Math.max(1, Math.floor(total / count));
  const remainder = Math.max(0, total - base * count);
  return Array.from({ length: count }, (_, position) => base + (position < remainder ? 1 : 0));
}

/** Tells the author when the volumes' own counts miss the planned total by more than a tenth. */
export function volumeCountWarning(
  plans: readonly VolumePlan[],
  counts: readonly number[],
  plannedTotal: number,
): string | undefined {
  const given = plans.filter((plan) => isCount(plan.suggestedCount)).length;
  const total = counts.reduce((sum, count) => sum + count, 0);
  if (!given || Math.abs(total - plannedTotal) * 10 <= plannedTotal) return undefined;
  return given === plans.length
    ? `卷规划自报的各卷章数合计 ${total} 章，与计划 ${plannedTotal} 章偏差超过 ±10%；将按自报章数展开，如需调整可在 diff 环节放弃后重生成。`
    : `部分卷自报章数、其余已按剩余章数均分，展开合计 ${total} 章，与计划 ${plannedTotal} 章偏差超过 ±10%；如需调整可在 diff 环节放弃后重生成。`;
}

/** The caller numbers and places the chapters, and gives them ids of its own. */
export function parseVolumeChapterList(
  volumeTitle: string,
  reply: string,
  { keepsNumbers = false } = {},
): OutlineChapter[] {
  const lines = outlineReplyLines(reply);
  const hasChapterHeadings = lines.some((line) => readHeading(line)?.level === 3);
  const text = lines.join("\n");
  const outline = parseOutline(hasChapterHeadings ? `## ${volumeTitle}\n\n${text}` : text, { keepsNumbers: true });
  // Among chapters of one heading level their volume's looks like one more, without a summary.
  const chapters = outlineChapters(outline).filter(({ title, summary }) => summary || !VOLUME_NUMBER_RE.test(title));
  if (!keepsNumbers) for (const chapter of chapters) chapter.title = withoutNumber(chapter.title);
  return chapters;
}
