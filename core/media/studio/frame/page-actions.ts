/** What the frame's own controls do, wherever a screen draws them. */

import type { ReviewMode } from "../../../project/review/review-cadence.ts";
import type { CommandFields, CommandId, DocKind } from "../../../studio/studio-protocol.ts";
import { postCommand, requireKey, requireSaved } from "../commands.ts";
import { openInspiration, openRevise } from "../dialogs/text-dialogs.ts";
import { isHubDoc } from "../doc-table.ts";
import { cancelEdit, startEdit } from "../editing/edit-mode.ts";
import type { EditKind } from "../editing/edit-session.ts";
import { type ConflictChoice, requestSave, resolveConflict } from "../editing/saving.ts";
import type { Feature } from "../feature.ts";
import { isDirty, openChapter, openMaterial, panel, post, redraw, show } from "../panel.ts";
import { openPremiseLeaveGuard } from "../premise/leave-guard.ts";
import { viewOf } from "../views.ts";
import { beginBusy } from "./busy.ts";
import { toggleMenu } from "./menus.ts";

const numberOf = (text: string | undefined) => (text ? Number(text) : undefined);

/** What the control is about, as a command takes it. Only what stands on the control is sent. */
function commandFields({ dataset }: HTMLElement): CommandFields {
  const fields = {
    chapterId: dataset.id,
    chapterIndex: numberOf(dataset.index),
    volumeIndex: numberOf(dataset.volume),
    volumeTitle: dataset.volumeTitle,
    reviewMode: dataset.reviewMode as ReviewMode | undefined,
    ledgerTargets: dataset.ledger && [dataset.ledger],
    reportKind: dataset.reportKind,
    inspiration: dataset.inspiration,
    instruction: dataset.instruction,
    snapshotAt: dataset.snapshotAt,
    rangeCount: numberOf(dataset.rangeCount),
  } satisfies { readonly [Name in keyof CommandFields]: unknown };
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined && value !== ""));
}

const chapterOf = ({ dataset }: HTMLElement) => ({ id: dataset.id ?? "", index: Number(dataset.index) });
const kindOf = ({ dataset }: HTMLElement) => dataset.kind as EditKind;

function navigate(target: string | undefined): void {
  const view = viewOf(target);
  if (panel.view === "premise-edit" && view !== "premise-edit" && isDirty("premise")) {
    openPremiseLeaveGuard(view);
    return;
  }
  const premise = panel.docs.get("premise");
  if (premise && !premise.dirty) premise.mode = "view";
  panel.docsReturn = panel.view === "docs" && isHubDoc(view);
  show(view);
}

function openSource(control: HTMLElement): void {
  const kind = kindOf(control);
  const { name = "", scope } = control.dataset;
  if (kind === "chapter") post({ type: "editSource", kind, ...chapterOf(control) });
  else if (kind === "material") post({ type: "editSource", kind, name, ...(scope === "global" && { scope }) });
  else post({ type: "editSource", kind });
}

function continueChapter(control: HTMLElement): void {
  const { id, index } = chapterOf(control);
  if (!requireSaved({ id, index }) || !requireKey(() => continueChapter(control))) return;
  post({ type: "continueChapter", id, index, reqId: beginBusy(`continue:${id || index}`) });
  redraw();
}

export const pageActions: Feature = {
  actions: {
    nav: ({ dataset }) => navigate(dataset.view),
    command: (control) => void postCommand(control.dataset.command as CommandId, commandFields(control)),
    inspire: (control) => {
      const { id, index } = control.dataset;
      openInspiration(control.dataset.command as CommandId, { id, index: numberOf(index) });
    },
    revise: (control) => openRevise(kindOf(control) as DocKind | "chapter", chapterOf(control)),
    continue: continueChapter,
    edit: (control) => startEdit(kindOf(control)),
    cancel: (control) => cancelEdit(kindOf(control)),
    save: (control) => requestSave(kindOf(control)),
    source: openSource,
    openChapter: (control) => {
      const { id, index } = chapterOf(control);
      openChapter(id, index);
    },
    openMaterial: ({ dataset }) => {
      const { name = "", scope, benchmark, benchmarkDoc } = dataset;
      openMaterial({ name, scope, benchmark, benchmarkDoc });
    },
    "search-all": () => void postCommand("novel.openSearch"),
    "open-assistant": () => void postCommand("novel.openAssistant"),
    "fandom-subject": () => post({ type: "fandomSubjectId" }),
    "st-more": toggleMenu,
    conflict: ({ dataset }) => resolveConflict(dataset.choice as ConflictChoice),
    "premise-save": () => requestSave("premise"),
    "premise-cancel": () => {
      if (isDirty("premise")) openPremiseLeaveGuard("overview");
      else show("overview");
    },
  },
};
