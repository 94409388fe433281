/** Which craft tips may go into prompts, and for which kinds of task. */
import { loadCraftTips } from "../../craft/tips/tip-library.ts";
import { isCraftTipScene } from "../../craft/tips/tip-scenes.ts";
import { readDisabledCraftTips, setCraftTipSceneEnabled, setDisabledCraftTips } from "../../craft/tips/tip-settings.ts";
import type { Fields, StudioDesk } from "../studio-desk.ts";

/**
 * An unknown id, or a switch that is no boolean, is ignored without an answer.
 */
export async function switchTip(desk: StudioDesk, { id, disabled }: Fields): Promise<void> {
  const tip = loadCraftTips().find((candidate) => candidate.id === id);
  if (!tip || typeof disabled !== "boolean") return;
  // The id is taken out before it may be added again, so disabling twice leaves one entry: from
  // [a, b], disabling a gives [b, a].
  const others = readDisabledCraftTips(desk.ctx).filter((other) => other !== tip.id);
  await setDisabledCraftTips(desk.ctx, disabled ? [...others, tip.id] : others);
  await desk.pushState();
}

export async function switchTipScene(desk: StudioDesk, { scene, enabled }: Fields): Promise<void> {
  // Both values come from a message and are checked before anything is stored.
  if (!isCraftTipScene(scene) || typeof enabled !== "boolean") return;
  await setCraftTipSceneEnabled(desk.ctx, scene, enabled);
  await desk.pushState();
}
