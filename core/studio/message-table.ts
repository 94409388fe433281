/** Which message of the page is answered by whom, and how when no book is open or the answer fails. */
import { enqueueInWindow } from "../../src/platform/keyed-queue.ts";
import { resetUsageLedger } from "../ai/usage/ledger-file.ts";
import { rebuildLedgerSnapshot } from "../project/ledgers/ledger-tracking-file.ts";
import { continueChapter, receiveCommand, revise } from "./commands/receive-command.ts";
import {
  openSource,
  openTemplate,
  reportUnreadChapter,
  revealPlace,
  sendChapter,
  sendContextSnapshot,
  sendCraftTips,
  sendMaterial,
  sendMissingChapter,
  sendMissingMaterial,
  sendMissingSnapshot,
} from "./reading.ts";
import type { BookDesk, Fields, StudioDesk, StudioHost } from "./studio-desk.ts";
import type { StudioRequest } from "./studio-protocol.ts";
import { askBangumiSubject, refuseBangumiSubject } from "./writing/bangumi-subject.ts";
import { refuseCast, reportFailedCast, saveCast } from "./writing/cast.ts";
import { addAlias, allowPhrase, allowWord, alwaysInclude, toggleIgnored } from "./writing/dismissals.ts";
import { settleDocDraft } from "./writing/doc-drafts.ts";
import { keepDroppedText } from "./writing/dropped-text.ts";
import { appendIdea, injectIdea, removeIdea, toggleIdea } from "./writing/inbox.ts";
import {
  copyMaterialToProject,
  createMaterial,
  mayRemoveMaterial,
  promoteMaterial,
  removeMaterial,
  setMaterialInjection,
} from "./writing/materials.ts";
import { refuseSave, reportFailedSave, saveText } from "./writing/save-text.ts";
import { changeStructure, refuseStructure, reportFailedStructure, saveVolumeNote } from "./writing/structure.ts";
import { switchTip, switchTipScene } from "./writing/tip-switches.ts";

type BookHandler = (desk: BookDesk, message: Fields) => unknown;

export type Answer = (
  | { withBook: BookHandler; withoutBook?(desk: StudioDesk, message: Fields): void }
  /** Asks for no book, or says itself that one is missing. */
  | { always(desk: StudioDesk, message: Fields, host: StudioHost): unknown }
) & {
  /** For messages that wait for an answer of their own. Any other failure is reported under the label. */
  failed?(desk: StudioDesk, message: Fields, error: unknown): void;
  label?: string;
};

/** One after the other: a material that was just made must be there for the message that opens it. */
function inTurn(name: string, handle: BookHandler): BookHandler {
  return (desk, message) => enqueueInWindow(`studio ${name}: ${desk.project.root}`, async () => handle(desk, message));
}

const material = (handle: BookHandler): Answer => ({ withBook: inTurn("materials", handle) });
const idea = (handle: BookHandler): Answer => ({ withBook: inTurn("inbox", handle) });

const removeInTurn = inTurn("materials", removeMaterial);

/** The second of two quick saves must find what the first has written. Documents have their own turns. */
const saves: { readonly [Kind in "chapter" | "material"]: BookHandler } = {
  chapter: inTurn("chapters", saveText),
  material: inTurn("materials", saveText),
};

/** Without "ready" and "syncDrafts", which belong to the page and not to the open book. */
export const ANSWERS: { readonly [Type in Exclude<StudioRequest["type"], "ready" | "syncDrafts">]: Answer } = {
  getChapter: { withBook: sendChapter, withoutBook: sendMissingChapter, failed: reportUnreadChapter },
  getContextSnapshot: { withBook: sendContextSnapshot, withoutBook: sendMissingSnapshot },
  getMaterial: { ...material(sendMaterial), withoutBook: sendMissingMaterial },
  getCraftTips: { always: sendCraftTips },
  openAt: { withBook: revealPlace },
  editSource: { withBook: openSource },
  templateOpen: material(openTemplate),

  command: { always: receiveCommand },
  continueChapter: { withBook: continueChapter, label: "续写失败" },
  revise: { always: revise, label: "AI 修改失败" },

  save: {
    withBook: (desk, message) => {
      const { kind } = message;
      return (kind === "chapter" || kind === "material" ? saves[kind] : saveText)(desk, message);
    },
    withoutBook: refuseSave,
    failed: reportFailedSave,
  },
  chapterDropped: { withBook: inTurn("chapters", keepDroppedText) },
  structure: { withBook: changeStructure, withoutBook: refuseStructure, failed: reportFailedStructure },
  rosterSave: { withBook: saveCast, withoutBook: (desk) => refuseCast(desk), failed: reportFailedCast },
  volumeNote: { withBook: saveVolumeNote },
  docDraftSettled: { withBook: settleDocDraft },

  materialCreate: material(createMaterial),
  materialRemove: {
    // Others may save meanwhile.
    withBook: async (desk, message) => {
      if (await mayRemoveMaterial(desk, message)) await removeInTurn(desk, message);
    },
  },
  materialSetInjection: material(setMaterialInjection),
  materialPromote: material(promoteMaterial),
  materialCopyToProject: material(copyMaterialToProject),

  inboxAppend: idea(appendIdea),
  inboxToggle: idea(toggleIdea),
  inboxRemove: idea(removeIdea),
  inboxInject: idea(injectIdea),

  entityAlias: { withBook: addAlias },
  profanityWhitelist: { withBook: (desk, message) => allowWord(desk, "profanity", message) },
  clicheWhitelist: { withBook: (desk, message) => allowWord(desk, "cliche", message) },
  phraseWhitelist: { withBook: allowPhrase },
  ignoreIssue: { withBook: toggleIgnored },
  canonAlwaysInclude: { always: alwaysInclude },

  craftTipSetDisabled: { always: switchTip },
  craftTipsSetScene: { always: switchTipScene },
  fandomSubjectId: { withBook: askBangumiSubject, withoutBook: refuseBangumiSubject },
  ledgerTrackingRebuild: {
    withBook: async (desk) => {
      await rebuildLedgerSnapshot(desk.ctx, desk.project);
      await desk.pushState();
    },
  },
  resetUsage: {
    always: async (desk) => {
      await resetUsageLedger(desk.ctx);
      await desk.pushState();
    },
  },
};
