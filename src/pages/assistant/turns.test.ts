/*
 * Drives whole turns of a BookConversation against a scripted provider and an in-memory file
 * store, then compares three things: the messages in memory, the conversation file and the
 * requests that the model received. A test scripts its answers before it asks, since a question
 * sends its request at once. Failures and delays of the device come from the store's `beforeCall`
 * hook, those of the model from the script. The provider is shared by the tests, while each test
 * opens its own store and conversation.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { eventually } from "../../../testing/eventually.ts";
import type { MemoryFileStore } from "../../../testing/memory-file-store.ts";
import { type ScriptedProvider, startScriptedProvider } from "../../../testing/scripted-provider.ts";
import { createTestContext } from "../../../testing/test-context.ts";
import { bookFiles, ROOT } from "../../../testing/written-book.ts";
import { forgetBook } from "../../platform/book/project-loader.ts";
import type { AssistantMessage } from "./conversation.ts";
import { parseAssistantMessage } from "./conversation-file.ts";
import { BookConversation } from "./turns.ts";

let provider: ScriptedProvider;
beforeAll(async () => {
  provider = await startScriptedProvider();
});
beforeEach(() => {
  // Emptied before each test, so that `sent(0)` is the first request of the test at hand.
  provider.requests.length = 0;
});
afterAll(() => provider.dispose());

const FILE = ".novel/assistant-session.json";

async function openConversation(changes: Record<string, string> = {}) {
  const device = await createTestContext({
    files: bookFiles(changes),
    projectRoot: ROOT,
    settings: { baseUrl: provider.baseUrl },
    secrets: { "novel.apiKey.deepseek": "sk-0123456789" },
    fetch,
  });
  // Conversations live in module memory under their root, and the tests share one root. Without
  // this, `of` would return the conversation of the test before, tied to that test's store.
  await forgetBook(device.context.adapter, ROOT);
  const conversation = BookConversation.of(device.context, ROOT);
  const view = { changed: vi.fn(), streamed: vi.fn(), failed: vi.fn() };
  conversation.view = view;
  // Parses the file anew at each call; a file not yet written reads as an empty conversation.
  const stored = (): AssistantMessage[] =>
    JSON.parse(device.store.text(`${ROOT}/${FILE}`) ?? '{"messages":[]}').messages;
  return { ...device, conversation, view, stored, texts: () => conversation.messages.map(({ text }) => text) };
}

/** Its file answers only after the release. */
function holdConversation(store: MemoryFileStore): () => void {
  // A promise runs its executor at once, so `release` is already the real resolver when it is
  // returned. Reads and writes of the file both wait for it.
  let release = () => {};
  const held = new Promise<void>((resolve) => {
    release = resolve;
  });
  store.beforeCall = ({ path }) => (path.endsWith(FILE) ? held : undefined);
  return release;
}

const sent = (at: number): string => provider.requests[at]?.body.messages[1].content;

test("to go on, the model sees where it broke off, and the book is searched for what it was about", async () => {
  const { conversation } = await openConversation();
  // The answer has 1,480 characters before its last five, so a history that kept only the
  // beginning of long answers would lose the place where it broke off.
  provider.answer([{ text: `${"玉佩".repeat(740)}他把信交给`, finishReason: "length" }, "沈清。"]);
  await conversation.ask("玉佩在哪？");
  expect(conversation.messages.at(-1)).toMatchObject({ truncated: true });
  await conversation.ask("接着说");
  expect(sent(1)).toContain("他把信交给");
  // "接着说" names nothing to look for. The search word can only come from the question before it,
  // which `#answer` passes on as `about`.
  expect(conversation.messages.at(-1)?.sources?.map(({ needle }) => needle)).toContain("玉佩");
  expect(conversation.messages.at(-1)?.termMisses).toEqual([]);
});

test("an answer that can't be given anew stays as it was, in the file as well", async () => {
  const { conversation, view, stored, texts } = await openConversation();
  // One entry for each request in turn: the first answer, the failed renewal, the renewal that
  // works.
  provider.answer(["在渡口。", { status: 402 }, "在城里。"]);
  await conversation.ask("玉佩在哪？");
  const [, answer] = conversation.messages as [AssistantMessage, AssistantMessage];
  await conversation.regenerate(answer);
  // The same object is put back, not a copy, which is why `answer` can be handed to `regenerate`
  // again below.
  expect(conversation.messages[1]).toBe(answer);
  expect(view.failed).toHaveBeenCalledWith(expect.stringMatching(/^账户余额不足（402），请充值后重试/));
  expect(stored()[1]?.text).toBe("在渡口。");
  await conversation.regenerate(answer);
  expect(texts()).toEqual(["玉佩在哪？", "在城里。"]);
});

