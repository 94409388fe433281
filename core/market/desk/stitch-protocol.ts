/**
 * Topic development as it is shown: one record, and what each message does to it. The host changes its record by the
 * messages that it sends, the page by those that it receives, so both always hold the same. What a message drops depends
 * on what it replaces: nothing is ever shown that was made from something older.
 */

import type { PayoffReview } from "../payoff/payoff-reply.ts";
import type { PayoffPrecheck } from "../payoff/precheck.ts";
import type { StoryEngine } from "../story-engine.ts";
import type { AbComparison } from "../topic/ab-comparison.ts";
import type { CharacterBible } from "../topic/character-bible.ts";
import type { EditorReview } from "../topic/engine-review.ts";
import type { GreenlightPrecheck, GreenlightReview, GreenlightRubric } from "../topic/greenlight.ts";
import type { OpeningPlan, OpeningVerdict, ReaderSimulation } from "../topic/opening-test.ts";
import type { PackRedTeam, PackRevision } from "../topic/pack-review.ts";
import type { PremiseRedTeam, PremiseRevision } from "../topic/premise-review.ts";
import type { WorldStructure } from "../topic/world-structure.ts";

/** The step that runs, by what it makes. */
export type StitchStage =
  | "engines"
  | "enreview"
  | "greenlight"
  | "bible"
  | "world"
  | "devreview"
  | "devrevise"
  | "premise"
  | "review"
  | "opening"
  | "payoff";

/** The first chapter of a new book, written and reviewed. */
export interface TrialResult {
  ok: boolean;
  chapter: number;
  /** Findings of high severity. */
  high: number;
  /** What the author reads. */
  gate: string;
  /**
   * Whether the second chapter really waits for a better first one. Left out where the gate would block, but heeds none of
   * the findings.
   */
  gateMode?: "block" | "warn";
}

/** What the payoff check has to go by. */
export interface PayoffInfo {
  /** The book has a development pack among its materials. */
  devPack: boolean;
  volumeTitle: string;
  /** Chapters of the first volume. */
  planned: number;
  reportSaved: boolean;
  /** The book's own premise: that of the desk may stand there already. */
  premiseText: string;
}

export interface PremiseVersionRow {
  id: string;
  label: string;
}

export type AbKind = "engine" | "premise";

export interface AbResult {
  kind: AbKind;
  comparison: AbComparison;
  /** Number of the second engine, or id of the second version. */
  b: string;
}

export interface StitchState {
  busy: boolean;
  /** Of the running or the failed step. */
  stage: StitchStage;
  error: string;
  /** A reply that was of no use. */
  rawText: string;
  /** It broke off there. */
  isPart: boolean;
  notice: string;
  /** The stage that runs as a whole, 0 for none. */
  stageRun: number;

  candidates: readonly StoryEngine[];
  warnings: readonly string[];
  /** Number of the chosen engine, -1 for none. */
  selected: number;
  engineReview?: EditorReview | undefined;
  engineReviewWarnings: readonly string[];
  greenlight?: GreenlightReview | undefined;
  greenlightPrecheck?: GreenlightPrecheck | undefined;
  /** With the verdicts of the author. */
  greenlightRubric?: GreenlightRubric | undefined;
  /** What the pack takes from other books. */
  inspirationCount: number;
  inspirationText: string;

  bible?: CharacterBible | undefined;
  bibleWarnings: readonly string[];
  worldStructure?: WorldStructure | undefined;
  worldWarnings: readonly string[];
  devReview?: PackRedTeam | undefined;
  devReviewWarnings: readonly string[];
  devRevision?: PackRevision | undefined;
  devRevisionWarnings: readonly string[];
  /** The pack before its revision. */
  devPackPrevious: string;
  devPackSaved: boolean;
  devPackSavedPath: string;

  premiseText: string;
  premiseWarnings: readonly string[];
  redteam?: PremiseRedTeam | undefined;
  revision?: PremiseRevision | undefined;
  /** Of red team and revision. */
  qualityWarnings: readonly string[];
  /** The premise before its revision. */
  premiseV1Text: string;
  /** What the next revision has to answer. */
  premiseFeedback: string;
  premiseVersions: readonly PremiseVersionRow[];
  abResult?: AbResult | undefined;

