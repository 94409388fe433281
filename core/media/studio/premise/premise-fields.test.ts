import { expect, test } from "vitest";
import {
  assemblePremise,
  editPremise,
  mergePremiseValues,
  parsePremiseForm,
  premiseCountInvalidMessage,
  premiseFieldTitle,
} from "./premise-fields.ts";

const DOC = "# 创作要求\n\n## 卖点（情感钩子）\n\n重逢\n\n\n## 备忘\n别动我\n\n## 基调\n冷\n\n## 计划章数\n150章左右\n";

test("only what changed is written, under the document's own headings", () => {
  const values = parsePremiseForm(DOC);
  expect(assemblePremise(DOC, values)).toBe(DOC);
  expect([premiseFieldTitle("hook", DOC), values.chapterCount]).toEqual(["卖点（情感钩子）", ""]);
  const changed = assemblePremise(DOC, { ...values, tone: "热血" });
  expect(
    changed
      .split("\n")
      .filter((line, at) => line !== DOC.split("\n")[at])
      .join(""),
  ).toContain("热血");
  expect(changed).toContain("## 备忘\n别动我\n");
  expect(changed).toContain("150章左右");
});

test("a line that looks like a heading stays in its field", () => {
  const text = assemblePremise(DOC, { ...parsePremiseForm(DOC), tone: "冷\n## 要点\n热\n### 小节" });
  expect(parsePremiseForm(text).tone).toBe("冷\n要点\n热\n### 小节");
});

test("what the author has just written beside the fields outlives the form and a draft", () => {
  const type = (current: string, tone: string) =>
    editPremise({ baseline: DOC, current }, { ...parsePremiseForm(current, DOC), tone });
  expect(type(type(DOC, ""), "冷")).toBe(DOC);
  const noted = DOC.replace("别动我", "别动我\n还有：少写雨");
  expect(type(noted, "热血")).toBe(noted.replace("冷", "热血"));
  const merged = mergePremiseValues(parsePremiseForm(DOC), parsePremiseForm("## 主题\n归途"));
  expect(assemblePremise(DOC, merged)).toBe(DOC.replace("## 基调", "## 主题\n\n归途\n\n## 基调"));
});

test("a count that is no number stays in sight until it is one", () => {
  const text = assemblePremise(DOC, { ...parsePremiseForm(DOC), chapterCount: "150-200" });
  expect(parsePremiseForm(text, DOC).chapterCount).toBe("150-200");
  expect(
    parsePremiseForm(assemblePremise(DOC, { ...parsePremiseForm(DOC), chapterCount: "全书约１５０章。" })).chapterCount,
  ).toBe("150");
});

test("a new premise begins with the genre's name for its hook", () => {
  const text = assemblePremise("", { ...parsePremiseForm(""), summary: "一盏灯" }, "卖点（核心悬念）");
  expect(text).toContain("## 一句话简介\n\n一盏灯\n");
  expect(text).toContain("## 卖点（核心悬念）");
  expect(parsePremiseForm(text).chapterCount).toBe("60");
});

test.each([
  ["", ""],
  ["　", ""],
  ["全书共１２０章。", ""],
  ["150-200", "请填纯数字"],
  ["120左右", "请填纯数字"],
  ["0", "请填纯数字"],
])("a planned count of %j", (count, message) => {
  expect(premiseCountInvalidMessage(count).slice(0, 5)).toBe(message);
});
