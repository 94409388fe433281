/*
 * Runs the pacing rules on small outlines in which one character stands for one chapter, so that a
 * row shows the curve of a volume. The outlines are written as Markdown and parsed, which brings
 * the beat syntax into the test as well. Findings are compared by id, messages by a part of their
 * text.
 */
import { expect, test } from "vitest";
import { parseOutline } from "../../project/outline/outline-document.ts";
import { checkPacing, outlineHasBeats } from "./beat-pacing.ts";

const OPTIONS = { climaxRunCount: 4, noLowland: true, lowlandGapChapters: 10 };
const BEATS: Readonly<Record<string, string>> = { 爽: "爽点", 低: "低谷", 两: "爽点 ｜ 低谷", 平: "" };

/** A volume whose chapters have one beat each, as the characters say; "·" has none. */
const outline = (title: string, marks: string) => {
  const chapters = [...marks].map((mark, i) => {
    const beat = mark === "·" ? "只有一句梗概。" : `- 节拍：甲 ｜ ${BEATS[mark]}`;
    return `### 第${i + 1}章 章${i + 1}\n\n${beat}`;
  });
  return parseOutline(`# 大纲\n\n## ${title}\n\n${chapters.join("\n\n")}\n`);
};

// An id names the rule and the volume, and for climaxRun also the chapter that completes the run.
// In the second row the low in chapter 3 starts the count anew, so chapters 4 to 7 make the one
// run of four.
test.each([
  ["eight payoffs in a row", "爽".repeat(8), ["climaxRun:1:4", "climaxRun:1:8", "noLowland:1"]],
  ["a low in the middle of a payoff chapter", "爽爽两爽爽爽爽", ["climaxRun:1:7"]],
  ["a chapter without beats", "爽爽爽·爽低", []],
  ["the last low far from the last payoff", `平平低平平平平低爽${"平".repeat(10)}爽`, ["lowlandGap:1"]],
  ["no payoff after the low", `低${"平".repeat(11)}`, ["lowlandGap:1"]],
  ["no beats at all", "····", []],
])("%s", (_, marks, found) => {
  expect(checkPacing(outline("正文", marks), OPTIONS).map(({ id }) => id.replace("pacing:", ""))).toEqual(found);
});

test("messages name the volume where it has a name, and where the rebound lies", () => {
  const first = (title: string, marks: string) => checkPacing(outline(title, marks), OPTIONS)[0]?.message;
  expect(first("正文", "爽")).toMatch(/^第1卷全卷无低谷节拍/);
  expect(first("卷一", "爽")).toMatch(/^第1卷「卷一」全卷无低谷节拍/);
  // The smallest gap above the limit of ten: 12 − 1 = 11.
  expect(first("正文", `低${"平".repeat(10)}爽`)).toMatch("第1章低谷距其后反弹（第12章爽点）间隔11章");
  expect(first("正文", `低${"平".repeat(11)}`)).toMatch("（第12章卷末）间隔11章");
});

test("each rule can be switched off, each finding dismissed", () => {
  const book = outline("正文", "爽".repeat(4));
  expect(checkPacing(book, { ...OPTIONS, climaxRunCount: 0, noLowland: false })).toEqual([]);
  expect(checkPacing(book, OPTIONS, ["pacing:noLowland:1"]).map(({ rule }) => rule)).toEqual(["climaxRun"]);
  expect([outlineHasBeats(book), outlineHasBeats(outline("正文", "··"))]).toEqual([true, false]);
});
