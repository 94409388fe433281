import { expect, test } from "vitest";
import { personaDocs } from "../../../testing/persona-docs.ts";
import {
  buildOutlineSkeletonPrompt,
  buildOutlineVolumePrompt,
  buildVolumeSequencePrompt,
  type VolumePromptInput,
} from "./outline-prompts.ts";
import { followingVolumesSection, previousVolumesSection, type VolumeContext } from "./outline-volume-context.ts";

const persona = personaDocs({ genre: "玄幻" }, { style: "短句。" });

function volume(volumeNo: number, chapters: number, length = 40): VolumeContext {
  return {
    volumeNo,
    title: `卷${volumeNo}`,
    brief: "走".repeat(100),
    chapters: Array.from({ length: chapters }, (_, at) => ({
      index: at + 1,
      title: "题",
      oneLine: "事".repeat(length),
    })),
  };
}

test("of the volumes before, the nearest tells its last chapters, and others only what fits whole", () => {
  const lines = previousVolumesSection([volume(1, 3), volume(2, 30), volume(3, 60, 20)]);
  expect(lines.filter((line) => line.startsWith("【"))).toEqual([
    "【第1卷 卷1】（共 3 章，仅列卷走向）",
    "【第2卷 卷2】（共 30 章，仅列卷走向）",
    expect.stringMatching(/^【第3卷 卷3】（仅列最近 \d+ 章，共 60 章）$/),
  ]);
  expect(lines.filter((line) => line.startsWith("- 第")).at(-1)).toContain("- 第60章");
});

test("of the volumes after, the nearest tells how it opens", () => {
  const lines = followingVolumesSection([volume(3, 60, 20), volume(4, 30)]).filter((line) => line.startsWith("- 第"));
  expect(lines.length).toBeLessThan(60);
  expect(lines[0]).toContain("- 第1章");
});

test("after forty volumes a plan still sees the chapters that it continues", () => {
  const lines = previousVolumesSection(Array.from({ length: 40 }, (_, at) => volume(at + 1, 20)));
  expect(lines.filter((line) => line.startsWith("- 第")).length).toBeGreaterThan(5);
});

const FRAME: VolumePromptInput = {
  bookTitle: "雨夜",
  persona,
  volumeNo: 2,
  volumeTitle: "落",
  brief: "",
  start: 11,
  plannedTotal: 60,
  previousVolumes: [],
  followingVolumes: [],
  foreshadowing: [],
  phasePlan: [],
  format: "rolling",
};

test.each([
  ["the model decides", {}, "本卷从第 11 章开始；本卷写多少章由你按本卷走向与灵感决定"],
  ["a given length", { count: 8 }, "本卷请写约 8 章；本卷从第 11 章开始"],
  ["a range", { count: 2, start: 13, rangeEnd: 14 }, "本次只排第 13~14 章（共 2 章）"],
])("how many chapters to list: %s", (_, changes, words) =>
  expect(buildOutlineVolumePrompt({ ...FRAME, ...changes }).user.split("\n")[1]).toContain(words),
);

test("confirmed units take the place of the act structure, and the style sample is never sent", () => {
  const input = { ...FRAME, actStructure: "## 卷内结构参考", sequence: ["## 本卷情节序列", "- 第1单元"] };
  const { system, user } = buildOutlineVolumePrompt(input);
  expect(user).toContain("\n\n## 本卷情节序列\n- 第1单元\n\n");
  expect(user).not.toContain("## 卷内结构参考");
  expect(user).not.toMatch(/\n{3}/);
  expect(system).not.toContain("短句。");
});

test("only fan fiction is asked how far its source has got", () => {
  const fan = { ...persona, fandom: "## 原著名称\n\n- 名称：旧灯\n" };
  expect(buildOutlineSkeletonPrompt({ bookTitle: "雨夜", persona }).system).not.toContain("原作进度：");
  expect(buildOutlineSkeletonPrompt({ bookTitle: "雨夜", persona: fan }).system).toContain("原作进度：");
});

test("a sequence is planned from the story line's beginning and the two volumes before", () => {
  const { user } = buildVolumeSequencePrompt({
    ...{ bookTitle: "雨夜", genre: "", synopsis: "主".repeat(3001), volumeNo: 4, volumeTitle: "终", brief: "" },
    chapterCount: 12,
    previousVolumes: [1, 2, 3].map((volumeNo) => ({ volumeNo, title: "甲", brief: "" })),
  });
  expect(user).toContain(`${"主".repeat(3000)}……（已截断）`);
  expect(user).toContain("- 第2卷「甲」：（未写）\n- 第3卷「甲」：（未写）");
  expect(user).not.toMatch(/题材：|第1卷「甲」/);
});

test.each([
  ["beats", "约N字"],
  ["rolling", "每章目标篇幅约 2400 字。"],
] as const)("a list of %s chapters speaks of word counts only where its samples hold them", (format, words) =>
  expect(buildOutlineVolumePrompt({ ...FRAME, format, targetWords: 2400 }).user).toContain(words),
);
