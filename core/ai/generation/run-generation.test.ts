import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { eventually } from "../../../testing/eventually.ts";
import {
  type ScriptedProvider,
  type ScriptedReply,
  startScriptedProvider,
} from "../../../testing/scripted-provider.ts";
import { createTestContext, type TestContext, type TestContextOptions } from "../../../testing/test-context.ts";
import type { GenerationRequest } from "./generation-types.ts";
import { generateWithoutConfirm } from "./one-shot.ts";
import { runGeneration, runGenerationAuto } from "./run-generation.ts";

const MIRROR = "书/pending-chapter-1.raw.md";

let provider: ScriptedProvider;
beforeEach(async () => {
  provider = await startScriptedProvider();
});
afterEach(async () => {
  vi.useRealTimers();
  await provider.dispose();
});

function desk({ settings, ...options }: TestContextOptions = {}) {
  return createTestContext({
    projectRoot: "书",
    fetch,
    secrets: { "novel.apiKey.deepseek": "sk-1234567890" },
    settings: { baseUrl: provider.baseUrl, ...settings },
    ...options,
  });
}

const chapter: GenerationRequest = {
  label: "第1章 雨夜",
  system: "你是作者",
  user: "写第一章",
  temperature: 0.9,
  tier: "creative",
  baseline: "旧稿",
  merge: (_, text) => text,
  pendingSlot: "chapter-1",
};

const inBand: GenerationRequest = {
  ...chapter,
  lengthControl: {
    targetWords: 3000,
    tolerancePercent: 30,
    buildCondenseRequest: (text) => ({ ...chapter, pendingSlot: undefined, label: "精简", user: `精简：${text}` }),
  },
};

const words = (count: number) => "字".repeat(count);
const cut = (text: string): ScriptedReply => ({ text, finishReason: "length" });
const broken = (text: string): ScriptedReply => ({ text, finishReason: null });
const notes = (notices: { text: string }[]) => notices.map(({ text }) => text);

test("the author sees the reply as a diff, and what it took is booked", async () => {
  const { context, author, store } = await desk({ answers: ["accept"] });
  provider.answer([{ text: " 雨夜。\n", usage: { prompt: 10, completion: 3 } }]);
  const result = await runGeneration(context, { ...chapter, costNote: "约 ¥0.01", category: "成章与续写" });
  expect(result).toMatchObject({ ok: true, text: "雨夜。", merged: "雨夜。", truncated: false, autoContinueRounds: 0 });
  expect(author.questions[0]?.diff).toMatchObject({ baseline: "旧稿", modified: "雨夜。" });
  expect(author.progress[0]).toBe("正在生成：第1章 雨夜 · 约 ¥0.01");
  expect(provider.requests[0]?.body).toMatchObject({ model: "deepseek-flash", max_tokens: 5400, temperature: 0.9 });
  expect(JSON.parse(store.text("书/.novel/usage.json") ?? "")).toMatchObject({
    labels: { 成章与续写: { promptTokens: 10, calls: 1 } },
  });
  expect(store.text(MIRROR)).toBeUndefined();
});

test("a connection that breaks behind the last word costs neither the chapter nor its booking", async () => {
  const { context, author, store } = await desk({ answers: ["accept"] });
  const events = [
    { choices: [{ delta: { content: "雨夜。" }, finish_reason: null }] },
    { choices: [{ delta: {}, finish_reason: "stop" }] },
    { choices: [], usage: { prompt_tokens: 10, completion_tokens: 3 } },
  ];
  const raw = events.map((event) => `data: ${JSON.stringify(event)}\n\n`).join("");
  provider.answer([{ text: "", raw, ending: "break" }]);
  expect(await runGeneration(context, { ...chapter, category: "成章与续写" })).toMatchObject({ ok: true });
  expect(author.questions[0]?.diff?.modified).toBe("雨夜。");
  expect(JSON.parse(store.text("书/.novel/usage.json") ?? "").labels).toMatchObject({ 成章与续写: { calls: 1 } });
});

const pendingCopies = ({ store }: TestContext) =>
  Object.fromEntries(Object.entries(store.snapshot()).filter(([path]) => path.includes("pending-")));

