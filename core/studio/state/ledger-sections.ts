/** The book's ledgers of clues and of story time, with what is due and what doesn't add up. */
import type { Project } from "../../../src/platform/book/project.ts";
import { foreshadowSleep, isForeshadowOpen, OVERDUE_AFTER_CHAPTERS } from "../../project/ledgers/foreshadow-ledger.ts";
import { checkTimeline } from "../../project/ledgers/timeline-check.ts";
import type { StudioState } from "../state-protocol.ts";
import { findings, noFindings } from "./findings.ts";

/**
 * `current` is the chapter that sleep is measured from. An entry is overdue only while it is open
 * and its sleep is known: exactly `OVERDUE_AFTER_CHAPTERS` already counts, and null never does.
 */
export function foreshadowState({ foreshadow }: Project, current: number): StudioState["foreshadow"] {
  const entries = foreshadow.map((entry) => {
    const { extra: _, ...fields } = entry;
    const open = isForeshadowOpen(entry);
    const dormant = foreshadowSleep(entry, current);
    return { ...fields, open, dormant, overdue: open && dormant !== null && dormant >= OVERDUE_AFTER_CHAPTERS };
  });
  return { currentIndex: current, entries };
}

export const noTimeline = (): StudioState["timeline"] => {
  const { issues: conflicts, ...counts } = noFindings("warning", "info");
  return { events: [], conflicts, ...counts, currentDay: null };
};

export function timelineState(
  { timeline, entities, meta }: Project,
  dismissed: ReadonlySet<string>,
  current: number,
): StudioState["timeline"] {
  // The shared lists themselves: the check remembers its answer by them.
  const open = checkTimeline(timeline, { entities }).filter(({ id }) => !dismissed.has(id));
  const { issues: conflicts, ...counts } = findings(open, ["warning", "info"]);
  // Events without a day or a chapter tell nothing here, and those of chapters after `current`
  // haven't happened yet. With `current` 5, day 3 in chapter 4 counts and day 9 in chapter 6
  // doesn't.
  const days = timeline.flatMap(({ day, chapter }) =>
    day !== null && chapter !== null && chapter <= current ? day : [],
  );
  // Dismissed conflicts are gone from the list and the counts, but their ids stay in `ignored`.
  // Days needn't rise with the chapters, so the greatest is taken: 3, 7, 5 gives 7, and no day at
  // all gives null.
  return {
    events: timeline.map(({ extra: _, ...event }) => event),
    conflicts,
    ...counts,
    ignored: meta.ignoredIssues.filter((id) => id.startsWith("timeline:")),
    currentDay: days.reduce<number | null>((latest, day) => Math.max(latest ?? day, day), null),
  };
}
