/**
 * What the panel shows of market research: the hot list, the report on one book, and the pool of reports. As with topic
 * development, host and page change their records by the same messages.
 */

import type { HotListEntry } from "../hot-list/hot-list-reply.ts";
import type { SnapshotDigest, SnapshotTrend } from "../hot-list/snapshot-trend.ts";
import type { DualTimelineRow } from "../web-teardown/dual-timeline.ts";

export type ResearchPhase = "scan" | "teardown";
export type PhaseState = "idle" | "searching" | "streaming" | "done" | "error";

interface PhaseRecord {
  state: PhaseState;
  /** What has streamed in so far; of a finished teardown the report. */
  text: string;
  /** How the search goes. */
  progress: string;
  error: string;
  cancelled: boolean;
  /** The reply ended at the output limit. */
  truncated: boolean;
}

/** The report on the screen. */
export interface TeardownDraft {
  /** The entry of the hot list that was taken apart, or one of `DRAFT_WITHOUT_ENTRY`. */
  index: number;
  title: string;
  /** It stands among the materials. */
  saved: boolean;
}

/** Drafts that belong to no entry of the list: of a title that the author typed, and of a report from the pool. */
export const DRAFT_WITHOUT_ENTRY = { typedTitle: -2, fromPool: -3 } as const;

export interface TeardownResult extends ReportContent {
  index: number;
  title: string;
  truncated: boolean;
}

/** A report with what the panel shows beside its text, which changes when the author edits it. */
export interface ReportContent {
  text: string;
  /** A section is missing without which the report is of little use. */
  incomplete: boolean;
  inspirations: readonly string[];
  dualTimeline: readonly DualTimelineRow[];
}

export interface PoolReportRow {
  id: string;
  title: string;
  saved: boolean;
}

export interface ResearchState {
  scan: PhaseRecord;
  /** Of the last list that came, also while a new one is on its way. */
  entries: readonly HotListEntry[];
  raw: string;
  overview: string;
  snapshotSaved: boolean;
  snapshotHistory: readonly SnapshotDigest[];
  snapshotTrend?: SnapshotTrend | undefined;
  teardown: PhaseRecord &
    Pick<TeardownResult, "title" | "incomplete" | "inspirations" | "dualTimeline"> & {
      notice: string;
    };
  /** Stays when the report is stored, until the next one: it can still be copied. */
  draft?: TeardownDraft | undefined;
  reports: readonly PoolReportRow[];
  /** Planning calls of this round. */
  budget: { used: number; cap: number };
}

export type ResearchMessage =
  | {
      type: "status";
      phase: ResearchPhase;
      state: PhaseState;
      /** Of the book that is taken apart. */
      title?: string;
      truncated?: boolean;
      message?: string;
      cancelled?: boolean;
      /** The text so far, for a page that starts while it streams in. */
      snapshot?: string;
    }
  | { type: "progress"; phase: ResearchPhase; message: string }
  | { type: "delta"; phase: ResearchPhase; text: string }
  | { type: "entries"; items: readonly HotListEntry[]; raw: string; overview: string }
  | { type: "snapshot"; saved: boolean }
  | { type: "stitch-snapshot-history"; items: readonly SnapshotDigest[]; trend?: SnapshotTrend | undefined }
  | { type: "reset"; phase: "teardown" }
  | ({ type: "report"; saved: boolean } & TeardownResult)
  /** The report was stored, with this text. */
  | ({ type: "mark"; index: number; title: string } & ReportContent)
  /** `i` is the place of an idea that could not be handed on. */
  | { type: "notice"; phase: "teardown"; message: string; i?: number }
  | { type: "reports"; items: readonly PoolReportRow[] }
  | { type: "stitch-budget"; used: number; cap: number };

const IDLE: PhaseRecord = { state: "idle", text: "", progress: "", error: "", cancelled: false, truncated: false };
const NO_TEARDOWN = { ...IDLE, title: "", incomplete: false, notice: "", inspirations: [], dualTimeline: [] } as const;

export const EMPTY_RESEARCH: Readonly<ResearchState> = {
  scan: IDLE,
  entries: [],
  raw: "",
  overview: "",
  snapshotSaved: false,
  snapshotHistory: [],
  teardown: NO_TEARDOWN,
  reports: [],
  budget: { used: 0, cap: 0 },
};

