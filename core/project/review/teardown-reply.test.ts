import { expect, test } from "vitest";
import { TEARDOWN_REPLY } from "../../../testing/reply-samples/report-samples.ts";
import { withPlainFields } from "./report-reply.ts";
import { borrowableStructures, parseTeardownReport, validateTeardownReport } from "./teardown-report.ts";

const POINTS = "- 1. 〔铺垫〕主角接下没人敢修的灯\n- 2. 〔揭示〕灯芯里有人名";
const STRUCTURE = "1. 当场验货：第1章到第3章｜想看他凭什么｜当着对手修好｜换掉灯和行规";
const read = (written: string, other: string) => withPlainFields(TEARDOWN_REPLY.replace(written, () => other));

test.each([
  ["numbered through the whole book", "- 4. 〔铺垫〕主角接下没人敢修的灯\n- 5. 〔揭示〕灯芯里有人名"],
  ["in bold", "- **1. 〔铺垫〕**主角接下没人敢修的灯\n- **2. 〔揭示〕**灯芯里有人名"],
  ["without numbers", "- 〔铺垫〕主角接下没人敢修的灯\n- 〔揭示〕灯芯里有人名"],
  ["in other brackets", "1. 【铺垫】主角接下没人敢修的灯\n2. [揭示] 灯芯里有人名"],
  ["with labels, or two tags", "- 1. 铺垫：主角接下没人敢修的灯\n- 2. 〔揭示/转折〕灯芯里有人名"],
  ["under a line of their own, one left blank", `- 情节点：\n${POINTS}\n- 3. 〔收尾〕`],
])("what happens in a chapter is read, %s", (_, points) => {
  const report = read(POINTS, points);
  expect(validateTeardownReport(report)).toEqual([]);
  expect(parseTeardownReport(report)?.chapterNotes[0]).toMatchObject({
    points: parseTeardownReport(TEARDOWN_REPLY)?.chapterNotes[0]?.points,
    tone: "压抑",
    hook: "门外有人喊他小名",
  });
});

const PARTS = "读者想看什么：想看他凭什么\n- 怎么兑现：当着对手修好\n- 换书时必须换掉：换掉灯和行规";

test.each([
  ["below a heading", `### 1. 当场验货\n- 生效位置：第1章到第3章\n- ${PARTS}`],
  [
    "below its number",
    `1. **当场验货**：第1章到第3章\n   - **${PARTS.replace("：", "**：").replaceAll("\n-", "\n   -")}`,
  ],
  ["below a bullet", `- 当场验货：第1章到第3章\n  - ${PARTS.replaceAll("\n-", "\n  -")}`],
  [
    "in a table",
    "| 名称 | 位置 | 读者想看什么 | 怎么兑现 | 换什么 |\n|---|---|---|---|---|\n| 当场验货 | 第1章到第3章 | 想看他凭什么 | 当着对手修好 | 换掉灯和行规 |",
  ],
])("a structure that is spread over several lines is one: %s", (_, structure) => {
  expect(borrowableStructures(read(STRUCTURE, structure))).toEqual(borrowableStructures(TEARDOWN_REPLY));
});

test("whoever has nothing to tidy keeps every line", () =>
  expect(withPlainFields(TEARDOWN_REPLY)).toBe(TEARDOWN_REPLY));
