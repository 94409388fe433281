/** Writes the ledgers anew: the clues from the story line, the entities and the timeline from the written chapters. */

import { snapshotKey } from "../../../src/platform/book/chapter-history.ts";
import type { ChapterFile } from "../../../src/platform/book/chapter-store.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import { docPath } from "../../../src/platform/book/project-docs.ts";
import { saveProjectMeta } from "../../../src/platform/book/project-meta.ts";
import { readTextForUpdate } from "../../../src/platform/file-store.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { requireSynopsis, withProject } from "../../ai/command-kit.ts";
import {
  CANON_MAX_TOKENS,
  type ExtractionFlowOptions,
  runExtractionFlow,
} from "../../ai/generation/document-generation.ts";
import { clampMaxTokens } from "../../ai/model-limits.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import {
  buildEntitiesExtractPrompt,
  buildTimelineExtractPrompt,
  type ExtractionInput,
} from "../../craft/prompts/extraction.ts";
import { buildForeshadowSeedPrompt } from "../../craft/prompts/ledger-seeds.ts";
import { parseEntities, validateEntities, withKnownReturns, withReportedDeaths } from "../../project/bible/entities.ts";
import { newLedgerText } from "../../project/canon/kept-rest.ts";
import { type CanonSectionOp, isNoChangeSection, mergeCanonSections } from "../../project/canon/section-patches.ts";
import { parseForeshadowLedger, validateForeshadowLedger } from "../../project/ledgers/foreshadow-ledger.ts";
import { nameKey } from "../../project/ledgers/name-keys.ts";
import { formatRecapLines, toldWithinRequest } from "../../project/ledgers/recap.ts";
import { eventTitles, parseTimeline, validateTimeline } from "../../project/ledgers/timeline.ts";
import { followOutlineText } from "../../project/restructure/follow-outline-text.ts";
import { speaksOfOld } from "../../text/left-as-is.ts";
import { normalizeNewlines, splitLines } from "../../text/lines.ts";
import { sectionSpans, splitSections } from "../../text/markdown-sections.ts";
import { sectionBody } from "../../text/section-edits.ts";
import { estimateTokens, takeWithinBudget } from "../../text/token-budget.ts";
import { CANON_CHAPTERS_MAX_TOKENS, fitChaptersToBudget, listWrittenChapters } from "../canon/chapter-window.ts";
import { ledgerReadThrough } from "../canon/ledger-progress.ts";
import { newProblems } from "../canon/new-problems.ts";
import { generatedEntities, generatedForeshadowing, generatedTimeline } from "./generated-ledgers.ts";

/** Of a ledger that is too long to be sent whole. */
const EXCERPT_MAX_TOKENS = 6000;

interface LedgerTarget {
  target: "foreshadowing" | "entities" | "timeline";
  label: string;
  description: string;
  extract(ctx: ProjectContext, project: Project): Promise<boolean>;
}

const LEDGER_TARGETS: readonly LedgerTarget[] = [
  {
    target: "foreshadowing",
    label: "伏笔台账",
    description: "从故事主线「关键转折与伏笔」展开（需已填写故事主线）",
    extract: extractForeshadowLedger,
  },
  {
    target: "entities",
    label: "实体词表",
    description: "从正文抽取人物/地点/势力等实体（需已有章节正文）",
    extract: extractEntities,
  },
  {
    target: "timeline",
    label: "故事内时间线",
    description: "从正文提取时间事件（需已有章节正文）",
    extract: extractTimeline,
  },
];

export async function extractLedger(
  ctx: ProjectContext,
  { ledgerTargets = [] }: { ledgerTargets?: readonly string[] } = {},
): Promise<void> {
  await withProject(ctx, async (project) => {
    const named = [...new Set(ledgerTargets)].flatMap(
      (name) => LEDGER_TARGETS.find(({ target }) => target === name) ?? [],
    );
    const targets = named.length > 0 ? named : await pickTargets(ctx);
    if (targets.length === 0 || !(await followOutlineText(ctx, project))) return;
    for (const { extract } of targets) await extract(ctx, project);
  });
}

