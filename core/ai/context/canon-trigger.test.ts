/*
 * Checks how the author's own list and the source work's roster merge into the names that stay in
 * the prompt, and that switching injection off yields no trigger.
 */
import { expect, test } from "vitest";
import { createTestContext } from "../../../testing/test-context.ts";
import { getSettings } from "../settings/settings-model.ts";
import { buildChapterCanonTrigger } from "./canon-trigger.ts";

/**
 * Only the first person has a nested line; removing it leaves nobody detailed, so the whole roster
 * counts.
 */
const ROSTER = "## 原作人物名单\n\n- 路明非：废柴\n  - 说话：吐槽\n- 楚子航：师兄\n";

test.each([
  ["the people whom the archive tells most of", ROSTER, ["林青", "路明非"]],
  ["everybody, where it tells little of all", ROSTER.replace("  - 说话：吐槽\n", ""), ["林青", "路明非", "楚子航"]],
  ["nobody more without an archive", "", ["林青"]],
])("always included: %s", async (_, fandom, names) => {
  const { context } = await createTestContext({ settings: { canonTriggerAlwaysInclude: "林青、路明非、林青" } });
  // Without an archive the second name comes from the setting alone.
  const own = fandom ? names : [...names, "路明非"];
  const trigger = buildChapterCanonTrigger(getSettings(context), { entities: [], fandom });
  expect(trigger?.alwaysInclude).toEqual(own);
  await context.adapter.config.update({ canonTriggerInjection: false });
  expect(buildChapterCanonTrigger(getSettings(context), { entities: [], fandom })).toBeUndefined();
});
