/** The last look at a text before it takes a chapter's place: repeated lines, a cut-off end, the model's own remarks. */
import type { ProjectContext } from "../../src/platform/platform-adapter.ts";
import { type ChapterDraft, sendChapterDraft } from "../ai/host-registry.ts";
import { filterDegenerationIssues, scanDegeneration } from "../checks/prose/degeneration.ts";
import { stripChapterIdMarker } from "../project/outline/chapter-id.ts";
import type { DegenerationIssue } from "../project/review/check-issue.ts";
import { DEGENERATION_KIND_LABELS } from "../project/review/check-labels.ts";
import { occurrenceAt } from "../project/review/issue-occurrence.ts";
import { isRestLeftAsIs } from "../text/left-as-is.ts";
import { lineSpans, splitLines } from "../text/lines.ts";
import { listItem } from "../text/list-marks.ts";
import { isPartOf } from "../text/text-overlap.ts";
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
  const keyOf = ({ kind, quote }: GateIssue) => (kind === "truncated" ? kind : quote);
  const own = new Set(blockingDegeneration(index, before).map(keyOf));
  const found = blockingDegeneration(index, text).filter((issue) => !own.has(keyOf(issue)));
  const remarks = remarksOnRest(index, text, before).filter(
    ({ quote }) => !found.some((issue) => issue.quote === quote),
  );
  const issues: GateIssue[] = [...found, ...remarks];
  if (issues.length === 0) return true;
  const lines = issues.slice(0, LISTED).map(({ kind, quote, occurrences: [place] }) => {
    return `· 第${(place?.line ?? 0) + 1}行 ${DEGENERATION_KIND_LABELS[kind] ?? kind}：${cutToLength(quote, QUOTE_CHARS)}`;
  });
  if (issues.length > LISTED) lines.push(`…另有 ${issues.length - LISTED} 处`);
  const heading = `第${index}章命中 ${issues.length} 处退化硬伤（复读/截断/占位/工程词），建议先改再存：`;
  const message = [heading, ...lines, "", "仍要存入正文吗？"].join("\n");
  const choices = ["返回修改（先不存）", SAVE_ANYWAY] as const;
  return (await ctx.adapter.interaction.confirm(message, choices, { level: "warn", modal: true })) === SAVE_ANYWAY;
}

/** 无需修改。 修改前： */
const TALK_OF_CHANGES_RE = /(?:无[需须]|不(?:需要|用)).{0,4}(?:修改|改动|调整|润色)|(?:修改[前后]|原文)\**[：:]/;

/** 其余部分不变。 and a list may be a story's own, but not where the rest of the old text is missing. */
function remarksOnRest(index: number, text: string, before: string): GateIssue[] {
  if (!before || !isPartOf(before, text)) return [];
  const own = new Set(splitLines(before));
  const isListed = (line: string) => listItem(line) !== undefined;
  const hasLists = [...own].some(isListed);
  return lineSpans(text).flatMap(({ start, end }): GateIssue[] => {
    const line = text.slice(start, end);
    const isTalk = isRestLeftAsIs(line) || TALK_OF_CHANGES_RE.test(line) || (!hasLists && isListed(line));
    if (own.has(line) || !isTalk) return [];
    const quote = line.trim();
    return [{ kind: "placeholder", quote, occurrences: [occurrenceAt({ index, content: text }, start, end - start)] }];
  });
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