async function pickTargets(ctx: ProjectContext): Promise<LedgerTarget[]> {
  const labelOf = ({ label, description }: LedgerTarget) => `${label}（${description}）`;
  const picked = await ctx.adapter.interaction.pickMany(
    LEDGER_TARGETS.map(labelOf),
    "提取/重建设定台账（可多选，将按选择顺序串行执行，各自弹出 diff 确认）",
  );
  return LEDGER_TARGETS.filter((target) => picked?.includes(labelOf(target)));
}

async function extractForeshadowLedger(ctx: ProjectContext, project: Project): Promise<boolean> {
  if (!(await requireSynopsis(ctx, project, "提取伏笔台账"))) return false;
  const current = await readTextForUpdate(project.fs, docPath(project, "foreshadowing"));
  const told = toldWithinRequest(project);
  const isUntold = told.length === 0 && (await listWrittenChapters(project)).length > 0;
  return runExtractionFlow(ctx, project, {
    kind: "foreshadowing",
    label: "提取伏笔台账",
    rawName: "foreshadowing",
    current,
    ...(parseForeshadowLedger(current).length > 0 && {
      confirmOverwrite: "伏笔台账已有条目，继续会重新从故事主线生成整份台账（可在 diff 中拒绝，拒绝则原文件不变）。",
    }),
    buildPrompt: () => buildForeshadowSeedPrompt(project.synopsis, formatRecapLines(told)),
    normalize: generatedForeshadowing,
    gate: {
      validate: validateForeshadowLedger,
      isEmpty: (text) => parseForeshadowLedger(text).length === 0,
      emptyReason: "没有解析出任何条目",
      message: (reason, path) => `生成的伏笔台账不合规（${reason}），原始输出已存为 ${path}，台账未更新。`,
    },
    successMessage: isUntold
      ? "伏笔台账已生成。已写的章还没有提要可对照，条目都记作没埋过；先提取「故事内时间线」，再提取一次就会照实填。"
      : "伏笔台账已生成。",
    maxTokens: CANON_MAX_TOKENS,
  });
}

/** What sets the two ledgers apart that are read out of the chapters. */
interface ChapterLedger extends Pick<ExtractionFlowOptions, "label" | "successMessage"> {
  kind: "entities" | "timeline";
  noChapters: string;
  confirmOverwrite: string;
  /** Behind the numbers of the chapters that were sent. */
  noteEnd: string;
  buildPrompt(input: ExtractionInput): ReturnType<ExtractionFlowOptions["buildPrompt"]>;
  /** `now` is the ledger that the text takes the place of. */
  normalize(text: string, now?: string): string;
  /** What a request for further entries has to know of those that are there, in lines or sections, the oldest first. */
  excerpt(text: string): string[];
  name: string;
  count(text: string): number;
  /** Those that its entries name. */
  chapters(text: string): (number | null | undefined)[];
  /** For entries of which two may have one name: how a new one is headed beside those that are there. */
  headings?(text: string): (heading: string, section: string) => string;
  /** What new chapters tell of entries that are there. */
  amend?(text: string, reported: string): string;
  validate(text: string): string[];
  emptyReason: string;
  refusal(reason: string, path: string): string;
  rawOriginal?: true;
}

function extractEntities(ctx: ProjectContext, project: Project): Promise<boolean> {
  return extractFromChapters(ctx, project, {
    kind: "entities",
    label: "提取实体词表",
    noChapters: "还没有任何章节正文，暂无可抽取的实体。",
    confirmOverwrite: "实体词表已有条目，继续会重新生成整份词表（可在 diff 中拒绝，拒绝则原文件不变）。",
    noteEnd: "后续章节可在新章产生后再次提取并合并",
    buildPrompt: buildEntitiesExtractPrompt,
    normalize: (text, now = "") => withKnownReturns(generatedEntities(text), parseEntities(now)),
    excerpt: (text) =>
      parseEntities(text).map(
        ({ title, aliases }) => `- ${title}${aliases.length > 0 ? `（${aliases.join("、")}）` : ""}`,
      ),
    name: "实体词表",
    count: (text) => parseEntities(text).length,
    chapters: (text) => parseEntities(text).map(({ firstChapter }) => firstChapter),
    amend: (text, reported) => withReportedDeaths(text, parseEntities(reported)),
    validate: validateEntities,
    emptyReason: "没有解析出任何条目",
    refusal: (reason, path) => `生成的实体词表不合规（${reason}），原始输出已存为 ${path}，词表未更新。`,
    successMessage: "实体词表已生成。",
  });
}

