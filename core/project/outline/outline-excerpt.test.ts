import { expect, test } from "vitest";
import { buildOutlineExcerpt, renderVolumeNoteText } from "./outline-excerpt.ts";
import type { OutlineVolume } from "./outline-model.ts";

/** Chapters numbered from `first`, as in a later volume. */
function volume(count: number, first = 1): OutlineVolume {
  const chapters = Array.from({ length: count }, (_, at) => {
    const index = first + at;
    return { index, title: `题${index}`, summary: `梗概${index}\n第二行\n- 节拍：不该出现` };
  });
  return { title: "卷", chapters };
}

const described = (text: string) => text.split("\n").flatMap((line) => /第(\d+)章 .*：梗概/.exec(line)?.[1] ?? []);
const listed = (text: string) => text.split("\n").map((line) => Number(/第(\d+)章/.exec(line)?.[1]));

test("chapters near the current one and at the volume's ends tell what happens in them", () => {
  const text = buildOutlineExcerpt(volume(20, 101), 110);
  expect(text).toContain("- 第110章 题110 ← 当前章");
  expect(text).toContain("- 第111章 题111：梗概111 第二行");
  expect(described(text).map(Number)).toEqual([101, 105, 106, 107, 108, 109, 111, 112, 113, 114, 115, 120]);
  expect(listed(text)).toHaveLength(20);
});

test("a whole book in one volume is told around the current chapter only", () => {
  const chapters = listed(buildOutlineExcerpt(volume(2000), 1000));
  expect(chapters).toHaveLength(103);
  expect([chapters[0], chapters[1], chapters.at(-2), chapters.at(-1)]).toEqual([1, 950, 1050, 2000]);
});

test("without a current chapter the volume's beginning is told, and nothing is marked", () => {
  const text = buildOutlineExcerpt(volume(2000), 0);
  expect(listed(text)).toEqual([...Array.from({ length: 50 }, (_, at) => at + 1), 2000]);
  expect(described(text).map(Number)).toEqual([1, 2, 3, 4, 5, 2000]);
  expect(text).not.toContain("当前章");
});

test("a summary is cut, a chapter without one is told by its aim, and one without either keeps its colon", () => {
  const scenes = "- 节拍：验锁";
  const plans = [
    { summary: "字".repeat(150), purpose: "验锁" },
    { summary: scenes, purpose: "钱延年\n约沈砚见面" },
    { summary: scenes },
  ];
  const chapters = plans.map((plan, at) => ({ index: at + 1, title: "题", ...plan }));
  expect(buildOutlineExcerpt({ title: "卷", chapters }, 0).split("\n")).toEqual([
    `- 第1章 题：${"字".repeat(100)}`,
    "- 第2章 题：目的：钱延年 约沈砚见面",
    "- 第3章 题：",
  ]);
});

test.each([
  ["none", undefined, ""],
  ["only an inspiration", { free: [], brief: " ", inspiration: "写雨" }, "作者为这一卷写下的灵感：\n写雨"],
  [
    "everything, with a phase of the author's own",
    { free: ["别读"], brief: "进城", phase: "转折", canonProgress: "灯会前", inspiration: "写雨" },
    "本卷走向：进城\n\n本卷节奏相位：转折\n\n原作剧情进度：灯会前\n\n作者为这一卷写下的灵感：\n写雨",
  ],
])("a volume's note as text: %s", (_, note, text) => expect(renderVolumeNoteText(note)).toBe(text));
