/**
 * The workbench's one record, and what every screen does with it. Screens import this module; it imports none of them, so
 * what is drawn is told to it once, when the page starts.
 */
import type { DocKind, StudioRequest } from "../../studio/studio-protocol.ts";
import { afterComposition } from "../shared/composition.ts";
import { openPageChannel } from "../shared/page-channel.ts";
import { type ChapterList, chapterList } from "./chapter-list.ts";
import {
  chapterKey,
  type EditKind,
  type EditSession,
  type MaterialKeyParts,
  materialKey,
  newChapterSession,
  newMaterialSession,
  returnTo,
} from "./editing/edit-session.ts";
import { pruneChapters } from "./editing/session-updates.ts";
import { panelState, restorePanelState, unsavedDrafts } from "./panel-memory.ts";
import { newPanelRecord } from "./panel-record.ts";
import type { ViewId } from "./views.ts";

export { toast } from "./frame/toasts.ts";

const channel = openPageChannel();

export const panel = newPanelRecord();
restorePanelState(panel, channel.getState());

/** The host may answer before this returns: change the record first, then post. */
export function post(message: StudioRequest): void {
  channel.postMessage(message);
}

// Drawing

let drawPage: () => void = () => {};
let suspended = false;
let owed = false;

/** Called once, by the page's entry. */
export function drawWith(draw: () => void): void {
  drawPage = draw;
}

/** Shows the record as it is now. While the page is hidden, or a character is being composed, it waits. */
export function redraw(): void {
  owed = suspended;
  if (!suspended) afterComposition(panel, drawPage);
}

export function setSuspended(hidden: boolean): void {
  suspended = hidden;
  if (hidden) flushMemory();
  else if (owed) redraw();
}

// Memory

const STATE_DELAY_MS = 300;
const DRAFTS_DELAY_MS = 600;
let stateTimer: number | undefined;
let draftsTimer: number | undefined;
let draftsDue = false;
/** Until the host has handed its copies over, an empty list would delete them. */
let draftsHeld = true;

function persistNow(): void {
  window.clearTimeout(stateTimer);
  stateTimer = undefined;
  channel.setState(panelState(panel, channel.getState()));
}

function syncDraftsNow(): void {
  if (!draftsDue || draftsHeld) return;
  window.clearTimeout(draftsTimer);
  draftsDue = false;
  post({ type: "syncDrafts", drafts: unsavedDrafts(panel) });
}

/** After every change that must outlive the page: soon after the last of several, where the author is and what he typed. */
export function persist(): void {
  window.clearTimeout(stateTimer);
  stateTimer = window.setTimeout(persistNow, STATE_DELAY_MS);
  window.clearTimeout(draftsTimer);
  draftsDue = true;
  draftsTimer = window.setTimeout(syncDraftsNow, DRAFTS_DELAY_MS);
}

export function releaseDrafts(): void {
  draftsHeld = false;
  syncDraftsNow();
}

/** Writes at once where the author is, and what waits: the page may be gone the next moment. */
export function flushMemory(): void {
  persistNow();
  syncDraftsNow();
}

// What is open

export function chapters(): ChapterList {
  return chapterList(panel.state?.volumes);
}

export function sessionOf(kind: EditKind): EditSession | undefined {
  if (kind === "chapter") return panel.chapter;
  return kind === "material" ? panel.material : panel.docs.get(kind);
}

export function isDirty(kind: EditKind): boolean {
  return sessionOf(kind)?.dirty === true;
}

export function anyDirty(kinds: readonly DocKind[]): boolean {
  return kinds.some(isDirty);
}

/** A generation or a batch is running. */
export function genRunning(): boolean {
  return panel.state?.progress.running === true;
}

export function show(view: ViewId): void {
  closeVisitedEditors();
  // Who goes somewhere before the book has been read isn't taken back to what was to be opened first.
  panel.autoEdit = undefined;
  panel.view = view;
  persist();
  redraw();
}

/** What a jump has opened only to show a place would stand in the way of the screen's own content the next time. */
function closeVisitedEditors(): void {
  for (const session of panel.docs.values()) {
    if (session.openedByJump && !session.dirty) session.mode = "view";
    delete session.openedByJump;
  }
}

/**
 * Jumps and search hits may know the chapter by its number alone, or by an id that the outline has lost. `offset` is where
 * in its text the author was when the last page ended.
 */
export function openChapter(id: string | undefined, index: number, offset?: number): void {
  const place = (id && chapters().find({ id })) || chapters().atIndex(index) || { id: id ?? "", index };
  const key = chapterKey(place);
  const session = panel.chapters.get(key) ?? newChapterSession(place.id, place.index);
  panel.chapters.delete(key);
  panel.chapters.set(key, session);
  returnTo(session, offset);
  panel.chapter = session;
  panel.chapterIndex = session.index;
  pruneChapters(panel.chapters, session);
  show("chapter");
  requestText();
}

export function openMaterial(material: MaterialKeyParts): void {
  if (!material.name) return;
  const fresh = newMaterialSession(material);
  const key = materialKey(fresh);
  const session = panel.materials.get(key) ?? fresh;
  session.listed ||= panel.state?.materials.some((listed) => materialKey(listed) === key) ?? false;
  panel.materials.set(key, session);
  panel.material = session;
  show("material");
  requestText();
}

/** Asks for the text that is shown: what the page holds may be older than the file. */
export function requestText(): void {
  const { view, chapter, material } = panel;
  if (view === "chapter" && chapter) post({ type: "getChapter", id: chapter.id, index: chapter.index });
  else if (view === "material" && material) {
    const { name, scope, benchmark, benchmarkDoc } = material;
    post({
      type: "getMaterial",
      name,
      ...(scope && { scope }),
      ...(benchmark && { benchmarkName: benchmark }),
      ...(benchmarkDoc && { benchmarkDoc }),
    });
  }
}
