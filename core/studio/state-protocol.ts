/**
 * What the studio's page knows of the open book. The host computes it after every change and sends the members whose
 * content has changed; the page keeps no data of the book beside it but texts being edited. So everything here is plain
 * data that survives JSON, and members that change apart stand apart.
 */
import type { MaterialItem } from "../../src/platform/book/materials.ts";
import type { OutlineSyncEntry, OutlineSyncSource } from "../../src/platform/book/project-meta.ts";
import type { DocKind } from "../../src/platform/project-layout.ts";
import type { ApiKeyStatus } from "../ai/api-keys.ts";
import type { CanonCoverageReport } from "../ai/context/injection-log.ts";
import type { TriggerSaving } from "../ai/context/trigger-saving.ts";
import type { UsageSummary } from "../ai/usage/summary.ts";
import type { SnapshotSummary } from "../chapters/trace/generation-traces.ts";
import type { CraftTipInjection } from "../craft/tips/tip-injection.ts";
import type { TipScene } from "../craft/tips/tip-scenes.ts";
import type { CraftTipStats } from "../craft/tips/tip-settings.ts";
import type { CastEntry } from "../project/bible/cast-overview.ts";
import type { EntityNameRef } from "../project/bible/entities.ts";
import type { KnowledgeReport } from "../project/knowledge/knowledge-report.ts";
import type { ExpectationCard } from "../project/ledgers/expectations.ts";
import type { ForeshadowEntry } from "../project/ledgers/foreshadow-ledger.ts";
import type { LedgerSnapshotStatus } from "../project/ledgers/ledger-tracking.ts";
import type { StateCard } from "../project/ledgers/state-card.ts";
import type { TimelineEvent } from "../project/ledgers/timeline.ts";
import type { TimelineFinding } from "../project/ledgers/timeline-check.ts";
import type { InboxItem } from "../project/notes/inbox.ts";
import type { Fidelity } from "../project/outline/outline-model.ts";
import type { OutlineFrontier } from "../project/outline/writing-frontier.ts";
import type { AppearanceRecord } from "../project/review/appearance-record.ts";
import type {
  ConsistencyIssue,
  DegenerationIssue,
  LintIssue,
  PacingIssue,
  PhraseIssue,
  TermIssue,
} from "../project/review/check-issue.ts";
import type { QuotePosition } from "../project/review/quote-search.ts";
import type { ReviewKind } from "../project/review/review-issues.ts";
import type { StatsDayRow } from "../project/stats/writing-stats.ts";

/** Of one kind of finding no more than this go to the page, the weightiest first. */
export const FINDINGS_MAX = 500;

/** How many findings there are, also of those that the page isn't sent. Badges and headings count by these. */
export interface FindingCounts<Severity extends string> {
  total: number;
  totals: Record<Severity, number>;
}

/** A finding that the author dismissed, by what he knows it as. */
export interface IgnoredIssue {
  id: string;
  label: string;
}

interface Findings<Issue, Severity extends string> extends FindingCounts<Severity> {
  issues: Issue[];
  ignored: IgnoredIssue[];
}

interface IgnoredTerm {
  id: string;
  word: string;
  /** How the list takes the word now; null when it no longer holds it. */
  level: TermIssue["level"] | null;
}

export interface TermState extends FindingCounts<TermIssue["level"]> {
  issues: TermIssue[];
  ignored: IgnoredTerm[];
  /** Entries of the list. `globalTerms` of them come from the list for all books. */
  counts: { mustFix: number; warn: number; whitelist: number; globalTerms: number };
}

/** A chapter that a finding speaks of. */
export interface MentionedChapter {
  index: number;
  written: boolean;
}

// The outline

export interface ChapterState {
  /** Book-wide, from 1. */
  index: number;
  /** "" when the outline gives none. */
  id: string;
  title: string;
  summary: string;
  fidelity: Fidelity | "";
  purpose: string;
  hook: string;
  /** The chapter's file has a text that is not blank. */
  written: boolean;
  words: number;
}

export interface VolumeState {
  title: string;
  brief: string;
  inspiration: string;
  /** There is a summary, and it covers the chapters that the volume has now. */
  summarized: boolean;
  chapters: ChapterState[];
}

