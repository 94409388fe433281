/**
 * What outlives the page. Its own state tells where the author was; the host keeps a second copy of every unsaved text, so
 * that a page that is closed, or dropped with the whole application, loses nothing.
 */
import type { DraftText, StudioDrafts } from "../../studio/studio-protocol.ts";
import { isRecord } from "../../text/json-record.ts";
import { DOC_KINDS, DOC_LABELS, isDocKind } from "./doc-table.ts";
import {
  type ChapterSession,
  chapterKey,
  type EditSession,
  type MaterialSession,
  materialKey,
  newChapterSession,
  newMaterialSession,
  newSession,
  noteFound,
  restoreEdits,
  returnTo,
  sameText,
} from "./editing/edit-session.ts";
import type { PanelRecord } from "./panel-record.ts";
import { viewOf } from "./views.ts";

/** The page's storage is small and serves all books. Longer texts come back with the host's copy. */
const STATE_TEXT_MAX = 100_000;

/** What the page saves of itself. Stored states of this form exist: fields are added, never renamed. */
interface StudioPanelState {
  view: string;
  chapterIndex: number;
  /** An offset in that chapter's text. */
  place?: number;
  docs: Record<string, DraftText & { dirty: true }>;
  chapterDraft: ({ id: string; index: number } & DraftText) | null;
  materialName: string;
  materialScope: string;
  materialDraft: ({ name: string; scope?: "global" } & DraftText) | null;
  materialQuery: string;
  idea: string;
  shelf: { query: string; onlyUnwritten: boolean; collapsed: string[] };
}

const draftOf = ({ current, baseline }: EditSession): DraftText => ({ current, baseline });
const chapterDraft = (session: ChapterSession) => ({ id: session.id, index: session.index, ...draftOf(session) });
const materialDraft = (session: MaterialSession) => ({
  name: session.name,
  ...(session.scope && { scope: session.scope }),
  ...draftOf(session),
});

const isUnsaved = (session: EditSession | undefined): boolean => session?.dirty === true;
const belongsIntoState = ({ current, baseline, dirty }: EditSession) =>
  dirty && Math.max(current.length, baseline.length) <= STATE_TEXT_MAX;

/** `stored` is what is saved so far, by this page or by another window with the same book. */
export function panelState(panel: PanelRecord, stored?: unknown): StudioPanelState {
  const { chapter, material, shelf } = panel;
  const before: Partial<StudioPanelState> = isRecord(stored) ? stored : {};
  const place = chapter ? chapter.place : panel.restorePlace;
  const docs = [...panel.docs].flatMap(([kind, session]) => {
    // What is stored of a text that was only brought back is as new, or newer.
    const draft = session.broughtBack ? before.docs?.[kind] : { ...draftOf(session), dirty: true as const };
    return belongsIntoState(session) && draft ? [[kind, draft] as const] : [];
  });
  return {
    view: panel.view,
    chapterIndex: panel.chapterIndex,
    ...(place !== undefined && { place }),
    docs: Object.fromEntries(docs),
    chapterDraft:
      chapter && belongsIntoState(chapter) ? latest(chapter, chapterDraft(chapter), before.chapterDraft) : null,
    materialName: material?.name ?? "",
    materialScope: material?.scope ?? "",
    materialDraft:
      material && belongsIntoState(material) ? latest(material, materialDraft(material), before.materialDraft) : null,
    materialQuery: panel.materialQuery,
    idea: panel.idea,
    shelf: { ...shelf, collapsed: [...shelf.collapsed] },
  };
}

/** Of one chapter or material. Where another one is stored by now, the host's copy has the text. */
function latest<Draft extends { id?: string; index?: number; name?: string; scope?: string }>(
  session: EditSession,
  own: Draft,
  stored: Draft | null | undefined,
): Draft | null {
  if (!session.broughtBack) return own;
  const isSame = (["id", "index", "name", "scope"] as const).every((part) => stored?.[part] === own[part]);
  return (isSame && stored) || null;
}

