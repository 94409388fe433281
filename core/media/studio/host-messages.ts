/** What the host says about the book, taken into the page's record. Texts that are being edited are never replaced. */
import type { StudioState } from "../../studio/studio-protocol.ts";
import { DOC_KINDS } from "./doc-table.ts";
import { startEdit } from "./editing/edit-mode.ts";
import {
  type ChapterSession,
  chapterKey,
  type MaterialSession,
  materialKey,
  newSession,
  noteFound,
  takeFileText,
} from "./editing/edit-session.ts";
import { applySaved, rescueText, sentTexts } from "./editing/saving.ts";
import { matchChapters, matchMaterials } from "./editing/session-updates.ts";
import type { Feature, MessageOf } from "./feature.ts";
import { endBusy } from "./frame/busy.ts";
import {
  chapters,
  openChapter,
  panel,
  persist,
  post,
  redraw,
  releaseDrafts,
  requestText,
  setSuspended,
  show,
  toast,
} from "./panel.ts";
import { applyDrafts, rivalTexts } from "./panel-memory.ts";
import { notePlace } from "./reveal/same-place.ts";
import { viewOf } from "./views.ts";

/** Only the members that have changed arrive. */
function takeState(data: Partial<StudioState>): void {
  // Kept, as `followMaterials` compares the new list with the one before.
  const before = panel.state;
  // `docs` is merged one level deeper, since it too may arrive in part: a message with one
  // document leaves the others as they were.
  const state = { ...before, ...data, docs: { ...before?.docs, ...data.docs } } as StudioState;
  panel.state = state;
  // Without a project the sessions are left alone, and what waits to be opened goes on waiting.
  if (!state.hasProject) {
    panel.view = "overview";
    return;
  }
  // The sessions are matched to the new lists first. Asking for the text and opening what waits
  // come after, as both go by the chapter or material that is open then.
  if (data.docs) takeDocs(state.docs);
  if (data.volumes) followChapters();
  if (data.materials) followMaterials(data.materials, before?.materials);
  // The chapter view depends on the volumes and the signature, every other view here on the
  // materials. The signature is compared with undefined, so that any value sent counts.
  const textMayDiffer = panel.view === "chapter" ? data.volumes || data.contentSig !== undefined : data.materials;
  if (textMayDiffer) requestText();
  openWhatWaits();
}

function takeDocs(docs: StudioState["docs"]): void {
  for (const kind of DOC_KINDS) {
    // A document the host doesn't have counts as empty text, so each kind gets a session.
    const text = docs[kind] ?? "";
    const session = panel.docs.get(kind);
    if (!session) panel.docs.set(kind, newSession(text));
    else {
      const wasDirty = session.dirty;
      takeFileText(session, text, sentTexts(session));
      // The file has caught up with the draft, so the stored drafts are written again without it.
      if (wasDirty && !session.dirty) persist();
    }
  }
}

function followChapters(): void {
  const { sessions, gone } = matchChapters(panel.chapters.values(), chapters());
  panel.chapters = sessions;
  // Only unsaved text is rescued; a clean session goes without a word.
  for (const { dirty, index, current } of gone) {
    if (dirty) rescueText(`第${index}章`, current, "草稿所属的章节已被删除或合并，未保存的文字已存进素材箱。");
  }
  const { chapter } = panel;
  if (!chapter) return;
  if (gone.includes(chapter)) {
    // The session is gone, but another may stand under the same key; then that one is open from
    // now on.
    panel.chapter = sessions.get(chapterKey(chapter));
    if (!panel.chapter && panel.view === "chapter") {
      panel.view = "shelf";
      // For unsaved text the rescue above has its own message.
      if (!chapter.dirty) toast("当前章节已删除或被合并，返回书架。");
    }
  }
  // Chapters added or removed before this one shift its index.
  if (panel.chapter) panel.chapterIndex = panel.chapter.index;
  if (gone.length > 0) persist();
}

function followMaterials(materials: StudioState["materials"], before: StudioState["materials"] | undefined): void {
  const { sessions, gone } = matchMaterials(panel.materials.values(), materials, before);
  panel.materials = sessions;
  // Nothing was lost, so the open material and the stored drafts stay right.
  if (gone.length === 0) return;
  for (const { dirty, name, current } of gone) {
    // A folder that can't be listed for a moment looks like one whose files were deleted.
    if (dirty) rescueText(name.replace(/\.md$/, ""), current, "草稿所属素材已被删除，未保存的文字已另存进素材箱。");
  }
  if (panel.material && gone.includes(panel.material)) {
    panel.material = undefined;
    if (panel.view === "material") panel.view = "materials";
  }
  persist();
}

