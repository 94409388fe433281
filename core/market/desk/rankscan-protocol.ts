/** The ranking-scan panel: what the steps behind it may do with it, and what its page and the host tell each other. */

import type { HotListEntry } from "../hot-list/hot-list-reply.ts";
import type { HotListScope } from "../hot-list/scan-scope.ts";
import type { SnapshotDigest, SnapshotTrend } from "../hot-list/snapshot-trend.ts";
import type { StoryEngine } from "../story-engine.ts";
import type { CharacterBible } from "../topic/character-bible.ts";
import type { EditorReview } from "../topic/engine-review.ts";
import type { GreenlightPrecheck, GreenlightReview, GreenlightRubric, JudgedVerdict } from "../topic/greenlight.ts";
import type { OpeningPlan, OpeningVerdict, ReaderSimulation } from "../topic/opening-test.ts";
import type { PackRedTeam } from "../topic/pack-review.ts";
import type { PremiseRedTeam } from "../topic/premise-review.ts";
import type { WorldStructure } from "../topic/world-structure.ts";
import type {
  PoolReportRow,
  ReportContent,
  ResearchMessage,
  ResearchState,
  TeardownDraft,
  TeardownResult,
} from "./research-protocol.ts";
import type {
  AbKind,
  AbResult,
  PackRevisionResult,
  PayoffInfo,
  PremiseRevisionResult,
  PremiseVersionRow,
  RevertTarget,
  StitchMessage,
  StitchStage,
  StitchState,
  TrialResult,
} from "./stitch-protocol.ts";

export type { PoolReportRow, TeardownDraft, TeardownResult } from "./research-protocol.ts";
export { DRAFT_WITHOUT_ENTRY } from "./research-protocol.ts";

/** Reports that story engines are made from. */
export interface StitchRequest {
  /** At most `REQUEST_REPORTS_MAX`, the main reference among them. */
  reports: readonly string[];
  primary: string;
  constraints?: string | undefined;
}

export type StageRunMode = "standard" | "quality";

export const REQUEST_REPORTS_MAX = 3;
/** Planning calls of one round. */
export const STITCH_CALL_BUDGET = 14;
/** From this many calls before the cap on, the author is warned. */
export const BUDGET_WARNING_CALLS = 2;
/** Characters of an engine's fields that the author may write. */
export const ENGINE_TITLE_MAX = 24;
export const ENGINE_TEXT_MAX = 120;
/** Characters of a positioning, and of the constraints. */
export const RANKSCAN_TEXT_MAX = 200;

export const STITCH_STAGE_TITLES = ["先决定写什么", "把故事搭起来", "写成能开书的创作要求", "开写前先验一遍"] as const;

/** Read anew whenever a page starts: the author may have changed his provider meanwhile. */
export interface RankscanPanelOptions {
  /** Title of the panel. */
  readonly label: string;
  readonly providerName: string;
  /** The host searches the web before it asks the model; false when the model searches. Absent without web search. */
  readonly deepseekSearch?: boolean | undefined;
  readonly mode: "topic" | "book";
  /** What the author typed for one workspace is not offered to another. */
  readonly workspace: string;
  readonly lastRequest?: StitchRequest | undefined;
}

/** The panel as the steps see it. Each call changes what is held and tells the page. */
export interface RankscanPanel {
  readonly research: Readonly<ResearchState>;
  readonly stitch: Readonly<StitchState>;
  readonly entries: readonly HotListEntry[];
  readonly scanOverview: string;
  readonly snapshotTrend: SnapshotTrend | undefined;
  readonly draft: TeardownDraft | undefined;
  /** The draft's text. */
  readonly teardownText: string;

  // The hot list
  setScanSearching(): void;
  scanProgress(message: string): void;
  setScanStreaming(): void;
  appendScanDelta(text: string): void;
  setEntries(items: readonly HotListEntry[], raw: string, info: { truncated: boolean; overview: string }): void;
  scanFailed(message: string, cancelled?: boolean): void;
  markSnapshotSaved(): void;
  setSnapshotHistory(digests: readonly SnapshotDigest[], trend: SnapshotTrend): void;

  // One book
  resetTeardown(): void;
  setTeardownSearching(title: string): void;
  teardownProgress(message: string): void;
  setTeardownStreaming(title: string): void;
  appendTeardownDelta(text: string): void;
  setReportDraft(report: TeardownResult): void;
  teardownFailed(message: string, cancelled?: boolean): void;
  /** With what was stored: the author may have edited it. */
  markSaved(index: number, content: ReportContent): void;
  /** `inspiration` is the place of an idea that could not be handed on: it can be pressed again. */
  saveNotice(message: string, inspiration?: number): void;

  // The reports
  setReports(reports: readonly PoolReportRow[]): void;
  markReportSaved(id: string): void;

  // Topic development
  setStitchBudget(used: number, cap: number): void;
  setStitchBusy(stage: StitchStage): void;
  /** `isPart`: the reply broke off there. */
  setStitchError(message: string, rawText?: string, isPart?: boolean): void;
  /** `focus` brings it before the author's eyes. */
  setStitchNotice(message: string, focus?: boolean): void;
  /** 0 when it has ended. */
  setStitchRunStage(stage: number): void;
  resetStitch(): void;
  revertStitch(target: RevertTarget, feedback: string, notice: string): void;

