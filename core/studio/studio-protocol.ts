/**
 * What the studio's page and its host say to each other. The page imports this file alone from the folder, so nothing
 * here may reach the host.
 */
import type { DocKind } from "../../src/platform/project-layout.ts";
import type { ContextSnapshot } from "../chapters/trace/generation-traces.ts";
import type { TipScene } from "../craft/tips/tip-scenes.ts";
import type { CraftTip } from "../craft/tips/tip-source.ts";
import type { CastEntry } from "../project/bible/cast-overview.ts";
import type { StructureOp } from "../project/outline/structure-ops.ts";
import type { StructureSummary } from "../project/restructure/structure-summary.ts";
import type { ReviewMode } from "../project/review/review-cadence.ts";
import type { StudioState } from "./state-protocol.ts";

export type { DocKind } from "../../src/platform/project-layout.ts";
export * from "./state-protocol.ts";

// Limits

export const MATERIAL_NAME_MAX = 80;
export const CAST_LIST_MAX = 300;
export const CAST_NAME_MAX = 40;
export const CAST_BLURB_MAX = 120;
export const CAST_TIER_MAX = 20;
/** For each text of a draft. */
export const DRAFT_TEXT_MAX = 2_000_000;
export const DRAFT_CHAPTERS_MAX = 500;
export const DRAFT_MATERIALS_MAX = 100;