test.each<[string, NonNullable<GenerationRequest["save"]>, Record<string, string>]>([
  ["saved: nothing is left", async () => true, {}],
  ["not written after all: the copy stays", async () => false, { "书/pending-第1章 雨夜.raw.md": "雨夜。" }],
])("an accepted text that was %s", async (_, save, left) => {
  for (const run of [runGeneration, runGenerationAuto]) {
    const device = await desk({ answers: ["accept"] });
    const whileSaving: string[] = [];
    provider.answer(["雨夜。"]);
    const result = await run(device.context, {
      ...chapter,
      save: async (accepted) => {
        whileSaving.push(accepted.merged, ...Object.values(pendingCopies(device)));
        return save(accepted);
      },
    });
    expect(result).toMatchObject({ ok: true, saved: Object.keys(left).length === 0 });
    expect(whileSaving).toEqual(["雨夜。", "雨夜。"]);
    expect(pendingCopies(device)).toEqual(left);
  }
});

test("an accepted text that a full disk refused is not written over by the next version", async () => {
  const device = await desk({ answers: ["accept", "accept"] });
  provider.answer(["第一稿", "第二稿"]);
  const save = async ({ text }: { text: string }) => {
    if (text === "第一稿") throw new Error("磁盘已满");
    return true;
  };
  await expect(runGeneration(device.context, { ...chapter, save })).rejects.toThrow("磁盘已满");
  expect(await runGeneration(device.context, { ...chapter, save })).toMatchObject({ saved: true });
  expect(pendingCopies(device)).toEqual({ "书/pending-第1章 雨夜 2.raw.md": "第一稿" });
});

test("an accepted text that a full device can't even keep beside the book waits for room, or goes to the clipboard", async () => {
  const { context, author, store } = await desk({ answers: ["accept", "再存一次", "复制全文"] });
  store.beforeCall = ({ operation }) => {
    if (operation === "writeFile") throw new Error("存储空间已满");
  };
  vi.spyOn(console, "warn").mockImplementation(() => {});
  provider.answer(["雨夜。"]);
  const save = vi.fn(() => Promise.reject(new Error("存储空间已满")));
  await expect(runGeneration(context, { ...chapter, save })).rejects.toThrow("存储空间已满；全文已复制");
  expect(save).toHaveBeenCalledTimes(2);
  expect(author.copied).toEqual(["雨夜。"]);
});

test.each<[string, number, string[], string[]]>([
  ["stumbled over", 1, [], ["雨夜。"]],
  ["has no room for", Number.POSITIVE_INFINITY, ["雨夜。"], []],
])(
  "an accepted text that is put off is with the author, though the device %s its copy",
  async (_, failures, copied, kept) => {
    vi.spyOn(console, "warn").mockImplementation(() => {});
    const device = await desk({ answers: ["accept", "复制全文"] });
    provider.answer(["雨夜。"]);
    let left = failures;
    device.store.beforeCall = ({ operation, path }) => {
      if (operation === "writeFile" && path.includes("pending-第1章") && left-- > 0) throw new Error("I/O error");
    };
    await runGeneration(device.context, { ...chapter, save: async () => false }).catch(() => {});
    expect([device.author.copied, Object.values(pendingCopies(device))]).toEqual([copied, kept]);
  },
);

test.each<[string, Partial<GenerationRequest>, ScriptedReply[]]>([
  ["a continuation that broke off", {}, [cut("前半"), broken("后半")]],
  ["condensing that broke off", inBand, [words(3950), broken(words(400))]],
])("%s leaves no copy of a text that is saved", async (_, more, replies) => {
  const device = await desk({ answers: [...(more.lengthControl ? ["保留原样"] : []), "accept"] });
  provider.answer(replies);
  const request = { ...chapter, ...more, pendingSlot: undefined, save: async () => true };
  expect(await runGeneration(device.context, request)).toMatchObject({ saved: true });
  expect(pendingCopies(device)).toEqual({});
});

test("what an earlier try left unseen is not written over when the command runs again", async () => {
  const device = await desk({ settings: { interactiveOverLength: "ask" }, answers: ["重新生成", "accept"] });
  const save = async () => true;
  provider.answer([words(3950), broken("半句"), words(3000)]);
  expect(await runGeneration(device.context, { ...inBand, save })).toMatchObject({ ok: false });
  expect(await runGeneration(device.context, { ...inBand, save })).toMatchObject({ saved: true });
  expect(Object.values(pendingCopies(device)).toSorted()).toEqual(["半句", words(3950)].toSorted());
});

test("without a key nothing is asked of the provider", async () => {
  const { context } = await desk({ secrets: {}, answers: [undefined] });
  const result = await runGeneration(context, chapter);
  expect(result).toMatchObject({ ok: false, reason: "failed", error: { kind: "auth", message: "未配置 API Key" } });
  expect(provider.requests).toHaveLength(0);
});

