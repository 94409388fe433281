import { expect, test } from "vitest";
import { plannerReply } from "./planner-reply.ts";

test.each([
  ["a candidate with its name", "## 候选 2：夜行方\n- 机制代价：无", "## 候选 2\n- 暂定名：夜行方\n- 机制代价：无"],
  ["a chapter with its title", "### 第一章 收信\n- 目标：进城", "## 第 1 章\n- 标题：收信\n- 目标：进城"],
  [
    "a promise that names a chapter",
    "## 核对\n### 1. 第 3 章兑现承诺\n- 承诺：破案",
    "## 核对\n### 第 3 章兑现承诺\n- 承诺：破案",
  ],
  [
    "promises in a numbered list",
    "## 核对\n**1. 核心机制**\n- 承诺：看方子\n\n2. 对手\n\n- 承诺：他来买药",
    "## 核对\n### 核心机制\n- 承诺：看方子\n\n### 对手\n\n- 承诺：他来买药",
  ],
  [
    "a table of promises",
    "## 核对\n| 编号 | 标签 | 承诺 | 状态 |\n|---|---|---|---|\n| 1 | 对手 | 他来买药 | 未兑现 |",
    "## 核对\n### 对手\n- 承诺：他来买药\n- 状态：未兑现",
  ],
  ["beats in numerals", "- 第十二章：目标：进城", "- 第 12 章：目标：进城"],
  [
    "sections among their parts",
    "### 问题\n#### 问题 1（minor）\n- 问题：慢",
    "## 问题\n### 问题 1（minor）\n- 问题：慢",
  ],
  [
    "a table of scores",
    "## 评分\n| 序号 | 项目 | 分数 | 理由 |\n|---|---|---|---|\n| 1 | 具体度 | 2 | 有账 |",
    "## 评分\n- 具体度：2——有账",
  ],
])("%s", (_, reply, plain) => expect(plannerReply(reply)).toBe(plain));