export interface ForeshadowState extends Omit<ForeshadowEntry, "extra"> {
  open: boolean;
  /** Chapters since it was last mentioned; null when no chapter of it is known. */
  dormant: number | null;
  overdue: boolean;
}

// Reviews

export type ReviewSeverity = "high" | "medium" | "low";

export interface ReviewIssueState {
  id: string;
  chapter: number;
  title: string;
  kind: ReviewKind;
  dimension: string;
  severity: ReviewSeverity;
  quote: string;
  problem: string;
  advice: string;
  source: "ai" | "rule";
  /** Where the chapter says what is quoted; null when it doesn't (any more). */
  location: QuotePosition | null;
  /** Both or none: one text that the whole book should write as another. */
  replaceFrom?: string;
  replaceTo?: string;
}

export interface ReviewChapterState {
  index: number;
  title: string;
  id: string;
  /** The review was made of another chapter that had this number. */
  stale: boolean;
  /** Also counts what didn't fit into the state. */
  total: number;
  issues: ReviewIssueState[];
}

export interface ReviewState extends FindingCounts<ReviewSeverity> {
  chapters: ReviewChapterState[];
  ignored: IgnoredIssue[];
}

export interface DimensionState {
  name: string;
  /** 1 to 10; 0 for a score that can't be read. */
  score: number;
  problem: string;
  advice: string;
}

/** All texts are empty while there is no report, or none in the form that the reviews agree on. */
export interface PlanReviewState {
  hasReport: boolean;
  verdict: string;
  summary: string;
  dimensions: DimensionState[];
  priorities: string[];
}

export interface ContractReviewState extends PlanReviewState {
  vetoes: { name: string; hit: string; basis: string }[];
}

export interface OutlineReviewState extends PlanReviewState {
  volumeNotes: { name: string; problem: string; advice: string }[];
}

export interface DeviationIssueState {
  id: string;
  event: string;
  verdict: string;
  severity: "high" | "medium";
  evidence: string;
  advice: string;
  chapters: MentionedChapter[];
}

/** What a report suggests to change in the outline. */
export interface OutlineProposalState {
  id: string;
  source: OutlineSyncSource;
  severity: "high" | "medium" | "info";
  kind: string;
  title: string;
  detail: string;
  suggestion: string;
  chapters: MentionedChapter[];
}

// People

interface RelationNode {
  name: string;
  /** The characters document has a card under this name. */
  hasCard: boolean;
}

export interface RelationEdge {
  from: string;
  to: string;
  label: string;
  mutual: boolean;
}

export interface RelationsGraph {
  nodes: RelationNode[];
  edges: RelationEdge[];
}

/** Which parts of the book are filled in. */
export const READY_KEYS = [
  "premise",
  "world",
  "characters",
  "synopsis",
  "outline",
  "style",
  "foreshadowing",
  "entities",
  "timeline",
  "state",
  "review",
  "profanity",
  "cliche",
  "contractReview",
  "outlineReview",
  "synopsisReview",
] as const;

export type ReadyKey = (typeof READY_KEYS)[number];

