/** The order in which the entries of a ledger are worth reading. */
import type { ForeshadowState, StudioState } from "../../../studio/studio-protocol.ts";

export type StoryEvent = StudioState["timeline"]["events"][number];

export function longestAsleepFirst(a: ForeshadowState, b: ForeshadowState): number {
  return Number(b.overdue) - Number(a.overdue) || (b.dormant ?? 0) - (a.dormant ?? 0);
}

/** Chapter by chapter, each in the order of the story's days. Events without a chapter come last. */
export function inStoryOrder(events: readonly StoryEvent[]): StoryEvent[] {
  const chapterOf = ({ chapter }: StoryEvent) => chapter ?? Number.POSITIVE_INFINITY;
  return [...events].sort((a, b) =>
    chapterOf(a) === chapterOf(b) ? (a.day ?? 0) - (b.day ?? 0) : chapterOf(a) - chapterOf(b),
  );
}
