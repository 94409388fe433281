/**
 * Findings name their chapter by number, and so do the ids by which the author dismisses them. When chapters move, both
 * move along, or he would see a finding again, and not see that of the chapter which has the number now.
 */
import { shortHash36 } from "../../text/text-hash.ts";
import { DRIFT_KINDS, type DriftKind } from "./report-terms.ts";

/** Everything before the chapter's number, the number, and that of a second chapter where the finding is about two. */
const NUMBERED_ID_RES = [
  /^((?:health|knowledge):)(\d+)(?=:)/,
  /^((?:lint|phrase|degeneration):[^:]*:)(\d+)(?=:)/,
  /^(pacing:climaxRun:\d+:)(\d+)$/,
  /^(timeline:gap:)(\d+)(?=-)/,
  /^(timeline:(?:backward|season|age:.*):)(\d+)-(\d+)$/s,
];

/** `numbers` gives the new number of an old one, or null: then nobody finds the issue again. The same list when none moves. */
export function renumberIssueIds(ids: string[], numbers: ReadonlyMap<number, number | null>): string[] {
  const drift = ids.some((id) => id.startsWith(DRIFT_PROPOSAL_PREFIX)) ? renumberedDriftIds(numbers) : undefined;
  const moved = ids.flatMap((id) => drift?.get(id) ?? renumberIssueId(id, numbers) ?? []);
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

/** "outline-drift.md" has a line for each planned chapter that no longer fits. One that is gone is no finding any more. */
export function renumberDriftReport(text: string, numbers: ReadonlyMap<number, number | null>): string {
  return text.replace(/^- 第([0-9]+)章(?=[｜|])/gm, (whole, chapter) => {
    const number = numbers.get(Number(chapter));
    return number === undefined ? whole : number === null ? "- 已删的章" : `- 第${number}章`;
  });
}
