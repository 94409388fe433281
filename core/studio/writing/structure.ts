/** Changes of the outline's structure from the board, and the notes of its volumes. */
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import { normalizeInspiration } from "../../ai/command-kit.ts";
import { applyStructureOp, saveVolumeInspiration } from "../../project/restructure/structure-commands.ts";
import { failureText } from "../../text/failure-text.ts";
import { isPosition, validateStructureOp } from "../message-checks.ts";
import type { BookDesk, Fields, StudioDesk } from "../studio-desk.ts";

/**
 * Needs no open book, so it takes the plain desk. The error is a fixed code here, whereas a failed
 * change is answered with readable text.
 */
export function refuseStructure(desk: StudioDesk): void {
  desk.post({ type: "structureResult", ok: false, error: "noProject" });
}

export function reportFailedStructure(desk: StudioDesk, _message: Fields, error: unknown): void {
  desk.post({ type: "structureResult", ok: false, error: failureText(error, "结构调整失败。") });
}

/**
 * Validation comes first, so a malformed op throws before the project is touched. Nothing is
 * caught here: after an error neither the result nor the new state is sent.
 */
export async function changeStructure(desk: BookDesk, { op }: Fields): Promise<void> {
  const data = await applyStructureOp(desk.ctx, desk.project, validateStructureOp(op));
  desk.post({ type: "structureResult", ok: true, data: data ?? null });
  await desk.pushState();
}

export async function saveVolumeNote(desk: BookDesk, message: Fields): Promise<void> {
  const { volumeIndex, volumeTitle, inspiration, before } = message;
  if (!isPosition(volumeIndex)) return;
  const { notify } = desk.ctx.adapter;
  // Anything but a string, and a string that normalizes to nothing, becomes "", which below means
  // that the note was cleared.
  const note = (typeof inspiration === "string" && normalizeInspiration(inspiration)) || "";
  // An earlier note that isn't a string is left out altogether, so that it differs from an earlier
  // note that was empty.
  const seen = {
    title: typeof volumeTitle === "string" ? volumeTitle : "",
    ...(typeof before === "string" && { inspiration: before }),
  };
  // A failed save ends with the notice: no change is announced and no state pushed.
  try {
    await saveVolumeInspiration(desk.ctx, desk.project, volumeIndex, { inspiration: note }, seen);
  } catch (error) {
    return notify.error(failureText(error, "保存卷灵感失败，请重试。"));
  }
  notify.info(note ? "卷灵感已写入 outline.md。" : "卷灵感已清除。");
  notifyProjectChanged();
  await desk.pushState();
}
