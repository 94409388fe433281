import { expect, test } from "vitest";
import {
  announcesText,
  beginsNotes,
  correctsText,
  countsText,
  endsText,
  speaksOfFaults,
  speaksOfUntouched,
} from "./talk-of-text.ts";

const SPEAKS_OF = { announcesText, countsText, endsText, speaksOfFaults, speaksOfUntouched, correctsText, beginsNotes };

test.each<[keyof typeof SPEAKS_OF, string[], string[]]>([
  [
    "announcesText",
    ["精简版：", "【修订稿】", "校对后的正文如下：", "修改后全文如下。", "经检查，本章共发现 2 处错别字，已修正："],
    ["以下是她的回信：", "这是他第三次修改遗嘱：", "检查。", "第二天清晨"],
  ],
  [
    "countsText",
    ["（修改后全文约 2100 字，较原文减少三成）", "字数：1203", "（约两千字）", "本章共 2135 字。"],
    ["他写了三百字。", "“全文约 2100 字。”", "碑上共有十二个字。", "一千字。"],
  ],
  [
    "endsText",
    ["（未完待续）", "——本章完——", "（未完待续，下一章更精彩）", "第二章 完"],
    ["（全书完）", "“未完待续。”", "完了。"],
  ],
  [
    "speaksOfFaults",
    ["本章没有错别字，无需修改。", "全文通读后未发现错别字，标点也较为讲究。", "这段写得很好，不需要改。"],
    ["不需要改变什么，他想。", "他看不出哪里有错别字。", "“无需修改。照原样发。”"],
  ],
  [
    "speaksOfUntouched",
    ["信以外的正文我没有改。不过“信很短”对不上了。", "别的地方都没动，直接替换即可。"],
    ["别的人都走了。", "“其余的都没动。”他说。", "他没有改口。"],
  ],
  [
    "correctsText",
    ["第2段：“发胡”应为“发糊”。", "油低伞 → 油纸伞", "原文：他走了"],
    ["“你应该走。”她说。", "他把原文念了一遍：一个字也没错。"],
  ],
  [
    "beginsNotes",
    ["**修改说明：**", "改动的地方：", "已修正的错别字：", "（共修改 2 处错别字：“发胡”应为“发糊”）"],
    ["调整内容：", "修改内容：下周一交稿。", "（其余段落未改动）"],
  ],
])("%s", (name, said, told) => {
  const speaks = (line: string) => SPEAKS_OF[name](line);
  expect([said.filter((line) => !speaks(line)), told.filter(speaks)]).toEqual([[], []]);
});

test("somebody in the story may speak of mistakes, too", () => {
  const story = "老周说这个错别字不是错别字。\n修改前：他看见了海。";
  expect(speaksOfFaults("全文没有错别字。", story)).toBe(false);
  expect(correctsText("修改前：他没看见海。", story)).toBe(false);
});
