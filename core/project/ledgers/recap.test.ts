/*
 * Checks how the recap ledger is read, written, cut to size and picked from for a prompt. Small
 * hand-written ledgers and model replies go through the parser, the serializer and the replacement
 * of one section, often in a chain, so that a change to one side shows up on the other. The later
 * tests work on entries alone: the budget decides which recaps are picked, and the outline and
 * timeline fill in for chapters that have none. Nothing is shared between the tests but the entry
 * builder below.
 */
import { expect, test } from "vitest";
import {
  capSummaryBytes,
  excludeCoveredRecap,
  formatRecapLines,
  parseRecap,
  parseRecapReply,
  parseRecapTitle,
  pickRecapEntries,
  type RecapEntry,
  recapEntryTokens,
  serializeRecap,
  toldChapters,
  withRecapEntry,
} from "./recap.ts";

/**
 * The title is the same for all entries built here, so tests where a title must match or differ
 * set that up in the ledger text or the outline.
 */
function recap(index: number, weight = 2, summary = "出城。"): RecapEntry {
  return { index, title: "夜探", summary, weight };
}

// At most three stars are taken from the end, so a fourth stays in the title. No star at all means
// weight 2 with an empty marker, which tells a default from a written weight.
test.each([
  ["夜探 ★★★", "夜探", 3, "★★★"],
  ["夜探★ ", "夜探", 1, "★"],
  ["夜探", "夜探", 2, ""],
  ["夜探 ★★★★", "夜探 ★", 3, "★★★"],
  ["", "", 2, ""],
])("title and weight of the heading end %j", (rest, title, weight, marker) => {
  expect(parseRecapTitle(rest)).toEqual({ title, weight, marker });
});

// The second heading lacks the space after "##" and still counts. "## 备注" has no chapter number,
// so it stays in the body of chapter 3, while the "# " line is left out. The last section of
// chapter 12 is empty and therefore doesn't displace "新提要".
test("reads entries in chapter order; of two with one number the later counts, and none without text", () => {
  const text = [
    "# 前情提要",
    "作者的话",
    "## 第12章 旧题",
    "旧提要",
    "##第3章 入城 ★",
    "",
    "林远进城。",
    "# 误入的标题",
    "## 备注",
    "属于上一条",
    "## 第12章 夜探 ★★★",
    "新提要",
    "## 第12章 空的",
    "",
  ].join("\r\n");
  expect(parseRecap(text)).toEqual([
    { index: 3, title: "入城", summary: "林远进城。\n## 备注\n属于上一条", weight: 1 },
    { index: 12, title: "夜探", summary: "新提要", weight: 3 },
  ]);
});

test("the first recap of a book makes the whole file", () => {
  const { summary, weight } = parseRecapReply("林远夜探祠堂。\n重要性：3");
  expect(serializeRecap([{ index: 12, title: "夜探", summary, weight }])).toBe(
    "# 前情提要\n\n## 第12章 夜探 ★★★\n\n林远夜探祠堂。\n",
  );
});

// Weights are rounded and then clamped to 1 to 3 when written: 2.6 becomes three stars, 0 becomes
// one. Chapter 2 comes first because the serializer sorts.
test("what is written reads back the same, with weights brought into range", () => {
  const entries = [recap(9, 2.6, "两行\n提要"), recap(2, 0)];
  expect(parseRecap(serializeRecap(entries))).toEqual([recap(2, 1), recap(9, 3, "两行\n提要")]);
});

// Two sections carry number 2, and the title decides which is replaced. Chapter 9 has no section
// with the new title, so the new one goes behind the old, and reading takes the later.
test("a recap takes the place of its chapter's own, never that of one whose chapter is gone", () => {
  const text =
    "\uFEFF# 前情提要\r\n我的话\r\n\r\n## 第2章 落水\r\n旧书的事\r\n\r\n##第2章 夜探 ★\r\n进祠堂。\r\n\r\n## 第9章 旧城\r\n九";
  const again = withRecapEntry(text, recap(2, 3, "又进祠堂。"));
  // Comparing the whole text shows that the byte order mark and the other sections are untouched,
  // and that the new block takes on the ledger's CRLF.
  expect(again).toBe(text.replace("##第2章 夜探 ★\r\n进祠堂。", "## 第2章 夜探 ★★★\r\n\r\n又进祠堂。"));
  const later = withRecapEntry(withRecapEntry(again, recap(9)), recap(1));
  expect(later).toContain("旧书的事");
  expect(later).toContain("## 第9章 旧城\r\n九\r\n\r\n## 第9章 夜探 ★★\r\n\r\n出城。");
  expect(parseRecap(later)).toEqual([recap(1), recap(2, 3, "又进祠堂。"), recap(9)]);
});

// The indented weight line is kept out of the summary, where lines are trimmed before the test,
// but its number isn't read, so the weight stays 2. With two weight lines the first one counts.
test.each([
  ["夜探。\n重要性: 3", "夜探。", 3],
  ["夜探。\n- 重要性：3", "夜探。", 3],
  ["夜探。重要性：3", "夜探。", 3],
  ["夜探。", "夜探。", 2],
  ["夜探。\n  重要性：3", "夜探。", 2],
  ["```\n夜探。\n**重要性：3**\n```", "夜探。", 3],
  ["重要性：1\n夜探。\n重要性：3", "夜探。", 1],
])("reply %j", (reply, summary, weight) => {
  expect(parseRecapReply(reply)).toEqual({ summary, weight });
});

