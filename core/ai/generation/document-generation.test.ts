/*
 * Runs the flows that turn a model's reply into a document of the book, against a store in memory,
 * a scripted provider and an author whose answers are fixed beforehand. A test sets up its device
 * with `desk`, queues the replies, runs the flow inside `withProject`, and then looks at the
 * files, the notices and the requests. Answers are used in the order in which the flow asks, so
 * their number and order are part of what is tested. The tests at the end cover the short task and
 * the continuation that asks the author.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import type { MemoryFileStore } from "../../../testing/memory-file-store.ts";
import type { ScriptedAnswer } from "../../../testing/scripted-author.ts";
import { type ScriptedProvider, startScriptedProvider } from "../../../testing/scripted-provider.ts";
import { createTestContext } from "../../../testing/test-context.ts";
import { ledgerSnapshotStatus } from "../../project/ledgers/ledger-tracking-file.ts";
import { withProject } from "../command-kit.ts";
import { continueUntilComplete } from "./ask-to-continue.ts";
import { runCheapTask } from "./cheap-task.ts";
import {
  type DocumentReview,
  type ExtractionFlowOptions,
  reviewDocument,
  runExtractionFlow,
} from "./document-generation.ts";
import type { GenerationRequest } from "./generation-types.ts";

let provider: ScriptedProvider;
// A new one for each test, so that the requests and the index of a reply start from zero.
beforeEach(async () => {
  provider = await startScriptedProvider();
});
afterEach(() => provider.dispose());

/**
 * A book whose world is already written. The two models have different names, so that a request
 * shows which of them was asked.
 */
async function desk(...answers: ScriptedAnswer[]) {
  const device = await createTestContext({
    files: { "书/novel.json": "{}", "书/world.md": "旧世界" },
    projectRoot: "书",
    fetch,
    answers,
    secrets: { "novel.apiKey.deepseek": "sk-1234567890" },
    settings: { baseUrl: provider.baseUrl, modelPlanning: "planner", modelCheap: "cheap" },
  });
  // The first file that keeps a refused or unfinished text, as path and content. The pending
  // copies end in `.raw.md` too and must be left out.
  const rawFile = () =>
    Object.entries(device.store.snapshot()).find(([path]) => path.endsWith(".raw.md") && !path.includes("pending-"));
  return { ...device, rawFile };
}

const world: ExtractionFlowOptions = {
  kind: "world",
  label: "生成世界观",
  current: "旧世界",
  buildPrompt: () => ({ system: "你是编辑", user: "写世界观" }),
  // Adds the title, which tells the two forms apart: the document has it, the file of a refused
  // reply doesn't.
  normalize: (text) => `# 世界观设定\n\n${text}`,
  confirmOverwrite: "要覆盖吗？",
  gate: {
    // One character decides: "灯火不夜" passes, "黑夜" is refused with "没有灯".
    validate: (text) => (text.includes("灯") ? [] : ["没有灯"]),
    isEmpty: () => false,
    emptyReason: "空的",
    message: (problem, path) => `${problem}：${path}`,
    rawOriginal: true,
  },
  rawName: "world",
  successMessage: "世界观已更新。",
};

test("an accepted document that passes its gate is written", async () => {
  // The first answer is to the question about overwriting, the second to the comparison.
  const { context, store, notices } = await desk("继续覆盖", "accept");
  provider.answer(["灯火不夜"]);
  await withProject(context, async (project) => {
    expect(await runExtractionFlow(context, project, world)).toBe(true);
    expect(project.world).toBe("# 世界观设定\n\n灯火不夜");
  });
  expect(store.text("书/world.md")).toBe("# 世界观设定\n\n灯火不夜");
  expect(provider.requests[0]?.body).toMatchObject({ model: "planner", temperature: 0.3 });
  expect(notices).toEqual([{ level: "info", text: "世界观已更新。" }]);
});

test("a reply that the gate refuses goes to a file of its own", async () => {
  const { context, store, notices, rawFile } = await desk("继续覆盖", "accept");
  provider.answer(["黑夜"]);
  const written = await withProject(context, (project) => runExtractionFlow(context, project, world));
  expect(written).toBe(false);
  expect(store.text("书/world.md")).toBe("旧世界");
  const [path, text] = rawFile() ?? [];
  expect(text).toBe("黑夜");
  expect(notices).toEqual([{ level: "warn", text: `没有灯：${path}` }]);
});

test("when the gate refuses another version, the author has the one before again", async () => {
  // There are two replies but one accept, and it falls on the first version: the refused one must
  // not use it up.
  const { context, store, rawFile } = await desk("继续覆盖", "regenerate", "accept");
  provider.answer(["灯火不夜", "黑夜"]);
  expect(await withProject(context, (project) => runExtractionFlow(context, project, world))).toBe(true);
  expect(store.text("书/world.md")).toBe("# 世界观设定\n\n灯火不夜");
  expect(rawFile()?.[1]).toBe("黑夜");
});

