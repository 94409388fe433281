import { expect, test } from "vitest";
import { DEVIATION_REPLY } from "../../../testing/reply-samples/review-samples.ts";
import { withPlainFields } from "../../project/review/report-reply.ts";
import { trimChapterSummaries, trimEventLedger } from "./deviation-materials.ts";
import {
  deviationIssueId,
  parseDeviationReport,
  renderDeviationReport,
  validateDeviationReport,
} from "./deviation-report.ts";

test("a report reads back as it was written, evidence in points included", () => {
  const points = "- 依据：\n  - 第3章：灯灭了\n  - 判定：没写\n### ";
  const report = parseDeviationReport(DEVIATION_REPLY.replace("- 依据：", points.replace("\n### ", "\n  ## 末\n")));
  expect(report.issues[0]?.evidence).toBe("- 第3章：灯灭了\n- 判定：没写\n## 末\n第5章写到祭典前夜，第7章已是三天后");
  expect(report.issues[0]?.verdict).toBe("疑似缺失");
  const written = renderDeviationReport(report);
  expect(parseDeviationReport(written)).toEqual(report);
  expect(renderDeviationReport(parseDeviationReport(DEVIATION_REPLY))).toBe(
    `${DEVIATION_REPLY.replace(/(\n## .*)\n/g, "$1\n\n")}\n\n`,
  );
});

test.each([
  ["nothing in it", "# 主线偏差体检", ["没有解析出任何事件条目（待处理与已确认正常均为空）"]],
  ["no pending event", "## 待处理\n（无）\n## 已确认正常\n- 甲：合理偏移", []],
  [
    "an event without evidence, another with a verdict of its own",
    "## 待处理\n### 学院祭\n- 判定：疑似缺失\n### 乙\n- 判定：跑偏\n- 依据：无",
    ["「学院祭」缺少依据", "「乙」的判定「跑偏」非法，只允许：合理偏移 / 按原作发生 / 疑似缺失 / 无理由矛盾"],
  ],
  [
    "an event without a name",
    "## 待处理\n### \n- 依据：无",
    ["「第 1 条」缺少事件名（### 小节标题）", "「第 1 条」缺少判定"],
  ],
])("a report with %s", (_, text, problems) => {
  expect(validateDeviationReport(parseDeviationReport(text))).toEqual(problems);
});

test("a dismissed event stays dismissed however the next report puts it", () => {
  const [issue] = parseDeviationReport(DEVIATION_REPLY).issues;
  if (!issue) throw new Error("There is no issue.");
  const reworded = { ...issue, evidence: "别的" };
  expect(deviationIssueId(reworded)).toBe(deviationIssueId(issue));
});

test("what has no room is the oldest, and the newest entry always goes in", () => {
  const ledger = ["说明", "", ...Array.from({ length: 300 }, (_, i) => `- 事件${i}：${"灯".repeat(200)}`)].join("\n");
  const events = trimEventLedger(ledger, 24_000);
  expect([events.kept, events.total]).toEqual([230, 300]);
  expect(events.text).toMatch(/^说明\n\n- 事件70：.*- 事件299：/s);
  expect(trimEventLedger("没有条目", 1)).toEqual({ text: "没有条目", kept: 0, total: 0 });
  expect(trimChapterSummaries(["一二三", "四五六", "七八九十"], 6)).toEqual({ text: "七八九十", kept: 1, total: 3 });
  expect(trimChapterSummaries(["一二三", "四五六"], 1)).toEqual({ text: "四五六", kept: 1, total: 2 });
});

test("events in tables come to the section that they belong to, and a conclusion needs no label", () => {
  const head = (...labels: string[]) => `| ${labels.join(" | ")} |\n|${"---|".repeat(labels.length)}`;
  const reply = [
    `## 体检结论\n整体可控。\n## 待处理\n${head("事件", "判定", "依据")}\n| 学院祭 | 疑似缺失 | 无 |`,
    `## 已确认正常\n${head("事件", "判定", "备注")}\n| 自由一日 | 按原作发生 | 未到时点 |`,
  ].join("\n");
  expect(parseDeviationReport(withPlainFields(reply))).toMatchObject({
    summary: "整体可控。",
    issues: [{ event: "学院祭", verdict: "疑似缺失", evidence: "无" }],
    normal: [{ event: "自由一日", note: "按原作发生（未到时点）" }],
  });
});
