/**
 * The volumes before and after the one that is being planned. Every volume is told by where it goes; chapters only as far
 * as there is room, the nearest first.
 */
import { splitChapterSummary } from "../../project/outline/scene-beats.ts";
import { estimateTokens } from "../../text/token-budget.ts";
import { truncateWithEllipsis } from "../../text/word-count.ts";

export interface VolumeContext {
  volumeNo: number;
  title: string;
  brief: string;
  chapters: readonly ContextChapter[];
}

export interface ContextChapter {
  /** Book-wide. */
  index: number;
  title: string;
  /** What happens in it, by `chapterOneLine`. */
  readonly oneLine: string;
}

interface FittedVolume extends VolumeContext {
  totalChapters: number;
}

const PREVIOUS_BUDGET = 1500;
const FOLLOWING_BUDGET = 800;
/** What the chapters just before the volume get at least, however many volumes there are. */
const NEAREST_BUDGET = 500;
const ONE_LINE_LENGTH = 40;

/** The first line of the summary's prose; `otherwise` for a chapter that has none yet. */
export function chapterOneLine(summary: string, otherwise = ""): string {
  const lines = splitChapterSummary(summary).prose.split("\n");
  const line = lines.find((candidate) => candidate.trim())?.trim() ?? otherwise.trim();
  return truncateWithEllipsis(line, ONE_LINE_LENGTH);
}

export function previousVolumesSection(volumes: readonly VolumeContext[]): string[] {
  return volumesSection(
    fitVolumes([...volumes].reverse(), "last", PREVIOUS_BUDGET, NEAREST_BUDGET).reverse(),
    "前卷情节脉络（已确定的章节安排，供衔接呼应，不要在输出中复述）",
    "接住前面各卷留下的人物状态和悬念，早先埋的伏笔到时候就呼应；写过的情节别重来。",
  );
}

export function followingVolumesSection(volumes: readonly VolumeContext[]): string[] {
  return volumesSection(
    fitVolumes(volumes, "first", FOLLOWING_BUDGET, 0),
    "后卷情节脉络（本卷之后的既有安排，供铺垫衔接，不要在输出中复述）",
    "本卷的结尾要能接进后面的卷，给它们的开局和冲突做好铺垫；后卷的情节别提前写掉。",
  );
}

function volumesSection(volumes: readonly FittedVolume[], heading: string, instruction: string): string[] {
  if (!volumes.some(({ totalChapters, brief }) => totalChapters || brief.trim())) return [];
  return ["", `## ${heading}`, ...volumes.flatMap(renderVolume), instruction];
}

function volumeHeader({ volumeNo, title }: VolumeContext): string {
  return `【第${volumeNo}卷 ${title}】`;
}

function briefLine({ brief }: VolumeContext): string {
  return `卷走向：${brief.trim() || "（未提供）"}`;
}

function chapterLine({ index, title, oneLine }: ContextChapter): string {
  return `- 第${index}章 ${title}${oneLine && `：${oneLine}`}`;
}

/**
 * Nearest volume first. Only that one may be told in part, by the chapters next to the planned volume: its last ones when it
 * comes before, its first when it comes after. Of the others those come in that fit whole, so that a short volume further
 * off still finds room.
 */
function fitVolumes(
  volumes: readonly VolumeContext[],
  nearestChapters: "last" | "first",
  budget: number,
  nearestBudget: number,
): FittedVolume[] {
  let left = budget;
  for (const volume of volumes) left -= estimateTokens(`${volumeHeader(volume)}\n${briefLine(volume)}`);
  let isNearest = true;
  return volumes.map((volume) => {
    const { chapters } = volume;
    const totalChapters = chapters.length;
    if (!totalChapters) return { ...volume, totalChapters };
    const room = isNearest ? Math.max(left, nearestBudget) : left;
    const fitting = firstFitting(nearestChapters === "first" ? chapters : [...chapters].reverse(), room);
    const taken = isNearest || fitting.count === totalChapters ? fitting : { count: 0, tokens: 0 };
    isNearest = false;
    left -= taken.tokens;
    const start = nearestChapters === "first" ? 0 : totalChapters - taken.count;
    return { ...volume, totalChapters, chapters: chapters.slice(start, start + taken.count) };
  });
}

function firstFitting(chapters: readonly ContextChapter[], room: number): { count: number; tokens: number } {
  let tokens = 0;
  let count = 0;
  for (const chapter of chapters) {
    const cost = estimateTokens(chapterLine(chapter));
    if (tokens + cost > room) break;
    tokens += cost;
    count += 1;
  }
  return { count, tokens };
}

function renderVolume(volume: FittedVolume): string[] {
  const { chapters, totalChapters } = volume;
  const note =
    chapters.length === totalChapters
      ? ""
      : chapters.length
        ? `（仅列最近 ${chapters.length} 章，共 ${totalChapters} 章）`
        : `（共 ${totalChapters} 章，仅列卷走向）`;
  return [volumeHeader(volume) + note, briefLine(volume), ...chapters.map(chapterLine), ""];
}
