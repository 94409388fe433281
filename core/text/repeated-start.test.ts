import { expect, test } from "vitest";
import { withoutRepeatedStart } from "./repeated-start.ts";

test.each([
  [
    "the last paragraphs",
    "天黑了。\n\n雨停了。\n\n他没有回头。",
    "　　雨停了。\n　　他没有回头。\n　　门开了。",
    "\n　　门开了。",
  ],
  ["the last sentence", "雨停了。他没有回头。", "他没有回头。门开了。", "门开了。"],
  ["half a sentence", "雨停了。他推开门，屋里", "他推开门，屋里没有人。", "没有人。"],
  ["its last word", "他推开门，屋里", "……屋里没有人。", "没有人。"],
  ["what stands further up, too", "屋里没有人。他推开门，屋里", "屋里坐着沈清。", "坐着沈清。"],
  ["half a speech", "他说：“你要是", "“你要是早说，我就不来了。”", "早说，我就不来了。”"],
  ["speech in other marks", '他说。\n"他们换岗了，走。"', "“他们换岗了，走。”\n门开了。", "\n门开了。"],
  ["a heading", "雨停了。\n\n二", "二\n\n门开了。", "\n\n门开了。"],
  ["a mark that opens a speech", "他说：\n“", "“走。”", "走。”"],
  ["all of it", "雨停了。\n他没有回头。", "他没有回头。", ""],
])("a reply begins behind what it repeats: %s", (_, shown, reply, rest) => {
  expect(withoutRepeatedStart(shown, reply)).toBe(rest);
});

test.each([
  ["somebody says the same", "“你怎么知道？”", "“你怎么知道？”她反问。"],
  ["a sound", "咚。", "咚。\n\n咚。"],
  ["a step more", "他往前走了一步，", "一步，又一步。"],
  ["within a word", "他走了一步", "一步地往前挪。"],
  ["the name below a letter", "雨停了就来。\n\n沈清", "沈清把信折好。"],
  ["the number of a part", "雨停了。\n\n二", "二十年后，门开了。"],
  ["a refrain", "【精神值 -5。】", "【精神值 -5。】\n\n【精神值 -5。】\n\n他咬住舌尖。"],
  ["the same beginning", "她没有回答那句话。", "她没有回答，也没有挂电话。"],
])("what rightly comes twice stays: %s", (_, shown, reply) => expect(withoutRepeatedStart(shown, reply)).toBe(reply));

test("wherever a text breaks off, it goes on whole", () => {
  const text =
    "雨下了一夜。林舟压低斗笠，沿着城墙往东走。\n\n“林舟，你跑什么？”\n\n这声音他认得，三年前在渡口，就是这个人把玉佩塞进他手里。";
  const starts = [...text.matchAll(/(?<=^|[。，？\n])[^。，？”\n]/g)].map(({ index }) => index);
  const mayEnd = (start: number, end: number) => end - start > (/\p{L}$/u.test(text.slice(0, end)) ? 3 : 12);
  for (let end = 1; end < text.length; end++) {
    const shown = text.slice(0, end).trimEnd();
    const begun = starts.filter((start) => mayEnd(start, shown.length));
    const joined = [end, ...begun].map((start) => shown + withoutRepeatedStart(shown, text.slice(start)));
    expect(new Set(joined.map((whole) => whole.replace(/\s/g, "")))).toEqual(new Set([text.replace(/\s/g, "")]));
  }
});
