/** The state while no book is open: the same shape with nothing in it. */
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { DOC_FILES, type DocKind } from "../../../src/platform/project-layout.ts";
import type { ApiKeyStatus } from "../../ai/api-keys.ts";
import type { BatchController } from "../../ai/batch/batch-controller.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import { emptyUsageLedger } from "../../ai/usage/ledger.ts";
import { summarizeUsage } from "../../ai/usage/summary.ts";
import { pendingInspirationHint } from "../../chapters/pending-inspiration.ts";
import { sellingPointHeading } from "../../craft/genre/genre-terms.ts";
import { EMPTY_LEDGER_STATUS } from "../../project/ledgers/ledger-tracking.ts";
import { assembleStateCard } from "../../project/ledgers/state-card.ts";
import { outlineFrontier } from "../../project/outline/writing-frontier.ts";
import { localDayKey } from "../../text/dates.ts";
import { blockingCheckLabels, CHECK_POLICY_RULE } from "../check-policy.ts";
import { READY_KEYS, type ReadyKey, type StudioState } from "../state-protocol.ts";
import { noChapterFindings } from "./chapter-findings.ts";
import { craftTipsState, progressState } from "./device-sections.ts";
import { noFindings } from "./findings.ts";
import { noTimeline } from "./ledger-sections.ts";
import { NO_PLAN_REVIEW, noReview } from "./review-sections.ts";

/**
 * Settings, API key status, batch progress, craft tips and today's date are the real ones even
 * with no book; the rest is empty. The declared return type makes the type checker refuse this
 * literal when `StudioState` gains a required member, so a new section needs its empty form here
 * too.
 */
export function emptyStudioState(ctx: ProjectContext, batch: BatchController, apiKey: ApiKeyStatus): StudioState {
  // Settings don't depend on a book being open, so four members take real values from them: the
  // canon injection switch, the frontier window, the target words per chapter and the monthly
  // budget.
  const settings = getSettings(ctx);
  // One empty text for each key of `DOC_FILES`, so a kind added there turns up here by itself.
  // `Object.fromEntries` knows its keys only as strings, hence the cast.
  const docs = Object.fromEntries(Object.keys(DOC_FILES).map((kind) => [kind, ""])) as Record<DocKind, string>;
  // `noFindings` calls its list `issues`, but this section of the state calls it `proposals`, so
  // it is renamed here. The rest holds `total: 0`, a zero for each severity named, and an empty
  // `ignored`. The severities must be those that `outlineSyncState` counts, or the page would find
  // other keys in `totals` once a book is open.
  const { issues: proposals, ...outlineSync } = noFindings("high", "medium", "info");
  // Some parts are shared constants and not copies: `EMPTY_LEDGER_STATUS`, `NO_PLAN_REVIEW` for
  // the synopsis, and the arrays inside `NO_PLAN_REVIEW` even where it is spread. Whoever changed
  // the returned state in place would change every later empty state with it. In `frontier` the
  // fixed line comes after the spread, so it wins over a member of the same name.
  return {
    hasProject: false,
    title: "",
    apiKey,
    docs,
    premiseHookTitle: sellingPointHeading(),
    charactersRoster: [],
    canon: { charactersTokens: 0, worldTokens: 0, triggerEnabled: false, hintDismissed: false },
    ...noChapterFindings(),
    inbox: [],
    materials: [],
    templates: [],
    benchmarks: [],
    revisePresets: [],
    ready: Object.fromEntries(READY_KEYS.map((key) => [key, false])) as Record<ReadyKey, boolean>,
    foreshadow: { currentIndex: 0, entries: [] },
    timeline: noTimeline(),
    entityIndex: [],
    contextSnapshots: {},
    craftTips: craftTipsState(ctx),
    pendingChapterInspiration: pendingInspirationHint(""),
    review: noReview(),
    deviation: { ...noFindings("high", "medium"), hasReport: false },
    outlineSync: { proposals, ...outlineSync, hasSignal: false, checkedThrough: 0, history: [] },
    canonInjection: {
      enabled: settings.canonTriggerInjection,
      hasRecord: false,
      checked: 0,
      total: 0,
      items: [],
      overflow: [],
      alwaysIncludeCount: 0,
    },
    ledgerSync: EMPTY_LEDGER_STATUS,
    continuityCard: assembleStateCard({
      nextChapter: null,
      totalChapters: 0,
      writtenChapters: 0,
      lastWrittenChapter: 0,
      volumeTitle: "",
      constraints: [],
      foreshadow: [],
      risks: [],
    }),
    checkPolicy: { rule: CHECK_POLICY_RULE, blocking: blockingCheckLabels() },
    expectationsCard: null,
    frontier: {
      ...outlineFrontier([], { written: 0, window: settings.outlineFrontierWindow }),
      line: "还没有大纲章节。",
    },
    contractReview: { ...NO_PLAN_REVIEW, vetoes: [] },
    outlineReview: { ...NO_PLAN_REVIEW, volumeNotes: [] },
    synopsisReview: NO_PLAN_REVIEW,
    webSearchReady: false,
    fandomResearch: { exists: false, usable: false, origin: "", source: "", savedAt: "" },
    volumes: [],
    stats: {
      totalChapters: 0,
      completed: 0,
      totalWords: 0,
      canonSyncedThrough: 0,
      canonPassedOver: 0,
      entitiesUnread: 0,
      canonPatchPending: 0,
      targetWords: settings.targetWordsPerChapter,
      usage: { ...summarizeUsage(emptyUsageLedger()), budget: settings.usageMonthlyBudget },
    },
    writing: {
      bookTarget: 0,
      dailyTarget: 0,
      totalWords: 0,
      today: 0,
      todayAi: 0,
      todayManual: 0,
      streak: 0,
      avgDaily: 0,
      daysToFinish: null,
      series: [],
      calendar: { today: localDayKey(Date.now()), days: [] },
    },
    relations: { nodes: [], edges: [] },
    progress: progressState(batch, 0, 0),
  };
}
