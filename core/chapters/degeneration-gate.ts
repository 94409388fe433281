/** The last look at a text before it takes a chapter's place: repeated lines, a cut-off end, the model's own remarks. */
import type { ProjectContext } from "../../src/platform/platform-adapter.ts";
import { type ChapterDraft, sendChapterDraft } from "../ai/host-registry.ts";
import { filterDegenerationIssues, scanDegeneration } from "../checks/prose/degeneration.ts";
import { stripChapterIdMarker } from "../project/outline/chapter-id.ts";
import type { DegenerationIssue } from "../project/review/check-issue.ts";
import { DEGENERATION_KIND_LABELS } from "../project/review/check-labels.ts";
import { occurrenceAt } from "../project/review/issue-occurrence.ts";
import { standsForMissing } from "../text/left-as-is.ts";
import { lineSpans, splitLines } from "../text/lines.ts";
import { listItem } from "../text/list-marks.ts";
import { correctsText, speaksOfFaults, speaksOfUntouched } from "../text/talk-of-text.ts";
import { isPartOf, missingShare } from "../text/text-overlap.ts";
import { cutToLength } from "../text/word-count.ts";

type GateIssue = Pick<DegenerationIssue, "kind" | "quote" | "occurrences">;

const LISTED = 4;
const QUOTE_CHARS = 28;
const SAVE_ANYWAY = "仍然存入";

export function blockingDegeneration(
  index: number,
  text: string,
  ignored: readonly string[] = [],
): DegenerationIssue[] {
  const issues = scanDegeneration({ index, content: stripChapterIdMarker(text) });
  return filterDegenerationIssues(issues, ignored).filter(({ severity }) => severity === "blocking");
}

const REFUSAL_MAX_LENGTH = 300;

/** What a model answers instead of a chapter: the line that says so. A longer text is one, whatever it begins with. */
export function refusalIn(text: string): string | undefined {
  const content = text.trim();
  if (content.length >= REFUSAL_MAX_LENGTH) return undefined;
  const isRefusal = scanDegeneration({ index: 0, content }).some(
    ({ kind, severity, occurrences: [place] }) => kind === "refusal" && severity === "blocking" && place?.line === 0,
  );
  return isRefusal ? splitLines(content)[0] : undefined;
}

/** True when the text may be saved. What the text `before` had already is the author's own. */
export async function confirmDegenerationGate(
  ctx: ProjectContext,
  index: number,
  text: string,
  before = "",
): Promise<boolean> {
  const remarks = remarksInPlaceOf(before, index, text);
  const issues = withRemarks(newDegeneration(index, text, before), remarks);
  const isStump = isStumpOf(before, text);
  const isOnlyStump = isStump && issues.length === 0;
  const found = isOnlyStump ? [issueAt("truncated", index, text, { start: 0, end: text.length })] : issues;
  return mayBeSaved(ctx, index, found, isStump || remarks.length > 0);
}

/** True for what a model answered instead of the chapter, or for a part of it that says so. */
export function isAnswerFor(before: string, text: string): boolean {
  return remarksInPlaceOf(before, 0, text).length > 0 || isStumpOf(before, text);
}

/** The same for a passage, which may end in the middle of a sentence, and be cut down to a word. */
export async function confirmPassage(
  ctx: ProjectContext,
  index: number,
  text: string,
  before: string,
): Promise<boolean> {
  const found = isPartOf(before, text) ? newDegeneration(index, text, before) : [];
  const issues = found.filter(({ kind }) => kind !== "truncated");
  return mayBeSaved(ctx, index, withRemarks(issues, remarksInPlaceOf(before, index, text, true)));
}

function newDegeneration(index: number, text: string, before: string): GateIssue[] {
  const keyOf = ({ kind, quote }: GateIssue) => (kind === "truncated" ? kind : quote);
  const own = new Set(blockingDegeneration(index, before).map(keyOf));
  return blockingDegeneration(index, text).filter((issue) => !own.has(keyOf(issue)));
}

