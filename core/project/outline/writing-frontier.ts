/** How far the chapters planned in detail run ahead of the last written one. */
import type { OutlineChapter } from "./outline-model.ts";

export interface FrontierRun {
  from: number;
  to: number;
  count: number;
}

export interface OutlineFrontier {
  /** The last chapter with text. */
  written: number;
  window: number;
  /** The last chapter that may be planned in detail. */
  frontier: number;
  /** 0: none. */
  detailThrough: number;
  /** The first chapter planned only by its aim; 0: none. */
  purposeFrom: number;
  /** Chapters planned in detail beyond the frontier. */
  outOfWindow: FrontierRun[];
  outOfWindowCount: number;
  suggestExtendTo: number;
}

export function outlineFrontier(
  chapters: readonly Pick<OutlineChapter, "index" | "fidelity">[],
  options: { window?: number; written: number },
): OutlineFrontier {
  const window = Math.max(1, Math.floor(options.window ?? 1) || 1);
  const written = Math.max(0, Math.floor(options.written) || 0);
  const frontier = written + window;
  const planned = chapters.filter(({ index, fidelity }) => fidelity && index > 0).sort((a, b) => a.index - b.index);
  const detailed = planned.filter(({ fidelity }) => fidelity !== "purpose").map(({ index }) => index);
  const outOfWindow: FrontierRun[] = [];
  for (const index of detailed.filter((index) => index > frontier)) {
    const run = outOfWindow.at(-1);
    if (run?.to === index - 1) {
      run.to = index;
      run.count += 1;
    } else {
      outOfWindow.push({ from: index, to: index, count: 1 });
    }
  }
  const outOfWindowCount = outOfWindow.reduce((sum, run) => sum + run.count, 0);
  return {
    written,
    window,
    frontier,
    detailThrough: detailed.at(-1) ?? 0,
    purposeFrom: planned.find(({ fidelity }) => fidelity === "purpose")?.index ?? 0,
    outOfWindow,
    outOfWindowCount,
    suggestExtendTo: outOfWindowCount > 0 ? frontier : 0,
  };
}

export function describeOutlineFrontier(frontier: OutlineFrontier): string {
  const { written, window, detailThrough, purposeFrom, outOfWindow, outOfWindowCount } = frontier;
  if (!detailThrough && !purposeFrom) return "大纲没有细纲标记，暂不判断进度落点。";
  const head = `细纲覆盖到第 ${detailThrough} 章 · 已写第 ${written} 章 · 进度落点第 ${frontier.frontier} 章（往后看 ${window} 章）`;
  if (!outOfWindow.length) return `${head}——在可写范围内，不用动。`;
  const runs = outOfWindow.map(({ from, to }) => (from === to ? `第${from}章` : `第${from}~${to}章`)).join("、");
  return `${head}——${runs} 超出了可写范围（共 ${outOfWindowCount} 章细纲排得太远）。`;
}
