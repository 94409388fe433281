import { expect, test } from "vitest";
import { openBookAtWork } from "../../../testing/book-at-work.ts";
import { parseReaderFeedback, plotTypeOfTerm, readFeedbackFields } from "./reader-feedback.ts";
import { loadReaderFeedback, recordReaderFeedback } from "./reader-feedback-file.ts";

test.each([
  [
    "追读：中｜好评：关系、揭秘｜差评：日常｜备注：",
    { retention: "中", likes: ["关系", "揭秘"], dislikes: ["日常"], note: "" },
  ],
  ["追读：低\n备注：中段拖，\n结尾又赶", { retention: "低", likes: [], dislikes: [], note: "中段拖， 结尾又赶" }],
  ["备注：好看\r\n好评: 规则怪谈/打斗", { retention: "", likes: ["规则怪谈", "打斗"], dislikes: [], note: "好看" }],
  ["追读 ： 很高 | 差评：无", { retention: "高", likes: [], dislikes: [], note: "" }],
])("feedback as it is typed: %j", (text, fields) => expect(readFeedbackFields(text)).toEqual(fields));

test.each([
  ["规则怪谈", "规则"],
  ["当众决裂", "关系"],
  ["打斗", undefined],
])("readers who like %s like %s", (term, type) => expect(plotTypeOfTerm(term)).toBe(type));

test("the log reads back however it was edited, and no type outweighs all others", () => {
  const line = "- 2026-07-01|第 3 卷 风起|追读: 高|好评:关系";
  const { entries, weights } = parseReaderFeedback(`# 读者反馈\n\n> 一行一条\n${`${line}\n`.repeat(3)}- 没有竖线\n`);
  expect(entries).toHaveLength(3);
  expect(entries[0]).toEqual({
    date: "2026-07-01",
    volumeNo: 3,
    volumeTitle: "风起",
    retention: "高",
    likes: ["关系"],
    dislikes: [],
    note: "",
  });
  expect(weights).toEqual({ 关系: 4 });
});

test("a volume's feedback is kept and changes what the next ones get", async () => {
  const book = await openBookAtWork();
  const instruction = "追读：中｜好评：关系、揭秘｜差评：日常｜备注：";
  await recordReaderFeedback(book.context, { instruction, volumeIndex: 2, volumeTitle: "第三卷 风起" });
  expect(book.told()).toEqual([
    "已按 1 条读者反馈校准后续卷配方：揭秘 +2、关系 +2、日常 -2（正数前置、负数后移，不改变卷数与篇幅）。",
  ]);
  const lines = book.read("materials/读者反馈.md")?.trimEnd().split("\n");
  expect(lines?.at(-1)).toMatch(/^- \d{4}-\d{2}-\d{2}｜第3卷 风起｜追读：中｜好评：关系、揭秘｜差评：日常｜备注：无$/);
  expect((await loadReaderFeedback(book.project)).weights).toEqual({ 揭秘: 2, 关系: 2, 日常: -2 });
  expect(book.read("materials/情节引擎实验.md")).toContain("中");

  await recordReaderFeedback(book.context, { instruction: "追读：高｜好评：｜差评：｜备注：" });
  expect(book.told().at(-1)).toBe("反馈里没有好评/差评/备注，至少写一项再保存。");
});
