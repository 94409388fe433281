import { describe, expect, test } from "vitest";
import { mergeForeshadowPatch, mergeTimelinePatch, unmatchedClues } from "./ledger-patches.ts";

const LEDGER = "# 伏笔与悬念台账\n\n## 伏笔：玉佩（残）\n- 状态：回收\n- 埋设章：1\n- 最近提及：4\n还没想好\n";

describe("the foreshadowing ledger", () => {
  test("gets new entries and learns what became of old ones", () => {
    const patch = [
      "- 铺垫：玉佩（残）",
      "## 新增悬念：「谁点的灯」",
      "- 状态：埋设",
      "- 埋设章：",
      "- 提及：玉佩（残）",
      "## 新增：玉佩(残)",
      "- 状态：埋设",
      "## 备注：不认得",
      "- 状态：埋设",
    ].join("\n");
    expect(mergeForeshadowPatch(LEDGER, patch, 9)).toBe(
      `${LEDGER.replace("最近提及：4", "最近提及：9")}\n## 悬念：谁点的灯\n- 状态：埋设\n- 埋设章：\n`,
    );
  });

  test("closes an entry whose new status stands below its heading", () => {
    const ledger = "## 伏笔：断剑\n- 状态：铺垫\n";
    expect(mergeForeshadowPatch(ledger, "## 更新：「断剑」\n- 状态：已回收（林舟接上了它）", 9)).toBe(
      "## 伏笔：断剑\n- 状态：回收\n- 最近提及：9\n- 回收章：9\n",
    );
  });

  test("a new clue keeps its status, and is none that is to be closed", () => {
    const patch = "## 新增伏笔：玉佩\n- 状态：铺垫\n- 埋设章：3\n- 打算：回收（第9章）";
    expect(mergeForeshadowPatch("", patch, 3)).toContain(`## 伏笔：玉佩\n${patch.slice(patch.indexOf("- "))}`);
    expect(unmatchedClues("", patch)).toEqual([]);
  });

  test("stays as it is where nothing happened", () => expect(mergeForeshadowPatch(LEDGER, "无", 9)).toBe(LEDGER));
});

describe("the timeline", () => {
  const TIMELINE = "# 故事内时间线\n\n作者的话\n\n## 进城\n- 章：第3~4章\n- 时间：故事日 1\n旁注\n\n## 夜宴\n- 章：5\n";

  test("changes only the fields that the patch names, and keeps what no reader understands", () => {
    const patch =
      "## 更新：进城\n- 时间：故事日 2\n- 地点：北门\n\n## 移除：夜宴\n\n## 新增：出城\n- 章：7\n- 事件：翻墙";
    expect(mergeTimelinePatch(TIMELINE, patch)).toBe(
      "# 故事内时间线\n\n作者的话\n\n## 进城\n- 章：第3~4章\n- 时间：故事日 2\n旁注\n- 地点：北门\n\n## 出城\n- 章：7\n- 事件：翻墙\n",
    );
  });

  test("has as many events of one name as there were", () => {
    const timeline = "## 夜谈\n- 章：1\n- 事件：初见\n";
    const talk = (heading: string, chapter: number) => `## ${heading}\n- 章：${chapter}\n- 事件：又谈`;
    const patch = [1, 2, 3].map((chapter) => talk("新增：夜谈", chapter)).join("\n\n");
    const merged = mergeTimelinePatch(timeline, patch);
    expect(merged).toBe(`${timeline}\n${talk("夜谈（第2章）", 2)}\n\n${talk("夜谈（第3章）", 3)}\n`);
    expect(mergeTimelinePatch(merged, patch)).toBe(merged);

    const first = mergeTimelinePatch("", patch);
    expect(first.match(/^## .*/gm)).toEqual(["## 夜谈", "## 夜谈（第2章）", "## 夜谈（第3章）"]);
    expect(mergeTimelinePatch(first, patch)).toBe(first);
    expect(mergeTimelinePatch(timeline, "## 更新：夜谈\n- 章：2")).toBe(timeline.replace("章：1", "章：2"));
    // The chapter of the older one may have been deleted since.
    const unplaced = mergeTimelinePatch(timeline.replace("章：1", "章："), talk("新增：夜谈", 2));
    expect(unplaced.match(/^## .*/gm)).toEqual(["## 夜谈", "## 夜谈（第2章）"]);
  });

  test("begins with its title, and only when there is an event", () => {
    expect(mergeTimelinePatch("", "## 新增：进城\n- 章：1")).toBe("# 故事内时间线\n\n## 进城\n- 章：1\n");
    expect(mergeTimelinePatch("\n", "## 更新：进城\n- 章：1")).toBe("\n");
  });
});

test("a field of an event that the reply calls unchanged stays", () => {
  const timeline = "# 时间线\n\n## 进城\n- 章：1\n- 地点：北门\n- 人物：林舟\n";
  const next = mergeTimelinePatch(timeline, "## 更新：进城\n- 章：\n- 时间：\n- 地点：（不变）\n- 人物：林舟、沈青");
  expect(next).toBe(timeline.replace("林舟", "林舟、沈青"));
});