  openingPlan?: OpeningPlan | undefined;
  readerSimulation?: ReaderSimulation | undefined;
  openingVerdict?: OpeningVerdict | undefined;
  trialResult?: TrialResult | undefined;

  payoffInfo?: PayoffInfo | undefined;
  payoffPrecheck?: PayoffPrecheck | undefined;
  payoffPrecheckWarnings: readonly string[];
  payoffReview?: PayoffReview | undefined;
  payoffWarnings: readonly string[];
  payoffSavedPath: string;
}

export type StitchMessage =
  | {
      type: "stitch-status";
      state: "busy" | "error";
      stage: StitchStage;
      message?: string;
      rawText?: string;
      isPart?: boolean;
    }
  | { type: "stitch-stage-run"; state: "start" | "done"; stage: number }
  /** `focus` brings it before the author's eyes. */
  | { type: "stitch-notice"; message: string; focus?: boolean }
  | { type: "stitch-engines"; candidates: readonly StoryEngine[]; warnings: readonly string[]; rawText: string }
  | { type: "stitch-selected"; index: number }
  | { type: "stitch-engine-updated"; candidate: StoryEngine }
  | { type: "stitch-engine-review"; review: EditorReview; warnings: readonly string[] }
  | { type: "stitch-greenlight"; review: GreenlightReview; precheck: GreenlightPrecheck }
  | { type: "stitch-greenlight-check"; precheck: GreenlightPrecheck; rubric: GreenlightRubric }
  | { type: "stitch-inspiration"; count: number; text: string }
  | { type: "stitch-bible"; bible: CharacterBible; warnings: readonly string[] }
  | { type: "stitch-world"; pack: WorldStructure; warnings: readonly string[] }
  | { type: "stitch-dev-review"; review: PackRedTeam; warnings: readonly string[] }
  | ({ type: "stitch-dev-revised" } & PackRevisionResult)
  | { type: "stitch-pack-saved"; path: string }
  | { type: "stitch-premise"; text: string; warnings: readonly string[] }
  | { type: "stitch-review"; redteam: PremiseRedTeam; warnings: readonly string[] }
  | ({ type: "stitch-revision" } & PremiseRevisionResult)
  | { type: "stitch-opening-cleared" }
  | { type: "stitch-opening"; plan: OpeningPlan; reader: ReaderSimulation; verdict: OpeningVerdict }
  | { type: "stitch-trial-result"; result?: TrialResult | undefined }
  | { type: "stitch-feedback"; text: string }
  | { type: "stitch-premise-versions"; items: readonly PremiseVersionRow[] }
  | ({ type: "stitch-ab-result" } & AbResult)
  | { type: "stitch-revert"; target: RevertTarget; feedback: string; notice: string }
  | { type: "stitch-reset" }
  | { type: "stitch-payoff-info"; info: PayoffInfo }
  | { type: "stitch-payoff-precheck"; precheck: PayoffPrecheck; warnings: readonly string[] }
  | { type: "stitch-payoff-review"; review: PayoffReview; warnings: readonly string[] }
  | { type: "stitch-payoff-saved"; path: string };

export interface PremiseRevisionResult {
  revision: PremiseRevision;
  /** Of red team and revision. */
  warnings: readonly string[];
  /** Of the new text: those of the old one may be mended. */
  premiseWarnings: readonly string[];
  previousText: string;
}

export interface PackRevisionResult {
  bible: CharacterBible;
  bibleWarnings: readonly string[];
  world: WorldStructure;
  worldWarnings: readonly string[];
  revision: PackRevision;
  warnings: readonly string[];
  previousText: string;
}

export type RevertTarget = "premise" | "structure";

// What goes together

const NO_OPENING = {
  openingPlan: undefined,
  readerSimulation: undefined,
  openingVerdict: undefined,
  trialResult: undefined,
} as const;

/** Everything that was made from a premise. */
const NO_PREMISE_WORK = {
  ...NO_OPENING,
  redteam: undefined,
  revision: undefined,
  qualityWarnings: [],
  premiseV1Text: "",
  premiseFeedback: "",
};

