import { expect, test } from "vitest";
import { appendHotspot, HOTSPOTS_FILE_HEADER, hotspotPromptLines, parseHotspots } from "./hotspots.ts";

const entry = (name: string, shelfLife = "长期") => ({
  name,
  emotion: "自嘲",
  scenes: "返乡",
  shelfLife,
  timewords: [] as string[],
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
  expect(parseHotspots(text)).toEqual([{ ...entry("全职儿女"), timewords: ["梗", "新梗"] }]);
});

test("prompts take the last twelve complete entries, in the order of the file", () => {
  const entries = Array.from({ length: 15 }, (_, n) => entry(`第${n + 1}个`));
  const lines = hotspotPromptLines([...entries.slice(0, 5), entry("没有期限", " "), ...entries.slice(5)]).split("\n");
  expect(lines).toHaveLength(12);
  expect(lines[0]).toBe("- 第4个｜情绪：自嘲｜可化用场景：返乡｜保质期：长期");
  expect(hotspotPromptLines([entry("没有期限", "")])).toBe("");
});

test("what is appended reads back, even with line breaks and bars in it", () => {
  const first = appendHotspot("", { ...entry("甲\n乙"), scenes: "返乡|议事", timewords: ["梗", "", "梗"] });
  expect(first).toBe(
    `${HOTSPOTS_FILE_HEADER}\n## 甲 乙\n情绪：自嘲｜可化用场景：返乡／议事｜保质期：长期｜时效词：梗\n`,
  );
  const second = appendHotspot(first.trimEnd(), entry("丙"));
  expect(second).toBe(`${first}\n## 丙\n情绪：自嘲｜可化用场景：返乡｜保质期：长期\n`);
  expect(parseHotspots(second).map(({ name }) => name)).toEqual(["甲 乙", "丙"]);
  expect(appendHotspot("原文", entry(" "))).toBe("原文");
});
