/*
 * Runs premise text through parseDirectives and compares the fields that come back. The first
 * table checks whole results, so a field that shouldn't be there fails too; the two after it put
 * many values under one key and look at a single field. The last test takes the text of a fresh
 * premise through parsePremise first, as a real premise would go.
 */
import { expect, test } from "vitest";
import { parsePremise, premiseTemplate } from "../project/bible/premise.ts";
import { parseDirectives } from "./premise-directives.ts";

// Keys are matched whole after trimming: "- 平台" isn't "平台", so a list item gives nothing.
test.each([
  ["nothing said", "", {}],
  [
    "the separators and names that authors use",
    "平台：起点\n感情线＝无CP\r\n色调:温暖",
    { pacing: "qidian", relationship: "no-cp", tone: "bright" },
  ],
  [
    "all on one line, as the premise's hint shows them",
    "平台：番茄；关系线：无CP；明暗：偏暗",
    { pacing: "fanqie", relationship: "no-cp", tone: "dark" },
  ],
  ["a value that says nothing leaves the earlier one", "平台：起点\n平台：不指定", { pacing: "qidian" }],
  ["the later line wins", "平台：起点\n发布平台：免费", { pacing: "fanqie" }],
  ["番茄 before 起点", "投放平台=番茄起点", { pacing: "fanqie" }],
  ["a list item", "- 平台：番茄", {}],
  ["other keys and lines without a value", "constructor：番茄\n平台番茄\n平台：", {}],
])("directives: %s", (_, text, expected) => {
  expect(parseDirectives(text)).toEqual(expected);
});

// A bare 无 refuses only at the end or before punctuation or a blank, hence 无缝切换 stays undecided.
test.each([
  [
    "no-cp",
    [
      "无 CP",
      "没有CP",
      "不设cp",
      "非言情",
      "不谈恋爱",
      "不写感情线",
      "别写感情线",
      "不要感情线",
      "无感情线",
      "无女主",
      "独狼",
      "无",
      "无，主打兄弟情",
      "无 主打兄弟情",
      "无　主打兄弟情",
      "不写（事业线为主）",
    ],
  ],
  ["cp", ["有CP", "言情", "双CP", "慢热恋爱"]],
  [undefined, ["待定", "无缝切换，先婚后爱", "不要 太甜"]],
])("the romance is %s for %j", (relationship, values) => {
  expect(values.map((value) => parseDirectives(`关系线：${value}`).relationship)).toEqual(
    values.map(() => relationship),
  );
});

// 特别压抑 is dark because 别 after 特 refuses nothing.
test.each([
  ["dark", ["偏暗", "黑深残", "压抑", "特别压抑"]],
  ["bright", ["明", "偏亮", "轻松，不要太压抑", "温暖，不黑暗"]],
  [undefined, ["不要太压抑", "不太暗", "别太暗"]],
])("the tone is %s for %j", (tone, values) => {
  expect(values.map((value) => parseDirectives(`明暗：${value}`).tone)).toEqual(values.map(() => tone));
});

test("the hint of a new premise, which lists every choice, chooses none", () => {
  expect(parseDirectives(parsePremise(premiseTemplate()).directives)).toEqual({});
});
