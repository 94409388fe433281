/*
 * Checks the notes under an answer and the preview line of a source. Both are tested as plain
 * functions on small objects, with no page drawn: messageNotes gets a message and gives its notes
 * in order, sourcePreview gets a source and gives one line of text.
 */
import { expect, test } from "vitest";
import type { AssistantSource } from "../../shell/router/found-places.ts";
import type { AssistantMessage } from "./conversation.ts";
import { messageNotes } from "./message-notes.ts";
import { sourcePreview } from "./source-list.ts";

/**
 * Only the group matters to the notes; the preview cases overwrite the text fields.
 */
const source = (group: AssistantSource["group"]): AssistantSource => ({
  index: 1,
  label: "",
  kind: "",
  group,
  target: { kind: "inbox" },
  line: 0,
  character: 0,
  length: 0,
  lineText: "",
  snippet: "",
  needle: "",
});

const GUESS = "这条回答没有引用本书资料，可能是推测";

// Each row overrides an empty answer and lists all expected notes in order. Four missed words show
// only three, and the remark about settings disappears as soon as one source is a chapter.
test.each<[string, Partial<AssistantMessage>, string[]]>([
  ["an answer with its grounds needs none", { text: "在渡口[1]。", sources: [source("canon")] }, []],
  ["one without may be a guess", { text: "在渡口。", sources: [source("canon")] }, [GUESS]],
  ["to say that nothing is written is no guess", { text: "本书资料里没有写到。", sources: [source("canon")] }, []],
  [
    "what was not found, above settings alone",
    { text: "[1]", termMisses: ["甲", "乙", "丙", "丁"], sources: [source("canon")] },
    ["正文没有搜到「甲」「乙」「丙」，以下只有设定资料"],
  ],
  [
    "what was not found, above chapters that have the other words",
    { text: "[1]", termMisses: ["手里"], sources: [source("canon"), source("chapter")] },
    ["正文没有搜到「手里」"],
  ],
  [
    "stopped half-way",
    { text: "在", aborted: true, costNote: "约 ¥1", sources: [source("canon")] },
    ["已停止（已生成的内容保留在上面；本轮按估算入账）"],
  ],
  ["stopped before anything was sent", { text: "（已停止）", aborted: true }, ["已停止"]],
  ["too long", { text: "在", truncated: true, sources: [source("canon")] }, ["回答到长度上限了；可以接着说。"]],
])("notes: %s", (_, facts, notes) => expect(messageNotes({ role: "assistant", text: "", ...facts })).toEqual(notes));

// A late match has its beginning cut and marked with "…", a heading loses its signs, and without a
// needle the snippet is shown instead of the line.
test.each([
  [
    "far into its line",
    "雨下了一整夜，天快亮的时候，他把玉佩交给了船夫。",
    "玉佩",
    "…快亮的时候，他把玉佩交给了船夫。",
  ],
  ["in a heading", "## 伏笔：玉佩", "玉佩", "伏笔：玉佩"],
  ["nowhere in particular", "翻墙", "", "最近 3 章提要"],
])("a source shows what it was found by: %s", (_, lineText, needle, shown) => {
  expect(sourcePreview({ ...source("chapter"), lineText, needle, snippet: "最近 3 章提要" })).toBe(shown);
});
