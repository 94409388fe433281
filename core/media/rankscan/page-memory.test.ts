import { expect, test } from "vitest";
import {
  editOf,
  emptyMemory,
  newEdit,
  pickedReports,
  readMemory,
  reportEditOf,
  withReportEdit,
} from "./page-memory.ts";

const reports = ["r1", "r2", "r3", "r4"].map((id) => ({ id, title: id, saved: false }));

test.each([
  [
    "the first report stands in for one that is gone",
    { primary: "r9", secondaries: ["r1", "r3"] },
    { primary: "r1", secondaries: ["r3"] },
  ],
  [
    "two others at most",
    { primary: "r2", secondaries: ["r1", "r9", "r3", "r4"] },
    { primary: "r2", secondaries: ["r1", "r3"] },
  ],
])("picks hold for the reports that are there: %s", (_, stored, picks) => {
  expect(pickedReports(stored, reports)).toEqual(picks);
});

test("an edit counts as long as its text is the same", () => {
  const edit = newEdit("原文", "改过");
  expect([editOf(edit, "原文"), editOf(edit, "新的原文")]).toEqual(["改过", undefined]);
});

test("each report keeps its own edit", () => {
  const memory = emptyMemory();
  for (const [report, typed] of [
    ["甲", "甲改"],
    ["乙", "乙改"],
    ["甲", "甲再改"],
  ] as const) {
    Object.assign(memory, withReportEdit(memory, report, typed));
  }
  const edits = () => ["甲", "乙"].map((report) => reportEditOf(memory, report));
  expect(edits()).toEqual(["甲再改", "乙改"]);
  Object.assign(memory, withReportEdit(memory, "乙"));
  expect(edits()).toEqual(["甲再改", undefined]);
  // What an earlier version had kept.
  const stored = { workspace: "雨夜", reportEdit: newEdit("丙", "丙改") };
  expect(reportEditOf(readMemory(stored, "雨夜", undefined), "丙")).toBe("丙改");
});

test("memory belongs to one workspace, and the last request fills what it lacks", () => {
  const stored = {
    workspace: "雨夜",
    mode: "standard",
    constraints: "不要系统",
    primary: 5,
    engineEdit: { from: 1, value: {} },
  };
  const request = { reports: ["r2", "r1"], primary: "r2", constraints: "女频" };
  expect(readMemory(stored, "雨夜", request)).toMatchObject({
    mode: "standard",
    constraints: "不要系统",
    primary: "r2",
    secondaries: ["r1"],
    engineEdit: undefined,
  });
  expect(readMemory(stored, "远山", undefined)).toMatchObject({ mode: "quality", constraints: "", primary: "" });
});