/** What an earlier visit, or the host before this page was there, wanted to be opened. */
function openWhatWaits(): void {
  // Taken and cleared in one go, so that later states don't open the same things again.
  const { autoEdit, restoreChapter, restorePlace } = panel;
  panel.autoEdit = undefined;
  panel.restoreChapter = undefined;
  panel.restorePlace = undefined;
  // A document with unsaved changes isn't opened for editing from here.
  if (autoEdit && !panel.docs.get(autoEdit)?.dirty) startEdit(autoEdit);
  // The chapter is restored only if the page is still in the chapter view with none open; whoever
  // has moved on stays where he is.
  if (restoreChapter === undefined || panel.chapter || panel.view !== "chapter") return;
  const chapter = chapters().atIndex(restoreChapter);
  if (chapter) openChapter(chapter.id, chapter.index, restorePlace);
  else panel.view = "shelf";
}

function takeChapter(message: MessageOf<"chapter">): void {
  const { chapter } = panel;
  // An answer may come after another chapter was opened; its key differs then and it is dropped.
  // Without an index in the message, that of the open chapter stands in.
  if (!chapter || chapterKey({ id: message.id, index: message.index ?? chapter.index }) !== chapterKey(chapter)) return;
  chapter.isUnread = message.isUnread === true;
  // An unread chapter takes no text, so its session isn't marked as loaded by this message.
  if (chapter.isUnread) redraw();
  else takeText(chapter, message);
}

function takeMaterial(message: MessageOf<"material">): void {
  const { material } = panel;
  const { name, scope, benchmarkName } = message;
  // A book's report is asked for without the name of its file, which the answer has.
  const benchmarkDoc = material?.benchmarkDoc && message.benchmarkDoc;
  const key = materialKey({ name, scope, benchmark: benchmarkName, benchmarkDoc });
  if (!material || key !== materialKey(material)) return;
  // Once read-only, a material stays so: an answer without the mark doesn't lift it.
  material.readOnly ||= message.readOnly === true;
  takeText(material, message);
}

function takeText(session: ChapterSession | MaterialSession, { text, found }: { text: string; found: boolean }): void {
  const wasDirty = session.dirty;
  session.loaded = true;
  takeFileText(session, text, sentTexts(session));
  // Without a draft the message decides. If a draft was settled by this text, `noteFound` does it,
  // and if the draft remains, `found` stays as it was.
  if (!wasDirty) session.found = found;
  else if (!session.dirty) {
    noteFound(session);
    persist();
  }
  redraw();
}

export const hostMessages: Feature["messages"] = {
  // Drawn once every part of the page has heard of it.
  state: ({ data }) => takeState(data),
  drafts: ({ data, writtenOver, isNew }) => {
    // Compared before `applyDrafts`, while the panel still has its own texts. Before the first
    // state there is nothing to compare `data` with.
    const rivals = panel.state && data ? rivalTexts(panel, data) : [];
    if (writtenOver) rivals.push(...rivalTexts(panel, writtenOver, true));
    const count = applyDrafts(panel, data);
    for (const { name, text } of rivals) {
      rescueText(name, text, `${name}另有一份没保存的文字，和这里的不同，已存进素材箱。`);
    }
    // Comes before the return below, so that it also happens when no draft was applied.
    releaseDrafts();
    if (count === 0) return;
    if (!isNew) toast(`已恢复 ${count} 份上次未保存的草稿。`);
    // They meet the files as they do at the start.
    if (panel.state) takeState(panel.state);
    persist();
    redraw();
  },
  chapter: takeChapter,
  material: takeMaterial,
  saved: applySaved,
  notice: ({ level, message }) => toast(message, { level }),
  operationDone: ({ reqId, isRefused }) => {
    endBusy(reqId, isRefused);
    // `delete` gives true only if the id was there, so nothing is stored for other operations.
    if (panel.dropped.delete(reqId)) persist();
    redraw();
  },
  focusView: ({ view }) => {
    // Not a view but a wish to edit, so it doesn't go through `viewOf`.
    if (view === "premise-edit") startEdit("premise");
    else show(viewOf(view));
  },
  suspend: () => {
    notePlace();
    setSuspended(true);
  },
  resume: () => {
    setSuspended(false);
    // The host may have failed to answer the first time, as when a part of the program could not be fetched.
    if (!panel.state) post({ type: "ready" });
  },
};
