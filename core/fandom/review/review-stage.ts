/**
 * Looks for what a model gets wrong about a source work: people whom the draft misses, people of other works, confused
 * identities, names in two spellings. What it corrects and what the author should look at himself is noted for him.
 */
import type { NoticeLevel } from "../../../src/platform/interaction.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { formatLlmError } from "../../ai/llm-errors.ts";
import { webSearchKind } from "../../ai/provider-options.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import type { FactCheckEntry } from "../../craft/prompts/fandom-checks.ts";
import { buildFandomReviewPrompt } from "../../craft/prompts/fandom-research.ts";
import type { FandomArchive } from "../../project/bible/fandom-archive.ts";
import { hasSectionContent } from "../../project/bible/fandom-archive.ts";
import { fandomEventEntries } from "../../project/bible/fandom-entries.ts";
import { sameCharacterName } from "../../project/bible/person-names.ts";
import { askArchivist, exampleNames, unlessCancelled } from "../fandom-request.ts";
import {
  type AuditedSections,
  absentRemovals,
  applyCanonAudit,
  type CanonAudit,
  entryLabel,
  kindInSections,
  parseCanonAudit,
} from "../replies/canon-audit.ts";
import { createEntry, formatEntry } from "../replies/entry-line.ts";
import type { SourceResearch } from "../research-stage.ts";
import { factCheckArchiveEntries } from "./fact-check.ts";
import { rosterEntries, runIndependentRoster } from "./independent-roster.ts";
import { rosterBriefCoverage, rosterNames } from "./name-coverage.ts";
import { findChangedRosterSpellings, findRosterNameVariants } from "./name-spellings.ts";

const MAX_TOKENS = 4096;
const PEOPLE_ADDED = 20;
const PEOPLE_CHECKED = 12;
const EVENTS_CHECKED = 8;
const MISSES_NAMED = 5;

/** Kept for one moment before the comparison: one by one, they would push each other off the screen. */
export interface ReviewNote {
  level: Exclude<NoticeLevel, "error">;
  text: string;
}

interface ReviewInput {
  sourceWork: string;
  draft: AuditedSections;
  /** The archive as it stands. */
  current: FandomArchive;
  research: SourceResearch;
  /** The provider searches the web for this request. */
  webSearch: boolean;
  /** The protagonist, where the book has made him up. */
  nonCanon: string | undefined;
}

interface ReviewedDraft {
  sections: AuditedSections;
  /** Absent when the review has failed. */
  audit?: CanonAudit;
  notes: ReviewNote[];
}

/** Fails when the author cancels. Any other failure leaves the draft as it was before that step. */
export async function reviewDraft(ctx: ProjectContext, input: ReviewInput): Promise<ReviewedDraft> {
  const { research, current } = input;
  const notes: ReviewNote[] = [];
  const warn = (text: string) => void notes.push({ level: "warn", text });
  const independentRoster = research.material ? await nameAnew(ctx, input) : "";
  const reviewed = shownSections(input);
  const reply = unlessCancelled(await requestReview(ctx, input, reviewed, independentRoster));
  const read = reply.ok ? parseCanonAudit(reply.text, (name) => kindInSections(reviewed, name)) : undefined;
  // A reply without any part of a report is none that found nothing.
  const audit = read && Object.values(read).some((part) => part.length > 0) ? read : undefined;
  const failure = reply.error ? formatLlmError(reply.error) : "回复里没有校对结论";
  if (!audit) warn(`校对轮未完成（${failure}），将以未校对的草稿进确认。`);
  const unplaced = audit ? [...(audit.unplaced ?? []), ...absentRemovals(reviewed, audit)] : [];
  if (unplaced.length > 0) warn(unplacedWarning("校对", unplaced));

  let sections = audit ? applyCanonAudit(input.draft, audit) : input.draft;
  sections = await checkFacts(ctx, input, sections, notes);
  sections = { ...sections, roster: fillIn(sections.roster, research.characters, notes) };
  for (const warning of [
    spellingVariants(sections.roster),
    changedSpellings(current.roster, sections.roster),
    uncoveredPeople(sections.roster, input),
  ]) {
    if (warning) warn(warning);
  }
  return { sections, notes, ...(audit && { audit }) };
}