test("another version is a little warmer each time and may have another prompt", async () => {
  const { context } = await desk({ answers: [...Array(4).fill("regenerate"), "reject"] });
  provider.answer(() => "一版");
  const buildRetryPrompt = vi.fn(({ attempt }) => (attempt === 2 ? { system: "改", user: "加动作戏" } : undefined));
  const result = await runGeneration(context, { ...chapter, retryTemperatureStep: 0.1, buildRetryPrompt });
  expect(result).toMatchObject({ ok: false, reason: "rejected", text: "一版" });
  const sent = provider.requests.map(({ body }) => [body.temperature.toFixed(1), body.messages[1].content]);
  expect(sent).toEqual([
    ["0.9", "写第一章"],
    ["1.0", "写第一章"],
    ["1.1", "加动作戏"],
    ["1.2", "加动作戏"],
    ["1.2", "加动作戏"],
  ]);
});

test("the warmest setting leaves no room for a warmer version", async () => {
  const { context } = await desk({ answers: ["regenerate", "accept"] });
  provider.answer(["一稿", "二稿"]);
  await runGeneration(context, { ...chapter, temperature: 1.95, retryTemperatureStep: 0.1 });
  expect(provider.requests.map(({ body }) => body.temperature)).toEqual([1.95, 2]);
});

test("who takes the wish for another version back sees the last again and pays nothing", async () => {
  const { context, author } = await desk({ answers: ["regenerate", "accept"] });
  provider.answer(["第一稿"]);
  const buildRetryPrompt = () => "cancelled" as const;
  expect(await runGeneration(context, { ...chapter, buildRetryPrompt })).toMatchObject({ ok: true, text: "第一稿" });
  expect(author.questions.map(({ diff }) => diff?.modified)).toEqual(["第一稿", "第一稿"]);
  expect(provider.requests).toHaveLength(1);
});

test("when nothing comes of another version, the last one is there to take", async () => {
  const { context, author, notices } = await desk({ answers: ["regenerate", "regenerate", "accept"] });
  provider.answer(["第一稿", { status: 402 }, "第二稿"]);
  expect(await runGeneration(context, chapter)).toMatchObject({ ok: true, text: "第二稿" });
  expect(author.questions.map(({ diff }) => diff?.modified)).toEqual(["第一稿", "第一稿", "第二稿"]);
  expect(notes(notices)).toEqual(["生成失败：账户余额不足（402），请充值后重试"]);
});

test("a reply that stays cut off is continued as often as allowed", async () => {
  const { context, author } = await desk({ answers: ["accept"] });
  provider.answer([cut("甲"), cut("乙"), cut("丙"), cut("丁")]);
  const result = await runGeneration(context, chapter);
  expect(result).toMatchObject({
    text: "甲乙丙丁",
    truncated: true,
    autoContinueRounds: 3,
    autoContinueExhausted: true,
  });
  expect(author.questions).toHaveLength(1);
});

test.each([
  [
    "in the middle of a sentence",
    "他换了三把刀，",
    "好的，接着上文继续：\n\n最后一把断了。",
    "他换了三把刀，最后一把断了。",
  ],
  ["behind a sentence", "他走了。", "（接上文）\n\n门开着。", "他走了。\n\n门开着。"],
  ["behind a paragraph", "他走了。\n\n", "（接上文）\n\n---\n\n门开着。", "他走了。\n\n门开着。"],
  ["above an indented paragraph", "他走了。\n", "好的，接着写：\n\n　　门开着。", "他走了。\n　　门开着。"],
  ["above a fence", "- 位置：", "以下是剩余的内容：\n```markdown\n山脚\n```", "- 位置：山脚"],
  ["that somebody in the story says", "他铺开纸，", "继续写：\n\n见字如面。", "他铺开纸，继续写：\n\n见字如面。"],
])("what a model says when it goes on is no part of the text: %s", async (_, first, next, whole) => {
  const { context } = await desk({ answers: ["accept"] });
  provider.answer([cut(first), next]);
  expect(await runGeneration(context, chapter)).toMatchObject({ text: whole });
});

test("a reply whose closing part was seen is whole, whatever the provider says", async () => {
  const { context } = await desk({ answers: ["accept"] });
  provider.answer([cut("正文【完】")]);
  const transformOutput: GenerationRequest["transformOutput"] = (text, info) => {
    info.shellSeen = text.endsWith("【完】");
    return text.replace("【完】", "");
  };
  expect(await runGeneration(context, { ...chapter, transformOutput })).toMatchObject({
    text: "正文",
    truncated: false,
  });
});