test("a new answer that was stopped doesn't cost the whole one that it was to replace", async () => {
  const { conversation, stored, texts } = await openConversation();
  provider.answer(["在渡口，他亲手埋的。", { text: "在", finishReason: null, ending: "silence" }]);
  await conversation.ask("玉佩在哪？");
  const renewed = conversation.regenerate(conversation.messages[1] as AssistantMessage);
  await eventually(() => expect(conversation.messages[1]?.text).toBe("在"));
  // As when the phone puts the program aside.
  await conversation.save();
  // Memory shows the partial "在" at this moment, but the file must keep the old answer: if the
  // program ended now, nothing else would hold it.
  expect(stored()[1]?.text).toBe("在渡口，他亲手埋的。");
  conversation.stop();
  await renewed;
  expect(texts()).toEqual(["玉佩在哪？", "在渡口，他亲手埋的。"]);
});

test("a question asked before the old conversation was read comes behind it", async () => {
  const old = ["甲", "一", "乙", "二"].map((text, at) => ({ role: at % 2 ? "assistant" : "user", text }));
  const { conversation, store, stored } = await openConversation({ [FILE]: JSON.stringify({ v: 1, messages: old }) });
  // Held before the question, because asking starts the read. Released only after it, the stored
  // messages arrive when the new pair is already in the list and must go in front.
  const release = holdConversation(store);
  provider.answer(["三"]);
  const answered = conversation.ask("玉佩？");
  release();
  await answered;
  expect(stored().map(({ text }) => text)).toEqual(["甲", "一", "乙", "二", "玉佩？", "三"]);
  // The request waits for the read, so the model knows the old talk although the question came
  // first.
  expect(sent(0)).toContain("作者：乙\n助手：二");
});

test("a conversation cleared before it was read stays empty", async () => {
  const old = JSON.stringify({ v: 1, messages: [{ role: "user", text: "甲" }] });
  const { conversation, store, stored } = await openConversation({ [FILE]: old });
  const release = holdConversation(store);
  const loaded = conversation.load();
  // Clearing replaces the pending load, so the read that ends later finds itself outdated and
  // drops its messages.
  conversation.clear();
  release();
  await loaded;
  // `clear` saves without being awaited, so the file has to be polled.
  await eventually(() => expect(stored()).toEqual([]));
  expect(conversation.messages).toEqual([]);
});

test("three readers go on about the chapter that they read", async () => {
  const { conversation } = await openConversation();
  provider.answer([{ text: "## 编辑视角\n- 太顺", finishReason: "length" }, "还有。"]);
  await conversation.review({ index: 2, label: "第 2 章 · 追兵" });
  await conversation.ask("接着说");
  // The second question carries no attachment; the chapter's text is loaded again from what the
  // review was about.
  expect(sent(1)).toContain("[1] 第 2 章 · 追兵（正文）\n正文二");
});

test("a review that is tried again is about the same chapter, wherever it stands by then", async () => {
  const { conversation, context, store, stored } = await openConversation();
  provider.answer([{ status: 402 }, "## 编辑视角\n- 太顺"]);
  await conversation.review({ index: 2, id: "bbbbbbbb", label: "第 2 章 · 追兵" });
  const [first, second] = ["### 第1章 开端 <!-- cid:aaaaaaaa -->", "### 第2章 追兵 <!-- cid:bbbbbbbb -->"];
  const outline = store.text(`${ROOT}/outline.md`) ?? "";
  await store.writeFile(
    `${ROOT}/outline.md`,
    outline.replace(first, "甲").replace(second, first).replace("甲", second),
  );
  // Drops what is remembered of the book, so that the changed outline counts.
  await forgetBook(context.adapter, ROOT);
  // Taken from the file, so the id must have survived saving and parsing. Were it lost, no second
  // request would be sent and the check below would fail.
  const { invocation } = parseAssistantMessage(stored()[1]) ?? {};
  if (invocation) await conversation.retry(invocation);
  // The chapter is now number 1, though it was asked for as 2: the id decides, not the index.
  expect(sent(1)).toContain("## 待评审正文：第 1 章 · 追兵\n正文二");
});

test("a conversation that couldn't be read is not written over", async () => {
  const old = [{ role: "user", text: "甲" }];
  const { conversation, store, stored } = await openConversation({ [FILE]: JSON.stringify({ v: 1, messages: old }) });
  // Reads fail as well, so `save` gives up before it writes, while the question is still answered.
  store.beforeCall = ({ path }) => {
    if (path.endsWith(FILE)) throw new Error("EACCES");
  };
  vi.spyOn(console, "warn").mockReturnValue();
  provider.answer(["一", "二"]);
  await conversation.ask("玉佩？");
  expect(stored()).toEqual(old);
  store.beforeCall = undefined;
  await conversation.ask("渡口？");
  // The failed load was forgotten, so the second turn reads again and puts the old message before
  // both turns.
  expect(stored().map(({ text }) => text)).toEqual(["甲", "玉佩？", "一", "渡口？", "二"]);
});

