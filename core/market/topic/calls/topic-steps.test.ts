import { expect, test } from "vitest";
import { openBookAtWork, type WorkOptions } from "../../../../testing/book-at-work.ts";
import {
  ENGINES_REPLY,
  GREENLIGHT_REPLY,
  OPENING_REPLY,
  PACK_REVISION_REPLY,
  PREMISE_REDTEAM_REPLY,
  READER_REPLY,
  REVISED_PREMISE_REPLY,
} from "../../../../testing/reply-samples/topic-replies.ts";
import { sampleEngine } from "../../../../testing/sample-engine.ts";
import { parseCharacterBible } from "../character-bible.ts";
import { buildMarketIntelPack } from "../market-intel.ts";
import { parsePremiseRedTeam } from "../premise-review.ts";
import { generateStoryEngines, reviewGreenlight } from "./engine-calls.ts";
import { generateWorldStructure, reviseDevelopmentPack } from "./pack-calls.ts";
import { generatePremiseFromEngine, revisePremise, testOpening } from "./premise-calls.ts";

const { signal } = new AbortController();
const engine = sampleEngine();

/** At the topic desk, where there is no book yet. */
async function openDesk(replies: WorkOptions["replies"], settings: WorkOptions["settings"] = {}) {
  const desk = await openBookAtWork({ replies, settings });
  desk.context.projectRoot = undefined;
  const request = (at = 0) => {
    const { messages, temperature, max_tokens: maxTokens } = desk.requests[at]?.body ?? {};
    return { system: messages[0].content as string, user: messages[1].content as string, temperature, maxTokens };
  };
  return { ...desk, request };
}

const pack = buildMarketIntelPack({ insights: [], primaryTitle: "", genre: "" });
const round = {
  signal,
  pack,
  title: "未定名",
  // His reference book is of another genre than his own will be.
  genreHint: "都市异能，不要言情\n现代言情，先婚后爱",
  paradigm: "",
  sourceTitles: ["夜行方"],
};

test("three engines, each with a number of its own, asked for with more daring than the author plans", async () => {
  const reply = ENGINES_REPLY.replace(/^- ([^：\n]+)：/gm, "- **$1**：").replace("候选 2", "候选 1");
  const desk = await openDesk([reply], { temperaturePlanning: 0.3, maxOutputTokens: 4000 });
  const result = await generateStoryEngines(desk.context, round);
  if (!result.ok) expect.fail(result.error);
  expect(result.candidates.map(({ index, title }) => `${index} ${title}`)).toEqual([
    "1 夜行方",
    "2 借寿账",
    "3 守夜录",
  ]);
  expect(result.validation[1]).toMatchObject({ index: 2, warnings: expect.arrayContaining(["候选 2 缺少「题材壳」"]) });
  expect(result.warnings).toEqual(["「夜行方」里出现了参考书名「夜行方」，请确认不是照搬。"]);
  const { user, temperature, maxTokens } = desk.request();
  expect([temperature, maxTokens]).toEqual([0.85, 4000]);
  expect(user).toContain("书名：未定名\n\n## 题材口径（都市 / 异能 / 系统流：机制常为无代价设定型）\n- ");
  expect(user).toContain("\n\n## 市场情报\n（没有可用的拆书情报");
  expect(user).not.toContain("情感驱动");
});

