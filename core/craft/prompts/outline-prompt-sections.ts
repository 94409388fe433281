/**
 * What the requests for volumes and chapter lists are put together from. Each section gives its lines, the empty one
 * before it first, and none where there is nothing to tell.
 */

import { DEFAULT_PLANNED_TOTAL } from "../../project/bible/premise.ts";
import type { ForeshadowEntry } from "../../project/ledgers/foreshadow-ledger.ts";
import {
  formatForeshadowForOutline,
  OUTLINE_FORESHADOW_BUDGET,
  pickForeshadowForOutline,
} from "../../project/ledgers/foreshadow-lines.ts";
import type { VolumeNote } from "../../project/outline/outline-model.ts";
import { splitLines } from "../../text/lines.ts";
import { matchEmotionProfile } from "../rules/genre-registers.ts";
import { section } from "./user-sections.ts";

/** What one of a new book's first chapters has to do, as topic development planned it. */
export interface ChapterBeat {
  chapter: number;
  goal: string;
  conflict: string;
  turn: string;
  hook: string;
}

/** What the author, or an earlier plan, wants of a volume. */
export interface VolumeIntention extends Pick<VolumeNote, "brief" | "inspiration"> {
  title: string;
  canonProgress?: string | undefined;
}

export interface VolumePhase {
  volumeNo: number;
  title: string;
  /** "" for a volume without one. */
  phase: string;
}

/** A plan of the volumes, and what the editor has to say of it. */
export interface ReviewedPlan {
  plan: string;
  feedback: string;
}

const OPENING_CHAPTERS = 12;
/** Up to here a book's volumes are short ones. */
const SHORT_BOOK_CHAPTERS = 100;
/** A shorter book has two small volumes, and a longer one ten large ones. */
const USUAL_LENGTH = { from: 20, to: 400 };

/** How many volumes a book of this length is likely to need. */
export function volumeScaleHint(plannedTotal: number): string {
  const total = plannedTotal || DEFAULT_PLANNED_TOTAL;
  if (total > SHORT_BOOK_CHAPTERS) {
    const size = total > USUAL_LENGTH.to ? Math.ceil(total / 10) : "20~40";
    return `结合计划章数，建议全书不超过 10 卷、每卷约 ${size} 章（供把握规模，以内容需要为准）。`;
  }
  const [fewest, most] = [Math.max(2, Math.ceil(total / 20)), Math.ceil(total / 10)];
  const count = most > fewest ? `${fewest}~${most}` : fewest;
  const size = total < USUAL_LENGTH.from ? Math.ceil(total / 2) : "10~20";
  return `结合计划章数，建议全书 ${count} 卷、每卷约 ${size} 章（供把握规模，以内容需要为准）。`;
}

const CLUE_RULES = {
  /** Chapters have lines for their clues. */
  lines:
    "挑合适的章铺垫或回收它们，写进那一章的伏笔行，名字从台账里一字不差地照抄。什么时候收由你定，时机没到别提前揭开。",
  /** Chapters have nothing but their aims. */
  aims: "挑合适的章铺垫或回收它们，写进那一章的目的里，名字从台账里一字不差地照抄。什么时候收由你定，时机没到别提前揭开。",
  /** There are no chapters. */
  direction: "这一卷要铺垫或回收哪一条，在走向里用台账的名字点到就行。时机没到别提前揭开。",
};

/** `place` is where the reply can speak of a clue. */
export function openForeshadowSection(
  entries: readonly ForeshadowEntry[],
  place: keyof typeof CLUE_RULES = "lines",
): string[] {
  const open = pickForeshadowForOutline(entries, OUTLINE_FORESHADOW_BUDGET);
  if (!open.length) return [];
  return [
    "",
    "## 全书伏笔台账（已埋未收条目，供安排呼应回收，不要在输出中复述）",
    formatForeshadowForOutline(open),
    CLUE_RULES[place],
  ];
}

export function existingVolumesSection(volumes: readonly VolumeIntention[]): string[] {
  const isFilled = ({ brief, canonProgress, inspiration }: VolumeIntention) =>
    [brief, canonProgress, inspiration].some((text) => text?.trim());
  if (!volumes.some(isFilled)) return [];
  return [
    "",
    "## 作者对各卷的既有设想",
    ...volumes.flatMap(({ title, brief, canonProgress, inspiration }) => [
      `- ${title}`,
      ...indentedValue("卷走向", brief),
      ...indentedValue("原作进度", canonProgress),
      ...indentedValue("作者灵感", inspiration),
    ]),
    "",
    "在这些设想上接着规划：为了全书的节奏，卷数和次序可以变，作者写下的想法一条都别丢。",
  ];
}