/**
 * Every unsaved text, also of chapters and materials that aren't shown. What a chapter has now comes behind what was given up
 * in it, and takes its place.
 */
export function unsavedDrafts(panel: PanelRecord): StudioDrafts {
  return {
    docs: Object.fromEntries([...panel.docs].filter(([, doc]) => doc.dirty).map(([kind, doc]) => [kind, draftOf(doc)])),
    chapters: [...panel.dropped.values(), ...[...panel.chapters.values()].filter(isUnsaved).map(chapterDraft)],
    materials: [...panel.materials.values()].filter(isUnsaved).map(materialDraft),
  };
}

const textOf = (value: unknown): string => (typeof value === "string" ? value : "");

/** Stored drafts may have been cut short or come from another version: those without a text count as none. */
function readDraft(value: unknown): (DraftText & Record<string, unknown>) | undefined {
  if (!isRecord(value) || typeof value.current !== "string") return undefined;
  return { ...value, current: value.current, baseline: textOf(value.baseline) };
}

/** Puts unsaved edits of an earlier visit back. */
function bringBack<Session extends EditSession>(session: Session, draft: DraftText): Session {
  return Object.assign(restoreEdits(session, draft), { broughtBack: true });
}

export function restorePanelState(panel: PanelRecord, saved: unknown): void {
  if (!isRecord(saved)) return;
  panel.view = viewOf(saved.view);
  panel.chapterIndex = typeof saved.chapterIndex === "number" ? saved.chapterIndex : 0;
  if (isDocKind(saved.autoEdit)) panel.autoEdit = saved.autoEdit;
  const docs = isRecord(saved.docs) ? saved.docs : {};
  for (const kind of DOC_KINDS) {
    const draft = readDraft(docs[kind]);
    if (draft?.dirty) panel.docs.set(kind, bringBack(newSession(), draft));
  }
  restoreShelf(panel, saved.shelf);
  panel.materialQuery = textOf(saved.materialQuery);
  panel.idea = textOf(saved.idea);
  if (panel.view === "overview" && isUnsaved(panel.docs.get("premise"))) panel.view = "premise-edit";
  else if (panel.view === "premise-edit" && !isUnsaved(panel.docs.get("premise"))) {
    panel.view = "overview";
    panel.autoEdit ??= "premise";
  }

  const place = Number.isInteger(saved.place) ? Math.max(0, Number(saved.place)) : undefined;
  const chapter = readDraft(saved.chapterDraft);
  if (chapter) {
    panel.chapter = addChapter(panel, chapter);
    if (panel.chapter) showChapter(panel, panel.chapter, place);
  }
  const material = readDraft(saved.materialDraft);
  if (material) {
    panel.material = addMaterial(panel, material);
    if (panel.material) panel.view = "material";
  } else if (panel.view === "material") {
    const name = textOf(saved.materialName);
    panel.material = name ? newMaterialSession({ name, scope: textOf(saved.materialScope) }) : undefined;
    if (panel.material) panel.materials.set(materialKey(panel.material), panel.material);
    else panel.view = "materials";
  }
  if (panel.view === "chapter" && !panel.chapter) {
    if (Number.isInteger(panel.chapterIndex) && panel.chapterIndex > 0) {
      panel.restoreChapter = panel.chapterIndex;
      panel.restorePlace = place;
    } else panel.view = "shelf";
  }
}

function showChapter(panel: PanelRecord, chapter: ChapterSession, place?: number): void {
  returnTo(chapter, place);
  panel.chapter = chapter;
  panel.chapterIndex = chapter.index;
  panel.view = "chapter";
}

function restoreShelf({ shelf }: PanelRecord, saved: unknown): void {
  if (!isRecord(saved)) return;
  shelf.query = textOf(saved.query);
  shelf.onlyUnwritten = saved.onlyUnwritten === true;
  if (Array.isArray(saved.collapsed)) shelf.collapsed = new Set(saved.collapsed.filter((at) => typeof at === "string"));
}

