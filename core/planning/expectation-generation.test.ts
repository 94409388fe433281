import { afterEach, beforeEach, expect, test } from "vitest";
import { loadProject } from "../../src/platform/book/project-loader.ts";
import type { ScriptedAnswer } from "../../testing/scripted-author.ts";
import { type ScriptedProvider, startScriptedProvider } from "../../testing/scripted-provider.ts";
import { createTestContext } from "../../testing/test-context.ts";
import { PLACEHOLDER_CHAPTER_SUMMARY } from "../project/outline/outline-model.ts";
import { buildExpectationCard, expectationLedgerOf, generateExpectations } from "./expectation-generation.ts";

const TABLE = `| # | 期待 | 类型 | 开于 | 承诺 | 强度 | 最迟还 | 状态 | 还于 |
|---|---|---|---|---|---|---|---|---|
| 1 | 谁动了族谱 | 悬念 | 1 | 真相 | 3 | 10 | 开 | |`;
const LEDGER = `# 期待线台账\n\n${TABLE}\n`;

let provider: ScriptedProvider;
beforeEach(async () => {
  provider = await startScriptedProvider();
});
afterEach(() => provider.dispose());

/** What a story line stands on: the task begins only when all of it is there. */
const BIBLE = {
  "书/novel.json": "{}",
  "书/world.md": "# 世界观设定\n\n## 地理\n\n旧王城\n",
  "书/characters.md": "# 人物设定\n\n## 林远\n\n守灯人\n",
  "书/synopsis.md": "# 故事主线\n\n## 主线梗概\n\n林远查族谱。\n",
};

function desk(files: Record<string, string>, ...answers: ScriptedAnswer[]) {
  return createTestContext({
    files: { ...BIBLE, ...files },
    projectRoot: "书",
    fetch,
    answers,
    secrets: { "novel.apiKey.deepseek": "sk-1234567890" },
    settings: { baseUrl: provider.baseUrl },
  });
}

test("a book without an outline of its own is planned by its premise, and a fenced table becomes the ledger", async () => {
  const files = {
    "书/outline.md": `# 书\n\n## 第一卷\n\n### 第1章 开端\n\n${PLACEHOLDER_CHAPTER_SUMMARY}\n`,
    "书/premise.md": "## 计划章数\n\n120\n",
  };
  const { context, store, notices } = await desk(files, "accept");
  provider.answer([`\`\`\`markdown\n${TABLE}\n\`\`\``]);
  expect(await generateExpectations(context)).toBe(true);
  expect(JSON.stringify(provider.requests[0]?.body)).toContain("全书计划约 120 章");
  expect(store.text("书/expectations.md")).toBe(LEDGER);
  expect(notices.map(({ text }) => text)).toEqual(["期待线台账已生成，可在检查中心看体检结果。"]);
});

test("what a model says around its table, and the bold in it, stay out of the ledger", () => {
  const reply = `好的，台账如下：\n\n${TABLE.replace("谁动了族谱", "**谁动了族谱**")}\n\n以上共 1 条，可按需调整。`;
  expect(expectationLedgerOf(reply)).toBe(LEDGER);
});

test("a ledger with entries is replaced only on the author's word", async () => {
  const { context, store, author } = await desk({ "书/expectations.md": LEDGER }, "取消");
  expect(await generateExpectations(context)).toBe(false);
  expect(author.questions[0]?.text).toContain("期待线台账已有条目");
  expect(provider.requests).toHaveLength(0);
  expect(store.text("书/expectations.md")).toBe(LEDGER);
});

test("a reply without an entry is kept aside, not written", async () => {
  const { context, store, notices } = await desk({}, "accept");
  provider.answer(["主线里没有明确的悬念。"]);
  expect(await generateExpectations(context)).toBe(false);
  expect(store.text("书/expectations.md")).toBeUndefined();
  const [kept = "", text] = Object.entries(store.snapshot()).find(([path]) => path.endsWith(".raw.md")) ?? [];
  expect(text).toContain("主线里没有明确的悬念。");
  expect(notices[0]?.text).toBe(
    `生成的期待线台账不合规（没有解析出任何期待线条目），原始输出已存为 ${kept}，台账未更新。`,
  );
});

test("the studio's card counts up to the last written chapter", async () => {
  const chapters = { "书/chapters/011-夜.md": "正文", "书/chapters/030-空.md": " " };
  const { store } = await desk({ "书/expectations.md": LEDGER, ...chapters });
  const project = await loadProject(store, "书");
  expect(await buildExpectationCard(project)).toMatchObject({ currentChapter: 11, total: 1, overdue: 1 });
  expect(await buildExpectationCard(project, 10)).toMatchObject({ currentChapter: 10, overdue: 0 });
  await store.writeFile("书/expectations.md", "# 期待线台账\n");
  expect(await buildExpectationCard(await loadProject(store, "书"))).toBeNull();
});