test("an accepted document survives a disk that refuses it", async () => {
  const { context, author, store } = await desk("继续覆盖");
  // The disk begins to refuse while the comparison is open, and for this one path, so the pending
  // copy can still be written. The error reaches the caller, and that copy holds the text with its
  // title.
  author.expect(() => {
    store.beforeCall = ({ operation, path }) => {
      if (operation === "writeFile" && path === "书/world.md") throw new Error("磁盘已满");
    };
    return "accept";
  });
  provider.answer(["灯火不夜"]);
  const outcome = withProject(context, (project) => runExtractionFlow(context, project, world));
  await expect(outcome).rejects.toThrow("磁盘已满");
  expect(store.text("书/pending-生成世界观.raw.md")).toBe("# 世界观设定\n\n灯火不夜");
});

test.each([
  ["accept", true, "# 世界观设定\n\n灯火不夜"],
  ["reject", false, "作者刚改的世界"],
] as const)(
  "what the author saved while the comparison was open is shown to him first: %s",
  async (answer, written, text) => {
    const { context, author, store } = await desk("继续覆盖");
    const edit = async () => {
      await store.writeFile("书/world.md", "作者刚改的世界");
      return "accept";
    };
    // The first accept was given for a comparison with "旧世界", which the edit has made out of date.
    // It must not count: a second comparison opens against the author's new text, and its answer
    // decides.
    author.expect(edit, answer);
    provider.answer(["灯火不夜"]);
    expect(await withProject(context, (project) => runExtractionFlow(context, project, world))).toBe(written);
    expect(author.questions.at(-1)?.diff?.baseline).toBe("作者刚改的世界");
    expect(store.text("书/world.md")).toBe(text);
  },
);

test("what the author added to the ledger while the comparison was open is in its snapshot too", async () => {
  const { context, author, store } = await desk();
  // The reply alone has one entry. The author's 玉佩 arrives during the first comparison, so the
  // text is made anew from the file and compared again, hence two accepts.
  author.expect(async () => {
    await store.writeFile("书/foreshadowing.md", "## 伏笔：玉佩\n- 状态：已埋设\n");
    return "accept";
  }, "accept");
  provider.answer(["## 伏笔：断剑\n- 状态：已埋设\n"]);
  const ledger: ExtractionFlowOptions = {
    kind: "foreshadowing",
    label: "提取伏笔",
    current: "",
    buildPrompt: world.buildPrompt,
    // Builds on what the file holds now. A normalize that ignored `now` would drop the author's
    // entry.
    normalize: (text, now) => `${now}${text}`,
    rawName: "foreshadowing",
    successMessage: "伏笔已提取。",
  };
  await withProject(context, async (project) => {
    expect(await runExtractionFlow(context, project, ledger)).toBe(true);
    // Two entries, 玉佩 and 断剑. A snapshot of the first version would hold one and report the ledger
    // as edited.
    expect(await ledgerSnapshotStatus(project)).toMatchObject({ snapshotEntries: 2, editedSinceSnapshot: false });
  });
});

/**
 * Its result shows what it was made from: "旧世界" becomes "旧世界！".
 */
const shout = (text: string) => `${text}！`;
const leftBy = (store: MemoryFileStore) => Object.keys(store.snapshot()).filter((path) => path.includes("pending-"));

// Options, how the text is made, the author's answers, the outcome, and what the file holds then.
// `isSeen` spares the question as long as `original` is still what the file holds; with "更旧" it is
// asked after all.
test.each<[string, Partial<DocumentReview>, (text: string) => string, string[], unknown, string]>([
  ["accepted", {}, shout, ["accept"], "accept", "旧世界！"],
  ["turned down", {}, shout, ["reject"], "reject", "旧世界"],
  ["unchanged: nothing to ask", {}, (text) => text, [], "accept", "旧世界"],
  ["chosen among candidates: nothing to ask", { original: "旧世界", isSeen: true }, shout, [], "accept", "旧世界！"],
  [
    "chosen, but the file has changed since",
    { original: "更旧", isSeen: true },
    shout,
    ["accept"],
    "accept",
    "旧世界！",
  ],
  ["refused by its gate", { gate: () => "没有灯" }, shout, ["accept"], { problem: "没有灯" }, "旧世界"],
])("a reviewed document is %s", async (_, options, make, answers, outcome, text) => {
  const { context, author, store } = await desk(...answers);
  const review = { kind: "world", label: "回流世界观", canRegenerate: false, ...options } as const;
  const reviewed = await withProject(context, (project) => reviewDocument(context, project, review, make));
  expect(reviewed).toEqual(outcome);
  expect(store.text("书/world.md")).toBe(text);
  // No answer may be left over. In the last row this means that the gate has its say even after an
  // accept.
  expect(author.unused).toBe(0);
  // The pending copy goes once the document is accepted, and stays when it was rejected or
  // refused.
  expect(leftBy(store)).toHaveLength(outcome === "accept" ? 0 : 1);
});

