import { expect, test } from "vitest";
import { parseCastOverview } from "../../project/bible/cast-overview.ts";
import { takeCardBody } from "./card-writing.ts";

const ROSTER = parseCastOverview(
  "## 人物总览\n\n- 裴素娥：验药吏（主角）\n- 韩仲：提举（重要配角）\n- 老秤：药商（配角）\n",
);

test.each([
  ["in a table", "| 人物 | 关系 |\n|---|---|\n| 韩仲 | 欠他三年 |"],
  ["without the owner", "- **韩仲**：欠他三年"],
  ["numbered", "1. 裴素娥 → 韩仲：欠他三年"],
  ["before a dash", "- 裴素娥 → 韩仲 —— 欠他三年"],
])("the relation graph knows relations %s", (_, relations) => {
  const reply = `## 裴素娥\n\n| 项目 | 内容 |\n|---|---|\n| 身份 | 验药吏 |\n\n### 与其他人的关系\n${relations}`;
  expect(takeCardBody(reply, { name: "裴素娥", blurb: "", tier: "" }, { roster: ROSTER })).toBe(
    "- 身份：验药吏\n\n### 与其他人的关系\n- 裴素娥 → 韩仲：欠他三年",
  );
});

test("a relation may change, nobody has one to himself, and the author's own table stays", () => {
  const table = "| 年份 | 去处 |\n|---|---|\n| 十二 | 药市 |";
  const reply = `## 裴素娥\n\n${table}\n\n### 与其他人的关系\n- 韩仲：敌 → 友\n- 裴素娥：自责`;
  expect(
    takeCardBody(reply, { name: "裴素娥", blurb: "", tier: "" }, { roster: ROSTER, current: `## 裴素娥\n\n${table}` }),
  ).toBe(`${table}\n\n### 与其他人的关系\n- 裴素娥 → 韩仲：敌 → 友\n- 裴素娥：自责`);
});

test("a card keeps what its new version passes over", () => {
  const card = "**身份：** 验药吏\n**弱点：** 怕火\n\n### 与其他人的关系\n- 裴素娥 → 韩仲：欠他三年";
  const reply = "## 裴素娥\n\n**弱点：** 怕水\n\n（其余内容保持不变）";
  const options = { roster: ROSTER, current: `## 裴素娥\n\n${card}`, keepsRest: () => true };
  expect(takeCardBody(reply, { name: "裴素娥", blurb: "", tier: "" }, options)).toBe(card.replace("怕火", "怕水"));
});
