/*
 * Pins down which lines become relations, first through a whole text of cards and then one line at
 * a time, where undefined means that the line is left alone.
 */
import { expect, test } from "vitest";
import { buildRelationsGraph, parseRelationLine } from "./relations.ts";

test("what two cards say of each other is one relation", () => {
  // The first line stands before any heading, so it has no owner and is dropped. 小丁 is an alias,
  // and its edge ends at the title 丁丁.
  const { nodes, edges } = buildRelationsGraph(
    "- 外人 → 甲：路人\n## 甲（主角）\n- 关系：甲 → 乙：师徒\n* → 丙：旧友；→ 丁丁 ：仇人\n## 乙\n- **乙** → 甲：师徒\n- 乙 -> 小丁：同门",
    [{ title: "丁丁", aliases: ["小丁"] }],
  );
  expect(edges).toEqual([
    { from: "甲", to: "乙", label: "师徒", mutual: true },
    { from: "甲", to: "丙", label: "旧友", mutual: false },
    { from: "甲", to: "丁丁", label: "仇人", mutual: false },
    { from: "乙", to: "丁丁", label: "同门", mutual: false },
  ]);
  expect(nodes).toEqual([
    { name: "甲", hasCard: true },
    { name: "乙", hasCard: true },
    { name: "丙", hasCard: false },
    { name: "丁丁", hasCard: false },
  ]);
});

test.each([
  ["甲 ↔ 乙（幼时）：旧识（已断）", { from: "甲", to: "乙", label: "旧识（已断）", mutual: true }],
  ["他们早年的来往经过：甲 → 乙：师徒", undefined],
  ["甲 → 乙", undefined],
  ["甲 → 《长夜》：读者", undefined],
  ["甲 → 一个名字长得不像话的路过的人：恩人", undefined],
  ["师徒：甲", undefined],
])("%s", (line, relation) => {
  expect(parseRelationLine(line, "甲")).toEqual(relation);
});