test("a heading in the reply can't open another chapter's section in the file", () => {
  const reply = parseRecapReply("## 第1章 夜探\n林远夜探祠堂。\n重要性：3");
  const stored = serializeRecap([recap(1, 2, "真正的第一章")]);
  const written = withRecapEntry(stored, { index: 12, title: "夜探", ...reply });
  expect(parseRecap(written)).toEqual([recap(1, 2, "真正的第一章"), recap(12, 3, "林远夜探祠堂。")]);
});

// Each character takes 3 bytes. Of 3072 bytes the ellipsis needs 3, which leaves 1023 characters.
// The sentence ending at 800 lies in their second half, so the cut goes there: 800 * 3 + 3 = 2403.
// A sentence ending at 2 is too early, and all 1023 are kept.
test("a recap that is too long ends after a sentence, if one ends late enough", () => {
  const long = `${"甲".repeat(799)}。${"乙".repeat(300)}`;
  expect(capSummaryBytes(long)).toEqual({
    summary: `${"甲".repeat(799)}。…`,
    bytes: 2403,
    originalBytes: 3300,
    truncated: true,
  });
  expect(capSummaryBytes(`甲。${"乙".repeat(1100)}`).summary).toBe(`甲。${"乙".repeat(1021)}…`);
  const fitting = "甲".repeat(1024);
  expect(capSummaryBytes(fitting)).toEqual({ summary: fitting, bytes: 3072, originalBytes: 3072, truncated: false });
});

// Chapters 2 and 3 weigh 3, the rest 1. With room for six, the five newest before chapter 10 go in
// first, then chapter 3, the newer of the two heavy ones. With room for three and none guaranteed,
// both heavy ones go in and then chapter 9.
test("a prompt gets the newest recaps, then the weightiest, in chapter order", () => {
  const entries = Array.from({ length: 12 }, (_, i) => recap(i + 1, i + 1 === 2 || i + 1 === 3 ? 3 : 1));
  const perEntry = recapEntryTokens(recap(1));
  const pick = (budget: number, options = {}) =>
    pickRecapEntries(entries, 10, budget, options).map(({ index }) => index);
  expect(pick(6 * perEntry, { guaranteeRecentCount: 5 })).toEqual([3, 5, 6, 7, 8, 9]);
  expect(pick(3 * perEntry)).toEqual([2, 3, 9]);
  expect(pick(100 * perEntry, { excludeRecentCount: 2 })).toEqual([1, 2, 3, 4, 5, 6, 7]);
  expect(pick(0)).toEqual([]);
});

// The heavier entry is tried first and is too long, but the search goes on to the next.
test("a recap that doesn't fit leaves its room to a smaller one", () => {
  const entries = [recap(1), recap(2, 3, "长".repeat(500))];
  expect(pickRecapEntries(entries, 10, 100)).toEqual([entries[0]]);
  expect(excludeCoveredRecap(entries, new Set([1]))).toEqual([entries[1]]);
});

test("chapters without a recap are told by the timeline, or else as the outline has them", () => {
  const chapter = (index: number, summary: string, purpose?: string) => ({
    index,
    title: "夜探",
    summary,
    ...(purpose && { purpose }),
  });
  // Chapter 5 isn't in the written set below, so its outline text is not told. Chapter 4 is
  // written but has neither events nor a plan, so it is left out too.
  const chapters = [
    chapter(1, "进城。"),
    chapter(2, "被追。\n- 伏笔：埋玉佩"),
    chapter(3, "", "逼他出城"),
    chapter(4, ""),
    chapter(5, "还没写。"),
    chapter(6, "他要出城。"),
  ];
  const outline = { title: "", volumes: [{ title: "", chapters }] };
  const event = (chapter: number, title: string, content: string) => ({ chapter, title, content });
  const timeline = [event(6, "落锁", "城门落锁。"), event(1, "进城", "他来了。"), event(6, "翻墙", "")];
  const book = { recap: [recap(1), recap(9)], outline, timeline };
  const told = toldChapters(book, new Set([1, 2, 3, 4, 6, 9]));
  expect(told.map(({ index, summary }) => [index, summary])).toEqual([
    [1, "出城。"],
    [2, "（按大纲）被追。"],
    [3, "（按大纲）逼他出城"],
    [6, "城门落锁。 翻墙"],
    [9, "出城。"],
  ]);
  // Without the set of written chapters the outline can't vouch for anything, so 2 and 3 drop out,
  // while chapter 6 keeps its timeline events.
  expect(toldChapters(book).map(({ index }) => index)).toEqual([1, 6, 9]);
});

// Only chapter 1 is written. Recap 2 has another title than the outline's chapter 2 and is
// dropped. Recap 3 matches by title, and recap 4 has no title to compare, so both stay.
test("what a chapter told that was cut out of the outline didn't happen in the next one, which isn't written yet", () => {
  const chapters = ["夜探", "渡口", "夜探", "入山"].map((title, at) => ({ index: at + 1, title, summary: "" }));
  const outline = { title: "", volumes: [{ title: "", chapters }] };
  const book = { recap: [recap(1), recap(2), recap(3), { ...recap(4), title: "" }], outline, timeline: [] };
  expect(toldChapters(book, new Set([1])).map(({ index }) => index)).toEqual([1, 3, 4]);
});

test("a recap of several lines takes one line in the prompt", () => {
  expect(formatRecapLines([recap(1, 2, "出城。\n\n  入林。"), recap(2)])).toBe(
    "- 第1章 夜探：出城。 入林。\n- 第2章 夜探：出城。",
  );
});
