import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { eventually } from "../../../testing/eventually.ts";
import type { MemoryFileStore } from "../../../testing/memory-file-store.ts";
import {
  type RecordedRequest,
  type ScriptedProvider,
  type ScriptedReply,
  startScriptedProvider,
} from "../../../testing/scripted-provider.ts";
import { createTestContext, type TestContextOptions } from "../../../testing/test-context.ts";
import { withTaskLock } from "../task-lock.ts";
import type { CandidateChoice, CandidatePanel, CandidatesOptions } from "./candidates-protocol.ts";
import { candidateTemperatures } from "./parallel-runs.ts";
import { runCandidates } from "./run-candidates.ts";

let provider: ScriptedProvider;
beforeEach(async () => {
  provider = await startScriptedProvider();
});
afterEach(() => provider.dispose());

const options: CandidatesOptions = { label: "选区改写", original: "旧", system: "你是作者", user: "改写" };

/** A panel that keeps what it is told, and whose author is the test. */
class TestPanel implements CandidatePanel {
  texts: (string | undefined)[] = [];
  outcomes: string[] = [];
  rerun: (which: number | "all") => void = () => {};
  choose: (choice: CandidateChoice) => void = () => {};

  startCandidate(index: number) {
    this.texts[index] = "";
  }
  appendDelta(index: number, text: string) {
    this.texts[index] += text;
  }
  finishCandidate(index: number, text: string, truncated: boolean) {
    this.outcomes.push(`${index}: ${text}${truncated ? "…" : ""}`);
  }
  failCandidate(index: number, message: string) {
    this.outcomes.push(`${index}! ${message}`);
  }
  waitForChoice(rerun: TestPanel["rerun"]) {
    this.rerun = rerun;
    return new Promise<CandidateChoice>((choose) => {
      this.choose = choose;
    });
  }
  dispose() {}
}

async function start(wanted: Partial<CandidatesOptions> = {}, { settings, ...desk }: TestContextOptions = {}) {
  const { context, store } = await createTestContext({
    projectRoot: "书",
    fetch,
    secrets: { "novel.apiKey.deepseek": "sk-1234567890" },
    settings: { baseUrl: provider.baseUrl, ...settings },
    ...desk,
  });
  const panel = new TestPanel();
  const open = vi.fn(() => panel);
  return { panel, open, store, result: runCandidates(context, open, { ...options, ...wanted }) };
}

const settled = (panel: TestPanel, count: number) => eventually(() => expect(panel.outcomes).toHaveLength(count));

test("each candidate is a little warmer; adopting one stops the others and gives exactly its text", async () => {
  const quick = ({ body }: RecordedRequest): ScriptedReply =>
    body.temperature === 1.2 ? "甲。" : { text: "还在写", finishReason: null, ending: "silence" };
  provider.answer(quick);
  const { panel, open, result } = await start({ count: 9 }, { settings: { temperaturePolish: 1.2 } });
  await settled(panel, 1);
  await eventually(() => expect(provider.requests).toHaveLength(5));
  const temperatures = provider.requests.map(({ body }) => Number(body.temperature.toFixed(2)));
  expect(temperatures.sort()).toEqual([1.2, 1.35, 1.5, 1.5, 1.5]);
  expect(open).toHaveBeenCalledWith({ label: "选区改写", original: "旧", count: 5, guard: undefined });
  panel.choose({ action: "adopt", index: 0, text: "甲。", truncated: false });
  expect(await result).toEqual({ text: "甲。", truncated: false });
  await eventually(() => expect(provider.requests.filter(({ abandoned }) => abandoned)).toHaveLength(4));
  expect(panel.outcomes).toEqual(["0: 甲。"]);
});

test("an adopted text has a pending copy until it is in its place", async () => {
  provider.answer(["甲。"]);
  let during: string[] = [];
  const { panel, store, result } = await start({
    count: 1,
    save: async ({ text }) => {
      during = Object.keys(store.snapshot()).filter((path) => store.text(path) === text);
      return false;
    },
  });
  await settled(panel, 1);
  panel.choose({ action: "adopt", index: 0, text: "甲。", truncated: false });
  await result;
  expect(during).toEqual(["书/pending-选区改写.raw.md"]);
  expect(Object.keys(store.snapshot())).toContain("书/pending-选区改写.raw.md");
});

test("variants have messages of their own; one that fails leaves the others alone", async () => {
  provider.answer(({ body }) => (body.messages[1].content === "二" ? { status: 401 } : body.messages[0].content));
  const { panel, result } = await start({ variants: [{ system: "甲" }, { user: "二" }, {}] });
  await settled(panel, 3);
  expect(panel.outcomes.toSorted()).toEqual(["0: 甲", expect.stringMatching(/^1! .*API Key/), "2: 你是作者"]);
  panel.choose({ action: "cancel" });
  expect(await result).toBeUndefined();
});

test("what a superseded run still sends is not shown", async () => {
  provider.answer((_, index) =>
    index === 0 ? { text: "旧的旧的旧的旧的", cuts: [200, 300, 400], pauseMs: 50 } : "新的",
  );
  const { panel, result } = await start({ count: 1 });
  await eventually(() => expect(provider.requests).toHaveLength(1));
  panel.rerun(0);
  await settled(panel, 1);
  await eventually(() => expect(provider.requests[0]?.abandoned).toBe(true));
  expect(panel.texts).toEqual(["新的"]);
  expect(panel.outcomes).toEqual(["0: 新的"]);
  panel.choose({ action: "cancel" });
  await result;
});

