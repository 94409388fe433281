import { expect, test } from "vitest";
import { parseOutline } from "./outline-document.ts";
import { carryVolumeInspirations, mergeVolumesIntoOutline } from "./outline-merge.ts";

test("a revision replaces the volumes it names and inserts the others where they stand", () => {
  const current = parseOutline(
    "# 雨夜\n## 第一卷 起\n### 甲 <!-- cid:aaaaaaaa -->\n## 第二卷风起\n节奏相位：攀升\n卷灵感：旧\n### 乙 <!-- cid:bbbbbbbb -->",
  );
  const before = structuredClone(current);
  const revised = parseOutline(
    "# 别的书名\n## 序卷\n### 新一\n## 第 二 卷 风起\n卷走向：北上\n### 新二\n### 新三\n## 尾卷\n### 新四\n## 第一卷 起",
  );
  const { outline, ...lists } = mergeVolumesIntoOutline(current, revised);
  expect(lists).toEqual({ replaced: ["第二卷风起"], inserted: ["序卷", "尾卷"], skippedEmpty: ["第一卷 起"] });
  const chapters = outline.volumes.map(({ title, chapters }) => [
    title,
    ...chapters.map(({ index, title, id = "" }) => `${index}${title}${id}`),
  ]);
  expect([outline.title, chapters]).toEqual([
    "雨夜",
    [
      ["序卷", "1新一"],
      ["第一卷 起", "2甲aaaaaaaa"],
      ["第二卷风起", "3新二", "4新三"],
      ["尾卷", "5新四"],
    ],
  ]);
  expect(outline.volumes[2]?.note).toEqual({ free: [], brief: "北上", phase: "攀升", inspiration: "" });
  expect(current).toEqual(before);
});

const volumes = (...notes: [title: string, inspiration: string][]) =>
  notes.map(([title, inspiration]) => ({ title, note: { free: [], brief: "", inspiration }, chapters: [] }));

test.each([
  ["by title, then by place", ["风起", "新卷"], ["甲", "乙"], []],
  ["more than there is room for", ["卷一·雷动"], ["乙"], ["第一卷 风起"]],
  ["across numbers and punctuation", ["卷三 雷 动", "别的"], ["乙", "甲"], []],
])("inspirations find their volumes: %s", (_, titles, inspirations, unmatched) => {
  const fresh = volumes(...titles.map((title): [string, string] => [title, ""]));
  const old = volumes(["第一卷 风起", "甲"], ["第二卷 雷动", "乙"], ["第三卷", " "]);
  expect(carryVolumeInspirations(fresh, old)).toEqual({ unmatched });
  expect(fresh.map(({ note }) => note.inspiration)).toEqual(inspirations);
});

test.each([
  [
    "a renamed volume keeps its own",
    [
      ["第一卷 起", ""],
      ["第二卷 府城", "府城"],
    ],
    ["第一卷 起", "第二卷 北上", "第三卷 合"],
    ["", "府城", ""],
  ],
  [
    "what was written for a dropped volume rules no other",
    [
      ["起", ""],
      ["承", ""],
      ["合", "了结"],
    ],
    ["起", "承"],
    ["", ""],
  ],
  [
    "with nothing free behind it, it goes in front",
    [
      ["起", ""],
      ["承", "过江"],
    ],
    ["序", "起"],
    ["过江", ""],
  ],
] as [string, [string, string][], string[], string[]][])(
  "an inspiration and volumes that have other names: %s",
  (_, old, titles, inspirations) => {
    const fresh = volumes(...titles.map((title): [string, string] => [title, ""]));
    carryVolumeInspirations(fresh, volumes(...old));
    expect(fresh.map(({ note }) => note.inspiration)).toEqual(inspirations);
  },
);

test("an inspiration that is there already is not given twice", () => {
  const fresh = volumes(["新卷", "甲"], ["空卷", ""]);
  expect(carryVolumeInspirations(fresh, volumes(["旧卷", "甲"]))).toEqual({ unmatched: [] });
  expect(fresh.map(({ note }) => note.inspiration)).toEqual(["甲", ""]);
});
