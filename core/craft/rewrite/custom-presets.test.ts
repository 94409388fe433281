/*
 * Follows saved presets from the file's text into a list, back into the file with one more, and
 * into the rewrite flavours on offer; the token room for a rewrite is checked beside them.
 */
import { expect, test } from "vitest";
import { appendCustomPreset, parseCustomPresets } from "./custom-presets.ts";
import { BUILTIN_REWRITE_FLAVORS, mergeRewriteFlavors, rewriteMaxTokens } from "./rewrite-flavors.ts";

test("presets are read by their headings, the later of two names in the place of the earlier", () => {
  const text =
    "# 自定义预设\r\n说明\r\n## 动作推进\r\n旧\r\n## 空\r\n\r\n##\r\n没有名字\r\n## 含蓄 \r\n少说\r\n### 例\r\n一\r\n## 动作推进\r\n新";
  // 空 has no instruction and the bare "##" no name, so both drop out. The later 动作推进 replaces the
  // text of the earlier but keeps its place ahead of 含蓄, and a "###" line stays in the body.
  expect(parseCustomPresets(text)).toEqual([
    { name: "动作推进", instruction: "新" },
    { name: "含蓄", instruction: "少说\n### 例\n一" },
  ]);
});

test("a saved instruction stays one preset", () => {
  const first = appendCustomPreset("", " 动作\n推进 ", "多用动词\n## 别写心理");
  // The line break in the name becomes a blank, and the second line loses its "##", which would
  // otherwise open another preset.
  expect(parseCustomPresets(first)).toEqual([{ name: "动作 推进", instruction: "多用动词\n别写心理" }]);
  expect(first.startsWith("# 自定义预设\n\n头脑风暴类型")).toBe(true);
  const second = appendCustomPreset("## 甲\r\n一\r\n\r\n\r\n", "乙", "二");
  expect(second).toBe("## 甲\n一\n\n## 乙\n\n二\n");
});

test("a preset changes the built-in flavour of its name, or stands behind them all", () => {
  const presets = [
    { name: "加强张力", instruction: "自定" },
    { name: "动作推进", instruction: "动起来" },
  ];
  const merged = mergeRewriteFlavors(BUILTIN_REWRITE_FLAVORS, presets);
  expect(merged[1]).toEqual({ id: "tension", label: "加强张力", instruction: "自定", source: "builtin" });
  // Ten flavours are built in, so added presets begin at index 10.
  expect(merged.slice(10)).toEqual([
    { id: "preset:动作推进", label: "动作推进", instruction: "动起来", source: "preset" },
  ]);
});

// 100 × 2 = 200 is raised to the floor of 1024, 4000 × 3 = 12000 is cut to 8192, and 2000 × 1.2 =
// 2400 lies between and stays.
test.each([
  ["polish", 100, 1024],
  ["expand", 4000, 8192],
  ["condense", 2000, 2400],
] as const)("to %s %i tokens takes %i", (mode, tokens, room) => expect(rewriteMaxTokens(mode, tokens)).toBe(room));