const NO_PREMISE = { ...NO_PREMISE_WORK, premiseText: "", premiseWarnings: [] };

const NO_PACK_REVISION = { devRevision: undefined, devRevisionWarnings: [], devPackPrevious: "" };
const NOT_SAVED = { devPackSaved: false, devPackSavedPath: "" };
/** The opinion on people and world of the pack. */
const NO_PACK_REVIEW = { ...NO_PACK_REVISION, ...NOT_SAVED, devReview: undefined, devReviewWarnings: [] };
const NO_WORLD = { worldStructure: undefined, worldWarnings: [] };
const NO_GREENLIGHT = { greenlight: undefined, greenlightPrecheck: undefined, greenlightRubric: undefined };

/** Everything that was made from an engine. */
const NO_ENGINE_WORK = {
  ...NO_PREMISE,
  ...NO_PACK_REVIEW,
  ...NO_WORLD,
  ...NO_GREENLIGHT,
  bible: undefined,
  bibleWarnings: [],
};

const NO_ENGINE_REVIEW = { engineReview: undefined, engineReviewWarnings: [] };

/** A step has brought what it was asked for. */
const STEP_DONE = { busy: false, error: "", rawText: "", isPart: false };

export const EMPTY_STITCH: Readonly<StitchState> = {
  ...STEP_DONE,
  ...NO_ENGINE_WORK,
  ...NO_ENGINE_REVIEW,
  stage: "engines",
  notice: "",
  stageRun: 0,
  candidates: [],
  warnings: [],
  selected: -1,
  inspirationCount: 0,
  inspirationText: "",
  premiseVersions: [],
  payoffPrecheckWarnings: [],
  payoffWarnings: [],
  payoffSavedPath: "",
};

/** The record after the message. */
export function stitchAfter(state: Readonly<StitchState>, message: StitchMessage): StitchState {
  return { ...state, ...changeBy(message, state) };
}

