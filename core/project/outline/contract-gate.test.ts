import { expect, test } from "vitest";
import { createTestContext } from "../../../testing/test-context.ts";
import { DEFAULT_SETTINGS } from "../../ai/settings/settings-model.ts";
import { confirmOutlineContract, summarizeBatchContract, summaryHashHex } from "./contract-gate.ts";

const BOOK = { root: "雨夜" };
const CHAPTER = {
  index: 3,
  id: "cccccccc",
  title: "翻墙",
  summary: "翻墙而出。\n- 节拍：城墙下 ｜ 目标：出城 ｜ 结果：翻墙而出 ｜ 约3000字",
  fidelity: "ready",
  hook: "悬念未解｜门开了",
} as const;

test("the question is asked once for each version of the summary", async () => {
  const { context, author, notices } = await createTestContext();
  const write = (summary: string) => confirmOutlineContract(context, BOOK, { ...CHAPTER, summary }, DEFAULT_SETTINGS);

  author.expect("仍然开写");
  expect(await write(CHAPTER.summary)).toBe(true);
  expect(author.questions[0]?.text).toMatch(/^第3章《翻墙》的细纲还缺 1 项：\n· 第1拍缺 冲突\n/);
  expect(await write(CHAPTER.summary)).toBe(true);
  expect(author.questions).toHaveLength(1);

  author.expect(undefined, "先改细纲", "仍然开写");
  const changed = CHAPTER.summary.replace("翻墙而出。", "翻墙而出！");
  expect([await write(changed), await write(changed), await write(changed)]).toEqual([false, false, true]);
  expect(notices.map(({ text }) => text)).toEqual([
    "已取消本次写作：细纲没有改动，也没有发出正文请求。",
    "已打开大纲。补完这一章的细纲，再点一次写本章即可。",
  ]);
});

test("a chapter that was only an aim is written without a question once it has beats", async () => {
  const { context, author, notices } = await createTestContext();
  const write = (summary: string) =>
    confirmOutlineContract(context, BOOK, { ...CHAPTER, summary, fidelity: "purpose" }, DEFAULT_SETTINGS);
  expect(await write(CHAPTER.summary)).toBe(true);
  expect([author.questions, notices]).toEqual([[], []]);
  author.expect("仍然开写");
  expect(await write("出城")).toBe(true);
  expect(author.questions[0]?.text).toContain("本章只排到「目的」档");
});

test("stored answers stay valid: the fingerprint of a summary never changes its form", () => {
  expect(summaryHashHex("")).toBe("811c9dc5");
});

test("a batch gets one notice, with at most eight chapter numbers for each finding", async () => {
  const { context, notices } = await createTestContext();
  const planned = Array.from({ length: 10 }, (_, at) => ({ ...CHAPTER, index: at + 1, fidelity: "purpose" as const }));
  summarizeBatchContract(context, [...planned, { ...CHAPTER, index: 11 }], DEFAULT_SETTINGS);
  expect(notices).toEqual([
    {
      level: "warn",
      text: "批量：10 章只排到「目的」档（第 1、2、3、4、5、6、7、8 等 10 章），还没有梗概与节拍，批量会按模型自补写完；建议先补成细纲再批；1 章细纲缺字段（第 11 章），照常开写；缺的字段模型会自行补，逐拍字数与爽点位置会丢。",
    },
  ]);
});
