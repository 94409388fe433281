/*
 * Checks the stored conversation and what may be done with it again: writing and reading the file,
 * refusing bad records, choosing the history for the model, and planning a retry or a new answer.
 * The file tests pass text from conversationText through an in-memory store and read it back with
 * readAssistantConversation. The planning tests call plain functions on message lists built by two
 * small helpers. The last two cover saving a reply as material and exporting the conversation as
 * Markdown.
 */
import { expect, test } from "vitest";
import { MemoryFileStore } from "../../../testing/memory-file-store.ts";
import { createTestContext } from "../../../testing/test-context.ts";
import type { AssistantSource } from "../../shell/router/found-places.ts";
import {
  type AssistantInvocation,
  type AssistantMessage,
  assistantHistory,
  planAssistantRegenerate,
  planAssistantRetry,
  questionBehind,
} from "./conversation.ts";
import { conversationText, parseAssistantMessage, readAssistantConversation } from "./conversation-file.ts";
import { assistantConversationMarkdown, saveAssistantMaterial } from "./saved-results.ts";

/**
 * Has to equal the path built for the root "书", because the tests write this file directly and
 * read it through the module.
 */
const FILE = "书/.novel/assistant-session.json";
const asked = (question: string): AssistantMessage => ({ role: "user", text: question });
const answered = (text: string, more: Partial<AssistantMessage> = {}): AssistantMessage => ({
  role: "assistant",
  text,
  ...more,
});
/**
 * Valid in every field, so a case below can break one of them and know what caused the refusal.
 */
const SOURCE: AssistantSource = {
  index: 1,
  label: "大纲",
  kind: "设定",
  group: "canon",
  target: { kind: "doc", docKind: "outline" },
  line: 4,
  character: 2,
  length: 2,
  lineText: "玉佩在渡口",
  snippet: "玉佩在渡口",
  needle: "玉佩",
};

test("a conversation comes back as it was; an answer under way as one that was stopped", async () => {
  const store = new MemoryFileStore();
  const whole = answered("在渡口[1]。", {
    sources: [SOURCE],
    costNote: "约 ¥0.01",
    question: "玉佩？",
    invocation: { kind: "ask", question: "玉佩？" },
    termMisses: ["谁"],
    materialSaved: true,
  });
  // Streaming with no text yet: the record gets the stopped text and the aborted flag, while
  // streaming itself is not stored.
  const begun = answered("", { streaming: true, question: "然后呢？" });
  await store.writeFile(FILE, conversationText([asked("玉佩？"), whole, asked("然后呢？"), begun]));
  expect(await readAssistantConversation(store, "书")).toEqual([
    asked("玉佩？"),
    whole,
    asked("然后呢？"),
    answered("（已停止）", { aborted: true, question: "然后呢？" }),
  ]);
});

test("the oldest messages go when the file grows too long, to the character", async () => {
  const store = new MemoryFileStore();
  // Three messages of equal length, so dropping one is enough once the limit is a character too
  // small.
  const messages = [asked("一".repeat(50)), asked("二".repeat(50)), asked("三".repeat(50))];
  // Far below the default limit, so this is the exact length with nothing dropped.
  const { length } = conversationText(messages);
  await store.writeFile(FILE, conversationText(messages, length));
  expect(await readAssistantConversation(store, "书")).toHaveLength(3);
  await store.writeFile(FILE, conversationText(messages, length - 1));
  expect(await readAssistantConversation(store, "书")).toEqual(messages.slice(1));
});

test("a file that can't be read is no empty conversation, and a damaged one is put aside", async () => {
  // Well-formed JSON with another version number, which counts as damaged just like broken text.
  const store = new MemoryFileStore({ [FILE]: '{"v":2,"messages":[]}' });
  // Makes the store fail as a device would; the same file is read again once the hook is gone.
  store.beforeCall = () => {
    throw new Error("EACCES");
  };
  await expect(readAssistantConversation(store, "书")).rejects.toThrow("EACCES");
  store.beforeCall = undefined;
  expect(await readAssistantConversation(store, "书")).toEqual([]);
  // The original has been deleted, so the first name left in the store is the copy.
  const [aside = ""] = Object.keys(store.snapshot());
  expect(aside).toMatch(/assistant-session-damaged-/);
  expect(store.text(aside)).toBe('{"v":2,"messages":[]}');
});

/**
 * The smallest answer that is accepted. Cases that expect it back show that only the bad field was
 * dropped.
 */
const stored = { role: "assistant", text: "好" };
// Each row gives a name, the stored value and the expected message, where undefined means refused.
// Nine missed words are one over the limit of eight, so the list goes and the message stays.
test.each([
  ["a flag that is none", { ...stored, aborted: "yes" }, undefined],
  ["a source without a snippet", { ...stored, sources: [{ ...SOURCE, snippet: undefined }] }, undefined],
  [
    "a place that doesn't exist",
    { ...stored, sources: [{ ...SOURCE, target: { kind: "doc", docKind: "toString" } }] },
    undefined,
  ],
  [
    "missing places count from the start",
    { ...stored, sources: [{ ...SOURCE, line: "4", needle: undefined }] },
    { ...stored, sources: [{ ...SOURCE, line: 0, needle: "" }] },
  ],
  ["too many words", { ...stored, termMisses: Array(9).fill("谁") }, stored],
  ["an invocation of an unknown kind", { ...stored, invocation: { kind: "run" }, kind: "x", streaming: true }, stored],
  ["no record", "好", undefined],
])("what was stored is checked: %s", (_, value, message) => expect(parseAssistantMessage(value)).toEqual(message));

