/** The first stage: story engines from the chosen reports, opinions on them, and the author's choice. */

import { engineFeasibility } from "../hot-list/engine-feasibility.ts";
import { paradigmReferenceSection } from "../paradigm/paradigm-files.ts";
import type { StoryEngine } from "../story-engine.ts";
import { generateStoryEngines, reviewEngines, reviewGreenlight } from "../topic/calls/engine-calls.ts";
import { type GreenlightRubric, greenlightPrecheck, type JudgedVerdict, judgeGreenlight } from "../topic/greenlight.ts";
import { buildDevPackInspiration, buildMarketIntelPack } from "../topic/market-intel.ts";
import type { StitchRequest } from "./rankscan-protocol.ts";
import { type RankscanWork, runTopicStep } from "./rankscan-work.ts";
import {
  chosenReports,
  deskBook,
  referenceTitles,
  requireEngine,
  roundGenre,
  selectedEngine,
  sourceBriefs,
  workingTitle,
} from "./references.ts";

/** Says whether there are new engines. Without a main reference the last request is repeated. */
export async function runEngineGeneration(work: RankscanWork, asked: StitchRequest): Promise<boolean> {
  const { ctx, panel } = work;
  const request = asked.primary ? asked : work.lastRequest;
  const references = request ? chosenReports(work, request) : [];
  const [primary] = references;
  if (!primary) {
    panel.setStitchError("请先拆至少一本书，并选择主参考。");
    return false;
  }
  const constraints = request?.constraints ?? "";
  return runTopicStep(work, "engines", 1, async (signal) => {
    const book = await deskBook(work);
    // The books that he learns from may be of another genre than his own.
    const hints = [constraints, book?.premise.genre, ...references.map(({ insight }) => insight.positioning)];
    const genreHint = hints.filter(Boolean).join("\n");
    const genre = roundGenre(references, book);
    const sources = { insights: references.map(({ insight }) => insight), primaryTitle: primary.title };
    const pack = buildMarketIntelPack({ ...sources, constraints, genre: book ? genre : genreHint });
    const result = await generateStoryEngines(ctx, {
      signal,
      isThere: panel.stitch.candidates.length > 0,
      title: workingTitle(book),
      pack,
      genreHint,
      paradigm: await paradigmReferenceSection(ctx.adapter.fs, { genre, limit: 8, maxChars: 600 }),
      sourceTitles: references.map(({ title }) => title),
    });
    if (!result.ok) return result;

    const { candidates, validation, warnings, rawText } = result;
    // Only now: what is on the screen was made from the request before.
    work.lastRequest = {
      reports: references.map(({ id }) => id),
      primary: primary.id,
      ...(constraints && { constraints }),
    };
    work.enginesRawText = rawText;
    work.versions = [];
    panel.setPremiseVersions([]);
    const inspiration = buildDevPackInspiration({ ...sources, genre: genre || genreHint });
    panel.setStitchInspiration(inspiration.count, inspiration.text);
    const notes = [...warnings, ...validation.flatMap((engine) => engine.warnings)];
    if (pack.truncated) notes.push("参考信息较多，已按预算压缩；若关键机制被截断，可减少辅参考。");
    if (pack.singleBookCount > 0) {
      notes.push(
        `灵感里 ${pack.crossBookCount} 条是〔跨书重复验证〕，${pack.singleBookCount} 条只有一本书支持（〔单书假设〕）。单书假设可以借，但不能当市场定论；想升级成规律，得再拆一本同赛道的书。`,
      );
    }
    showEngines(work, candidates, [...new Set(notes)]);
    return result;
  });
}

/** With what the rankings say of each. */
export function showEngines(work: RankscanWork, engines: readonly StoryEngine[], warnings: readonly string[]): void {
  const judged = engines.map((engine) => withFeasibility(work, engine));
  work.panel.setStoryEngines(judged, warnings, work.enginesRawText);
}

function withFeasibility({ panel }: RankscanWork, { feasibility: _, ...engine }: StoryEngine): StoryEngine {
  const feasibility = engineFeasibility(engine, panel.snapshotTrend);
  return feasibility ? { ...engine, feasibility } : engine;
}