function changeBy(message: StitchMessage, state: Readonly<StitchState>): Partial<StitchState> {
  switch (message.type) {
    case "stitch-status": {
      const { stage, message: error = "", rawText = state.rawText, isPart = state.isPart } = message;
      return message.state === "busy"
        ? { busy: true, stage, error: "", notice: "", rawText, isPart }
        : { busy: false, stage, error: error || "生成失败。", rawText, isPart };
    }
    case "stitch-stage-run":
      return { stageRun: message.state === "start" ? message.stage : 0 };
    case "stitch-notice":
      return { notice: message.message };

    case "stitch-engines": {
      const { candidates, warnings, rawText } = message;
      const dropped = { ...NO_ENGINE_WORK, ...NO_ENGINE_REVIEW, selected: -1, notice: "" };
      // Below a later failure the original of engines that were read well would pass for what went wrong.
      return { ...STEP_DONE, ...dropped, candidates, warnings, rawText: candidates.length > 0 ? "" : rawText };
    }
    case "stitch-selected":
      return { ...NO_ENGINE_WORK, selected: message.index };
    case "stitch-engine-updated": {
      const { candidate } = message;
      const candidates = state.candidates.map((engine) => (engine.index === candidate.index ? candidate : engine));
      return { ...NO_ENGINE_WORK, ...NO_ENGINE_REVIEW, candidates };
    }
    case "stitch-engine-review":
      return { ...STEP_DONE, engineReview: message.review, engineReviewWarnings: message.warnings };
    case "stitch-greenlight":
      return { ...STEP_DONE, greenlight: message.review, greenlightPrecheck: message.precheck };
    case "stitch-greenlight-check":
      return { greenlightPrecheck: message.precheck, greenlightRubric: message.rubric };
    case "stitch-inspiration":
      return { inspirationCount: message.count, inspirationText: message.text };

    case "stitch-bible":
      return { ...STEP_DONE, ...NO_PACK_REVIEW, bible: message.bible, bibleWarnings: message.warnings };
    case "stitch-world":
      return { ...STEP_DONE, ...NO_PACK_REVIEW, worldStructure: message.pack, worldWarnings: message.warnings };
    case "stitch-dev-review": {
      const { review, warnings } = message;
      return { ...STEP_DONE, ...NO_PACK_REVISION, ...NOT_SAVED, devReview: review, devReviewWarnings: warnings };
    }
    case "stitch-dev-revised":
      return {
        ...STEP_DONE,
        ...NOT_SAVED,
        bible: message.bible,
        bibleWarnings: message.bibleWarnings,
        worldStructure: message.world,
        worldWarnings: message.worldWarnings,
        devRevision: message.revision,
        devRevisionWarnings: message.warnings,
        devPackPrevious: message.previousText,
      };
    case "stitch-pack-saved":
      return { devPackSaved: true, devPackSavedPath: message.path };

    case "stitch-premise":
      return { ...STEP_DONE, ...NO_PREMISE_WORK, premiseText: message.text, premiseWarnings: message.warnings };
    case "stitch-review":
      // The revision follows within the same step.
      return { error: "", rawText: "", redteam: message.redteam, qualityWarnings: message.warnings };
    case "stitch-revision": {
      const { revision, warnings, premiseWarnings, previousText } = message;
      const premise = { premiseText: revision.text, premiseWarnings, premiseV1Text: previousText, premiseFeedback: "" };
      return { ...STEP_DONE, ...premise, revision, qualityWarnings: warnings };
    }
    case "stitch-opening-cleared":
      return NO_OPENING;
    case "stitch-opening": {
      const { plan, reader, verdict } = message;
      const test = { openingPlan: plan, readerSimulation: reader, openingVerdict: verdict };
      return { ...STEP_DONE, ...test, trialResult: undefined };
    }
    case "stitch-trial-result":
      // What was missing for a trial is there once it has been made.
      return message.result ? { error: "", rawText: "", trialResult: message.result } : { trialResult: undefined };
    case "stitch-feedback":
      return { premiseFeedback: message.text };
    case "stitch-premise-versions":
      return { premiseVersions: message.items, abResult: undefined };
    case "stitch-ab-result": {
      const { type: _, ...abResult } = message;
      return { abResult };
    }

    case "stitch-revert": {
      const { target, feedback, notice } = message;
      const dropped =
        target === "premise" ? NO_OPENING : { ...NO_PREMISE, ...NO_PACK_REVIEW, ...NO_WORLD, ...NO_GREENLIGHT };
      return { ...STEP_DONE, ...dropped, premiseFeedback: feedback, notice };
    }
    case "stitch-reset": {
      const { payoffInfo, payoffPrecheck, payoffPrecheckWarnings } = state;
      const { payoffReview, payoffWarnings, payoffSavedPath } = state;
      const kept = {
        payoffInfo,
        payoffPrecheck,
        payoffPrecheckWarnings,
        payoffReview,
        payoffWarnings,
        payoffSavedPath,
      };
      return { ...EMPTY_STITCH, ...kept };
    }

    case "stitch-payoff-info": {
      const { info } = message;
      return { payoffInfo: state.payoffSavedPath ? { ...info, reportSaved: true } : info };
    }
    case "stitch-payoff-precheck":
      return { ...STEP_DONE, payoffPrecheck: message.precheck, payoffPrecheckWarnings: message.warnings };
    case "stitch-payoff-review": {
      const { review, warnings } = message;
      const result = { payoffReview: review, payoffWarnings: warnings, payoffSavedPath: "" };
      return { ...STEP_DONE, ...result, ...payoffReportSaved(state, false) };
    }
    case "stitch-payoff-saved":
      return { payoffSavedPath: message.path, ...payoffReportSaved(state, true) };
  }
}

function payoffReportSaved({ payoffInfo }: Readonly<StitchState>, reportSaved: boolean): Partial<StitchState> {
  return payoffInfo ? { payoffInfo: { ...payoffInfo, reportSaved } } : {};
}

