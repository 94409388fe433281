/** Sends texts to their files, and makes sure that what comes back speaks of what was sent. */
import type { SavedMessage, SaveRequest } from "../../../studio/studio-protocol.ts";
import { compactTimestamp } from "../../../text/dates.ts";
import { cutToLength } from "../../../text/word-count.ts";
import { panel, persist, post, redraw, sessionOf, toast } from "../panel.ts";
import {
  type ChapterSession,
  dropEdits,
  type EditKind,
  type EditSession,
  materialKey,
  newMaterialSession,
  noteFound,
  restoreEdits,
  takeSaved,
} from "./edit-session.ts";

interface PendingSave {
  session: EditSession;
  request: SaveRequest;
  /** The text has lost its place in the book: what the author is told once it has a new one. */
  rescued?: string;
}

/** Oldest first: the host answers in this order for one file. */
const pending: PendingSave[] = [];

/** Texts that are on their way into this session's file. */
export function sentTexts(session: EditSession): string[] {
  return pending.flatMap((save) => (save.session === session ? [save.request.text] : []));
}

function send(kind: EditKind, session: EditSession, force = false, rescued?: string): void {
  // The file will say what was sent last: with the text before that, the save would meet a conflict with its own kind.
  const baseline = sentTexts(session).at(-1) ?? session.baseline;
  const texts = { type: "save", text: session.current, baseline, ...(force && { force }) } as const;
  const request = { ...texts, ...addressOf(kind, session) } as SaveRequest;
  pending.push({ session, request, ...(rescued && { rescued }) });
  post(request);
}

function addressOf(kind: EditKind, session: EditSession): object {
  if (kind === "chapter") {
    const { id, index } = session as ChapterSession;
    return { kind, id, index };
  }
  if (kind !== "material") return { kind };
  const { name, scope } = session as ReturnType<typeof newMaterialSession>;
  return { kind, name, ...(scope && { scope }) };
}

/** The editor closes once everything in it is saved, unless the author writes on. */
export function requestSave(kind: EditKind, { writesOn = false } = {}): void {
  const session = sessionOf(kind);
  if (!session) return;
  session.writesOn = writesOn;
  send(kind, session);
}

/** A material's name has room for this much of the title. */
const RESCUED_TITLE_MAX = 40;

/** A chapter or a material is gone from the book; what the author wrote for it becomes a material of its own. */
export function rescueText(title: string, current: string, said: string): void {
  const base = `未保存草稿 ${cutToLength(title, RESCUED_TITLE_MAX)} ${compactTimestamp()}`;
  let name = `${base}.md`;
  for (let n = 2; panel.materials.has(name); n++) name = `${base}-${n}.md`;
  const material = restoreEdits(newMaterialSession({ name }), { current, baseline: "" });
  Object.assign(material, { loaded: true, found: true });
  panel.materials.set(materialKey(material), material);
  send("material", material, false, said);
}

function takeAnswered({ kind, index, name, scope }: SavedMessage): PendingSave | undefined {
  const ofKind = pending.filter(({ request }) => request.kind === kind);
  const answered = ofKind.find(({ request }) => {
    if (request.kind === "chapter") return request.index === index;
    return request.kind !== "material" || (request.name === name && request.scope === scope);
  });
  // A chapter may have got another number while it was being saved.
  const save = answered ?? (kind === "chapter" ? ofKind[0] : undefined);
  if (save) pending.splice(pending.indexOf(save), 1);
  return save;
}

export function applySaved(message: SavedMessage): void {
  const save = takeAnswered(message);
  if (!save) return;
  const { session, request, rescued } = save;
  if (!message.ok) {
    if (message.reason === "conflict") {
      panel.conflict = { kind: request.kind, session, serverText: message.serverText };
      redraw();
      return;
    }
    panel.leaveTarget = undefined;
    if (message.reason !== "cancelled") {
      toast(message.reason === "noProject" ? "当前没有打开的小说项目。" : "保存请求无效。", { level: "error" });
    }
    return;
  }
  takeSaved(session, request.text);
  if (panel.chapter === session) noteFound(panel.chapter);
  else if (panel.material === session) noteFound(panel.material);
  if (panel.conflict?.session === session) panel.conflict = undefined;
  if (request.kind === "premise") leavePremise(session);
  persist();
  if (rescued) toast(rescued, { level: "error" });
  else toast(request.kind === "premise" ? "创作要求已保存到 premise.md" : "已保存");
  redraw();
}

function leavePremise({ dirty, writesOn }: EditSession): void {
  const target = panel.leaveTarget;
  panel.leaveTarget = undefined;
  if (!dirty && !writesOn && (panel.view === "premise-edit" || target)) panel.view = target ?? "overview";
}

let drops = 0;

/** Before a chapter's edits are dropped: the way back that a notice offers is gone after some seconds. */
export function keepInVersions(kind: EditKind, session: EditSession): void {
  if (kind !== "chapter" || !session.dirty) return;
  const { id, index, current, baseline } = session as ChapterSession;
  // Nothing rests until it is answered.
  const reqId = `dropped-${++drops}`;
  // The page may end before the version is written.
  panel.dropped.set(reqId, { id, index, current, baseline });
  post({ type: "chapterDropped", id, index, text: current, reqId });
}

export type ConflictChoice = "overwrite" | "reload" | "dismiss";

export function resolveConflict(choice: ConflictChoice): void {
  const { conflict } = panel;
  if (!conflict) return;
  const { kind, session, serverText } = conflict;
  panel.conflict = undefined;
  const isOpen = sessionOf(kind) === session;
  if (isOpen && choice === "overwrite") {
    redraw();
    send(kind, session, true);
    return;
  }
  panel.leaveTarget = undefined;
  if (!isOpen) toast("冲突来自另一处内容（已切换），本次没有覆盖任何文件。", { level: "error" });
  else if (choice === "reload") {
    keepInVersions(kind, session);
    dropEdits(session, serverText);
    if (panel.chapter === session) noteFound(panel.chapter);
    else if (panel.material === session) noteFound(panel.material);
    toast("已放弃你的修改，改用磁盘最新内容");
  }
  persist();
  redraw();
}

/** The editor or form in which the author works now. */
export function editedKind(): EditKind | undefined {
  if (panel.view === "premise-edit") return "premise";
  const field =
    document.activeElement?.closest<HTMLElement>("[data-editor]") ??
    document.querySelector<HTMLElement>("[data-editor]");
  return field?.dataset.editor as EditKind | undefined;
}
