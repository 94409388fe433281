/** What a chapter's request is made of, for a book that has nothing yet but its plan. */
import type { ChapterContextInput } from "../core/chapters/context/chapter-context.ts";
import { personaDocs } from "./persona-docs.ts";

export function chapterInput(
  plan: Pick<ChapterContextInput, "outline" | "chapter">,
  more: Partial<ChapterContextInput> = {},
): ChapterContextInput {
  return {
    ...plan,
    persona: personaDocs(),
    mode: "write",
    previousTail: "",
    recentChapters: [],
    recapEntries: [],
    foreshadowEntries: [],
    expectationEntries: [],
    timelineEvents: [],
    stateEntries: [],
    retiredCharacters: [],
    tokenBudget: 40_000,
    targetWords: 3000,
    wordCountTolerancePercent: 30,
    cliches: [],
    ...more,
  };
}