  setStoryEngines(candidates: readonly StoryEngine[], warnings: readonly string[], rawText: string): void;
  /** -1 for none. */
  setSelectedEngine(index: number): void;
  applyEngineEdit(candidate: StoryEngine): void;
  setEngineReview(review: EditorReview, warnings: readonly string[]): void;
  setGreenlight(review: GreenlightReview, precheck: GreenlightPrecheck): void;
  setGreenlightSelfCheck(precheck: GreenlightPrecheck, rubric: GreenlightRubric): void;
  setStitchInspiration(count: number, text: string): void;

  setCharacterBible(bible: CharacterBible, warnings: readonly string[]): void;
  setWorldStructure(pack: WorldStructure, warnings: readonly string[]): void;
  setDevPackReview(review: PackRedTeam, warnings: readonly string[]): void;
  setDevPackRevision(result: PackRevisionResult): void;
  markDevPackSaved(path: string): void;

  setPremisePreview(text: string, warnings: readonly string[]): void;
  setPremiseReview(redteam: PremiseRedTeam, warnings: readonly string[]): void;
  setPremiseRevision(result: PremiseRevisionResult): void;
  setPremiseFeedback(text: string): void;
  setPremiseVersions(versions: readonly PremiseVersionRow[]): void;
  setAbResult(result: AbResult): void;
  setOpeningTest(plan: OpeningPlan, reader: ReaderSimulation, verdict: OpeningVerdict): void;
  setTrialResult(result?: TrialResult): void;

  setPayoffInfo(info: PayoffInfo): void;
  setPayoffPrecheck(precheck: NonNullable<StitchState["payoffPrecheck"]>, warnings: readonly string[]): void;
  setPayoffReview(review: NonNullable<StitchState["payoffReview"]>, warnings: readonly string[]): void;
  markPayoffSaved(path: string): void;

  /** Brings the panel before the author again, wherever he has gone. */
  show(): void;
  dispose(): void;
}

/** From the page to the host. The host passes on what it has checked and cut to its limits. */
export type RankscanRequest =
  | { type: "ready" }
  | { type: "close" }
  | { type: "cancel" }
  | { type: "paradigm-open" }
  | ({ type: "scan" } & HotListScope)
  | { type: "snapshot-save" }
  | { type: "teardown"; index: number; brief?: string | undefined }
  | { type: "teardown-manual"; title: string; brief?: string | undefined }
  /** Without a text the report is stored as it stands. */
  | { type: "save"; index: number; text?: string | undefined }
  | { type: "copy" }
  | { type: "discard" }
  | { type: "report-open"; id: string }
  | { type: "inspiration-save"; i: number }
  | { type: "inspiration-inject"; i: number }
  | { type: "timeline-save" }
  | { type: "stitch-import" }
  | ({ type: "stitch-generate" } & StitchRequest)
  /** Without a main reference the last request is repeated. */
  | ({ type: "stitch-reroll" } & StitchRequest)
  | { type: "stitch-select"; index: number }
  | {
      type: "stitch-engine-edit";
      index: number;
      title?: string | undefined;
      logline?: string | undefined;
      differentiation?: string | undefined;
    }
  | { type: "stitch-engine-review" }
  | { type: "stitch-greenlight" }
  | { type: "stitch-greenlight-judge"; key: string; verdict: JudgedVerdict }
  | { type: "stitch-back" }
  | { type: "stitch-bible" }
  | { type: "stitch-world" }
  | { type: "stitch-dev-review" }
  | { type: "stitch-dev-revise" }
  | { type: "stitch-dev-diff" }
  | { type: "stitch-save-pack" }
  | { type: "stitch-premise" }
  | { type: "stitch-review" }
  | { type: "stitch-diff" }
  | { type: "stitch-clear-feedback" }
  | { type: "stitch-opening" }
  | ({ type: "stitch-run-stage"; stage: number; mode: StageRunMode } & StitchRequest)
  | { type: "stitch-ab"; kind: AbKind; a: string; b: string }
  | { type: "stitch-premise-adopt"; id: string }
  | { type: "stitch-revert"; target: RevertTarget }
  | { type: "stitch-write" }
  | { type: "stitch-start-book" }
  | { type: "stitch-trial" }
  | { type: "stitch-payoff-check" }
  | { type: "stitch-payoff-save" };

/** What the panel does by itself. */
type OwnRequest = "ready" | "paradigm-open" | "close" | "stitch-back";
/** What the command behind the panel is asked for. */
export type RankscanTask = Exclude<RankscanRequest, { type: OwnRequest }>;

export interface RankscanPanelHandlers {
  /** The promise lasts until the work has ended, however it did. */
  onTask(task: RankscanTask): Promise<void>;
  /** The author wants to close the panel, and may have to be asked first. */
  onRequestClose(): Promise<void>;
  /** The panel has closed. */
  onClose(): void;
}

/** One panel is open at a time: a new one closes the one before. */
export type RankscanPanelOpener = (options: RankscanPanelOptions, handlers: RankscanPanelHandlers) => RankscanPanel;

/** From the host to the page. */
export type RankscanMessage = ({ type: "init" } & RankscanPanelOptions) | ResearchMessage | StitchMessage;

export function isStitchMessage(message: RankscanMessage): message is StitchMessage {
  const { type } = message;
  return type.startsWith("stitch-") && type !== "stitch-budget" && type !== "stitch-snapshot-history";
}
