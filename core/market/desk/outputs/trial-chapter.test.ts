import { expect, test } from "vitest";
import { createRankingDesk } from "../../../../testing/ranking-desk.ts";
import { BatchController } from "../../../ai/batch/batch-controller.ts";
import type { ReviewIssue } from "../../../project/review/review-issues.ts";
import { runTrialChapter } from "./trial-chapter.ts";
import { judgeTrial } from "./trial-verdict.ts";

const issue = (severity: string, kind: ReviewIssue["kind"]): ReviewIssue => ({
  title: "人物前后不一",
  kind,
  dimension: "人设",
  severity,
  quote: "",
  problem: "",
  advice: "",
  extra: [],
});
const reviewed = (...issues: ReviewIssue[]) => ({
  review: [{ index: 1, title: "", issues }],
  meta: { ignoredIssues: [] as string[] },
});

test.each([
  ["no review was accepted", undefined, "block", false, "体检未生成，建议手动跑一次体检再决定是否写第 2 章。"],
  [
    "nothing grave",
    reviewed(issue("低", "pacing")),
    "warn",
    true,
    "第 1 章无明显高严重度问题，可以继续写第 2 章（是否继续由你决定）。",
  ],
  [
    "what the gate heeds",
    reviewed(issue("高", "consistency")),
    "block",
    false,
    "体检有 1 条高严重度问题：先改第 1 章，再写第 2 章。已硬拦：批量生成/首次生成第 2 章及以后会被拒绝，直到体检无高严重度问题。",
  ],
  [
    "what the gate lets pass",
    reviewed(issue("高", "pacing")),
    "block",
    false,
    "体检有 1 条高严重度问题：先改第 1 章，再写第 2 章。",
  ],
  [
    "a gate that only warns",
    reviewed(issue("高", "pacing")),
    "warn",
    false,
    "体检有 1 条高严重度问题：先改第 1 章，再写第 2 章。当前为「只提示」：仍可继续写，但开篇问题会带进全书。",
  ],
] as const)("the trial's verdict: %s", (name, project, gateMode, ok, gate) => {
  const result = judgeTrial(project as Parameters<typeof judgeTrial>[0], 1, gateMode);
  expect(result).toMatchObject({ ok, gate });
  // There neither of the gate's two settings tells what becomes of the second chapter.
  expect("gateMode" in result).toBe(name !== "what the gate lets pass");
});

test("a first chapter without a story line is not written", async () => {
  const files = {
    "雨夜/novel.json": '{"title":"雨夜"}',
    "雨夜/premise.md": "# 创作要求\n\n## 一句话简介\n\n医女替父亲翻案。",
    "雨夜/characters.md": "# 人物\n\n## 林青\n\n- 身份：医女，太医院里唯一认得假方子的人。",
  };
  const { work, context } = await createRankingDesk({ files, projectRoot: "雨夜" });
  await runTrialChapter(work, new BatchController(context, () => Promise.reject(new Error("no batch"))));
  expect(work.panel.stitch.error).toBe("故事主线还是空的：先生成故事主线，再试写第 1 章。");
});