/** People whom the material names and the draft lacks, for the review to look at. */
async function nameAnew(ctx: ProjectContext, { sourceWork, draft, research }: ReviewInput): Promise<string> {
  const { notify } = ctx.adapter;
  const { brief, material } = research;
  const { entries, error } = await runIndependentRoster(ctx, { sourceWork, research: brief, material });
  if (error) notify.warn(`独立复述未完成（${formatLlmError(error)}），校对轮按原流程继续。`);
  const known = rosterNames(draft.roster);
  const added = entries.filter(({ name }) => !known.some((other) => sameCharacterName(other, name)));
  const roster = added.map(({ line }) => line).join("\n");
  const { misses } = rosterBriefCoverage({ roster, research: brief, material });
  const grounded = added.filter(({ name }) => !misses.includes(name)).slice(0, PEOPLE_ADDED);
  if (grounded.length === 0) return "";
  const names = exampleNames(grounded.map(({ name }) => name));
  notify.info(`独立复述列出 ${grounded.length} 位草稿里没有的人物（${names}），已交给校对轮核对。`);
  return grounded.map(({ line }) => line).join("\n");
}

/** Where a section was not drafted, the one that the book has is reviewed. */
function shownSections({ draft, current }: ReviewInput): AuditedSections {
  const standing = (section: string) => (hasSectionContent(section) ? section : "");
  return {
    roster: draft.roster,
    settings: draft.settings || standing(current.settings),
    events: draft.events || standing(current.events),
  };
}

function unplacedWarning(step: string, corrections: readonly string[]): string {
  const all = corrections.map((correction) => `「${correction}」`).join("、");
  return `${step}回复里有 ${corrections.length} 条没对上档案条目，没有写进档案：${all}。请自己核对后修改。`;
}

function requestReview(ctx: ProjectContext, input: ReviewInput, reviewed: AuditedSections, independentRoster: string) {
  const { sourceWork, current, research, webSearch, nonCanon } = input;
  const prompt = buildFandomReviewPrompt({
    sourceWork,
    ...reviewed,
    deviation: current.deviation,
    research: research.brief,
    material: research.material,
    independentRoster,
    nonCanon: nonCanon && `- 主角：${nonCanon}`,
    webSearch,
  });
  return askArchivist(ctx, prompt, {
    label: "生成原作档案 · 校对",
    maxTokens: MAX_TOKENS,
    autoContinue: true,
    webSearch,
  });
}

/** Holds what is new in the archive against the web, where the program can search it itself. */
async function checkFacts(
  ctx: ProjectContext,
  { sourceWork, current, research }: ReviewInput,
  sections: AuditedSections,
  notes: ReviewNote[],
): Promise<AuditedSections> {
  if (webSearchKind(getSettings(ctx)) !== "deepseek-search-api") return sections;
  const entries = changedEntries(current, sections);
  if (entries.length === 0) return sections;
  const title = "正在生成：原作档案 · 事实核实（检索按次计费）";
  const { verdicts, unplaced, checked, searched, error } = await ctx.adapter.interaction.withProgress(
    { title, cancellable: true },
    (progress, signal) =>
      factCheckArchiveEntries(ctx, {
        sourceWork,
        entries,
        material: research.material,
        signal,
        onProgress: (text) => progress.report(text),
      }),
  );
  if (error) {
    notes.push({ level: "warn", text: `事实核实未完成（${formatLlmError(error)}），档案按校对后的草稿进确认。` });
    return sections;
  }
  if (checked === 0) return sections;
  const fixes = verdicts.flatMap(({ entryKind: kind, name, correct: line }) => (line ? { kind, name, line } : []));
  if (fixes.length > 0) {
    const parts = [
      ["roster", "条人物简介"],
      ["events", "条原作事件"],
    ].flatMap(([kind, what]) => {
      const names = fixes.filter((fix) => fix.kind === kind).map(({ name }) => name);
      return names.length > 0 ? `${names.length} ${what}（${exampleNames(names)}）` : [];
    });
    notes.push({ level: "warn", text: `事实核实按检索资料修正了 ${parts.join("、")}，确认前请复核。` });
  }
  if (unplaced.length > 0) notes.push({ level: "warn", text: unplacedWarning("事实核实", unplaced) });
  notes.push({
    level: "info",
    text: `事实核实：核了 ${checked} 条（检索 ${searched} 次），按资料修正 ${fixes.length} 条。`,
  });
  return applyCanonAudit(sections, { verdict: "", missing: [], fixes, removals: [] });
}

