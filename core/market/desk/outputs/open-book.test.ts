import { afterAll, beforeAll, expect, test } from "vitest";
import { createRankingDesk } from "../../../../testing/ranking-desk.ts";
import { PREMISE_REPLY, rankingReply } from "../../../../testing/ranking-replies.ts";
import { SHORT_TEARDOWN_REPLY } from "../../../../testing/reply-samples/market-samples.ts";
import { BIBLE_REPLY } from "../../../../testing/reply-samples/topic-replies.ts";
import type { ScriptedAnswer } from "../../../../testing/scripted-author.ts";
import {
  type RecordedRequest,
  type ScriptedProvider,
  startScriptedProvider,
} from "../../../../testing/scripted-provider.ts";
import { BatchController } from "../../../ai/batch/batch-controller.ts";
import { FULL_REVIEW_ROLE } from "../../../craft/prompts/chapter-review.ts";
import { premiseTemplate } from "../../../project/bible/premise.ts";
import { EMPTY_STORY_ENGINE } from "../../story-engine.ts";
import { parseCharacterBible } from "../../topic/character-bible.ts";
import { runEngineGeneration } from "../engine-steps.ts";
import { runPayoffCheckStep, savePayoffReport } from "./payoff.ts";
import { saveDevPack } from "./save-pack.ts";
import { runTrialChapter } from "./trial-chapter.ts";

const PROSE = "林青推开药铺的门。\n\n「这方子是假的。」她说。";
const REVIEW = (kind: string) =>
  `### 她一口咬定\n- 类型：${kind}\n- 维度：${kind === "一致性" ? "事实" : "章末悬念"}\n- 严重度：高\n- 引文：「这方子是假的。」\n- 问题：太早\n- 建议：晚一章`;
const FILES = {
  "雨夜/novel.json": '{"title":"雨夜"}',
  "雨夜/premise.md": `${PREMISE_REPLY}\n\n## 写作口径\n\n- 平台：番茄\n`,
  "雨夜/characters.md": "# 人物设定\n\n## 林青\n医女，太医院里唯一认得假方子的人。\n",
  "雨夜/world.md": "# 世界观设定\n\n## 时代背景\n太医院管着全城的方子。\n",
  "雨夜/synopsis.md": "# 故事主线\n\n## 主线梗概\n收信，验方，翻案。\n",
  "雨夜/outline.md":
    "# 雨夜\n\n## 第一卷 收信\n\n### 第1章 假方 <!-- cid:aaaaaaaa -->\n\n林青验出一张假方子。\n\n### 第2章 封铺 <!-- cid:bbbbbbbb -->\n\n铺子被封。\n",
};

let provider: ScriptedProvider;
beforeAll(async () => {
  provider = await startScriptedProvider();
});
afterAll(() => provider.dispose());

/** The author goes on wherever he is asked. */
const goOn: ScriptedAnswer = ({ kind, choices = [] }) => (kind === "diff" ? "accept" : choices[0]);

async function openBook(review = "") {
  provider.requests.length = 0;
  provider.answer((request: RecordedRequest) => {
    const system: string = request.body.messages[0].content;
    if (system.startsWith(FULL_REVIEW_ROLE.slice(0, 20))) return review;
    const reply = rankingReply(request);
    return reply === PREMISE_REPLY ? PROSE : reply;
  });
  const desk = await createRankingDesk({
    files: FILES,
    projectRoot: "雨夜",
    settings: { baseUrl: provider.baseUrl, candidateCount: 1 },
    secrets: { "novel.apiKey.deepseek": "sk-1234567890" },
    fetch,
    answers: Array(9).fill(goOn),
  });
  const batch = new BatchController(desk.context, () => Promise.reject(new Error("no batch")));
  return { ...desk, panel: desk.work.panel, trial: () => runTrialChapter(desk.work, batch) };
}

test("engines for a book are of its own genre, whatever the books are that it learns from", async () => {
  provider.requests.length = 0;
  provider.answer(rankingReply);
  const { work } = await createRankingDesk({
    files: { ...FILES, "雨夜/premise.md": premiseTemplate({ genre: "古言" }) },
    projectRoot: "雨夜",
    settings: { baseUrl: provider.baseUrl },
    secrets: { "novel.apiKey.deepseek": "sk-1234567890" },
    fetch,
    reports: [{ title: "旧物当铺", text: SHORT_TEARDOWN_REPLY }],
  });
  await runEngineGeneration(work, { reports: ["r1"], primary: "r1" });
  expect(provider.requests[0]?.body.messages[1].content).toContain("## 题材口径（古代言情：");
});

test("a pack among the materials is what the written chapters are held against", async () => {
  const { work, panel, store } = await openBook();
  await runPayoffCheckStep(work);
  expect(panel.stitch).toMatchObject({ payoffInfo: { devPack: false }, busy: false });
  expect(provider.requests).toHaveLength(0);

  panel.setStoryEngines([{ ...EMPTY_STORY_ENGINE, index: 1, title: "夜行方" }], [], "");
  panel.setSelectedEngine(1);
  panel.setCharacterBible(parseCharacterBible(BIBLE_REPLY), []);
  await saveDevPack(work);
  expect(store.text("雨夜/materials/选题开发.md")).toContain("- 主角：林青（医女）");
  expect(panel.stitch).toMatchObject({
    devPackSaved: true,
    payoffInfo: {
      devPack: true,
      volumeTitle: "第一卷 收信",
      planned: 2,
      premiseText: expect.stringContaining(PREMISE_REPLY),
    },
  });

  await store.writeFile("雨夜/chapters/001-假方.md", `<!-- cid:aaaaaaaa -->\n${PROSE}`);
  await runPayoffCheckStep(work);
  expect(panel.stitch).toMatchObject({
    payoffPrecheck: { written: 1, planned: 2 },
    payoffReview: { verdict: "partial" },
  });
  await savePayoffReport(work);
  expect(store.text("雨夜/materials/兑现核对.md")).toContain("第三章破第一案");
  expect(panel.stitch.payoffSavedPath).toBe("materials/兑现核对.md");
});

test.each([
  ["一致性", "block"],
  ["章节体检", undefined],
])("the first chapter is written and reviewed: a grave %s finding", async (kind, gateMode) => {
  const { panel, store, trial } = await openBook(REVIEW(kind));
  panel.setStitchError("先把创作要求写入编辑器并保存 premise.md，再试写第 1 章。");
  await trial();
  expect(store.text("雨夜/chapters/001-假方.md")).toContain(PROSE);
  // The second chapter is said to be refused only where it is; what was missing before is there now.
  expect(panel.stitch).toMatchObject({ error: "", trialResult: { ok: false, chapter: 1, high: 1 } });
  expect(panel.stitch.trialResult?.gateMode).toBe(gateMode);
});
