/*
 * Checks which contradictions are found in a timeline: days that run backwards, stated gaps,
 * seasons and ages. Events are written as ledger text and parsed first, so the field labels and
 * the parser are tested along with the checks. Most cases stand in pairs, one just reported and
 * one just tolerated, which fixes the tolerance from both sides.
 */
import { expect, test } from "vitest";
import type { EntityEntry } from "../bible/entities.ts";
import { parseTimeline } from "./timeline.ts";
import { checkTimeline } from "./timeline-check.ts";

/** One event per line: title, chapter, day, then further field lines. */
function check(events: [title: string, chapter: number, day: number | null, ...fields: string[]][], people = "") {
  // A day of null leaves out the day field, for events that have no anchor in the story's time.
  const text = events.map(([title, chapter, day, ...fields]) =>
    [`## ${title}`, `- 章：${chapter}`, day === null ? "" : `- 时间：故事日 ${day}`, ...fields].join("\n"),
  );
  // Only title and type are filled in; the cast covers the other fields of an entity.
  const entities = people.split("、").map((title) => ({ title, type: "主要人物" }) as EntityEntry);
  return checkTimeline(parseTimeline(text.join("\n")), { entities });
}

test("days that run backwards between chapters; within one chapter order is free", () => {
  expect(
    check([
      ["入城", 3, 10],
      ["夜宴", 4, 8],
    ]),
  ).toEqual([
    {
      id: "timeline:backward:3-4",
      severity: "warning",
      rule: "backward",
      title: "夜宴",
      chapter: 4,
      message: "第4章「夜宴」故事日 8 早于第3章「入城」故事日 10，时间倒流",
    },
  ]);
  expect(
    check([
      ["入城", 3, 10],
      ["夜宴", 3, 8],
    ]),
  ).toEqual([]);
});

// The stated gap is taken loosely: "三日后" allows 5 days but not 9, "两个月后" allows 70 but not 76.
test.each([
  ["三日后", 9, true],
  ["三日后", 5, false],
  ["两个月后", 70, false],
  ["两个月后", 76, true],
  ["一年后", 300, false],
])("a gap of %s over %i days is reported: %s", (gap, days, reported) => {
  // Without a finding the list is empty and `finding` is undefined, which the rows marked false
  // expect.
  const [finding] = check([
    ["入城", 3, 0],
    ["祠堂夜宴惊变", 4, days, `- 间隔：${gap}`],
  ]);
  expect(finding?.id).toBe(reported ? "timeline:gap:4-14sgc49" : undefined);
});

test("seasons can't change within a month", () => {
  const seasons = (days: number) =>
    check([
      ["入城", 3, 0, "- 季节：初春"],
      ["夜宴", 4, days, "- 季节：夏"],
    ]).map(({ message }) => message);
  expect(seasons(30)).toEqual(["第3章为春季、第4章「夜宴」为夏季，两事件故事日仅相隔 30 天，季节对不上"]);
  expect(seasons(31)).toEqual([]);
});

// From day 1 to day 3651 are 3650 days, ten years of 365. Born on the first, he should be about
// 10, not 20.
test("ages of known people follow the story's days", () => {
  expect(
    check(
      [
        ["降生", 1, 1, "- 事件：张三出生在雪夜"],
        ["重逢", 9, 3651, "- 事件：张三二十岁"],
      ],
      "张三",
    ),
  ).toMatchObject([
    {
      id: "timeline:age:张三:1-9",
      severity: "warning",
      message: "「张三」在第1章 0 岁，第9章标注 20 岁，按故事日推算应约 10.0 岁，请核对",
    },
  ]);
});

// 张三 is named next to a birth twice, yet keeps his stated age: 20 on day 1 and 21 on day 400
// agree.
test("a birth makes nobody else newborn", () => {
  expect(
    check(
      [
        ["添丁", 1, 1, "- 事件：张三二十岁，长子张小虎出生"],
        ["贺喜", 2, 2, "- 事件：李四来看张小虎，张三提起他出生那夜"],
        ["重逢", 9, 400, "- 事件：二十一岁的张三还乡"],
      ],
      "张三、张小虎、李四",
    ),
  ).toEqual([]);
});

// Neither event has a day, so the finding rests on the age falling from 18 to 16 in a later
// chapter.
test("without known people, whoever stands before an age is taken for one, as a hint only", () => {
  expect(
    check([
      ["甲", 2, null, "- 事件：张三今年十八岁"],
      ["乙", 3, null, "- 事件：张三今年十六岁"],
    ]),
  ).toMatchObject([
    {
      severity: "info",
      message: "「张三」在第2章 18 岁，第3章标注 16 岁（时间锚点不全，且后章标注年龄更小），请核对",
    },
  ]);
});

// Days drop from 20 to 10 and from 30 to 5, giving the two warnings. Chapters 2 and 4 claim the
// next day but lie 20 days after the event before.
test("warnings come before hints, each in chapter order", () => {
  const findings = check([
    ["一", 1, 0],
    ["二", 2, 20, "- 间隔：次日"],
    ["三", 3, 10],
    ["四", 4, 30, "- 间隔：次日"],
    ["五", 5, 5],
  ]);
  expect(findings.map(({ rule, chapter }) => `${rule} ${chapter}`)).toEqual([
    "backward 3",
    "backward 5",
    "gapMismatch 2",
    "gapMismatch 4",
  ]);
});