// A question goes together with its answer: "甲" failed and "乙" was stopped before it began, so
// both pairs disappear and only the third is told.
test("only questions that got an answer are told to the model", () => {
  const messages = [
    asked("甲"),
    answered("", { error: "断网" }),
    asked("乙"),
    answered("（已停止）"),
    asked("丙"),
    answered("好"),
  ];
  expect(assistantHistory(messages).map(({ text }) => text)).toEqual(["丙", "好"]);
});

const attachment = { label: "第 2 章", text: "正文", chapter: { index: 2, id: "" } };
const after = (invocation: AssistantInvocation, more: Partial<AssistantMessage> = {}) =>
  answered("好", { invocation, ...more });
const onJade = after({ kind: "ask", question: "玉佩？" }, { attachment });
/**
 * A reply to "接着说" names no subject itself, so the search has to pass over it to the one before.
 */
const goingOn = after({ kind: "ask", question: "接着说" });
// Each row gives the earlier messages, oldest first, and what going on should refer to. The newest
// usable reply wins; a failed one is skipped, and a review yields its chapter with nothing to
// search for.
test.each<[string, AssistantMessage[], ReturnType<typeof questionBehind>]>([
  ["the question before, also the second time", [onJade, goingOn], { about: "玉佩？", attachment }],
  [
    "the chapter that three readers spoke of",
    [onJade, after({ kind: "review", index: 5, id: "aaaaaaaa", label: "第 5 章" })],
    { about: "", reviewed: { index: 5, id: "aaaaaaaa" } },
  ],
  ["where the plot was to go", [onJade, after({ kind: "branches", topic: "渡口" })], { about: "渡口" }],
  [
    "nothing that failed",
    [onJade, after({ kind: "ask", question: "城里？" }, { error: "断网" })],
    { about: "玉佩？", attachment },
  ],
])("to go on means %s", (_, earlier, behind) => {
  expect(questionBehind("接着说", earlier)).toEqual(behind);
  // Any other question speaks for itself, whatever came before it.
  expect(questionBehind("渡口？", earlier)).toBeUndefined();
});

test("what failed can be tried again as far as it is known what it was", () => {
  expect(planAssistantRetry(answered("", { question: "玉佩？" }))).toEqual({ kind: "ask", question: "玉佩？" });
  // With a kind but no invocation, the question field is only a title such as "推演剧情"; asking that
  // again would not repeat the request.
  expect(planAssistantRetry(answered("", { question: "推演剧情", kind: "branches" }))).toBeUndefined();
});

test("only the newest answer to a question can be given anew", () => {
  const messages = [asked("甲"), answered("一", { question: "甲" }), asked("乙"), answered("二", { question: "乙" })];
  // Skips the two questions; the cast tells the compiler that all four places are filled.
  const [, first, , second] = messages as [AssistantMessage, AssistantMessage, AssistantMessage, AssistantMessage];
  expect(planAssistantRegenerate(messages, first)).toBeUndefined();
  // The answer stands at index 3 and its question at 2, so the earlier messages are the first two.
  expect(planAssistantRegenerate(messages, second)).toEqual({ question: "乙", earlier: messages.slice(0, 2) });
});

test("a saved guess steers no chapter, and takes the place of another only at the author's word", async () => {
  // The scripted answers serve the second and third save. The first finds no file in its way and
  // uses none.
  const { context, store } = await createTestContext({ answers: ["取消", "覆盖重写"] });
  const path = "书/materials/剧情推演.md";
  expect(await saveAssistantMaterial(context, "书", "branches", "触发词：林青\n叛变。\n")).toBe(
    "materials/剧情推演.md",
  );
  // The line starting with "触发词：" is indented by two spaces, so it no longer stands at the start
  // of a line as a setting would.
  expect(store.text(path)).toBe("分类：剧情推演\n\n  触发词：林青\n叛变。\n");
  // The author cancels: no path comes back and the old text stays, as the next line checks.
  expect(await saveAssistantMaterial(context, "书", "branches", "新的")).toBeUndefined();
  expect(store.text(path)).toContain("叛变");
  await saveAssistantMaterial(context, "书", "branches", "新的");
  expect(store.text(path)).toBe("分类：剧情推演\n\n新的\n");
});

test("the conversation is exported with everything that was said", () => {
  const messages = [asked(" 玉佩？ "), answered(""), answered("在渡口。")];
  // Months count from 0 in Date, so 0 is January. The question is trimmed, and the empty answer
  // gets no section.
  expect(assistantConversationMarkdown(messages, new Date(2027, 0, 5, 9, 7))).toBe(
    "# 创作助手会话\n\n共 3 条消息 · 导出于 2027-01-05 09:07\n\n## 作者\n\n玉佩？\n\n## 助手\n\n在渡口。\n",
  );
});