/** The same line may be found as both. */
function withRemarks(found: readonly GateIssue[], remarks: readonly GateIssue[]): GateIssue[] {
  return [...found, ...remarks.filter(({ quote }) => !found.some((issue) => issue.quote === quote))];
}

async function mayBeSaved(
  ctx: ProjectContext,
  index: number,
  issues: readonly GateIssue[],
  isPart = false,
): Promise<boolean> {
  if (issues.length === 0) return true;
  const lines = issues.slice(0, LISTED).map(({ kind, quote, occurrences: [place] }) => {
    return `· 第${(place?.line ?? 0) + 1}行 ${DEGENERATION_KIND_LABELS[kind] ?? kind}：${cutToLength(quote, QUOTE_CHARS)}`;
  });
  if (issues.length > LISTED) lines.push(`…另有 ${issues.length - LISTED} 处`);
  const heading = `第${index}章命中 ${issues.length} 处退化硬伤（复读/截断/占位/工程词），建议先改再存：`;
  const part = isPart ? ["这一稿没有写全，存入会换掉整章。"] : [];
  const message = [heading, ...lines, "", ...part, "仍要存入正文吗？"].join("\n");
  const choices = ["返回修改（先不存）", SAVE_ANYWAY] as const;
  return (await ctx.adapter.interaction.confirm(message, choices, { level: "warn", modal: true })) === SAVE_ANYWAY;
}

/** 写得很好，不用动。 or the one paragraph that has changed is no new version of a chapter. A short one has something of most. */
function isStumpOf(before: string, text: string): boolean {
  return text.trim().length * 3 < before.trim().length && missingShare(before, text) > 0.75;
}

const isMarkup = (line: string) => listItem(line) !== undefined || /^\s*(?:\*\*|#{1,6}\s|\|)/.test(line);

/**
 * What a model says where the text itself should stand: 其余部分不变。 本章没有错别字。 or its advice in a list. A story may have such
 * lines, but not where the rest of the old text is missing.
 */
function remarksInPlaceOf(before: string, index: number, text: string, mayHaveLists = false): GateIssue[] {
  if (!before) return [];
  const own = splitLines(before);
  const known = new Set(own);
  const isListed = mayHaveLists || own.some(isMarkup) ? () => false : isMarkup;
  const isRemark = (line: string) =>
    standsForMissing(line) ||
    speaksOfUntouched(line) ||
    speaksOfFaults(line, before) ||
    correctsText(line, before) ||
    isListed(line);
  const remarks = lineSpans(text).filter(({ start, end }) => {
    const line = text.slice(start, end);
    return !known.has(line) && isRemark(line);
  });
  if (remarks.length === 0) return [];
  // A correction quotes the text, and is no part of it.
  const story = splitLines(text).filter((line) => known.has(line) || !isRemark(line));
  const isMissing = isPartOf(before, text) || isPartOf(before, story.join("\n"));
  return isMissing ? remarks.map((span) => issueAt("placeholder", index, text, span)) : [];
}

function issueAt(
  kind: GateIssue["kind"],
  index: number,
  content: string,
  { start, end }: { start: number; end: number },
): GateIssue {
  const quote = content.slice(start, end).trim();
  return { kind, quote, occurrences: [occurrenceAt({ index, content }, start, end - start)] };
}

/**
 * For a text that the author won't have in the book as it is: it waits in the chapter's editor. Where it finds no place
 * there, its pending copy has it, and he is told `otherwise`.
 */
export async function openForMending(ctx: ProjectContext, draft: ChapterDraft, otherwise: string): Promise<boolean> {
  const isOpen = await sendChapterDraft(draft);
  ctx.adapter.notify.info(
    isOpen ? "已按退化检查暂停写入。这一稿已放进本章的编辑框，改掉硬伤后点「保存」。" : otherwise,
  );
  return isOpen;
}
