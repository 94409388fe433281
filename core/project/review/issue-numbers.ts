/**
 * Findings name their chapter by number, and so do the ids by which the author dismisses them. When chapters move, both
 * move along, or he would see a finding again, and not see that of the chapter which has the number now.
 */
import { fieldLine } from "../../text/field-lines.ts";
import { splitLines } from "../../text/lines.ts";
import { subsectionTitle } from "../../text/markdown-sections.ts";
import { shortHash36 } from "../../text/text-hash.ts";
import { parseChapterList } from "./chapter-mentions.ts";
import { DRIFT_KINDS, type DriftKind } from "./report-terms.ts";

/** Everything before the chapter's number, the number, and that of a second chapter where the finding is about two. */
const NUMBERED_ID_RES = [
  /^((?:health|knowledge):)(\d+)(?=:)/,
  /^((?:lint|phrase|degeneration):[^:]*:)(\d+)(?=:)/,
  /^(pacing:climaxRun:\d+:)(\d+)$/,
  /^(timeline:gap:)(\d+)(?=-)/,
  /^(timeline:(?:backward|season|age:.*):)(\d+)-(\d+)$/s,
];

/**
 * `numbers` gives the new number of an old one, or null: then nobody finds the issue again. `renamed` has the new ids of
 * those that don't tell their chapters. The same list when none moves.
 */
export function renumberIssueIds(
  ids: string[],
  numbers: ReadonlyMap<number, number | null>,
  renamed: ReadonlyMap<string, string> = new Map(),
): string[] {
  const drift = ids.some((id) => id.startsWith(DRIFT_PROPOSAL_PREFIX)) ? renumberedDriftIds(numbers) : undefined;
  const moved = ids.flatMap((id) => drift?.get(id) ?? renamed.get(id) ?? renumberIssueId(id, numbers) ?? []);
  return moved.length === ids.length && moved.every((id, at) => id === ids[at]) ? ids : [...new Set(moved)];
}

function renumberIssueId(id: string, numbers: ReadonlyMap<number, number | null>): string | undefined {
  const match = NUMBERED_ID_RES.map((pattern) => pattern.exec(id)).find((found) => found !== null);
  if (!match) return id;
  const [whole, family = "", ...chapters] = match;
  const now = chapters.filter(Boolean).map((chapter) => {
    const number = numbers.get(Number(chapter));
    return number === undefined ? chapter : number;
  });
  return now.includes(null) ? undefined : family + now.join("-") + id.slice(whole.length);
}

/** Each report speaks of newly written chapters, so its ids say nothing about the next. */
export const DRIFT_PROPOSAL_PREFIX = "sync:drift:";

export function driftProposalId(chapter: number, kind: DriftKind): string {
  return DRIFT_PROPOSAL_PREFIX + shortHash36(`${chapter}|${kind}`);
}

function renumberedDriftIds(numbers: ReadonlyMap<number, number | null>): Map<string, string> {
  const moves = [...numbers].flatMap(([old, now]) => (now === null ? [] : [[old, now] as const]));
  return new Map(
    moves.flatMap(([old, now]) => DRIFT_KINDS.map((kind) => [driftProposalId(old, kind), driftProposalId(now, kind)])),
  );
}

/** What an event of the source work, in the report on where the book left it, suggests to change in these chapters. */
export function deviationProposalId(event: string, verdict: string, chapters: readonly number[]): string {
  return `sync:deviation:${shortHash36(`${event}|${verdict}|${chapters.join(",")}`)}`;
}

/** The ids of the proposals in "canon-deviation.md", in its order: they change when its chapters get other numbers. */
export function deviationProposalIds(report: string): string[] {
  const entries: { event: string; verdict: string; chapters: string }[] = [];
  for (const line of splitLines(report)) {
    const event = subsectionTitle(line);
    if (event !== null) entries.push({ event, verdict: "", chapters: "" });
    const [entry, field] = [entries.at(-1), fieldLine(line)];
    if (entry && field?.label === "判定") entry.verdict = field.value.trim();
    if (entry && field?.label === "涉及章节") entry.chapters = field.value;
  }
  return entries.map(({ event, verdict, chapters }) =>
    deviationProposalId(event.trim(), verdict, parseChapterList(chapters)),
  );
}
