/**
 * Where start-up enters what lower floors may ask of the host: commands, the studio's documents, the candidates panel
 * and the generators of missing documents. Until something is entered, asking for it does nothing. A later entry
 * replaces the earlier one.
 */

import type { ProjectContext } from "../../src/platform/platform-adapter.ts";
import type { DocKind } from "../../src/platform/project-layout.ts";
import type { CandidatePanel, CandidatesOptions } from "./candidates/candidates-protocol.ts";

/** Commands that features start by name. Each takes the task lock itself: never call one while holding it. */
export interface HostCommands {
  contractReview(args?: Record<string, unknown>): Promise<unknown>;
  syncCanon(): Promise<unknown>;
  applyCanonPatch(): Promise<unknown>;
  outlineReview(): Promise<unknown>;
  synopsisReview(): Promise<unknown>;
  auditFandomEvents(): Promise<unknown>;
}

/** Opens the candidates panel for a number of versions of one text. */
export type CandidatePanelFactory = (
  request: Pick<CandidatesOptions, "label" | "original" | "guard"> & { count: number },
) => CandidatePanel;

/**
 * Generators for documents that another task needs first. They are the bare generators, which take no lock: they are
 * started from a dialog inside a command that may hold it.
 */
export interface PrerequisiteGenerators {
  world(ctx: ProjectContext): Promise<unknown>;
  characters(ctx: ProjectContext): Promise<unknown>;
  synopsis(ctx: ProjectContext): Promise<unknown>;
  outline(ctx: ProjectContext, openCandidates: CandidatePanelFactory): Promise<unknown>;
}

/** An unsaved text for a chapter's editor. */
export interface ChapterDraft {
  /** "" for a chapter that has none. */
  id: string;
  index: number;
  current: string;
  /** What the chapter's file holds. */
  baseline: string;
}

let commands: HostCommands | undefined;
let docOpener: ((kind: DocKind) => void) | undefined;
let docDraftSender: ((kind: DocKind, text: string) => void) | undefined;
let chapterDraftSender: ((draft: ChapterDraft) => Promise<boolean>) | undefined;
let panelFactory: CandidatePanelFactory | undefined;
let generators: PrerequisiteGenerators | undefined;

export function registerHostCommands(record: HostCommands): void {
  commands = record;
}

export function hostCommands(): HostCommands | undefined {
  return commands;
}

export function registerDocOpener(open: (kind: DocKind) => void): void {
  docOpener = open;
}

/** Opens a document in the studio. */
export function openStudioDoc(kind: DocKind): void {
  docOpener?.(kind);
}

export function registerDocDraftSender(send: (kind: DocKind, text: string) => void): void {
  docDraftSender = send;
}

/** Hands the studio a draft of a document, unsaved, for the author to look through. */
export function sendDocDraft(kind: DocKind, text: string): void {
  docDraftSender?.(kind, text);
}

export function registerChapterDraftSender(send: (draft: ChapterDraft) => Promise<boolean>): void {
  chapterDraftSender = send;
}

/** Opens a chapter's editor with a text in it. False when that text is not kept there. */
export async function sendChapterDraft(draft: ChapterDraft): Promise<boolean> {
  return (await chapterDraftSender?.(draft)) ?? false;
}

export function registerCandidatePanelFactory(factory: CandidatePanelFactory): void {
  panelFactory = factory;
}

export function candidatePanelFactory(): CandidatePanelFactory | undefined {
  return panelFactory;
}

export function registerPrerequisiteGenerators(record: PrerequisiteGenerators): void {
  generators = record;
}

export function prerequisiteGenerators(): PrerequisiteGenerators | undefined {
  return generators;
}