/** Later lines stand below the first, so that none of them looks like another volume. */
function indentedValue(label: string, text = ""): string[] {
  if (!text.trim()) return [];
  const [first, ...rest] = splitLines(text.trim());
  return [`  ${label}：${first}`, ...rest.map((line) => `  ${line}`)];
}

/** What the review doesn't mention is to stay, so the plan stands above it. */
export function editorFeedbackSection({ plan, feedback }: ReviewedPlan): string[] {
  return [
    ...section("上一版卷规划", plan),
    ...section(
      "资深编辑对上一版卷规划的评审意见",
      feedback,
      "每条意见都要落实，然后重新输出完整的卷规划。意见没提到、本来就合理的设计，照旧保留。",
    ),
  ];
}

export function hotspotSection(hotspots = ""): string[] {
  return section(
    "近期可化用的社会情绪素材",
    hotspots,
    "只借情绪的来路和场面，化进本书的人和事；热梗、热搜事件的名字、流行语一个都别出现。",
  );
}

/** `current` is the volume that the request is about. */
export function phasePlanSection(plan: readonly VolumePhase[], current: number): string[] {
  const lines = plan
    .filter(({ phase }) => phase.trim())
    .map(({ volumeNo, title, phase }) => {
      const mark = volumeNo === current ? " ← 本卷" : "";
      return `- 第${volumeNo}卷 ${title}：${phase.trim()}${mark}`;
    });
  if (!lines.length) return [];
  return ["", "## 全书节奏相位排布（卷骨架阶段定下的情绪曲线，本卷展开要落在自己的相位上）", ...lines];
}

/** `recipeLines` hold one volume each, by the plot engine. */
export function volumeDifferentiationSection(recipeLines = "", genre?: string): string[] {
  if (!recipeLines.trim()) return [];
  const opposition = matchEmotionProfile(genre) ? "阻力层级" : "对手层级";
  return [
    "",
    "## 卷级差异化处方（结构参考，不写具体事件；实际卷数不同时按顺序取用）",
    `每行依次为：卷功能｜主类型｜舞台｜${opposition}｜赌注｜情感基调｜卷末高潮｜中段引擎。`,
    recipeLines.trim(),
    "要求：没有两卷完全一样，相邻两卷至少 2 项不同；卷末高潮、中段引擎都不连用两卷。全书只有一个舞台的，靠处境、赌注和关系来拉开。",
  ];
}

export function first12BeatsSection(beats: readonly ChapterBeat[] = []): string[] {
  const byChapter = new Map<number, ChapterBeat>();
  for (const beat of beats) {
    const { chapter } = beat;
    if (Number.isInteger(chapter) && chapter >= 1 && chapter <= OPENING_CHAPTERS && !byChapter.has(chapter)) {
      byChapter.set(chapter, beat);
    }
  }
  const usable = [...byChapter.values()].sort((a, b) => a.chapter - b.chapter);
  const last = usable.at(-1)?.chapter;
  if (last === undefined) return [];
  const scope = last === 1 ? "第 1 章" : `第 1~${last} 章`;
  return [
    "",
    "## 开篇前 12 章节拍（质量模式开发包已确认，第 1 卷必须落实）",
    ...usable.map((beat) => `- 第${beat.chapter}章：${beatText(beat) || "（开发包未写细节，按卷走向补齐）"}`),
    "",
    `要求：${scope}按这些节拍展开；如与卷走向冲突，以卷走向为准，但保留每章的「目标/冲突/转折/钩子」功能。`,
  ];
}

export function beatText({ goal, conflict, turn, hook }: ChapterBeat): string {
  const fields = [
    ["目标", goal],
    ["冲突", conflict],
    ["转折", turn],
    ["章末钩子", hook],
  ] as const;
  return fields.flatMap(([label, value]) => (value.trim() ? [`${label}：${value.trim()}`] : [])).join("；");
}

export function authorInstructionSection(instruction = ""): string[] {
  return section(
    "作者修改要求（最高优先级，其余上下文服务于它）",
    instruction,
    "严格照办：点了名的章，该改写的改写，该增删的增删；没点名的章，设计保持原样。人物设定、世界观和故事主线不能违背。",
  );
}

/** For a request that rewrites the chapters. */
export function currentChaptersSection(chapters = ""): string[] {
  return [
    "",
    "## 本卷现有章节安排（本次改写的基础；作者没有点名的章尽量保留其设计意图，不要在输出中复述本小节）",
    chapters.trim() || "（本卷暂无章节，请按卷走向与修改要求新建）",
  ];
}

/** For a request that only has to know them. */
export function currentChaptersBasisSection(chapters = ""): string[] {
  return [
    "",
    "## 本卷现有章节安排（现状依据；不要在输出中复述本小节）",
    chapters.trim() || "（本卷暂无章节，请依据全书规划与卷走向现状改写）",
  ];
}
