/** What the author switched off, and how often each tip went into a chapter that was then kept. For all books at once. */
import type { KeyValueStore } from "../../../src/platform/platform-adapter.ts";
import { readStoredList, readStoredMap, writeStoredList } from "../../../src/platform/stored-collections.ts";
import { isRecord } from "../../text/json-record.ts";
import { isCraftTipScene, TIP_INJECTION_SCENES, type TipScene } from "./tip-scenes.ts";

/** All that the tips need of the device. */
export interface TipContext {
  adapter: { kv: KeyValueStore };
}

export interface CraftTipStats {
  injected: number;
  accepted: number;
  rejected: number;
}

const STATS_KEY = "craftTips.stats";
const DISABLED_KEY = "craftTips.disabled";
const DISABLED_SCENES_KEY = "craftTips.disabledScenes";

export function readCraftTipStats(ctx: TipContext): Map<string, CraftTipStats> {
  const counts = [...readStoredMap(ctx.adapter.kv, STATS_KEY)].flatMap(([id, entry]) =>
    isRecord(entry) ? [[id, readStats(entry)] as const] : [],
  );
  return new Map(counts);
}

function readStats({ injected, accepted, rejected }: Record<string, unknown>): CraftTipStats {
  return { injected: readCount(injected), accepted: readCount(accepted), rejected: readCount(rejected) };
}

function readCount(value: unknown): number {
  return typeof value === "number" && value > 0 ? Math.floor(value) : 0;
}

/** Tells nobody: the caller does, once for all that it changes. */
export function bumpCraftTipCounter(ctx: TipContext, ids: readonly string[], field: keyof CraftTipStats): void {
  const stats = readCraftTipStats(ctx);
  for (const id of ids) {
    const entry = stats.get(id) ?? { injected: 0, accepted: 0, rejected: 0 };
    stats.set(id, { ...entry, [field]: entry[field] + 1 });
  }
  // The store has the new value when `set` returns, so that a count that follows at once builds on this one.
  void ctx.adapter.kv.set(STATS_KEY, Object.fromEntries(stats));
}

export function readDisabledCraftTips(ctx: TipContext): string[] {
  return readStoredList(ctx.adapter.kv, DISABLED_KEY).filter((id) => typeof id === "string");
}

export function setDisabledCraftTips(ctx: TipContext, ids: readonly string[]): Promise<void> {
  return writeStoredList(ctx.adapter.kv, DISABLED_KEY, ids);
}

export function readDisabledCraftTipScenes(ctx: TipContext): TipScene[] {
  return readStoredList(ctx.adapter.kv, DISABLED_SCENES_KEY).filter(isCraftTipScene);
}

export function setCraftTipSceneEnabled(ctx: TipContext, scene: TipScene, enabled: boolean): Promise<void> {
  const others = readDisabledCraftTipScenes(ctx).filter((disabled) => disabled !== scene);
  return writeStoredList(ctx.adapter.kv, DISABLED_SCENES_KEY, enabled ? others : [...others, scene]);
}

/** Every scene, and whether it is on. */
export function craftTipSceneSwitches(disabled: readonly TipScene[]): Record<TipScene, boolean> {
  const switches = TIP_INJECTION_SCENES.map((scene) => [scene, !disabled.includes(scene)]);
  return Object.fromEntries(switches) as Record<TipScene, boolean>;
}