function extractTimeline(ctx: ProjectContext, project: Project): Promise<boolean> {
  return extractFromChapters(ctx, project, {
    kind: "timeline",
    label: "提取故事内时间线",
    noChapters: "还没有任何章节正文，暂无可提取的时间线。",
    confirmOverwrite: "时间线已有事件，继续会重新生成整份时间线（可在 diff 中拒绝，拒绝则原文件不变）。",
    noteEnd: "后续章节可再次提取并合并",
    buildPrompt: buildTimelineExtractPrompt,
    normalize: generatedTimeline,
    excerpt: (text) => splitSections(text).sections.map(({ block }) => block),
    name: "故事内时间线",
    count: (text) => parseTimeline(text).length,
    chapters: (text) => parseTimeline(text).map(({ chapter }) => chapter),
    headings: eventTitles,
    validate: validateTimeline,
    emptyReason: "没有解析出任何事件",
    refusal: (reason, path) => `生成的时间线不合规（${reason}），原始输出已存为 ${path}，时间线未更新。`,
    rawOriginal: true,
    successMessage: "故事内时间线已生成。",
  });
}

async function extractFromChapters(ctx: ProjectContext, project: Project, ledger: ChapterLedger): Promise<boolean> {
  const { kind } = ledger;
  const written = await listWrittenChapters(project);
  if (written.length === 0) {
    ctx.adapter.notify.info(ledger.noChapters);
    return false;
  }
  const current = await readTextForUpdate(project.fs, docPath(project, kind));
  const { readThrough, isRecorded } = ledgerReadThrough(project, kind, written, ledger.chapters(current));
  // A reply has room for the whole ledger and as much of new entries, or only for these.
  const isLong = estimateTokens(current) > clampMaxTokens(CANON_MAX_TOKENS, getSettings(ctx)) / 2;
  const { chaptersText, range, last } = nextChapters(written, readThrough, {
    repeats: !(isLong && kind === "timeline"),
    isRecorded,
  });
  if (!last) {
    ctx.adapter.notify.info(`没有新章节可读：${ledger.name}已记到第 ${readThrough} 章。`);
    return false;
  }
  const goesOn = last === written.at(-1) ? "" : "，再次提取会接着读";
  const note = range && `（正文较多，已截取${range}，共 ${written.length} 章；${ledger.noteEnd}）`;
  const chapters = { chaptersText, chaptersNote: note };
  const isWritten = await runExtractionFlow(ctx, project, {
    kind,
    label: ledger.label,
    rawName: kind,
    current,
    mayBeUpToDate: true,
    ...(isLong ? addEntries(ledger, chapters, current) : rewriteLedger(ledger, chapters, current)),
    successMessage:
      (isLong ? `${ledger.name}已记到第 ${last.index} 章。` : ledger.successMessage) +
      (range && `正文较多，本次读了${range}（共 ${written.length} 章）${goesOn}。`),
    maxTokens: CANON_MAX_TOKENS,
  });
  if (isWritten) {
    const ledgersReadThrough = { ...project.meta.ledgersReadThrough, [kind]: snapshotKey(last.id, last.index) };
    await saveProjectMeta(project, { ...project.meta, ledgersReadThrough });
  }
  return isWritten;
}

type LedgerChange = Pick<ExtractionFlowOptions, "buildPrompt" | "normalize" | "gate" | "confirmOverwrite">;