/**
 * At the start the page's own memory is the newer one. Later, edits that it has only brought back give way to what another
 * window has made of them.
 */
function keepsEdits({ state }: PanelRecord, session: EditSession | undefined, { current }: DraftText): boolean {
  return session?.dirty === true && !(state && session.broughtBack && !sameText(session.current, current));
}

function addChapter(panel: PanelRecord, draft: DraftText & Record<string, unknown>): ChapterSession | undefined {
  if (typeof draft.index !== "number") return undefined;
  const session = bringBack(newChapterSession(textOf(draft.id), draft.index), draft);
  const key = chapterKey(session);
  if (keepsEdits(panel, panel.chapters.get(key), draft)) return undefined;
  session.loaded = true;
  noteFound(session);
  panel.chapters.set(key, session);
  // The one that is shown without edits gives way.
  if (panel.chapter && chapterKey(panel.chapter) === key) panel.chapter = session;
  return session;
}

function addMaterial(panel: PanelRecord, draft: DraftText & Record<string, unknown>): MaterialSession | undefined {
  const name = textOf(draft.name);
  if (!name) return undefined;
  const session = bringBack(newMaterialSession({ name, scope: textOf(draft.scope) }), draft);
  const key = materialKey(session);
  if (keepsEdits(panel, panel.materials.get(key), draft)) return undefined;
  Object.assign(session, { loaded: true, found: true });
  panel.materials.set(key, session);
  if (panel.material && materialKey(panel.material) === key) panel.material = session;
  return session;
}

/**
 * Those of the host's copies that meet other edits of the author on this page, by the names of their places; also those that
 * have met them, and are no longer stored.
 */
export function rivalTexts(
  panel: PanelRecord,
  { docs, chapters, materials }: StudioDrafts,
  haveMet = false,
): { name: string; text: string }[] {
  const places: { name: string; session: EditSession | undefined; draft: DraftText | undefined }[] = [
    ...DOC_KINDS.map((kind) => ({ name: DOC_LABELS[kind], session: panel.docs.get(kind), draft: docs[kind] })),
    ...chapters.map((draft) => ({ name: `第${draft.index}章`, session: panel.chapters.get(chapterKey(draft)), draft })),
    ...materials.map((draft) => ({ name: draft.name, session: panel.materials.get(materialKey(draft)), draft })),
  ];
  return places.flatMap(({ name, session, draft }) => {
    if (!draft || (session && sameText(session.current, draft.current))) return [];
    return haveMet || keepsEdits(panel, session, draft) ? { name: name.replace(/\.md$/, ""), text: draft.current } : [];
  });
}

/**
 * Puts the host's copies back where the page has no newer edits of its own, and tells how many there were. A page that is
 * just starting shows one of them; on any other the author stays where he is.
 */
export function applyDrafts(panel: PanelRecord, drafts: unknown): number {
  if (!isRecord(drafts)) return 0;
  let count = 0;
  const docs = isRecord(drafts.docs) ? drafts.docs : {};
  for (const kind of DOC_KINDS) {
    const draft = readDraft(docs[kind]);
    if (!draft || keepsEdits(panel, panel.docs.get(kind), draft)) continue;
    panel.docs.set(kind, bringBack(newSession(), draft));
    count++;
  }
  for (const entry of Array.isArray(drafts.chapters) ? drafts.chapters : []) {
    const draft = readDraft(entry);
    const session = draft && addChapter(panel, draft);
    if (!session) continue;
    count++;
    // The one that he saw last, which may have no draft, else the first.
    const isWanted = panel.restoreChapter === undefined ? !panel.chapter : session.index === panel.restoreChapter;
    if (isWanted && !panel.state) showChapter(panel, session, panel.restorePlace);
  }
  for (const entry of Array.isArray(drafts.materials) ? drafts.materials : []) {
    const draft = readDraft(entry);
    const session = draft && addMaterial(panel, draft);
    if (!session) continue;
    count++;
    if (panel.material || panel.state) continue;
    panel.material = session;
    panel.view = "material";
  }
  return count;
}