test("text that had arrived before a failure is returned and kept in the book's folder", async () => {
  const { context, store } = await desk();
  provider.answer([broken("写到一半的")]);
  const result = await runGeneration(context, chapter);
  expect(result).toMatchObject({ ok: false, reason: "failed", text: "写到一半的", merged: "写到一半的" });
  expect(store.text(MIRROR)).toBe("写到一半的");
});

test("a request without a slot of its own leaves what had arrived, too, and nothing once it is done", async () => {
  const { context, store } = await desk();
  const leftovers = () => Object.entries(store.snapshot()).filter(([path]) => path.includes("pending-"));
  const request = { ...chapter, pendingSlot: undefined, label: "生成世界观" };
  provider.answer([broken("写到一半的"), "写完的"]);
  expect(await generateWithoutConfirm(context, request)).toMatchObject({ ok: false });
  expect(leftovers()).toEqual([["书/pending-生成世界观（未写完）.raw.md", "写到一半的"]]);
  expect(await generateWithoutConfirm(context, { ...request, label: "生成主线" })).toMatchObject({ ok: true });
  expect(leftovers()).toHaveLength(1);
});

test("a version that was only too long is kept when the next one fails", async () => {
  const { context, store } = await desk({ settings: { interactiveOverLength: "ask" }, answers: ["重新生成"] });
  provider.answer([words(3950), broken("半句")]);
  expect(await runGeneration(context, inBand)).toMatchObject({ ok: false, text: "半句" });
  expect(store.text("书/pending-第1章 雨夜.raw.md")).toBe(words(3950));
});

test.each<[string, ScriptedReply[]]>([
  ["an empty reply", [" \n "]],
  ["a reply of which nothing is left", ["【壳】"]],
])("%s is a failure and leaves nothing behind", async (_, script) => {
  const { context, store } = await desk();
  provider.answer(script);
  const result = await runGeneration(context, { ...chapter, transformOutput: (text) => text.replace("【壳】", "") });
  expect(result).toMatchObject({
    ok: false,
    reason: "failed",
    merged: "旧稿",
    error: { message: "模型没有返回任何内容" },
  });
  expect(store.text(MIRROR)).toBeUndefined();
});

test("cancelling from the progress card leaves the document as it was", async () => {
  const { context, author, store } = await desk();
  provider.answer([{ text: "写到一半的", finishReason: null, ending: "silence" }]);
  const outcome = runGeneration(context, chapter);
  await eventually(() => expect(author.previews[0]?.text).toBe("写到一半的"));
  author.cancel();
  expect(await outcome).toMatchObject({ ok: false, reason: "cancelled", text: "", merged: "旧稿" });
  expect(store.text(MIRROR)).toBeUndefined();
});

// Length

const OVER = "本章 3950 字超出红线 3900 字，正自动精简一轮（多一次请求）；可在设置把「交互超长处置」改回「询问」。";

test("a chapter that is too long is condensed into its band", async () => {
  const { context, notices } = await desk({ answers: ["accept"] });
  provider.answer([words(3950), words(3800)]);
  expect(await runGeneration(context, inBand)).toMatchObject({ ok: true, text: words(3800) });
  expect(notes(notices)).toEqual([OVER, "已自动精简 3950 → 3800 字，回到目标区间（目标 3000 字、红线 3900 字）。"]);
});

test.each<[string, ScriptedReply, string]>([
  ["a summary", words(400), "精简稿只有 400 字"],
  ["half a text", cut(words(3000)), "精简稿不完整"],
  ["a refusal", { status: 402 }, "账户余额不足（402），请充值后重试"],
])("%s does not take the place of a chapter that was too long", async (_, condensed, reason) => {
  const { context, author } = await desk({ answers: ["保留原样", "accept"] });
  provider.answer([words(3950), condensed]);
  expect(await runGeneration(context, inBand)).toMatchObject({ ok: true, text: words(3950) });
  expect(author.questions[0]?.text).toBe(
    `自动精简未完成（${reason}）。本次生成 3950 字，超出红线 3900 字（目标 3000 字、容差 30%）。`,
  );
});

test("a condensed text that is still too long is the author's choice", async () => {
  const { context, author } = await desk({ answers: ["采用精简稿", "accept"] });
  provider.answer([words(3950), words(3920)]);
  expect(await runGeneration(context, inBand)).toMatchObject({ text: words(3920) });
  expect(author.questions[0]).toMatchObject({
    text: "自动精简后仍 3920 字，超过红线 3900 字（原稿 3950 字、目标 3000 字、容差 30%）。",
    choices: ["采用精简稿", "重新生成", "保留原样"],
  });
});