test("whoever refuses romance gets no rules for it from his reference book", async () => {
  const desk = await openDesk([ENGINES_REPLY, ENGINES_REPLY]);
  const reference = "古代言情，宅斗重生";
  for (const genreHint of [`不要言情\n${reference}`, `不要系统\n${reference}`]) {
    await generateStoryEngines(desk.context, { ...round, genreHint });
  }
  expect([0, 1].map((at) => desk.request(at).user.match(/^## 题材口径.*/m)?.[0])).toEqual([
    undefined,
    "## 题材口径（古代言情：情感驱动）",
  ]);
});

test("one engine is no choice, and can still be read", async () => {
  const desk = await openDesk(["```\n## 候选 1\n- 暂定名：甲\n```"]);
  expect(await generateStoryEngines(desk.context, round)).toEqual({
    ok: false,
    error: "故事引擎解析不足 2 个候选，可能被截断或格式跑偏。可换一批重试。",
    text: "## 候选 1\n- 暂定名：甲",
  });
});

test("the doctor is told what is missing, in a book that lives on feelings, too", async () => {
  const desk = await openDesk([GREENLIGHT_REPLY]);
  const love = sampleEngine({ genre: "现代言情", escalation: [], worldRules: [] });
  const result = await reviewGreenlight(desk.context, { signal, engine: love, sourceTitles: [] });
  expect(result).toMatchObject({ ok: true, review: { verdict: "yellow" }, precheck: { verdict: "yellow" } });
  const { user } = desk.request();
  expect(user).toContain("- 世界规则：（引擎未给，按主题补）\n");
  expect(user).toMatch(/致命）\n- 对手升级（预检存疑）：对手升级不足 3 级，后段容易失去压力。$/);
});

test("a brief without its form is given all the same, with a warning first", async () => {
  const desk = await openDesk(["林青是医女。"]);
  const input = { signal, title: "夜行方", engine, sourceTitles: [], sourceTexts: [] };
  const result = await generatePremiseFromEngine(desk.context, input);
  expect(result).toMatchObject({ ok: true, matched: false, text: "林青是医女。" });
  if (result.ok) expect(result.warnings[0]).toMatch(/^生成结果未完全匹配创作要求模板/);
});

/** The provider cuts the reply off, and the connection dies while it goes on. */
const brokenOff = (text: string) => [{ text, finishReason: "length" }, { status: 400 }];

test("half a revision never takes the place of the whole", async () => {
  const redteam = parsePremiseRedTeam(PREMISE_REDTEAM_REPLY);
  const revise = async (replies: WorkOptions["replies"]) => {
    const desk = await openDesk(replies);
    return revisePremise(desk.context, { signal, premiseText: "# 创作要求", redteam, engine });
  };
  const [half = ""] = REVISED_PREMISE_REPLY.split("\n## 修改说明");
  const failure = { ok: false, error: "修订稿解析不完整：v1 原样保留，可重试或换更稳的模型。" };
  expect(await revise(brokenOff(half))).toMatchObject({ ...failure, text: half });
  expect(await revise(["好的，我来改。"])).toMatchObject(failure);
  expect(await revise(brokenOff(REVISED_PREMISE_REPLY))).toMatchObject({ ok: true, revision: { filledFields: 3 } });
});

test("a pack's revision that broke off counts as unread, a whole one keeps the people's names", async () => {
  const bible = parseCharacterBible("## 主角\n- 姓名：林青\n## 对手\n- 姓名：赵无极");
  const revise = async (replies: WorkOptions["replies"]) => {
    const desk = await openDesk(replies);
    const texts = { characterBibleText: bible.raw, worldStructureText: "", redteamText: "太闲" };
    return reviseDevelopmentPack(desk.context, { signal, engine, ...texts, mustKeep: [" "], baseline: { bible } });
  };
  const [half = ""] = PACK_REVISION_REPLY.split("\n## 修改说明");
  expect(await revise(brokenOff(half))).toMatchObject({ ok: true, revision: { parsed: false } });
  const whole = await revise([PACK_REVISION_REPLY]);
  expect(whole).toMatchObject({ ok: true, warnings: [], revision: { parsed: true } });
});

test("a plan that is paid for comes back when the reader fails", async () => {
  const desk = await openDesk([OPENING_REPLY, { status: 400 }]);
  const failed = await testOpening(desk.context, { signal, premiseText: "## 目标读者\n爱看案子的人", engine });
  expect(failed).toMatchObject({ ok: false, text: OPENING_REPLY });
  expect(desk.request(1).user).toMatch(/^你的读者画像：爱看案子的人\n\n## logline\n医女林青/);

  desk.provider.answer([OPENING_REPLY, READER_REPLY]);
  const tested = await testOpening(desk.context, { signal, premiseText: "## 目标读者\n学生", engine });
  expect(tested).toMatchObject({ ok: true, verdict: { ok: true, warnings: ["读者可能弃书：连着三章讲药理"] } });
});

test("the world is built for the people that are there", async () => {
  const desk = await openDesk(["", ""]);
  const bible = parseCharacterBible("## 主角\n- 姓名：林青\n- 身份：医女");
  const inspiration = "## 拆书借鉴\n- 倒着讲";
  const failed = await generateWorldStructure(desk.context, { signal, engine, bible, inspiration });
  expect(failed).toMatchObject({ ok: false, text: "" });
  await generateWorldStructure(desk.context, { signal, engine, bible: { ...bible, parsed: true }, inspiration });
  expect(desk.request(0).user).not.toContain("## 人物圣经");
  expect(desk.request(1).user).toContain(
    "不得新增核心人物）\n- 主角：林青（医女）\n\n## 拆书借鉴\n- 倒着讲\n- 借鉴只用来",
  );
});
