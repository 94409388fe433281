/*
 * Runs the automatic chapter repair against a scripted model and checks the text and the notes
 * that come back. Each test hands `fix` a text, optional speech limits and the replies to serve;
 * `fix` queues the replies, then builds a project context that points at the provider. The first
 * table leaves both limits at 0 and so needs no model, while the later tests send chapters through
 * the speech balance, where a reply is used, dropped or not asked for.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import {
  type ScriptedProvider,
  type ScriptedReply,
  startScriptedProvider,
} from "../../../testing/scripted-provider.ts";
import { createTestContext } from "../../../testing/test-context.ts";
import { parsePremise } from "../../project/bible/premise.ts";
import { autoFixChapterLint } from "./chapter-auto-fix.ts";
import { lintOptionsFromConfig } from "./lint-options.ts";

let provider: ScriptedProvider;
beforeEach(async () => {
  provider = await startScriptedProvider();
});
afterEach(() => provider.dispose());

async function fix(text: string, limits: { max?: number; min?: number } = {}, ...replies: ScriptedReply[]) {
  provider.answer(replies);
  const { context } = await createTestContext({
    settings: { baseUrl: provider.baseUrl },
    secrets: { "novel.apiKey.deepseek": "sk-test" },
    fetch: fetch,
  });
  // Zero switches a limit off, so a test that passes none gets the mechanical repairs alone,
  // whatever the settings hold.
  const { max = 0, min = 0 } = limits;
  return autoFixChapterLint(context, {
    chapter: { index: 7, title: "签约" },
    text,
    lintOptions: { ...lintOptionsFromConfig(context), dialogueMaxPercent: max, dialogueMinPercent: min },
    persona: { premise: parsePremise(""), characters: "", world: "", style: "" },
    signal: new AbortController().signal,
  });
}

test.each([
  ["他的的书。。", "他的书。", ["相邻重复字「的的」→「的」", "重复标点「。。」→「。」"]],
  ["的的的", "的", ["相邻重复字「的的」→「的」", "相邻重复字「的的」→「的」"]],
  ["等等......走", "等等……走", ["英文句点改为省略号「……」×1"]],
  ["等………走", "等……走", ["超长省略号归一为「……」×1"]],
  ["你现在在哪里？他对对方点了点头，的的确确。", undefined, []],
  ["成了众矢之的的他，拦下一辆亮灯的的士。打的的钱，他有。这句一语中的的话。刘备的的卢。", undefined, []],
  ["他手中的的剑。", "他手中的剑。", ["相邻重复字「的的」→「的」"]],
  ["“是是是，小的这就去。”为了了解，一把把长剑，不了了之。", undefined, []],
])("repairs %j", async (text, fixed, notes) => {
  expect(await fix(text)).toEqual({ text: fixed ?? text, notes });
});

/**
 * Counting punctuation and marks, 27 of 39 characters are speech: 5 in the second line, 22 in the
 * third. That gives the 69% expected below and makes the third line the target.
 */
const TALK = "他进了门。\n“走吧。”她说。\n“今晚谁也别想睡，把灯都点上，把门都守住。”\n雨停了。";

test("the paragraph with the most speech is rewritten, out of its fence", async () => {
  const result = await fix(TALK, { max: 30 }, "```text\n他让人点灯守门。\n```");
  expect(result.text).toBe("他进了门。\n“走吧。”她说。\n他让人点灯守门。\n雨停了。");
  expect(result).toMatchObject({ notes: ["对白占比超上限，已对目标段定向改写"] });
  const [, { content }] = provider.requests[0]?.body.messages ?? [];
  expect(content).toContain("本章对白占比约 69%，超过上限 30%。");
  expect(content).toContain("## 前文（仅供衔接参考，不要改写）\n\n他进了门。\n“走吧。”她说。\n");
});

test("what is rewritten keeps the indent of its paragraph", async () => {
  const text = TALK.replace(/^/gm, "　　");
  // One paragraph comes without indent, the other with it; both must end up with exactly one, and
  // the blank line stays empty.
  const result = await fix(text, { max: 30 }, "他让人点灯。\n\n　　门也要守住。");
  expect(result.text).toBe("　　他进了门。\n　　“走吧。”她说。\n　　他让人点灯。\n\n　　门也要守住。\n　　雨停了。");
});

test.each<[string, string, { max?: number; min?: number }, ScriptedReply[]]>([
  ["a polite refusal", TALK, { max: 30 }, ["抱歉，我无法改写这段。"]],
  ["a reply that was cut off", TALK, { max: 30 }, [{ text: "他让人点灯。", finishReason: "length" }]],
  ["a failure", TALK, { max: 30 }, [{ status: 400 }]],
  ["speech between marks that nobody counts", '他进了门。\n"走吧。"她说。', { min: 15 }, []],
  ["a share within the limits", TALK, { max: 70, min: 15 }, []],
])("%s leaves the text alone", async (_, text, limits, replies) => {
  expect(await fix(text, limits, ...replies)).toEqual({ text, notes: [] });
  // Rows without a scripted reply must be settled before any request goes out.
  expect(provider.requests.length > 0).toBe(replies.length > 0);
});