test("the author may be asked first, and another version then is no retry", async () => {
  const { context, author } = await desk({
    settings: { interactiveOverLength: "ask" },
    answers: ["重新生成", "AI 精简", "accept"],
  });
  provider.answer([words(3950), words(4000), words(3000)]);
  const buildRetryPrompt = vi.fn();
  const result = await runGeneration(context, { ...inBand, retryTemperatureStep: 0.1, buildRetryPrompt });
  expect(result).toMatchObject({ text: words(3000) });
  expect(author.questions[0]?.text).toBe("本次生成 3950 字，超出红线 3900 字（目标 3000 字、容差 30%）。");
  expect(provider.requests.map(({ body }) => body.temperature)).toEqual([0.9, 0.9, 0.9]);
  expect(buildRetryPrompt).not.toHaveBeenCalled();
});

test("a chapter that is too short is filled in when the author wants that, else he is told", async () => {
  const fill = await desk({ settings: { interactiveShortLength: "autoContinue" }, answers: ["accept"] });
  const last = "墨还没干。";
  provider.answer([`${words(1494)}。${last}`, `${last}\n\n　　${words(700)}`, words(900)]);
  const filled = await runGeneration(fill.context, inBand);
  expect(filled.text).toBe(`${words(1494)}。${last}\n\n　　${words(700)}`);
  expect(notes(fill.notices)).toEqual([
    "本章 1500 字低于下限 2100 字，正自动补写一轮（多一次请求）；可在设置把「交互偏短处置」改回「只提示」。",
    "已自动补写至 2200 字（目标 3000 字、下限 2100 字）。",
  ]);
  const tell = await desk({ answers: ["accept"] });
  provider.answer([words(1500)]);
  await runGeneration(tell.context, inBand);
  expect(notes(tell.notices)).toEqual([
    "本次生成 1500 字，低于目标下限 2100 字（目标 3000 字、容差 30%）；可「接着写」补足，或接受后自行续写。",
  ]);
});

test("a chapter isn't filled in any further once the model only repeats its end", async () => {
  const { context, notices } = await desk({
    settings: { interactiveShortLength: "autoContinue" },
    answers: ["accept"],
  });
  provider.answer([`${words(1494)}。墨还没干。`, "墨还没干。"]);
  expect((await runGeneration(context, inBand)).text).toBe(`${words(1494)}。墨还没干。`);
  expect(provider.requests).toHaveLength(2);
  expect(notes(notices)[1]).toBe("自动补写没有返回正文，保留原稿。");
});

test("what had arrived of a filling part before it failed is in the text, which goes on where it broke off", async () => {
  const { context, notices } = await desk({
    settings: { interactiveShortLength: "autoContinue", autoContinueOnTruncate: false },
    answers: ["accept"],
  });
  provider.answer([cut("他推开了"), broken("门，又")]);
  const request = { ...inBand, transformOutput: undefined };
  expect(await runGeneration(context, request)).toMatchObject({ text: "他推开了门，又", truncated: true });
  expect(notes(notices)[1]).toMatch(/^自动补写未完成（.+），保留原稿；可手动「接着写」补足。$/);
});

test("who stops the continuation of a text isn't made to pay for it as one that is too short", async () => {
  const { context, author } = await desk({
    settings: { interactiveShortLength: "autoContinue" },
    answers: ["accept"],
  });
  provider.answer([cut("前半"), { text: "后", finishReason: null, ending: "silence" }, "后半。"]);
  const outcome = runGeneration(context, inBand);
  await eventually(() => expect(author.previews.at(-1)?.text).toBe("后"));
  author.cancel();
  expect(await outcome).toMatchObject({ ok: true, text: "前半", truncated: true });
  expect(provider.requests).toHaveLength(2);
});

// Acceptance without a diff

test("stopping a run during a continuation never passes half a text for a whole one", async () => {
  const { context, store } = await desk();
  const stop = new AbortController();
  provider.answer([cut("前半"), { text: "后", finishReason: null, ending: "silence" }]);
  const outcome = runGenerationAuto(context, chapter, stop.signal);
  await eventually(() => expect(provider.requests).toHaveLength(2));
  stop.abort();
  expect(await outcome).toMatchObject({ ok: false, reason: "cancelled", text: "前半", truncated: true });
  expect(store.text(MIRROR)).toBeUndefined();
});

