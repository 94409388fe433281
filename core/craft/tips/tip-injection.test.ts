/*
 * Follows craft tips from the author's settings into a prompt, and from there into the counters
 * and the log. Settings and counters live in a key-value store that a map stands for here, while
 * the log belongs to the module under test. Change notifications are counted along the way, since
 * the views depend on them.
 */
import { beforeEach, expect, test } from "vitest";
import { onProjectChanged } from "../../../src/platform/change-notification.ts";
import {
  appendSceneCraftTips,
  injectChapterCraftTips,
  recentCraftTipInjections,
  recordCraftTipOutcome,
} from "./tip-injection.ts";
import {
  craftTipSceneSwitches,
  readCraftTipStats,
  readDisabledCraftTipScenes,
  readDisabledCraftTips,
  setCraftTipSceneEnabled,
  setDisabledCraftTips,
  type TipContext,
} from "./tip-settings.ts";

const stored = new Map<string, unknown>();
const ctx: TipContext = {
  adapter: {
    kv: {
      get: <Value>(key: string) => stored.get(key) as Value | undefined,
      // The map is written during the call itself, so a value can be read back at once even where
      // nobody awaits the promise.
      set: async (key, value) => void stored.set(key, value),
      delete: async (key) => void stored.delete(key),
    },
  },
};
const chapter = { index: 7, title: "渡口", summary: "船家说起旧事" };
const material = {
  id: "material:渡口.md",
  title: "渡口",
  tag: "素材",
  triggers: ["渡口", "船家"],
  genres: [],
  body: "正文",
};
const extra = { tips: [material], disabledIds: [] };

// Empties the store but not the log, which outlives a test. Tests therefore look at the newest
// entry or push the older ones out.
beforeEach(() => stored.clear());

/**
 * Counts during `action` alone, which has to be synchronous: the subscription ends as soon as it
 * returns.
 */
function countChanges(action: () => void): number {
  let changes = 0;
  const subscription = onProjectChanged(() => void changes++);
  action();
  subscription.dispose();
  return changes;
}

test("an injection is appended, counted and logged, and the views hear of it once", () => {
  const changes = countChanges(() => {
    const { user, section, picked } = injectChapterCraftTips(ctx, "写第七章", chapter, "玄幻", extra);
    expect(user).toBe(`写第七章\n\n${section}`);
    expect(picked[0]).toBe(material);
  });
  expect(changes).toBe(1);
  expect(readCraftTipStats(ctx).get(material.id)).toEqual({ injected: 1, accepted: 0, rejected: 0 });
  expect(recentCraftTipInjections()[0]).toMatchObject({ scene: "write", chapterIndex: 7 });
  expect(recentCraftTipInjections()[0]?.tipIds[0]).toBe(material.id);
});

// Nothing is awaited between the two calls, so the second has to build on the first one's counts:
// "a" ends with one of each. An empty list returns before anything is counted or announced.
test("outcomes that follow at once are all counted", () => {
  recordCraftTipOutcome(ctx, ["a", "b"], false);
  recordCraftTipOutcome(ctx, ["a"], true);
  expect(Object.fromEntries(readCraftTipStats(ctx))).toEqual({
    a: { injected: 0, accepted: 1, rejected: 1 },
    b: { injected: 0, accepted: 0, rejected: 1 },
  });
  expect(countChanges(() => recordCraftTipOutcome(ctx, [], true))).toBe(0);
});

test("a scene that is switched off leaves its prompt alone; the others go on", async () => {
  await setCraftTipSceneEnabled(ctx, "write", false);
  const changes = countChanges(() => {
    expect(injectChapterCraftTips(ctx, "写", chapter, "玄幻", extra)).toEqual({ user: "写", section: "", picked: [] });
  });
  expect([changes, readCraftTipStats(ctx).size]).toEqual([0, 0]);
  expect(appendSceneCraftTips(ctx, "设计节拍", "beats", "玄幻")).toMatch(/^设计节拍\n\n## 设计节拍可参照的写作技巧/);
  // Tips for the other scenes are logged but not counted; the counters belong to chapters.
  expect(readCraftTipStats(ctx).size).toBe(0);
  expect(craftTipSceneSwitches(readDisabledCraftTipScenes(ctx))).toMatchObject({ write: false, beats: true });
});

// The two switches are stored apart: the material's id takes effect here without entering
// `craftTips.disabled`. Duplicates are dropped on saving, and an empty list removes the key.
test("tips that the author or a material's switch turned off stay out", async () => {
  await setDisabledCraftTips(ctx, ["empathy", "empathy"]);
  const { picked } = injectChapterCraftTips(ctx, "", chapter, "玄幻", { tips: [material], disabledIds: [material.id] });
  expect(picked.map(({ id }) => id)).toEqual(["character-driven", "narrative-craft", "three-senses"]);
  expect(stored.get("craftTips.disabled")).toEqual(["empathy"]);
  await setDisabledCraftTips(ctx, []);
  expect(stored.has("craftTips.disabled")).toBe(false);
});

// With 21 injections, chapter 21 stands first, chapter 2 last, and chapter 1 has fallen out.
test("the log keeps the 20 newest, newest first", () => {
  for (let index = 1; index <= 21; index++) injectChapterCraftTips(ctx, "", { ...chapter, index }, "", extra);
  const logged = recentCraftTipInjections().map(({ chapterIndex }) => chapterIndex);
  expect([logged.length, logged[0], logged[19]]).toEqual([20, 21, 2]);
});

// Counts are cut to whole numbers and not below zero: 2.7 gives 2, -1 gives 0, and a missing one
// 0. Entries that are no objects vanish, as do unknown scenes; a value of the wrong shape reads as
// empty.
test("damaged values read as what is left of them", () => {
  stored.set("craftTips.stats", { a: { injected: 2.7, accepted: -1 }, b: "3", c: null });
  expect([...readCraftTipStats(ctx)]).toEqual([["a", { injected: 2, accepted: 0, rejected: 0 }]]);
  stored.set("craftTips.stats", [1]);
  expect(readCraftTipStats(ctx).size).toBe(0);
  stored.set("craftTips.disabled", "a");
  stored.set("craftTips.disabledScenes", ["write", "draw", 3]);
  expect([readDisabledCraftTips(ctx), readDisabledCraftTipScenes(ctx)]).toEqual([[], ["write"]]);
});
