/** Asks what to do with unsaved changes when the author leaves the premise's form. */
import { openDialog } from "../dialogs/dialog-layer.ts";
import { dropEdits } from "../editing/edit-session.ts";
import { requestSave } from "../editing/saving.ts";
import { panel, show } from "../panel.ts";
import type { ViewId } from "../views.ts";
import { parsePremiseForm, premiseCountInvalidMessage } from "./premise-fields.ts";

export function openPremiseLeaveGuard(target: ViewId): void {
  const session = panel.docs.get("premise");
  if (!session) return;
  const { chapterCount } = parsePremiseForm(session.current, session.baseline);
  const cannotSave = premiseCountInvalidMessage(chapterCount) !== "";
  openDialog({
    title: "有未保存的修改",
    hint: cannotSave
      ? "创作要求的修改还没保存，且「计划章数」格式有误，修正后才能保存；也可以放弃这些修改。"
      : "创作要求的修改还没保存。可以保存后继续，或放弃这些修改。",
    confirmLabel: "保存并离开",
    submitDisabled: cannotSave,
    submit() {
      panel.leaveTarget = target;
      requestSave("premise");
      return undefined;
    },
    cancelLabel: "继续编辑",
    danger: {
      label: "放弃修改",
      act() {
        dropEdits(session, panel.state?.docs.premise);
        panel.leaveTarget = undefined;
        show(target);
      },
    },
  });
}