test("a continuation that fails leaves a text marked as cut off", async () => {
  const { context } = await desk();
  provider.answer([cut("前半"), { status: 400 }, { status: 400 }]);
  expect(await runGenerationAuto(context, chapter)).toMatchObject({
    ok: true,
    text: "前半",
    truncated: true,
    autoContinueExhausted: false,
  });
});

test("what had arrived of a continuation before it failed is part of the text", async () => {
  const { context } = await desk({ answers: ["accept"] });
  provider.answer([cut("前半"), broken("后半的开头")]);
  expect(await runGeneration(context, chapter)).toMatchObject({ ok: true, text: "前半后半的开头", truncated: true });
  expect(provider.requests).toHaveLength(2);
});

test.each([
  ["　　他停下。", "　　她也停下。", "　　他停下。\n　　她也停下。"],
  ["他停下。", "\n\n「走。」", "他停下。\n\n「走。」"],
  ["他停", "\n　　下。", "他停下。"],
  ["他停下。", "她也停下。", "他停下。她也停下。"],
  ["他停下。\n\n", "她也停下。", "他停下。\n\n她也停下。"],
  ["## 更新：结局", "\n他没走。", "## 更新：结局\n他没走。"],
  ["他停", "```\n下。\n```", "他停下。"],
])("a part goes on in the paragraph that was cut off, or begins its own: %j + %j", async (first, next, whole) => {
  const { context } = await desk();
  provider.answer([cut(first), next]);
  const { text } = await runGenerationAuto(context, { ...chapter, transformOutput: undefined });
  expect(text).toBe(whole.trim());
});

test("a long continuation is kept against a crash together with what came before, and then cleared away", async () => {
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  const { context, author, store } = await desk();
  const stop = new AbortController();
  provider.answer([cut("前半"), { text: "后半", finishReason: null, ending: "silence" }]);
  const outcome = runGenerationAuto(context, chapter, stop.signal);
  await eventually(() => expect(author.previews[1]?.text).toBe("后半"));
  await vi.advanceTimersByTimeAsync(5000);
  await eventually(() => expect(store.text(MIRROR)).toBe("前半后半"));
  stop.abort();
  await outcome;
  expect(store.text(MIRROR)).toBeUndefined();
});

test("what has arrived is kept at once when the author turns to another app, which may end this one", async () => {
  const page = Object.assign(new EventTarget(), { visibilityState: "hidden" });
  vi.stubGlobal("document", page);
  onTestFinished(() => void vi.unstubAllGlobals());
  const { context, author, store } = await desk();
  const stop = new AbortController();
  provider.answer([{ text: "雨夜", finishReason: null, ending: "silence" }]);
  const outcome = runGenerationAuto(context, chapter, stop.signal);
  await eventually(() => expect(author.previews[0]?.text).toBe("雨夜"));
  expect(store.text(MIRROR)).toBeUndefined();
  page.dispatchEvent(new Event("visibilitychange"));
  // Sooner than the copy that is made every five seconds.
  await vi.waitFor(() => expect(store.text(MIRROR)).toBe("雨夜"), 2000);
  stop.abort();
  await outcome;
});

test("a mirror that is still being written when the text is done does not come back", async () => {
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  const { context, author, store } = await desk();
  let release = () => {};
  store.beforeCall = ({ operation, path }) => {
    if (operation !== "writeFile" || path !== MIRROR) return;
    store.beforeCall = undefined;
    return new Promise((resolve) => {
      release = resolve;
    });
  };
  const stop = new AbortController();
  provider.answer([{ text: "雨夜", finishReason: null, ending: "silence" }]);
  const outcome = runGenerationAuto(context, chapter, stop.signal);
  await eventually(() => expect(author.previews[0]?.text).toBe("雨夜"));
  await vi.advanceTimersByTimeAsync(5000);
  stop.abort();
  setTimeout(() => release(), 50);
  await outcome;
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(store.text(MIRROR)).toBeUndefined();
});

test("a one-shot text is continued only on request", async () => {
  const { context } = await desk();
  provider.answer([cut("甲"), cut("乙"), "丙"]);
  expect(await generateWithoutConfirm(context, chapter)).toMatchObject({ ok: true, text: "甲", truncated: true });
  expect(await generateWithoutConfirm(context, { ...chapter, autoContinue: true })).toMatchObject({
    text: "乙丙",
    truncated: false,
  });
});
