/** How screens start commands: one way for all, which knows whether the host can run them at all. */
import type { ChapterState, CommandFields, CommandId, DocKind } from "../../studio/studio-protocol.ts";
import { saveFirst, saveForModel } from "../../text/unsaved-places.ts";
import { DOC_KINDS, DOC_LABELS, GEN_COMMAND } from "./doc-table.ts";
import { chapterKey } from "./editing/edit-session.ts";
import type { Feature } from "./feature.ts";
import { beginBusy } from "./frame/busy.ts";
import { withdrawToast } from "./frame/toasts.ts";
import { chapters, isDirty, panel, post, redraw, toast } from "./panel.ts";

/** Commands that can't do anything without a model. Each also stands for those whose ids begin with it. */
const AI_COMMANDS = [
  "generate",
  "writeChapter",
  "batchGenerate",
  "syncCanon",
  "regenerateOutlineVolume",
  "reviseOutlineVolume",
  "reviseVolumeDiversity",
  "rewriteChapterSynopsis",
  "regenChapterBeats",
  "extractLedger",
  "reviewChapter",
  "contractReview",
  "outlineReview",
  "synopsisReview",
  "checkDeviation",
  "auditFandomEvents",
  "reviseOutlineByReview",
  "reviseSynopsisByReview",
  "teardownBook",
  "rankScanBook",
  "fixOpeningByContract",
  "backfillKnowledge",
];
const AI_COMMAND_RE = new RegExp(`^novel\\.(?:${AI_COMMANDS.join("|")})`);

const KEY_MISSING = "尚未配置 API Key，请先完成设置。";

/** What the author wanted when he had no key yet. */
let waiting: (() => void) | undefined;

/** Whoever touches the page again has let the key be, and does something else. */
function forgetWaiting(): void {
  waiting = undefined;
}
for (const touch of ["pointerdown", "keydown"]) document.addEventListener(touch, forgetWaiting, { capture: true });

/** False without a key; the author is then led to where he enters one, and with it `goOn` follows by itself. */
export function requireKey(goOn: () => void): boolean {
  if (panel.state?.apiKey.configured !== false) return true;
  toast(KEY_MISSING, { level: "error" });
  waiting = goOn;
  post({ type: "command", command: "novel.setApiKey" });
  return false;
}

export const commandsWithKey: Feature = {
  messages: { suspend: forgetWaiting },
  stateCame({ apiKey }) {
    if (!apiKey?.configured) return;
    withdrawToast(KEY_MISSING);
    const goOn = waiting;
    waiting = undefined;
    goOn?.();
  },
};

const isChapterDirty = (chapter: ChapterState) => panel.chapters.get(chapterKey(chapter))?.dirty === true;

/**
 * A model works on what is in the chapter's file. With unsaved edits beside it, its text and the author's would meet in a
 * conflict, and one of them would have to go. False when he is asked to save first.
 */
export function requireSaved(chapter: { id?: string | undefined; index?: number | undefined }): boolean {
  const listed = chapters().find(chapter);
  if (!listed || !isChapterDirty(listed)) return true;
  toast(saveForModel(listed.index), { level: "error" });
  return false;
}

/** A new chapter goes on from the end of the one before it. */
export function requireSavedBefore(chapter: { id?: string | undefined; index?: number | undefined }): boolean {
  const { all, position } = chapters();
  const earlier = all.slice(0, Math.max(0, position(chapter)));
  const before = earlier.findLast((other) => other.written || isChapterDirty(other));
  return !before || requireSaved(before);
}

/** The request's id; none when it was not sent, as it needs a key that is missing, or would write over unsaved edits. */
export function postCommand(command: CommandId, fields: CommandFields = {}): string | undefined {
  const ledgers = fields.ledgerTargets && DOC_KINDS.filter((kind) => fields.ledgerTargets?.includes(kind));
  // He would pay for what is said of a text that he has changed since.
  const reviewed = { id: fields.chapterId, index: fields.chapterIndex };
  if (command === "novel.reviewChapter" && !requireSaved(reviewed)) return undefined;
  if (!canStart(command, () => postCommand(command, fields), ledgers)) return undefined;
  const reqId = beginBusy(`cmd:${command}`);
  post({ type: "command", command, ...fields, reqId });
  redraw();
  return reqId;
}

/** For what opens a dialog first: nobody writes an instruction for a command that can't run. */
export function canStart(command: CommandId, goOn: () => void, written = documentsOf(command)): boolean {
  if (!requireNoEdits(written.filter(isDirty).map((kind) => `「${DOC_LABELS[kind]}」`))) return false;
  if (command === "novel.batchGenerate") {
    // What he has typed into a new chapter is in no file yet: it would count as one to be written. And from the chapter before
    // a new one the model goes on.
    const read = chapters().all.find(
      (chapter, at, all) => isChapterDirty(chapter) && (!chapter.written || all[at + 1]?.written === false),
    );
    if (read && !requireSaved(read)) return false;
  }
  return !AI_COMMAND_RE.test(command) || requireKey(goOn);
}

/** False when the author is asked to settle his edits first, in all these places. */
function requireNoEdits(places: readonly string[]): boolean {
  if (places.length > 0) toast(saveFirst(places), { level: "error" });
  return places.length === 0;
}

/** For what replaces a word in all chapters. */
export function requireSavedWith(word: string): boolean {
  const touched = [...panel.chapters.values()].filter(
    ({ dirty, current, baseline }) => dirty && (current.includes(word) || baseline.includes(word)),
  );
  const numbers = touched.map(({ index }) => index).sort((a, b) => a - b);
  return requireNoEdits(numbers.map((index) => `第${index}章`));
}

/** What changes a part of a document, beside the command that drafts it as a whole. */
const WRITTEN_BY: { readonly [Kind in DocKind]?: readonly CommandId[] } = {
  outline: [
    "novel.regenerateOutlineVolume",
    "novel.extendOutlineRange",
    "novel.reviseOutlineVolume",
    "novel.reviseVolumeDiversity",
    "novel.rewriteChapterSynopsis",
    "novel.regenChapterBeats",
    "novel.outlineSync",
    "novel.outlineSyncSnapshotRestore",
    "novel.reviseOutlineByReview",
  ],
  characters: [
    "novel.regenerateCharacterCard",
    "novel.generateMissingCharacterCards",
    "novel.slimCanon",
    "novel.syncCanon",
  ],
  world: ["novel.slimCanon", "novel.syncCanon"],
  synopsis: ["novel.reviseSynopsisByReview"],
  fandom: ["novel.auditFandomEvents"],
  expectations: ["novel.generateExpectations"],
  style: ["novel.styleSample"],
};

/** All that the command writes: of its text and unsaved edits beside it, one would have to go. */
function documentsOf(command: CommandId): readonly DocKind[] {
  return DOC_KINDS.filter((kind) => GEN_COMMAND[kind] === command || WRITTEN_BY[kind]?.includes(command));
}