test.each([
  ["goes on where it was cut off", ["前半", "后半。"], 3, "0: 前半后半。"],
  ["goes on in a paragraph of its own", ["他停下。", "\n\n她也停下。"], 3, "0: 他停下。\n\n她也停下。"],
  ["goes on without a word about it", ["他停下。", "好的，继续：\n\n她也停下。"], 3, "0: 他停下。\n\n她也停下。"],
  ["stays as it is when going on fails", ["前半", { status: 400 }], 3, "0: 前半…"],
  ["has what had arrived when going on broke off", ["前半", { text: "后半", finishReason: null }], 3, "0: 前半后半…"],
  ["stays cut off when the author wants no more rounds", ["前半"], 0, "0: 前半…"],
  ["an empty reply is a failure", [" \n"], 3, "0! 生成结果为空，请重试。"],
])("a candidate: %s", async (_, replies, autoContinueMaxRounds, outcome) => {
  provider.answer(
    replies.map((reply, i) =>
      typeof reply === "string" ? { text: reply, finishReason: i === 0 ? "length" : "stop" } : reply,
    ),
  );
  const { panel, result } = await start({ count: 1 }, { settings: { autoContinueMaxRounds } });
  await settled(panel, 1);
  expect(panel.outcomes).toEqual([outcome]);
  panel.choose({ action: "cancel" });
  await result;
});

test("a finished candidate gives way to another whole text, not to half a one", async () => {
  provider.answer(["甲。", { text: "乙的前半", finishReason: "length" }, { status: 402 }, "丙。"]);
  const { panel, store, result } = await start({ count: 1 });
  for (const count of [1, 2]) {
    await settled(panel, count);
    await eventually(() => expect(store.text("书/pending-选区改写（候选 1）.raw.md")).toBe("甲。"));
    panel.rerun(0);
  }
  await settled(panel, 3);
  expect(panel.outcomes).toEqual(["0: 甲。", "0! 这次没有写完", "0: 丙。"]);
  panel.choose({ action: "cancel" });
  await result;
});

test("candidates that nobody adopts are paid for too", async () => {
  provider.answer([{ text: "甲", usage: { prompt: 10, completion: 3 } }]);
  const { panel, store, result } = await start({ count: 1 });
  await settled(panel, 1);
  expect(JSON.parse(store.text("书/.novel/usage.json") ?? "")).toMatchObject({ labels: { 选区改写: { calls: 1 } } });
  panel.choose({ action: "cancel" });
  await result;
});

test("a finished candidate outlives the program until the author has chosen", async () => {
  const kept = (files: Record<string, string>) => Object.entries(files).filter(([path]) => path.includes("pending-"));
  provider.answer(["甲。"]);
  const { panel, store, result } = await start({ count: 1 });
  await settled(panel, 1);
  await eventually(() => expect(kept(store.snapshot())).toEqual([["书/pending-选区改写（候选 1）.raw.md", "甲。"]]));
  panel.choose({ action: "cancel" });
  await result;
  expect(kept(store.snapshot())).toEqual([]);
});

test.each<[string, NonNullable<CandidatesOptions["save"]>, string[]]>([
  ["is in its place", async () => true, []],
  ["was put aside", async () => "aside", ["（候选 2）"]],
  ["was turned down", async () => false, ["", "（候选 2）"]],
  ["couldn't be saved", () => Promise.reject(new Error("磁盘已满")), ["", "（候选 2）"]],
])("what is left of the candidates once the adopted one %s", async (_, save, kept) => {
  provider.answer(({ body }) => (body.messages[1].content === "二" ? "乙。" : "甲。"));
  const { panel, store, result } = await start({ variants: [{}, { user: "二" }], save });
  await settled(panel, 2);
  panel.choose({ action: "adopt", index: 0, text: "甲。", truncated: false });
  await result.catch(() => {});
  const copies = Object.keys(store.snapshot()).filter((path) => path.includes("pending-"));
  expect(copies.toSorted()).toEqual(kept.map((mark) => `书/pending-选区改写${mark}.raw.md`));
});

test("a passage rewritten while a batch comes to its end leaves no copies of what is in its place", async () => {
  const endTask = () => withTaskLock("批量", () => {});
  provider.answer(["甲。"]);
  const { panel, store, result } = await start({ count: 1, save: () => endTask().then(() => true) });
  await settled(panel, 1);
  await endTask();
  panel.choose({ action: "adopt", index: 0, text: "甲。", truncated: false });
  await result;
  expect(Object.keys(store.snapshot()).filter((path) => path.includes("pending-"))).toEqual([]);
});

test("what streams in outlives the program, too, and nothing of it is left once the author has chosen", async () => {
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  onTestFinished(() => void vi.useRealTimers());
  const copies = (store: MemoryFileStore) =>
    Object.entries(store.snapshot()).filter(([path]) => path.includes("pending-"));
  provider.answer([
    { text: "前半", finishReason: "length" },
    { text: "后半", finishReason: null, ending: "silence" },
  ]);
  const { panel, store, result } = await start({ count: 1 });
  await eventually(() => expect(panel.texts).toEqual(["前半后半"]));
  await vi.advanceTimersByTimeAsync(6000);
  expect(copies(store)).toEqual([["书/pending-选区改写（候选 1）（未写完）.raw.md", "前半后半"]]);
  panel.choose({ action: "cancel" });
  await result;
  expect(copies(store)).toEqual([]);
});

test("without a key no panel opens", async () => {
  const { open, result } = await start({}, { secrets: {}, answers: [undefined] });
  expect(await result).toBeUndefined();
  expect(open).not.toHaveBeenCalled();
});

test.each([
  [0.5, 0, 0.15, [0.5]],
  [0.5, 2.9, 0, [0.5, 0.65]],
  [0.5, 2, Number.NaN, [0.5, 0.65]],
])("temperatures from %d for %d candidates, step %d", (base, count, step, expected) => {
  expect(candidateTemperatures(base, count, step)).toEqual(expected);
});