test.each([
  ["旧世界", []],
  ["更旧", [expect.stringMatching(/^「回流世界观」：原文在这期间有新的改动/)]],
])("who compares is told when the document is no longer %s", async (original, told) => {
  const { context, notices } = await desk("reject");
  const review = { kind: "world", label: "回流世界观", original } as const;
  await withProject(context, (project) => reviewDocument(context, project, review, shout));
  expect(notices.map(({ text }) => text)).toEqual(told);
});

test("a change that can be made again for nothing isn't pressed on the author when the device refuses it", async () => {
  const { context, store, author } = await desk();
  await withProject(context, async (project) => {
    // Set after the project was opened, so that it is the review's own reading that fails.
    store.beforeCall = ({ operation, path }) => {
      if (operation === "readFile" && path === "书/world.md") throw new Error("磁盘忙");
    };
    const review = { kind: "world", label: "清除", isFree: true } as const;
    // The whole message must match: nothing about a copied text is added, unlike in the next test.
    await expect(reviewDocument(context, project, review, shout)).rejects.toThrow(/^磁盘忙$/);
  });
  expect(author.questions).toEqual([]);
});

test("a document that can't be read is neither shown as empty nor written over, and the reply isn't lost", async () => {
  const { context, store, author } = await desk("复制全文");
  await withProject(context, async (project) => {
    store.beforeCall = ({ operation, path }) => {
      if (operation === "readFile" && path === "书/world.md") throw new Error("磁盘忙");
    };
    const reviewed = reviewDocument(context, project, { kind: "world", label: "回流" }, shout);
    await expect(reviewed).rejects.toThrow("磁盘忙；全文已复制");
  });
  // The text was made from an empty document, as the old one couldn't be read: `shout("")` gives
  // "！". It is offered for copying and never written.
  expect(author.copied).toEqual(["！"]);
  expect(store.text("书/world.md")).toBe("旧世界");
});

test("an author who does not want to overwrite pays nothing", async () => {
  const { context } = await desk("取消");
  expect(await withProject(context, (project) => runExtractionFlow(context, project, world))).toBe(false);
  expect(provider.requests).toHaveLength(0);
});

test("a light task that does not fit is asked once more with all the room there is", async () => {
  const { context, store } = await desk();
  const prompt = { system: "你是编辑", user: "摘要" };
  // The first call takes two replies: "半" is cut off at 1000, so it asks again with 8192. The
  // second call starts at that limit, where asking again would gain nothing, and returns its "半"
  // as it is.
  provider.answer([
    { text: "半", finishReason: "length", usage: { prompt: 5, completion: 1 } },
    "整",
    { text: "半", finishReason: "length" },
  ]);
  expect(await runCheapTask(context, prompt, 1000, { retryOnTruncate: true, category: "成章与续写" })).toMatchObject({
    text: "整",
  });
  expect(await runCheapTask(context, prompt, 8192, { retryOnTruncate: true })).toMatchObject({ text: "半" });
  expect(provider.requests.map(({ body }) => [body.model, body.max_tokens])).toEqual([
    ["cheap", 1000],
    ["cheap", 8192],
    ["cheap", 8192],
  ]);
  expect(store.text("书/.novel/usage.json")).toContain("成章与续写");
});

const request: GenerationRequest = {
  label: "拆书",
  system: "你是编辑",
  user: "拆",
  temperature: 0.3,
  baseline: "",
  merge: (_, text) => text,
};

test.each([
  ["the author agrees", ["接着写", "接着写"], "甲乙丙", undefined, undefined],
  ["the author has enough", ["接着写", "就这样"], undefined, "甲乙", "停在"],
  ["a round fails", ["接着写", "接着写"], undefined, "甲乙", "请求被拒绝（400），请检查设置页的 baseUrl 与模型名："],
])("a long reply is continued while %s", async (_, answers, text, kept, message) => {
  const { context, notices, rawFile } = await desk(...answers);
  // "甲" is given as the start, so index 0 is already the first continuation. The second brings "丙"
  // or fails; when the author has enough, it is never sent.
  provider.answer((_request, index) => {
    if (index === 0) return { text: "乙", finishReason: "length" };
    return text ? "丙" : { status: 400 };
  });
  const result = await withProject(context, (project) =>
    continueUntilComplete(
      context,
      project,
      request,
      { text: "甲", truncated: true },
      {
        rawName: "teardown",
        abortMessage: (path) => `停在${path}`,
        failureMessage: (path, reason) => `${reason}：${path}`,
      },
    ),
  );
  expect(result).toBe(text);
  const [path, saved] = rawFile() ?? [];
  // What is kept is the joined text, "甲乙", and not just the last part. When the reply was
  // completed there is no such file, and both sides are undefined.
  expect(saved).toBe(kept);
  expect(notices.map((notice) => notice.text)).toEqual(message ? [`${message}${path}`] : []);
});
