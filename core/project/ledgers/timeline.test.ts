/*
 * Pins down how timeline text becomes events and is written back, and what a chapter prompt learns
 * of story time. The tables feed single field values to the parsers, where null means that the
 * text gives no usable number. The later tests take whole ledger texts through parsing, rewriting
 * and validation, or hand prepared events to the prompt context.
 */
import { expect, test } from "vitest";
import {
  normalizeTimeline,
  parseChapterRef,
  parseGapDays,
  parseStoryDay,
  parseTimeline,
  storyDayContext,
  type TimelineEvent,
  validateTimeline,
} from "./timeline.ts";

/**
 * Nothing is parsed here: a test that sets `timeText` must also set the matching `day`.
 */
function event(title: string, chapter: number | null, fields: Partial<TimelineEvent> = {}): TimelineEvent {
  const texts = { timeText: "", gapText: "", season: "", place: "", people: "", content: "" };
  return { title, chapter, day: null, gapDays: null, ...texts, extra: [], ...fields };
}

test.each([
  ["12", 12],
  ["第12章", 12],
  ["十二章", 12],
  ["第 十二 章", 12],
  ["第十二章：夜宴", 12],
  ["第一千零五章 夜宴", 1005],
  ["第12章上", null],
  ["第12-13章", null],
  ["序章", null],
  ["0", null],
  ["", null],
])("章 %j is chapter %j", (text, chapter) => expect(parseChapterRef(text)).toBe(chapter));

test.each([
  ["故事日 12", 12],
  ["故事日+3", 3],
  ["清晨，故事日＋ 0", 0],
  ["D5", 5],
  ["黄昏（D7）", 7],
  ["+4", 4],
  ["ID12", null],
  ["d5", null],
  ["第三天", null],
])("时间 %j is day %j", (text, day) => expect(parseStoryDay(text)).toBe(day));

// 同日 needs its early return, because a product of zero ends as null. 两个月后 goes through the
// product: 2 × 30 = 60.
test.each([
  ["同日稍晚", 0],
  ["次日清晨", 1],
  ["三日后", 3],
  ["两个月后", 60],
  ["一年后", 365],
  ["半年", 180],
  ["约半月", 15],
  ["半个月", null],
  ["数日后", null],
  ["十 天", 10],
  ["", null],
])("间隔 %j is %j days", (text, days) => expect(parseGapDays(text)).toBe(days));

test("a file is rewritten in canonical form and then reads the same", () => {
  const text = `# 时间线
> 只记大事

## 入城
* 章: 第三章
- 天气：大雪
- 事件：林远进城
守军盘问
- 时间：故事日 10`;
  const canonical = `# 故事内时间线

## 入城
- 章：3
- 时间：故事日 10
- 间隔：
- 季节：
- 地点：
- 人物：
- 事件：林远进城
守军盘问
- 天气：大雪
`;
  expect(normalizeTimeline(text)).toBe(canonical);
  expect(parseTimeline(canonical)).toEqual(parseTimeline(text));
  expect(parseTimeline(text)).toEqual([
    event("入城", 3, {
      timeText: "故事日 10",
      day: 10,
      content: "林远进城\n守军盘问",
      extra: [{ label: "天气", value: "大雪" }],
    }),
  ]);
});

test("names the events whose chapter can't be read; an empty one is no fault", () => {
  expect(validateTimeline("- 章：序章\n## 夜宴\n- 章：\n## 入城\n- 章：第12-13章 \n- 章：12")).toEqual([
    "事件「（未命名）」的章「序章」不是正整数",
    "事件「入城」的章「第12-13章」不是正整数",
  ]);
});

test("a chapter prompt gets the day and the three latest events before it", () => {
  const events = [
    event("夜宴", 8, { season: "冬", content: "席间有人下毒" }),
    event("入城", 7, { day: 12, content: "林远进城" }),
  ];
  expect(storyDayContext(events, 9).split("\n")).toEqual([
    "- 当前故事日：D12（冬季）",
    "- 第7章「入城」故事日 12：林远进城",
    "- 第8章「夜宴」：席间有人下毒",
  ]);
  // Chapter 8 is older than 19, the chapter just before the prompt's, so the day is marked as
  // known only up to there.
  expect(storyDayContext(events, 20).split("\n")[0]).toBe("- 当前故事日：D12（冬季），截至第8章");
  // Only chapters 2 to 4 make the cut of three, so day 3 from chapter 1 is lost and the day is
  // undecided.
  const many = [event("旧事", 1, { day: 3 }), event("一", 2), event("二", 3), event("三", 4)];
  expect(storyDayContext(many, 5).split("\n")[0]).toBe("- 当前故事日：未定（最近事件：第4章「三」）");
  expect(storyDayContext(many, 1)).toBe("");
  // With chapter and day equal, list order decides: the last line counts as latest, and 一 drops
  // out.
  const scenes = ["一", "二", "三", "四"].map((title) => event(title, 12));
  expect(storyDayContext(scenes, 13).match(/「.」/g)).toEqual(["「四」", "「二」", "「三」", "「四」"]);
});
