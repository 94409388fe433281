import { expect, test } from "vitest";
import { hotspotPromptLines, parseHotspots } from "./hotspots.ts";

const entry = (name: string, shelfLife = "长期") => ({
  name,
  emotion: "自嘲",
  scenes: "返乡",
  shelfLife,
});

test("entries are read with either width of bar and colon, and the last value counts", () => {
  const text = [
    "情绪：没有条目",
    "##　全职儿女",
    "情绪: 自嘲 | 可化用场景：返乡｜保质期：2 周",
    "随手写的",
    "时效词：梗、新梗，梗 ｜ 保质期：长期",
    "# 另起",
    "情绪：不算",
    "## ",
    "情绪：不算",
  ].join("\r\n");
  expect(parseHotspots(text)).toEqual([entry("全职儿女")]);
});

test("prompts take the last twelve complete entries, in the order of the file", () => {
  const entries = Array.from({ length: 15 }, (_, n) => entry(`第${n + 1}个`));
  const lines = hotspotPromptLines([...entries.slice(0, 5), entry("没有期限", " "), ...entries.slice(5)]).split("\n");
  expect(lines).toHaveLength(12);
  expect(lines[0]).toBe("- 第4个｜情绪：自嘲｜可化用场景：返乡｜保质期：长期");
  expect(hotspotPromptLines([entry("没有期限", "")])).toBe("");
});