/** The messages that make the record anew from an empty one: for a page that has just started. */
export function stitchReplay(state: Readonly<StitchState>): StitchMessage[] {
  const messages: StitchMessage[] = [];
  const send = (isHeld: unknown, message: () => StitchMessage) => {
    if (isHeld) messages.push(message());
  };
  const { payoffInfo, payoffPrecheck, payoffReview, payoffSavedPath: payoffPath } = state;
  if (payoffInfo) messages.push({ type: "stitch-payoff-info", info: payoffInfo });
  if (payoffPrecheck) {
    const warnings = state.payoffPrecheckWarnings;
    messages.push({ type: "stitch-payoff-precheck", precheck: payoffPrecheck, warnings });
  }
  if (payoffReview)
    messages.push({ type: "stitch-payoff-review", review: payoffReview, warnings: state.payoffWarnings });
  send(payoffPath, () => ({ type: "stitch-payoff-saved", path: payoffPath }));
  const { premiseVersions: items, abResult } = state;
  send(items.length, () => ({ type: "stitch-premise-versions", items }));
  if (abResult) messages.push({ type: "stitch-ab-result", ...abResult });

  const { candidates, warnings, rawText, selected } = state;
  const { greenlight, greenlightPrecheck: precheck, greenlightRubric: rubric, engineReview } = state;
  send(candidates.length || warnings.length || rawText, () => ({
    type: "stitch-engines",
    candidates,
    warnings,
    rawText,
  }));
  send(selected >= 0, () => ({ type: "stitch-selected", index: selected }));
  if (greenlight && precheck) messages.push({ type: "stitch-greenlight", review: greenlight, precheck });
  if (precheck && rubric) messages.push({ type: "stitch-greenlight-check", precheck, rubric });
  if (engineReview) {
    messages.push({ type: "stitch-engine-review", review: engineReview, warnings: state.engineReviewWarnings });
  }
  const { inspirationCount: count, inspirationText: text } = state;
  send(count > 0, () => ({ type: "stitch-inspiration", count, text }));
  messages.push(...packReplay(state), ...premiseReplay(state));

  const { busy, error, isPart, stage, notice, premiseFeedback, trialResult, stageRun } = state;
  send(trialResult, () => ({ type: "stitch-trial-result", result: trialResult }));
  // The results above end a step, and its beginning takes the notice away.
  if (busy) messages.push({ type: "stitch-status", state: "busy", stage, rawText, isPart });
  else if (error) messages.push({ type: "stitch-status", state: "error", stage, message: error, rawText, isPart });
  send(notice, () => ({ type: "stitch-notice", message: notice }));
  send(premiseFeedback, () => ({ type: "stitch-feedback", text: premiseFeedback }));
  send(stageRun > 0, () => ({ type: "stitch-stage-run", state: "start", stage: stageRun }));
  return messages;
}

function packReplay(state: Readonly<StitchState>): StitchMessage[] {
  const { bible, bibleWarnings, worldStructure: world, worldWarnings, devReview, devRevision: revision } = state;
  const messages: StitchMessage[] = [];
  if (bible) messages.push({ type: "stitch-bible", bible, warnings: bibleWarnings });
  if (world) messages.push({ type: "stitch-world", pack: world, warnings: worldWarnings });
  if (devReview) messages.push({ type: "stitch-dev-review", review: devReview, warnings: state.devReviewWarnings });
  if (bible && world && revision) {
    const { devRevisionWarnings: warnings, devPackPrevious: previousText } = state;
    const revised = { bible, bibleWarnings, world, worldWarnings, revision, warnings, previousText };
    messages.push({ type: "stitch-dev-revised", ...revised });
  }
  if (state.devPackSaved) messages.push({ type: "stitch-pack-saved", path: state.devPackSavedPath });
  return messages;
}

function premiseReplay(state: Readonly<StitchState>): StitchMessage[] {
  const { premiseText: text, premiseWarnings, redteam, revision, qualityWarnings: warnings, premiseV1Text } = state;
  const { openingPlan: plan, readerSimulation: reader, openingVerdict: verdict } = state;
  const messages: StitchMessage[] = [];
  if (text) messages.push({ type: "stitch-premise", text, warnings: premiseWarnings });
  if (redteam) messages.push({ type: "stitch-review", redteam, warnings });
  if (revision) {
    messages.push({ type: "stitch-revision", revision, warnings, premiseWarnings, previousText: premiseV1Text });
  }
  if (plan && reader && verdict) messages.push({ type: "stitch-opening", plan, reader, verdict });
  return messages;
}