/** The record after the message. */
export function researchAfter(state: Readonly<ResearchState>, message: ResearchMessage): ResearchState {
  return { ...state, ...changeBy(message, state) };
}

function changeBy(message: ResearchMessage, state: Readonly<ResearchState>): Partial<ResearchState> {
  switch (message.type) {
    case "status": {
      const { phase, state: now, message: error = "", cancelled = false, truncated = false, snapshot = "" } = message;
      const next: PhaseRecord = { ...IDLE, state: now, text: snapshot, error, cancelled, truncated };
      if (phase === "scan") return { scan: next };
      return { teardown: { ...NO_TEARDOWN, ...next, title: message.title ?? state.teardown.title }, draft: undefined };
    }
    case "progress":
      return withPhase(state, message.phase, { progress: message.message });
    case "delta": {
      const { phase, text } = message;
      return state[phase].state === "streaming" ? withPhase(state, phase, { text: state[phase].text + text }) : {};
    }
    case "entries":
      return { entries: message.items, raw: message.raw, overview: message.overview, snapshotSaved: false };
    case "snapshot":
      return { snapshotSaved: message.saved };
    case "stitch-snapshot-history":
      return { snapshotHistory: message.items, snapshotTrend: message.trend };
    case "reset":
      return { teardown: NO_TEARDOWN, draft: undefined };
    case "report": {
      const { type: _, index, saved, ...report } = message;
      return {
        teardown: { ...NO_TEARDOWN, ...report, state: "done" },
        draft: { index, title: report.title, saved },
      };
    }
    case "mark": {
      const { draft, teardown } = state;
      const { type: _, index, title: __, ...content } = message;
      if (draft?.index !== index) return {};
      return { draft: { ...draft, saved: true }, teardown: { ...teardown, ...content, notice: "" } };
    }
    case "notice":
      return state.teardown.state === "done" ? withPhase(state, "teardown", { notice: message.message }) : {};
    case "reports":
      return { reports: message.items };
    case "stitch-budget":
      return { budget: { used: message.used, cap: message.cap } };
  }
}

function withPhase(
  state: Readonly<ResearchState>,
  phase: ResearchPhase,
  change: Partial<ResearchState["teardown"]>,
): Partial<ResearchState> {
  return { [phase]: { ...state[phase], ...change } };
}

/** The messages that make the record anew from an empty one: for a page that has just started. */
export function researchReplay(state: Readonly<ResearchState>): ResearchMessage[] {
  const { scan, entries, raw, overview, snapshotSaved, snapshotHistory, snapshotTrend } = state;
  const { teardown, draft, reports, budget } = state;
  const messages: ResearchMessage[] = [
    { type: "stitch-snapshot-history", items: snapshotHistory, ...(snapshotTrend && { trend: snapshotTrend }) },
    ...phaseReplay("scan", scan),
  ];
  if (entries.length || raw) messages.push({ type: "entries", items: entries, raw, overview });
  if (snapshotSaved) messages.push({ type: "snapshot", saved: true });
  messages.push({ type: "reports", items: reports });
  if (budget.cap > 0) messages.push({ type: "stitch-budget", ...budget });
  if (!draft) return [...messages, ...phaseReplay("teardown", teardown, teardown.title)];
  const { text, truncated, incomplete, inspirations, dualTimeline, notice } = teardown;
  const report = { text, truncated, incomplete, inspirations, dualTimeline };
  messages.push({ type: "report", ...draft, ...report });
  if (notice) messages.push({ type: "notice", phase: "teardown", message: notice });
  return messages;
}

function phaseReplay(phase: ResearchPhase, record: PhaseRecord, title = ""): ResearchMessage[] {
  const { state, truncated, cancelled, error, text, progress } = record;
  const status: ResearchMessage = {
    type: "status",
    phase,
    state,
    truncated,
    cancelled,
    ...(title && { title }),
    ...(error && { message: error }),
    ...(state === "streaming" && { snapshot: text }),
  };
  return progress ? [status, { type: "progress", phase, message: progress }] : [status];
}
