import { expect, test } from "vitest";
import { PACING_WRITING_RULES } from "../../craft/rules/platform-rules.ts";
import { PLATFORM_PROFILES, platformProfileHint, settingValueText } from "./platform-profiles.ts";
import { SETTINGS_GROUPS } from "./settings-groups.ts";
import { DEFAULT_SETTINGS, SETTINGS_KEYS, type SettingKey } from "./settings-model.ts";
import { optionLabel } from "./settings-protocol.ts";
import { SETTINGS_SCHEMA } from "./settings-schema.ts";

test("every setting is shown once", () => {
  const shown = SETTINGS_GROUPS.flatMap(({ items }) => items.map(({ key }) => key));
  expect(shown.toSorted()).toEqual([...SETTINGS_KEYS].sort());
});

test("each default is among the choices on offer", () => {
  for (const [key, entry] of Object.entries(SETTINGS_SCHEMA)) {
    if (entry.enum) expect(entry.enum, key).toContain(entry.default);
    expect(entry.enumDescriptions?.length, key).toBe(entry.enum?.length);
  }
});

test.each<[SettingKey, string | undefined]>([
  ["targetWordsPerChapter", "平台建议：番茄向 2000 ｜ 起点向 3000"],
  ["bookTargetWords", "平台建议：番茄向 100万 ｜ 起点向 200万"],
  ["batchOverLength", "平台建议：番茄向 自动精简 ｜ 起点向 接受"],
  ["modelCreative", "平台建议：番茄向/起点向 deepseek-flash"],
  ["reviewAutoAfterChapter", "平台建议：番茄向/起点向 开"],
  ["provider", undefined],
])("the recommendation for %s", (key, hint) => expect(platformProfileHint(key)).toBe(hint));

test.each<[SettingKey, unknown, string]>([
  ["dailyTargetWords", 20000, "2万"],
  ["dailyTargetWords", 25000, "25000"],
  ["dailyTargetWords", 9000, "9000"],
  ["provider", "qwen", "阿里百炼（通义）"],
  ["provider", "other", "other"],
  ["reviewTier", "cheap", "轻量档（推荐）"],
])("%s %j reads %j", (key, value, text) => expect(settingValueText(key, value)).toBe(text));

test("a value without a description is its own label", () => {
  expect(optionLabel({ enum: ["a"] }, "a")).toBe("a");
});

test("the general profile leads back to the defaults of all that the others set", () => {
  const [tomato, qidian, general] = PLATFORM_PROFILES;
  const keys = (profile: typeof general) => profile?.entries.map(({ key }) => key);
  expect(keys(general)).toEqual(keys(tomato));
  expect(keys(general)).toEqual(keys(qidian));
  for (const { key, value } of general?.entries ?? []) expect(value).toBe(DEFAULT_SETTINGS[key]);
});

test("a 番茄 chapter with as much dialogue as its prompt asks for is not flagged for it", () => {
  const asked = /对白[^。]*?([0-9]+)%~/.exec(PACING_WRITING_RULES.fanqie.join("\n"))?.[1];
  const limit = PLATFORM_PROFILES[0]?.entries.find(({ key }) => key === "lintDialogueMinPercent")?.value;
  expect(limit).toBeLessThanOrEqual(Number(asked));
});
