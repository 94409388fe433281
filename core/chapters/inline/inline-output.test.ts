import { expect, test } from "vitest";
import { CANON_PATCH_FILE } from "../../../src/platform/project-layout.ts";
import { openWritingDesk } from "../../../testing/writing-desk.ts";
import { CANON_PATCH_SEPARATOR } from "../../project/canon/staged-patches.ts";
import { INLINE_LEDGER_SEPARATOR } from "../ledger/ledger-reply.ts";
import { generateChapter } from "../write-chapter.ts";
import { INLINE_BEATS_SEPARATOR } from "./inline-format.ts";

const BEATS = `- 节拍：翻墙｜目标：出城\n${INLINE_BEATS_SEPARATOR.text}\n`;
const LEDGER = `${INLINE_LEDGER_SEPARATOR.text}\n【前情提要】\n林舟出城。\n【人物状态】\n## 新增：林舟\n- 位置：城外\n【知情边界】\n无\n`;
const PATCH = `${CANON_PATCH_SEPARATOR.text}\n### 新实体\n- 狗洞：城墙下的窄洞\n`;
const inline = { beatsInline: true, canonInlinePatch: true, autoContinueOnTruncate: true };
const cut = (text: string) => ({ text, finishReason: "length" });

test.each([
  ["in the order asked for", [`${BEATS}他翻过了墙。\n${LEDGER}${PATCH}`]],
  ["the patch before the bookkeeping", [`${BEATS}他翻过了墙。\n${PATCH}${LEDGER}`]],
  [
    "with beats that a continuation repeats",
    [cut(`${BEATS}他翻过`), `- 节拍：翻墙｜目标：出城\n【--节拍结束，以下为正文--】\n了墙。\n${LEDGER}${PATCH}`],
  ],
  ["in a reply that had to go on", [cut(`${BEATS}他翻过`), `了墙。\n${LEDGER}${PATCH}`]],
])("beats, bookkeeping and patch that come with the prose are all booked: %s", async (_, replies) => {
  const desk = await openWritingDesk({
    settings: inline,
    answers: ["accept", "accept"],
    replies: [...replies, "林舟逃出了城。"],
  });
  await generateChapter(desk.context, desk.batch, { chapterIndex: 3, skipInboxPrompt: true });
  expect(desk.author.questions.map(({ text }) => text)).toEqual(["第3章 翻墙", "第3章 场景节拍（随正文生成）"]);
  expect(desk.read("chapters/003-翻墙.md")).toBe("<!-- cid:cccccccc -->\n他翻过了墙。");
  expect(desk.read("outline.md")).toContain("- 节拍：翻墙 ｜ 目标：出城");
  expect(desk.read("recap.md")).toContain("林舟出城。");
  expect(desk.read("state.md")).toContain("## 林舟\n- 位置：城外");
  expect(desk.read(CANON_PATCH_FILE)).toContain("### 新实体\n- 狗洞：城墙下的窄洞");
  expect(desk.told()).toEqual(["第3章已生成（6 字）。"]);
  expect(desk.provider.requests).toHaveLength(replies.length + 1);
});

test("what the model says around the prose doesn't get into the chapter", async () => {
  const reply = "好的，以下是第三章的正文：\n\n```\n他翻过了墙，落进泥水里。\n```\n\n希望你会喜欢这一章！";
  const desk = await openWritingDesk({
    settings: { beatsRollingGenerate: false },
    answers: ["accept"],
    replies: [reply, "林舟逃出了城。"],
  });
  await generateChapter(desk.context, desk.batch, { chapterIndex: 3, skipInboxPrompt: true });
  expect(desk.read("chapters/003-翻墙.md")).toBe("<!-- cid:cccccccc -->\n他翻过了墙，落进泥水里。");
});
