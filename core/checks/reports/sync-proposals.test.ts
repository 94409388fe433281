import { expect, test } from "vitest";
import { cpuTime } from "../../../testing/cpu-time.ts";
import { parseDriftReport, renderDriftReport } from "./drift-report.ts";
import { outlineSyncInstruction, readSyncProposals, syncProposalLabel } from "./sync-proposals.ts";

const RANGE = { recapFrom: 1, checkedThrough: 10, upcomingCount: 20, totalPending: 20 };
const drift = (...lines: string[]) => ["> 检测范围：已写至第 10 章", ...lines].join("\n");
const event = (name: string, verdict: string, chapters: string) =>
  `### ${name}\n- 判定：${verdict}\n- 依据：有\n- 建议：改\n- 涉及章节：${chapters}\n`;

test("the drift report reads back to its findings, whatever the bars and bullets", async () => {
  const text =
    "- 第20章|冲突|甲|建议：乙｜丙\n第12章 ｜ 微调 ｜ 丁 ｜ 戊\n第12章｜失效｜己｜庚\n第3章｜别的｜甲｜乙\n第4章｜冲突｜｜乙";
  const { items } = parseDriftReport(text);
  expect(items.map(({ chapterIndex, kind, suggestion }) => [chapterIndex, kind, suggestion])).toEqual([
    [12, "微调", "戊"],
    [12, "失效", "庚"],
    [20, "冲突", "乙｜丙"],
  ]);
  const report = renderDriftReport({ ...RANGE, items });
  expect(report).toContain("## 漂移清单（3 处）\n\n- 第12章｜微调｜丁｜建议：戊\n");
  expect(parseDriftReport(report)).toEqual({ checkedThrough: 10, items });
  expect(parseDriftReport("")).toEqual({ checkedThrough: 0, items: [] });
  expect(await cpuTime(() => parseDriftReport(`第1章${" ".repeat(200_000)}第`))).toBeLessThan(500);
});

test("the most urgent proposals come first, each once, and dealt-with events give none", () => {
  const proposals = readSyncProposals(
    drift("第30章｜冲突｜甲｜乙", "第30章｜冲突｜丙｜丁", "第8章｜微调｜甲｜乙"),
    `## 待处理\n${event("戊", "无理由矛盾", "第5章")}${event("己", "疑似缺失", "无")}${event("庚", "合理偏移", "第1章")}`,
  );
  expect(proposals.map(({ title, severity }) => `${title} ${severity}`)).toEqual([
    "第30章 high",
    "己 high",
    "戊 medium",
    "第8章 info",
  ]);
  expect(proposals.map(syncProposalLabel)).toEqual([
    "第30章·冲突：甲",
    "「己」·疑似缺失：有",
    "「戊」·无理由矛盾：有",
    "第8章·微调：甲",
  ]);
});

test("a revision is asked for as much as one request holds", () => {
  const few = outlineSyncInstruction(
    readSyncProposals(drift("第7章｜冲突｜甲｜乙"), `## 待处理\n${event("丙", "疑似缺失", "第3章、第7~8章")}`),
  );
  expect(few.text.split("\n\n").at(-1)).toBe(
    [
      "1. 事件「丙」（体检·疑似缺失，涉及第3、7、8章）：依据——有。建议——改（该章另有多条提案，改法冲突时以失效/冲突类为准）",
      "2. 第7章（漂移·冲突）：已写剧情——甲。梗概改法——乙（该章另有多条提案，改法冲突时以失效/冲突类为准）",
    ].join("\n"),
  );
  const many = Array.from({ length: 50 }, (_, i) => `第${i + 1}章｜冲突｜${"甲".repeat(150)}｜乙`);
  const { text, kept, dropped } = outlineSyncInstruction(readSyncProposals(drift(...many), ""));
  expect(text.length).toBeLessThanOrEqual(4000);
  expect([kept + dropped, kept > 10]).toEqual([50, true]);
  expect(text).toContain(`${kept}. 第${kept}章`);
  expect(text).toMatch(`（另有 ${dropped} 条低优先级提案未纳入本次修改要求，可稍后再次回写。）`);
  const huge = outlineSyncInstruction(readSyncProposals(drift(`第1章｜冲突｜${"甲".repeat(4000)}｜乙`), ""));
  expect([huge.kept, huge.dropped]).toEqual([0, 1]);
});