function rewriteLedger(ledger: ChapterLedger, chapters: ExtractionInput, current: string): LedgerChange {
  const { buildPrompt, normalize, count, validate, confirmOverwrite, emptyReason, refusal } = ledger;
  const known = normalizeNewlines(current);
  return {
    ...(count(current) > 0 && { confirmOverwrite }),
    buildPrompt: () => buildPrompt({ ...chapters, current }),
    normalize: (reply, now, keeps) => {
      const text = normalize(reply, now);
      if (count(now) === 0 || count(text) === 0) return text;
      const isWhole = !chapters.chaptersNote && !splitLines(reply).some(speaksOfOld);
      const last = Math.max(...ledger.chapters(text).map((chapter) => chapter ?? 0));
      const isReached = (chapter?: number | null) => Boolean(chapter && chapter <= last);
      // One without a chapter is the author's own plan, and what he has written since the request no model has seen.
      const mayGo = (entry: string) => isWhole && known.includes(entry) && ledger.chapters(entry).some(isReached);
      return newLedgerText(now, text, { mayGo, keeps }) + text.slice(text.trimEnd().length);
    },
    gate: {
      // Of its last entry a part would be missing.
      validate: (text, { before, truncated }) => [
        ...validate(text),
        ...(truncated && count(before) > 0 ? ["输出不完整"] : []),
      ],
      isEmpty: (text) => count(text) === 0,
      emptyReason,
      message: refusal,
      ...(ledger.rawOriginal && { rawOriginal: true }),
    },
  };
}

/** What the ledger holds keeps every byte. */
function addEntries(ledger: ChapterLedger, chapters: ExtractionInput, current: string): LedgerChange {
  const { buildPrompt, normalize, excerpt, count, validate, emptyReason, refusal, amend = (text) => text } = ledger;
  return {
    buildPrompt: () => {
      const newestFirst = takeWithinBudget(excerpt(current).reverse(), EXCERPT_MAX_TOKENS, estimateTokens);
      return buildPrompt({ ...chapters, current: newestFirst.reverse().join("\n"), isAddition: true });
    },
    normalize: (reply, now) => {
      const added = normalize(reply);
      // Alone, so that the gate finds no ledger in it and keeps it.
      if (count(added) === 0 && !isNoChangeSection(added)) return added;
      const headingOf = ledger.headings?.(now) ?? ((heading: string) => heading);
      const entries = sectionSpans(added).map((section): [string, CanonSectionOp] => {
        const name = headingOf(section.heading, added.slice(section.start, section.end));
        return [nameKey(name), { op: "add", name, body: sectionBody(added, section) }];
      });
      return mergeCanonSections(amend(now, added), [...new Map(entries).values()], { isLedger: true });
    },
    gate: {
      validate: (text, { before }) => newProblems(validate, text, before),
      isEmpty: (text) => count(text) === 0,
      emptyReason,
      message: refusal,
      rawOriginal: true,
    },
  };
}

/**
 * All chapters where they fit; else as many as fit behind those that the ledger knows, or from the beginning on where
 * nobody recorded that they have been read. Without `repeats` none that is known comes again: events that are only added
 * would stand there twice, while names are recognized.
 */
function nextChapters(
  written: readonly ChapterFile[],
  lastKnown: number,
  { repeats, isRecorded }: { repeats: boolean; isRecorded: boolean },
): {
  chaptersText: string;
  /** In words; "" for all. */
  range: string;
  last: ChapterFile | undefined;
} {
  const later = written.filter(({ index }) => index > lastKnown);
  const whole = fitChaptersToBudget(repeats ? written : later, CANON_CHAPTERS_MAX_TOKENS);
  if (whole.omitted === 0) return { ...whole, range: "", last: whole.kept.at(-1) };
  if (isRecorded && later.length === 0) return { chaptersText: "", range: "", last: undefined };
  const isLater = later.length > 0 && later.length < written.length;
  const { kept, chaptersText } = isLater ? fitChaptersToBudget(later, CANON_CHAPTERS_MAX_TOKENS) : whole;
  const last = kept.at(-1);
  return { chaptersText, range: isLater ? `第 ${kept[0]?.index}~${last?.index} 章` : `前 ${kept.length} 章`, last };
}
