/** How far the book is: what is done, what is under way, and what a step has to say in one line. */
import type { StudioState } from "../../../studio/studio-protocol.ts";
import { formatThousands } from "../../../text/number-format.ts";

/** Settings below this many tokens are no burden for a prompt. */
const CANON_TOKENS_LIMIT = 6000;
/** The list of entities may be so many chapters behind before its findings say too little. */
const ENTITIES_LAG_LIMIT = 10;

export type StepStatus = "done" | "doing" | "todo";

export interface BookStep {
  title: string;
  status: StepStatus;
  summary: string;
  /** What waits for the author, the weightiest first. */
  openItems: readonly string[];
}

interface ReviewFacts {
  /** The highest written chapter. */
  written: number;
  /** Written chapters that the settings haven't followed. */
  lag: number;
  /** Chapters that the settings have passed over on the author's wish. */
  passedOver: number;
  /** Chapters that the list of entities lacks, when they are many. */
  entitiesLag: number;
  patches: number;
  openClues: number;
  overdueClues: number;
  canonTokens: number;
  /** The settings go into every prompt whole, and are long. */
  canonIsHeavy: boolean;
}

export function reviewFacts({ foreshadow, stats, canon }: StudioState): ReviewFacts {
  const written = foreshadow.currentIndex;
  const canonTokens = canon.charactersTokens + canon.worldTokens;
  return {
    written,
    lag: Math.max(0, written - stats.canonSyncedThrough),
    passedOver: stats.canonPassedOver,
    entitiesLag: stats.entitiesUnread >= ENTITIES_LAG_LIMIT ? stats.entitiesUnread : 0,
    patches: Math.max(0, stats.canonPatchPending),
    openClues: foreshadow.entries.filter(({ open }) => open).length,
    overdueClues: foreshadow.entries.filter(({ overdue }) => overdue).length,
    canonTokens,
    canonIsHeavy: !canon.triggerEnabled && canonTokens >= CANON_TOKENS_LIMIT,
  };
}

/** In place of what the chapters of a long book are still being searched for. */
export const CHECKING = "正在逐章检查";

const statusOf = (done: boolean, started: boolean): StepStatus => (done ? "done" : started ? "doing" : "todo");

export function bookSteps(state: StudioState): readonly BookStep[] {
  return [settingsStep(state), outlineStep(state), writingStep(state), reviewStep(state)];
}

/** The first that isn't done; 4 when all are. */
export function currentStep(steps: readonly BookStep[]): number {
  const at = steps.findIndex(({ status }) => status !== "done");
  return at < 0 ? steps.length : at;
}

function settingsStep({ ready }: StudioState): BookStep {
  const { premise, world, characters, synopsis, style } = ready;
  const count = [premise, world, characters, synopsis].filter(Boolean).length;
  return {
    title: "设定",
    status: statusOf(world && characters && synopsis, count > 0 || style),
    summary: count < 4 ? `${count}/4 项就绪` : style ? "5 项就绪" : "4 项就绪 · 文风可选",
    openItems: [],
  };
}

function outlineStep({ ready, stats, volumes }: StudioState): BookStep {
  const hasChapters = stats.totalChapters > 0;
  const done = ready.outline && hasChapters;
  const size = `${volumes.length} 卷 · ${stats.totalChapters} 章`;
  return {
    title: "大纲",
    status: statusOf(done, ready.outline || hasChapters),
    summary: done ? size : hasChapters ? `${size}骨架` : "还没有章节骨架",
    openItems: [],
  };
}

function writingStep({ stats, progress, chaptersRead }: StudioState): BookStep {
  const { totalChapters, completed, totalWords } = stats;
  const done = totalChapters > 0 && completed >= totalChapters;
  const summary =
    totalChapters === 0
      ? "还没有章节"
      : progress.running && progress.currentTitle
        ? `正在写第${progress.currentIndex}章`
        : `${completed}/${totalChapters} 章${chaptersRead ? ` · ${formatThousands(totalWords)} 字` : ""}`;
  return { title: "逐章生成", status: statusOf(done, completed > 0 || progress.running), summary, openItems: [] };
}

function reviewStep(state: StudioState): BookStep {
  const { consistency, profanity, cliche, review, ready, chaptersChecked } = state;
  const { written, lag, patches, openClues, overdueClues } = reviewFacts(state);
  const warnings = consistency.totals.warning;
  const forbidden = profanity.totals.error + cliche.totals.error;
  const counted: [count: number, text: string][] = [
    [lag, `设定同步滞后 ${lag} 章`],
    [patches, `补丁 ${patches} 章待同步`],
    [openClues, `伏笔 ${openClues} 条未回收`],
    [warnings, `一致性 ${warnings} 条警告`],
    [forbidden, `必改 ${forbidden} 条`],
    [review.total, `体检 ${review.total} 条待处理`],
  ];
  const openItems = counted.flatMap(([count, text]) => (count > 0 ? [text] : []));
  const more = openItems.length > 2 ? ` +${openItems.length - 2}` : "";
  const quiet = written === 0 ? "还没有已成文章节" : chaptersChecked ? "未发现问题" : CHECKING;
  const findings = consistency.total + profanity.total + cliche.total;
  return {
    title: "审校",
    status: statusOf(
      chaptersChecked && written > 0 && lag + overdueClues + warnings + forbidden === 0,
      written > 0 || findings > 0 || ready.foreshadowing || consistency.entityCount > 0,
    ),
    summary: openItems.length > 0 ? openItems.slice(0, 2).join(" · ") + more : quiet,
    openItems,
  };
}

/** 2345 is "2.3k": how much a prompt carries matters to the hundred. */
export function shortTokens(tokens: number): string {
  return tokens < 1000 ? String(tokens) : `${(tokens / 1000).toFixed(1)}k`;
}
