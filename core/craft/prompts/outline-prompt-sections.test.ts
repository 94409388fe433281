import { expect, test } from "vitest";
import {
  existingVolumesSection,
  first12BeatsSection,
  phasePlanSection,
  volumeDifferentiationSection,
  volumeScaleHint,
} from "./outline-prompt-sections.ts";

test.each([
  [0, "全书 3~6 卷、每卷约 10~20 章"],
  [12, "全书 2 卷、每卷约 6 章"],
  [20, "全书 2 卷、每卷约 10~20 章"],
  [100, "全书 5~10 卷"],
  [101, "全书不超过 10 卷、每卷约 20~40 章"],
  [600, "全书不超过 10 卷、每卷约 60 章"],
])("a book of %i chapters is told its scale", (total, words) => expect(volumeScaleHint(total)).toContain(words));

test("intentions of several lines stay below their volume", () => {
  const volumes = [
    { title: "第一卷 起", brief: "进城", inspiration: "写雨\n- 写灯" },
    { title: "第二卷 落", brief: "", canonProgress: "灯会前", inspiration: " " },
  ];
  expect(existingVolumesSection(volumes).slice(2, -2)).toEqual([
    "- 第一卷 起",
    "  卷走向：进城",
    "  作者灵感：写雨",
    "  - 写灯",
    "- 第二卷 落",
    "  原作进度：灯会前",
  ]);
  expect(existingVolumesSection([{ title: "第一卷", brief: "", inspiration: "" }])).toEqual([]);
});

test("the opening's beats: the first of each of the first twelve chapters, in order", () => {
  const beat = (chapter: number, goal = "") => ({ chapter, goal, conflict: "", turn: "", hook: goal && "门响" });
  const section = first12BeatsSection([beat(3), beat(1, "进城"), beat(1, "出城"), beat(13, "太晚"), beat(0, "太早")]);
  expect(section.slice(2)).toEqual([
    "- 第1章：目标：进城；章末钩子：门响",
    "- 第3章：（开发包未写细节，按卷走向补齐）",
    "",
    "要求：第 1~3 章按这些节拍展开；如与卷走向冲突，以卷走向为准，但保留每章的「目标/冲突/转折/钩子」功能。",
  ]);
  expect(first12BeatsSection([beat(13, "太晚")])).toEqual([]);
});

test("the phase plan marks the volume in question and leaves out those without a phase", () => {
  const plan = ["蓄势", "", "高潮"].map((phase, at) => ({ volumeNo: at + 1, title: `卷${at + 1}`, phase }));
  expect(phasePlanSection(plan, 3).slice(2)).toEqual(["- 第1卷 卷1：蓄势", "- 第3卷 卷3：高潮 ← 本卷"]);
});

test.each([
  ["甜宠", "阻力层级"],
  ["玄幻", "对手层级"],
])("the column of who stands in the way, in %s", (genre, column) =>
  expect(volumeDifferentiationSection("- 第1卷：入世", genre).join("\n")).toContain(`｜${column}｜`),
);