/** The file name of a material that the author may make here: one that every device takes. */
export function isValidMaterialName(name: unknown): name is string {
  if (typeof name !== "string" || name.length > MATERIAL_NAME_MAX || name.trim() !== name) return false;
  return name.length > ".md".length && name.endsWith(".md") && !name.startsWith(".") && !/[\\/:*?"<>|]/.test(name);
}

/** The studio view that holds each document. */
export const DOC_KIND_VIEW: Readonly<Record<DocKind, string>> = {
  premise: "overview",
  style: "overview",
  fandom: "fandom",
  world: "world",
  characters: "characters",
  synopsis: "synopsis",
  foreshadowing: "foreshadowing",
  timeline: "timeline",
  state: "state",
  outline: "outline",
  entities: "checks",
  profanity: "checks",
  cliche: "checks",
  review: "checks",
  contractReview: "checks",
  outlineReview: "checks",
  synopsisReview: "checks",
  canonDeviation: "checks",
  outlineDrift: "checks",
  expectations: "checks",
};

// What messages speak of

/** The host goes by a valid id, else by the number; whatever writes goes by the id alone where there is one. */
interface ChapterAddress {
  /** "" for a chapter without one. */
  id: string;
  /** Book-wide, from 1. */
  index: number;
}

/** A range in a chapter's text; lines and characters count from 0. */
interface TextRange {
  line: number;
  character: number;
  length: number;
}

export interface MaterialAddress {
  name: string;
  /** Shared by all books. */
  scope?: "global" | "project";
}

/** Where a found text lies. */
export type PlaceTarget =
  | { kind: "chapter"; index: number; id?: string }
  | { kind: "doc"; docKind: DocKind }
  | { kind: "material"; name: string; scope?: "global"; benchmark?: string; benchmarkDoc?: string }
  | { kind: "inbox" };

/** An edit that is in no file yet. */
export interface DraftText {
  current: string;
  /** The file's text when the edit began. */
  baseline: string;
}

export interface StudioDrafts {
  docs: { [Kind in DocKind]?: DraftText };
  chapters: (ChapterAddress & DraftText)[];
  materials: ({ name: string; scope?: "global" } & DraftText)[];
}

export type RevisableDocKind = Extract<DocKind, "world" | "characters" | "synopsis" | "outline" | "fandom">;

// Commands

/** What the page may start. */
export const COMMAND_ALLOW_LIST = [
  "novel.initProject",
  "novel.importBook",
  "novel.setApiKey",
  "novel.generateWorld",
  "novel.generateFandom",
  "novel.generatePremise",
  "novel.generateCharacters",
  "novel.generateMissingCharacterCards",
  "novel.regenerateCharacterCard",
  "novel.generateSynopsis",
  "novel.extractLedger",
  "novel.generateOutline",
  "novel.regenerateOutlineVolume",
  "novel.reviseOutlineVolume",
  "novel.reviseVolumeDiversity",
  "novel.recordReaderFeedback",
  "novel.plotEngineReport",
  "novel.generateExpectations",
  "novel.extendOutlineRange",
  "novel.rewriteChapterSynopsis",
  "novel.regenChapterBeats",
  "novel.syncCanon",
  "novel.applyCanonPatch",
  "novel.writeChapter",
  "novel.brainstorm",
  "novel.batchGenerate",
  "novel.stopBatch",
  "novel.generateVolumeSummary",
  "novel.generateCoverPrompt",
  "novel.reviewChapter",
  "novel.clearReviewChapter",
  "novel.contractReview",
  "novel.outlineReview",
  "novel.synopsisReview",
  "novel.reviseSynopsisByReview",
  "novel.checkDeviation",
  "novel.auditFandomEvents",
  "novel.reviseOutlineByReview",
  "novel.outlineSync",
  "novel.outlineSyncSnapshotView",
  "novel.outlineSyncSnapshotRestore",
  "novel.copyReport",
  "novel.rewriteSelection",
  "novel.rewriteIssueAt",
  "novel.teardownBook",
  "novel.rankScanBook",
  "novel.fixOpeningByContract",
  "novel.openSettings",
  "novel.slimCanon",
  "novel.enableCanonTrigger",
  "novel.styleSample",
  "novel.backfillKnowledge",
  "novel.fixNameDriftAll",
  "novel.openProofread",
  "novel.openSearch",
  "novel.openAssistant",
  "novel.openHistory",
  "novel.navigateHome",
  "novel.openExport",
] as const;

export type CommandId = (typeof COMMAND_ALLOW_LIST)[number];

/** Dismissed like a finding: the author wants to hear no more of on-demand injection. */
export const CANON_TRIGGER_HINT_ID = "hint:canon-trigger";

/** What a command may carry; each reads only its own. Volumes count from 0, except for `novel.generateVolumeSummary`. */
export interface CommandFields {
  inspiration?: string;
  chapterId?: string;
  chapterIndex?: number;
  chapterTitle?: string;
  volumeIndex?: number;
  volumeTitle?: string;
  instruction?: string;
  from?: number;
  rangeCount?: number;
  ledgerTargets?: string[];
  reviewMode?: ReviewMode;
  materialNames?: string[];
  /** The time of a write-back into the outline, as its entry has it. */
  snapshotAt?: string;
  reportKind?: string;
  replaceFrom?: string;
  replaceTo?: string;
  /** Offsets in the saved text of the chapter. */
  selectionStart?: number;
  selectionEnd?: number;
  selectionText?: string;
  issueLine?: number;
  issueCharacter?: number;
  issueLength?: number;
  issueQuote?: string;
  searchQuery?: string;
  quote?: string;
}

// From the page

/** A chapter's text, a material's or a document's. `baseline` is the text that the edit began with. */
export type SaveRequest = { type: "save"; text: string; baseline: string; force?: boolean } & (
  | ({ kind: "chapter" } & ChapterAddress)
  | ({ kind: "material" } & MaterialAddress)
  | { kind: DocKind }
);

/** An idea as the page showed it: the host touches no other that has moved to its line meanwhile. */
interface InboxAddress {
  line: number;
  text: string;
}

/** The host checks each field, whatever the type says. A request with a `reqId` gets exactly one `operationDone`. */
export type StudioRequest =
  | { type: "ready" | "getCraftTips" | "fandomSubjectId" | "ledgerTrackingRebuild" | "resetUsage" }
  | ({ type: "getChapter" } & ChapterAddress)
  | ({ type: "getContextSnapshot" } & (ChapterAddress | { key: string }))
  | ({ type: "getMaterial"; benchmarkName?: string; benchmarkDoc?: string } & MaterialAddress)
  | ({ type: "openAt"; index: number } & TextRange)
  | SaveRequest
  /** The author has given up what he typed there. It is among the chapter's versions when the request is done. */
  | ({ type: "chapterDropped"; text: string; reqId?: string } & ChapterAddress)
  | { type: "structure"; op: StructureOp }
  /** `before` is the list that the author began with. */
  | { type: "rosterSave"; entries: CastEntry[]; before?: CastEntry[] }
  | { type: "syncDrafts"; drafts: StudioDrafts }
  /** The author has taken a `docDraft` into his form, or dropped it. */
  | { type: "docDraftSettled"; kind: DocKind }
  | ({ type: "command"; command: CommandId; reqId?: string } & CommandFields)
  | ({ type: "continueChapter"; reqId?: string } & ChapterAddress)
  | ({ type: "revise"; instruction: string; reqId?: string } & (
      | ({ kind: "chapter" } & ChapterAddress)
      | { kind: RevisableDocKind }
    ))
  | ({ type: "editSource" } & (
      | ({ kind: "chapter" } & ChapterAddress)
      | ({ kind: "material" } & MaterialAddress)
      | { kind: DocKind }
    ))
  | ({ type: "materialCreate"; template?: "opening" | "benchmark" | "wordlist" } & MaterialAddress)
  | ({ type: "materialRemove" } & MaterialAddress)
  | ({ type: "materialSetInjection"; enabled: boolean } & MaterialAddress)
  | { type: "materialPromote" | "materialCopyToProject" | "templateOpen"; name: string }
  | { type: "inboxAppend"; text: string }
  | ({ type: "inboxToggle"; done: boolean } & InboxAddress)
  | ({ type: "inboxRemove" | "inboxInject" } & InboxAddress)
  /** `before` is the text that the author began with. */
  | { type: "volumeNote"; volumeIndex: number; volumeTitle: string; inspiration: string; before?: string }
  | { type: "entityAlias"; title: string; alias: string }
  | { type: "profanityWhitelist" | "clicheWhitelist"; word: string }
  | { type: "phraseWhitelist"; text: string }
  | { type: "canonAlwaysInclude"; name: string }
  /** Dismisses a finding, or takes that back. */
  | { type: "ignoreIssue"; issueId: string }
  | { type: "craftTipSetDisabled"; id: string; disabled: boolean }
  | { type: "craftTipsSetScene"; scene: TipScene; enabled: boolean };

// To the page

/** "cancelled": nothing was written, and the author knows why. */
export type SaveRefusal = "noProject" | "badRequest" | "conflict" | "cancelled";

/** Speaks of the text that was sent: what was typed since is not saved. */
export type SavedMessage = {
  type: "saved";
  kind: string;
  /** Of a chapter. */
  index?: number;
  /** Of a material. */
  name?: string;
  scope?: "global";
} & (
  | { ok: true }
  | { ok: false; reason: Exclude<SaveRefusal, "conflict"> }
  | { ok: false; reason: "conflict"; serverText: string }
);

export type StudioMessage =
  /** The members that have changed since the last one, and of `docs` those that have; all of them after "ready". */
  | { type: "state"; data: Partial<StudioState> }
  /**
   * What an earlier visit or a closed window left unsaved, or `isNew`: what a task has just handed over. `writtenOver` is what
   * such a window had where this page has typed since.
   */
  | { type: "drafts"; data: StudioDrafts | null; writtenOver?: StudioDrafts; isNew?: true }
  | { type: "docDraft"; kind: DocKind; text: string }
  | { type: "notice"; level: "info" | "error"; message: string }
  /** `isRefused`: another task's lock has turned the request away. */
  | { type: "operationDone"; reqId: string; isRefused?: true }
  /** `isUnread`: the device doesn't give its text just now. */
  | { type: "chapter"; id: string; index?: number; found: boolean; text: string; isUnread?: true }
  | {
      type: "material";
      name: string;
      scope?: "global";
      benchmarkName?: string;
      benchmarkDoc?: string;
      found: boolean;
      text: string;
      readOnly?: true;
    }
  | {
      type: "contextSnapshot";
      /** Of a plan; a chapter's answer has `id` and `index`. */
      key?: string;
      id?: string;
      index?: number;
      found: boolean;
      snapshot?: ContextSnapshot;
    }
  | { type: "craftTips"; tips: Pick<CraftTip, "id" | "title" | "tag" | "triggers" | "body">[] }
  | SavedMessage
  /** `data` is null when nothing changed or the author declined. */
  | { type: "structureResult"; ok: true; data: StructureSummary | null }
  | { type: "structureResult" | "rosterSaved"; ok: false; error: string }
  | { type: "rosterSaved"; ok: true }
  | ({ type: "revealLocation"; id?: string; index: number } & TextRange)
  // From the shell
  | { type: "focusView"; view: string }
  | ({ type: "revealHit"; target: PlaceTarget; lineText: string; needle: string; anchor: string } & TextRange)
  // From the view manager, when the page is hidden and shown again
  | { type: "suspend" | "resume" };
