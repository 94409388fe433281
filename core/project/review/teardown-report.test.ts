import { expect, test } from "vitest";
import { cpuTime } from "../../../testing/cpu-time.ts";
import { TEARDOWN_REPLY } from "../../../testing/reply-samples/report-samples.ts";
import {
  borrowableStructures,
  formatBorrowableStructure,
  parseTeardownReport,
  renderChapterNotes,
  renderOpeningTemplate,
  validateTeardownReport,
} from "./teardown-report.ts";

const points = (numbers: number[]) => numbers.map((no) => `- ${no}. 〔冲突〕他动手`).join("\n");
const withPoints = (lines: string) => TEARDOWN_REPLY.replace(/- 1\. 〔铺垫〕.*\n.*/, lines);

test.each([
  ["one sentence for the whole chapter, as older reports have it", withPoints("- 剧情：他修好了灯"), 0, []],
  [
    "a note without points beside one with them",
    TEARDOWN_REPLY.replace("- 钩子：门外", "- 钩子：无\n### 第2章 雨\n- 剧情：下雨\n- 钩子：门外"),
    0,
    ["速记「第2章 雨」没有情节点（新格式每章至少 2 条）"],
  ],
  [
    "fewer points than a long chapter needs",
    withPoints(points([1, 2, 3, 4])),
    6000,
    ["速记「第1章 修灯人」情节点只有 4 条，少于下限 5 条（该章约 6000 字）"],
  ],
  [
    "a gap in the numbers",
    withPoints(points([1, 2, 4])),
    0,
    ["速记「第1章 修灯人」的情节点编号不连续：第 3 条应为 3，实际写的 4"],
  ],
  [
    "a retelling",
    withPoints(points(Array.from({ length: 31 }, (_, i) => i + 1))),
    0,
    ["速记「第1章 修灯人」情节点有 31 条，超过上限 30 条"],
  ],
  [
    "no verdict, no analysis, no structures",
    TEARDOWN_REPLY.replace(/- (判定|分析)：.*\n/g, "").replace(/1\. 当场验货.*/, ""),
    0,
    ["「总体结论」缺少判定值", "维度「节奏曲线」缺少分析内容", "「可借鉴结构」小节没有任何条目"],
  ],
  ["optional sections left out", TEARDOWN_REPLY.slice(0, TEARDOWN_REPLY.indexOf("## 还不确定")), 0, []],
])("a teardown report is checked: %s", (_, text, words, problems) => {
  const chapterWords = words ? new Map([[1, words]]) : undefined;
  expect(validateTeardownReport(text, chapterWords && { chapterWords })).toEqual(problems);
});

test("the notes are written anew, their points numbered through and tagged", () => {
  const text = withPoints("2、〔高潮〕他赢了\n- 3. 灯灭了\n- 4. 〔情绪〕 他哭了\n- 5. 〔铺垫〕");
  const report = parseTeardownReport(text) ?? expect.fail();
  expect(renderChapterNotes(report, "青灯")).toBe(`# 逐章速记：《青灯》

### 第1章 修灯人
- 基调：压抑
- 1. 〔其他〕他赢了
- 2. 〔其他〕灯灭了
- 3. 〔情绪〕他哭了
- 钩子：门外有人喊他小名
`);
  expect(renderChapterNotes({ ...report, chapterNotes: [] }, "青灯")).toBe("# 逐章速记：《青灯》\n");
});

test.each([
  ["验货：第1章到第3章｜想看｜当众修好｜换灯", "验货（第1章到第3章）：当众修好"],
  ["验货：（第1章）| 想看 | 修好 | 当众 | 换灯", "验货（第1章）：修好｜当众"],
  ["验货｜想看｜｜换灯", "验货"],
  ["先抑后扬：低开高走", "先抑后扬：低开高走"],
])("the structure %s goes into a template as %s", (line, text) => expect(formatBorrowableStructure(line)).toBe(text));

test("an opening template reads back like a report", () => {
  const structures = borrowableStructures(TEARDOWN_REPLY);
  const book = {
    templateName: "验货流",
    bookTitle: "青灯",
    reportPath: "materials/benchmarks/青灯/teardown-report.md",
  };
  const template = renderOpeningTemplate({ ...book, structures });
  expect(template).toBe(`# 开局模板：验货流

> 来源：拆书报告《青灯》（materials/benchmarks/青灯/teardown-report.md）

## 可借鉴结构
1. 当场验货（第1章到第3章）：当着对手修好
`);
  expect(borrowableStructures(template)).toEqual(["当场验货（第1章到第3章）：当着对手修好"]);
  expect(borrowableStructures("没有小节")).toEqual([]);
});

test("long runs of blanks and bars cost nothing", async () => {
  const blanks = " ".repeat(200_000);
  const report = `## 逐章节奏速记\n### 第${blanks}章\n- 1${blanks}\n- 剧情：甲${blanks}乙`;
  const structure = `甲${blanks}乙｜${blanks}｜丙${blanks}丁｜戊`;
  expect(await cpuTime(() => [formatBorrowableStructure(structure), parseTeardownReport(report)])).toBeLessThan(500);
});
