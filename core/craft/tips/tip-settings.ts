/** What the author switched off, and how often each tip went into a chapter that was then kept. For all books at once. */
import type { KeyValueStore } from "../../../src/platform/platform-adapter.ts";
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
  const stored = ctx.adapter.kv.get(STATS_KEY);
  if (!isRecord(stored)) return new Map();
  const counts = Object.entries(stored).flatMap(([id, entry]) =>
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
  return readList(ctx, DISABLED_KEY).filter((id) => typeof id === "string");
}

export function setDisabledCraftTips(ctx: TipContext, ids: readonly string[]): Promise<void> {
  return saveList(ctx, DISABLED_KEY, ids);
}

export function readDisabledCraftTipScenes(ctx: TipContext): TipScene[] {
  return readList(ctx, DISABLED_SCENES_KEY).filter(isCraftTipScene);
}

export function setCraftTipSceneEnabled(ctx: TipContext, scene: TipScene, enabled: boolean): Promise<void> {
  const others = readDisabledCraftTipScenes(ctx).filter((disabled) => disabled !== scene);
  return saveList(ctx, DISABLED_SCENES_KEY, enabled ? others : [...others, scene]);
}

/** Every scene, and whether it is on. */
export function craftTipSceneSwitches(disabled: readonly TipScene[]): Record<TipScene, boolean> {
  const switches = TIP_INJECTION_SCENES.map((scene) => [scene, !disabled.includes(scene)]);
  return Object.fromEntries(switches) as Record<TipScene, boolean>;
}

function readList(ctx: TipContext, key: string): unknown[] {
  const stored = ctx.adapter.kv.get(key);
  return Array.isArray(stored) ? stored : [];
}

async function saveList(ctx: TipContext, key: string, items: readonly string[]): Promise<void> {
  if (items.length === 0) await ctx.adapter.kv.delete(key);
  else await ctx.adapter.kv.set(key, [...new Set(items)]);
}