// The author's choice

export function selectEngine(work: RankscanWork, index: number): void {
  const { panel } = work;
  // What the running step brings would land under the other engine.
  if (panel.stitch.busy) {
    panel.setStitchNotice("上一件事还在跑：等它结束再选引擎（这次点击没有提交）。", true);
    return;
  }
  if (!panel.stitch.candidates.some((engine) => engine.index === index)) return;
  panel.setSelectedEngine(index);
  refreshSelfCheck(work);
}

export interface EngineEdit {
  index: number;
  title?: string | undefined;
  logline?: string | undefined;
  differentiation?: string | undefined;
}

/** A field that he has emptied stays as it was. */
export function editEngine(work: RankscanWork, { index, title, logline, differentiation }: EngineEdit): void {
  const engine = work.panel.stitch.candidates.find((candidate) => candidate.index === index);
  if (!engine) return;
  const edited = {
    ...engine,
    title: title || engine.title,
    logline: logline || engine.logline,
    differentiation: differentiation || engine.differentiation,
  };
  work.panel.applyEngineEdit(withFeasibility(work, edited));
  refreshSelfCheck(work);
}

// The self-check: what can be seen from the engine, and what the author says of it

export type AuthorVerdicts = Readonly<Record<string, JudgedVerdict>>;

export function authorVerdicts(rubric: GreenlightRubric | undefined): AuthorVerdicts {
  const judged = (rubric?.items ?? []).filter(({ authorJudged }) => authorJudged);
  return Object.fromEntries(judged.map(({ key, verdict }) => [key, verdict]));
}

export function refreshSelfCheck(work: RankscanWork, verdicts: AuthorVerdicts = {}): void {
  const engine = selectedEngine(work);
  if (!engine) return;
  const precheck = greenlightPrecheck(engine, referenceTitles(work));
  work.panel.setGreenlightSelfCheck(precheck, judgeGreenlight(precheck, verdicts));
}

export function judgeGreenlightItem(work: RankscanWork, key: string, verdict: JudgedVerdict): void {
  const { panel } = work;
  const { greenlightPrecheck: precheck, greenlightRubric: rubric } = panel.stitch;
  if (!precheck) return;
  panel.setGreenlightSelfCheck(precheck, judgeGreenlight(precheck, { ...authorVerdicts(rubric), [key]: verdict }));
}

// Opinions

export async function runEngineReview(work: RankscanWork): Promise<boolean> {
  const { ctx, panel } = work;
  const { candidates: engines } = panel.stitch;
  if (engines.length < 2) {
    panel.setStitchError("先生成 3 个故事引擎，再做编辑评审。");
    return false;
  }
  return runTopicStep(work, "enreview", 1, async (signal) => {
    const result = await reviewEngines(ctx, {
      signal,
      isThere: panel.stitch.engineReview !== undefined,
      title: workingTitle(await deskBook(work)),
      engines,
      constraints: work.lastRequest?.constraints,
      sourceBriefs: sourceBriefs(work),
    });
    if (!result.ok) return result;
    const { review, warnings } = result;
    const named = referenceTitles(work).filter((title) => review.raw.includes(title));
    if (named.length > 0) {
      warnings.push(`评审里出现了参考书名「${named.slice(0, 2).join("、")}」，请确认不是照搬。`);
    }
    panel.setEngineReview(review, warnings);
    return result;
  });
}

export async function runGreenlightReview(work: RankscanWork): Promise<boolean> {
  const { ctx, panel } = work;
  const engine = requireEngine(work);
  if (!engine) return false;
  return runTopicStep(work, "greenlight", 1, async (signal) => {
    const isThere = panel.stitch.greenlight !== undefined;
    const result = await reviewGreenlight(ctx, { signal, isThere, engine, sourceTitles: referenceTitles(work) });
    if (!result.ok) return result;
    const { review, precheck } = result;
    panel.setGreenlight(review, precheck);
    panel.setGreenlightSelfCheck(precheck, judgeGreenlight(precheck, authorVerdicts(panel.stitch.greenlightRubric)));
    return result;
  });
}
