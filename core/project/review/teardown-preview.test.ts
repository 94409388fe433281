import { expect, test } from "vitest";
import { TEARDOWN_PREVIEW_REPLY, TEARDOWN_REPLY } from "../../../testing/reply-samples/report-samples.ts";
import {
  mergePreviewIntoReport,
  parseTeardownPreview,
  renderTeardownPreview,
  validateTeardownPreview,
} from "./teardown-preview.ts";
import { describeQuoteCheck, verifyReportQuotes } from "./teardown-quotes.ts";
import { parseTeardownReport } from "./teardown-report.ts";
import { sanitizeBenchmarkName } from "./teardown-text.ts";

const preview = parseTeardownPreview(TEARDOWN_PREVIEW_REPLY) ?? expect.fail();

test.each([
  ["no preview", "写得不错", []],
  ["blanks in a score", TEARDOWN_PREVIEW_REPLY.replace("4/5", " 4 / 5 "), []],
  [
    "a dimension under another name, another scale",
    TEARDOWN_PREVIEW_REPLY.replace("### 章尾悬念", "### 悬念").replace("4/5", "4/10"),
    ["缺少「章尾悬念」维度", "维度「开篇钩子」的评分「4/10」非法，只接受 1~5 的 `N/5`"],
  ],
  ["no verdict", TEARDOWN_PREVIEW_REPLY.replace(/- 结论.*/, "- 理由："), ["「值不值得拆完」没有结论"]],
])("a preview is checked: %s", (_, text, problems) => expect(validateTeardownPreview(text)).toEqual(problems));

test("a verdict may come without its label", () => {
  expect(parseTeardownPreview("## 值不值得拆完\n- 理由：无\n\n值得拆完\n")?.verdict).toBe("值得拆完");
});

test("a report has one preview, below its title", () => {
  const report = mergePreviewIntoReport(`# 拆书报告：《青灯》\n\n${TEARDOWN_REPLY}\n`, preview);
  expect(report).toBe(`# 拆书报告：《青灯》\n\n${renderTeardownPreview(preview)}\n\n${TEARDOWN_REPLY}\n`);
  expect(mergePreviewIntoReport(report, preview)).toBe(report);
  expect(parseTeardownReport(report)).toEqual(parseTeardownReport(TEARDOWN_REPLY));
  expect(report).toContain("- 开篇钩子：4/5 —— 第一句就有死人\n");
});

test("quotes are looked up in the chapters that were read", () => {
  const chapters = "她推开门，屋里没有人，只有一盏灯。\n灯芯上刻着他的名字，墨迹还没干。";
  const check = (...quotes: string[]) => {
    const dimensions = quotes.map((quote, i) => `### 第${i + 1}项\n- 引文：${quote}`).join("\n");
    return verifyReportQuotes(parseTeardownReport(`## 分维度分析\n${dimensions}`), chapters);
  };
  expect(
    check(
      "她推开门,屋里没有人……灯芯上刻着他的名字（第1章）",
      "她推开门，屋里没有人……灯芯上刻着她的名字",
      "没有人……一盏灯",
      "",
    ),
  ).toEqual({
    checked: 2,
    verified: 1,
    skipped: 1,
    empty: 1,
    unverified: [{ dimension: "第2项", quote: "她推开门，屋里没有人……灯芯上刻着她的名字" }],
  });
  expect(describeQuoteCheck(check("灯芯上刻着她的名字"))).toBe(
    "引文已核验 0/1：「第1项」的引文没有在选中章正文里找到（模型可能记错了原句，引用前请回正文核一下）。",
  );
  expect(describeQuoteCheck(check("灯"))).toBe("");
  expect(verifyReportQuotes(undefined, chapters).checked).toBe(0);
});

test.each([
  ["", "未命名对标书"],
  [" ./*:. ", "未命名对标书"],
  [".隐藏 \t 的\n书?. ", "隐藏 的 书"],
  ["灯".repeat(100), "灯".repeat(66)],
])("the name %j becomes the file %j", (name, file) => expect(sanitizeBenchmarkName(name)).toBe(file));