test("a question is kept from the moment it is asked", async () => {
  const { conversation, stored } = await openConversation();
  provider.answer([{ text: "在", finishReason: null, ending: "silence", headersAfterMs: 100 }]);
  const answered = conversation.ask("玉佩？");
  // Nothing has come of the answer yet. The file already marks it as stopped, which is how it
  // would be found if the program ended here.
  await eventually(() => expect(stored()).toMatchObject([{ text: "玉佩？" }, { text: "（已停止）", aborted: true }]));
  await eventually(() => expect(conversation.messages[1]?.text).toBe("在"));
  conversation.stop();
  await answered;
  // Unlike a renewed answer, a first one has nothing to give way to, so its part is kept.
  expect(stored()[1]).toMatchObject({ text: "在", aborted: true });
});

test("what comes for a conversation that was cleared is dropped", async () => {
  const { conversation, stored } = await openConversation();
  provider.answer([{ text: "在渡口。".repeat(20), cuts: [300], pauseMs: 50 }]);
  const answered = conversation.ask("玉佩？");
  // Waits for the first piece, so that clearing falls into the middle of the answer.
  await eventually(() => expect(conversation.messages[1]?.text).toMatch(/^在/));
  conversation.clear();
  await answered;
  expect([conversation.isBusy, conversation.messages]).toEqual([false, []]);
  await eventually(() => expect(stored()).toEqual([]));
});

test("a passage returns to the author when its question fails", async () => {
  const { conversation } = await openConversation();
  const attachment = { label: "第 1 章", text: "正文一", chapter: { index: 1, id: "aaaaaaaa" } };
  conversation.attachment = attachment;
  provider.answer([{ status: 402 }, "好。"]);
  await conversation.ask("这里呢？");
  // `ask` takes the passage off before it sends, and returns this same object when the request
  // fails.
  expect(conversation.attachment).toBe(attachment);
  await conversation.ask("这里呢？");
  expect(conversation.attachment).toBeUndefined();
  expect(sent(1)).toContain("[1] 第 1 章（正文）\n正文一");
});

test("an answer is in the file though the device stumbled over it, and a cleared one doesn't come back", async () => {
  const { conversation, store, stored, texts } = await openConversation();
  // Fails a single write: the hook removes itself before it throws, so the second attempt in
  // `save` gets through.
  const stumble = () => {
    store.beforeCall = ({ operation, path }) => {
      if (operation !== "writeFile" || !path.endsWith(FILE)) return;
      store.beforeCall = undefined;
      throw new Error("设备忙");
    };
  };
  provider.answer(() => {
    stumble();
    return "在渡口。";
  });
  await conversation.ask("玉佩在哪？");
  expect(stored().map(({ text }) => text)).toEqual(["玉佩在哪？", "在渡口。"]);
  // After the failed write the file still holds the old talk. The retry recognises that text as
  // known, and so doesn't take it for the words of another window.
  stumble();
  conversation.clear();
  await conversation.save();
  expect([stored(), texts()]).toEqual([[], []]);
});

test("what the author asks in a second window meanwhile stays, and so does this window's answer", async () => {
  const { conversation, store, stored, texts } = await openConversation();
  const path = `${ROOT}/${FILE}`;
  /** The other window knows what was in the file when it was opened. */
  const talkElsewhere = (question: string, answer: string) => {
    const said = [
      { role: "user", text: question },
      { role: "assistant", text: answer },
    ];
    return store.writeFile(path, JSON.stringify({ v: 1, messages: [...stored(), ...said] }));
  };
  provider.answer(["一", { text: "二", headersAfterMs: 100 }]);
  await conversation.ask("甲？");
  await talkElsewhere("别窗？", "别一");
  const answered = conversation.ask("乙？");
  // The second window has to write while "乙？" is under way, and must find its unfinished answer in
  // the file.
  await eventually(() => expect(stored().at(-1)?.text).toBe("（已停止）"));
  await talkElsewhere("又问？", "别二");
  await answered;
  // Merging goes by role and time. "二" has the key of the stored "（已停止）", so it replaces that text
  // but keeps its place before "又问？".
  const talk = ["甲？", "一", "别窗？", "别一", "乙？", "二", "又问？", "别二"];
  expect([stored().map(({ text }) => text), texts()]).toEqual([talk, talk]);
});

test("a deleted book's conversation neither opens in its successor nor brings its folder back", async () => {
  const { context, conversation, store } = await openConversation();
  provider.answer(["一"]);
  await conversation.ask("玉佩？");
  await store.delete(ROOT);
  await forgetBook(context.adapter, ROOT);
  // The book's memory no longer holds this conversation, so `save` returns before it writes
  // anything.
  await conversation.save();
  expect(store.snapshot()).toEqual({});
  expect(BookConversation.of(context, ROOT).messages).toEqual([]);
});