function changedEntries(current: FandomArchive, { roster, events }: AuditedSections): FactCheckEntry[] {
  const known = rosterEntries(current.roster);
  const people = rosterEntries(roster).filter(({ name, line }) => {
    const before =
      known.find((other) => other.name === name) ?? known.find((other) => sameCharacterName(other.name, name));
    return before?.line !== line;
  });
  const standing = new Set(fandomEventEntries(current.events).map(({ line }) => line));
  const changed = fandomEventEntries(events).filter(({ line }) => !standing.has(line));
  return [
    ...people.slice(0, PEOPLE_CHECKED).map((person) => ({ kind: "roster" as const, ...person })),
    ...changed
      .slice(0, EVENTS_CHECKED)
      .map(({ title, line }) => ({ kind: "events" as const, name: entryLabel(line) ?? title, line })),
  ];
}

/** People whom a database lists may not be missing. */
function fillIn(roster: string, characters: SourceResearch["characters"], notes: ReviewNote[]): string {
  const known = rosterNames(roster);
  const missing = characters.flatMap(({ name, intro }) => {
    const entry = createEntry(name, intro || "原作人物");
    return entry && !known.some((other) => sameCharacterName(other, entry.name)) ? entry : [];
  });
  if (missing.length === 0) return roster;
  const added = missing.slice(0, PEOPLE_ADDED);
  const names = exampleNames(missing.map(({ name }) => name));
  notes.push({
    level: "info",
    text: `按权威源补录 ${added.length} 位名单里没有的原作人物（${names}）——资料里有条目、可直接核对。`,
  });
  return [roster.trim(), ...added.map(formatEntry)].join("\n");
}

function spellingVariants(roster: string): string | undefined {
  const pairs = findRosterNameVariants(roster);
  if (pairs.length === 0) return undefined;
  const examples = pairs.slice(0, 3).map(({ a, b }) => `「${a}」与「${b}」`);
  return `人物名单里有 ${pairs.length} 组只差一个字的写法：${examples.join("、")}。疑似同一人的译名不一致（同人档案里这种双条会让后续设定与正文在两种写法间来回漂移），确认前请核对是同一人还是两个人。`;
}

function changedSpellings(before: string, after: string): string | undefined {
  const pairs = findChangedRosterSpellings(rosterNames(before), rosterNames(after));
  if (pairs.length === 0) return undefined;
  const examples = pairs.slice(0, 3).map(({ old, next }) => `「${next}」（旧档案写「${old}」）`);
  return `本次名单有 ${pairs.length} 个写法与旧档案只差一个字：${examples.join("、")}——旧档案用的是另一个写法，疑似译名漂移（同一份文档里两种写法会让后续设定与正文来回横跳），确认前请统一。`;
}

/** People who came into the roster without a word of them in the research. */
function uncoveredPeople(roster: string, { research, current }: ReviewInput): string | undefined {
  const { brief, material, isPartial } = research;
  if (!brief) return undefined;
  const coverage = rosterBriefCoverage({ roster, research: brief, material, baseline: current.roster });
  const { checked, grounded, misses, lowCoverage } = coverage;
  if (misses.length === 0) return undefined;
  const examples = misses.slice(0, MISSES_NAMED).map((name) => `「${name}」`);
  const names = examples.join("、") + (misses.length > MISSES_NAMED ? ` 等 ${misses.length} 人` : "");
  const note = isPartial ? "（本次底稿被裁剪/截断过，覆盖结论仅供参考。）" : "";
  return lowCoverage
    ? `检索底稿只覆盖了本次新增名单的 ${grounded}/${checked} 人：其余条目是按模型记忆写的，保真度取决于底稿，确认前请逐个核对（例如${names}），或在素材箱补全底稿后重新生成。${note}`
    : `有 ${misses.length} 条新增名单未在检索底稿里出现（例如${names}）——可能是底稿没覆盖到，也可能是模型凭记忆补的，确认前请核对。${note}`;
}
