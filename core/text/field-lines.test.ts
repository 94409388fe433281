/*
 * Covers the reading of field lines and the two readers built on them, which treat loose lines
 * differently: `parseLabeledFields` adds them to the field above, `parseEntryBlocks` to the
 * entry's content.
 */
import { expect, test } from "vitest";
import { cpuTime } from "../../testing/cpu-time.ts";
import {
  fieldLine,
  joinEntryContent,
  parseEntryBlocks,
  parseLabeledFields,
  parsePositiveInt,
  splitNameList,
} from "./field-lines.ts";

// The colon must stand at index 2 or later, so `- ：x` gives an empty label while `-：x` is no
// field. A label of 12 characters passes, one of 13 makes the line prose.
test.each([
  ["- 状态：埋设", { label: "状态", value: "埋设" }],
  ["*　状态　:　埋设　", { label: "状态", value: "埋设" }],
  ["-状态：", { label: "状态", value: "" }],
  ["- 时间：8:30", { label: "时间", value: "8:30" }],
  ["- 他说：“走。”", { label: "他说", value: "“走。”" }],
  ["- ：x", { label: "", value: "x" }],
  ["- 备注：一\u2028二", { label: "备注", value: "一\u2028二" }],
  ["- 一二三四五六七八九十一二：x", { label: "一二三四五六七八九十一二", value: "x" }],
  ["- 一二三四五六七八九十一二三：x", null],
  ["-：x", null],
  ["  - 状态：埋设", null],
  ["- 没有冒号", null],
])("field line %s", (line, field) => expect(fieldLine(line)).toEqual(field));

test("a degenerate line of blanks costs no more than another", async () => {
  // The first line has no colon at all and is given up before anything is trimmed.
  const lines = [`- ${" ".repeat(200_000)}`, `- 甲${"　".repeat(200_000)}乙`];
  expect(await cpuTime(() => lines.map(fieldLine))).toBeLessThan(500);
});

test("a value goes on over loose lines, also that of a label nobody knows", () => {
  const lines = ["散", "- 目标：赢", "  再赢一次", "", "- constructor：x", "y"];
  // Labels are looked up in a Map, so `constructor` finds no inherited property and lands in
  // `extra`. A known label that never occurs, like 代价, still gets an empty string.
  expect(parseLabeledFields(lines, { 目标: "goal", 代价: "cost" })).toEqual({
    fields: { goal: "赢\n再赢一次", cost: "" },
    extra: [{ label: "constructor", value: "x\ny" }],
  });
});

test("the entries of a ledger keep unknown fields, and loose lines belong to the content", () => {
  const entries = parseEntryBlocks(
    "# 台账\n- 状态：丢\n## 玉佩 \n- 内容：一\n- 状态：埋设\n散\n- 备注：b\n##\u3000\n",
    {
      create: (title) => ({ title, status: "", content: "", extra: [] as string[] }),
      contentLabel: "内容",
      // 内容 never arrives here, because the content label is taken out first. Answering false sends
      // 备注 on to `pushExtra`.
      field: (entry, label, value) => {
        if (label !== "状态") return false;
        entry.status = value;
        return true;
      },
      pushExtra: (entry, label, value) => entry.extra.push(label + value),
      finalize: (entry, content, lines) => {
        entry.content = joinEntryContent(content, lines);
      },
    },
  );
  // The status above the first heading belongs to no entry and is dropped, while a heading without
  // a title still opens one.
  expect(entries).toEqual([
    { title: "玉佩", status: "埋设", content: "一\n散", extra: ["备注b"] },
    { title: "", status: "", content: "", extra: [] },
  ]);
});

test("numbers and lists of names", () => {
  expect([" 42 ", "0", "", "十二", "12章", "１２"].map(parsePositiveInt)).toEqual([42, null, null, null, null, null]);
  // The second 张三 is dropped, and so is the empty piece after the last bar.
  expect(splitNameList("张三、李四, 张三 / 王五|")).toEqual(["张三", "李四", "王五"]);
});