export interface StudioState {
  hasProject: boolean;
  title: string;
  /** Never the key itself, only its masked form. */
  apiKey: ApiKeyStatus;
  /** Every document as it stands in its file; "" for a missing one. */
  docs: Record<DocKind, string>;
  /** What the book's genre calls its selling point: a heading of the premise. */
  premiseHookTitle: string;
  charactersRoster: CastEntry[];
  canon: {
    charactersTokens: number;
    worldTokens: number;
    triggerEnabled: boolean;
    /** The author wants to hear no more of on-demand injection. */
    hintDismissed: boolean;
    /** What on-demand injection would save, while it is off and that is worth a word. */
    savings?: TriggerSaving;
  };
  /** Another number whenever the text of any chapter has changed: the page then reads the open one again. */
  contentSig: number;
  inbox: InboxItem[];
  materials: (MaterialItem & { injectionDisabled: boolean })[];
  /** File names. */
  templates: string[];
  benchmarks: string[];
  revisePresets: { label: string; instruction: string }[];
  ready: Record<ReadyKey, boolean>;
  foreshadow: { currentIndex: number; entries: ForeshadowState[] };
  timeline: FindingCounts<TimelineFinding["severity"]> & {
    events: Omit<TimelineEvent, "extra">[];
    conflicts: TimelineFinding[];
    /** Ids. */
    ignored: string[];
    /** The latest day of the story that a written chapter has reached. */
    currentDay: number | null;
  };
  /**
   * False while the texts of a long book are on their way: which chapters are written is known by their files, but not how
   * long they are. Until then there are no findings, reviews or timeline.
   */
  chaptersRead: boolean;
  /** False while the chapters of a long book are looked through for the first time: their findings follow. */
  chaptersChecked: boolean;
  consistency: FindingCounts<ConsistencyIssue["severity"]> & {
    issues: ConsistencyIssue[];
    /** Ids. */
    ignored: string[];
    entityCount: number;
  };
  entityIndex: EntityNameRef[];
  /** By trace key: a chapter's id, else "idx-" and its number; "outline"; "volume:" and its number from 1. */
  contextSnapshots: Record<string, SnapshotSummary>;
  craftTips: {
    disabled: string[];
    scenes: Record<TipScene, boolean>;
    recent: CraftTipInjection[];
    /** By tip id. */
    stats: Record<string, CraftTipStats>;
  };
  /** Waits for the next chapter that the author has written. */
  pendingChapterInspiration: string;
  lint: Findings<LintIssue, LintIssue["severity"]>;
  pacing: Findings<PacingIssue, PacingIssue["severity"]> & { hasBeats: boolean };
  profanity: TermState;
  cliche: TermState;
  degeneration: Findings<DegenerationIssue, DegenerationIssue["severity"]>;
  phrase: Findings<PhraseIssue, PhraseIssue["severity"]> & { whitelistCount: number };
  review: ReviewState;
  deviation: Findings<DeviationIssueState, DeviationIssueState["severity"]> & { hasReport: boolean };
  outlineSync: FindingCounts<OutlineProposalState["severity"]> & {
    proposals: OutlineProposalState[];
    ignored: IgnoredIssue[];
    /** There is a report from which proposals could come. */
    hasSignal: boolean;
    /** The chapter up to which the book was compared with its outline; 0 when never. */
    checkedThrough: number;
    /** Newest first. */
    history: OutlineSyncEntry[];
  };
  canonInjection: CanonCoverageReport;
  /** `total` counts the issues; the page is sent the first of them. */
  knowledge: KnowledgeReport & { total: number };
  ledgerSync: LedgerSnapshotStatus;
  continuityCard: StateCard;
  /** The checks that may hold the author up, and the rule by which they do. */
  checkPolicy: { rule: string; blocking: string[] };
  /** Null while the book keeps no ledger of expectations. */
  expectationsCard: ExpectationCard | null;
  frontier: OutlineFrontier & { line: string };
  contractReview: ContractReviewState;
  outlineReview: OutlineReviewState;
  synopsisReview: PlanReviewState;
  /** The provider can search the web for the source work. */
  webSearchReady: boolean;
  fandomResearch: { exists: boolean; usable: boolean; origin: string; source: string; savedAt: string };
  volumes: VolumeState[];
  stats: {
    totalChapters: number;
    /** Chapters of the outline that are written. */
    completed: number;
    totalWords: number;
    canonSyncedThrough: number;
    /** Written chapters up to there that the settings have passed over. */
    canonPassedOver: number;
    /** Written chapters that the list of entities hasn't followed. */
    entitiesUnread: number;
    /** Chapters whose changes to the settings wait to be merged. */
    canonPatchPending: number;
    targetWords: number;
    usage: UsageSummary & { budget: number };
  };
  writing: {
    /** 0 for no target, here and below. */
    bookTarget: number;
    dailyTarget: number;
    totalWords: number;
    today: number;
    todayAi: number;
    todayManual: number;
    streak: number;
    avgDaily: number;
    daysToFinish: number | null;
    /** The last 30 days, oldest first. */
    series: { day: string; net: number }[];
    calendar: { today: string; days: StatsDayRow[] };
  };
  appearances: {
    characters: AppearanceRecord[];
    /** The living who have been away for `warnAfter` chapters, the longest absent first. */
    warnings: AppearanceRecord[];
    warnAfter: number;
    currentIndex: number;
  };
  relations: RelationsGraph;
  progress: { total: number; completed: number; running: boolean; currentIndex: number; currentTitle: string };
}
