import { expect, test } from "vitest";
import type { OutlineChapter } from "../outline/outline-model.ts";
import {
  chapterHookText,
  checkExpectations,
  type ExpectationEntry,
  expectationChapterLines,
  expectationVolumeLines,
  formatExpectationCheckSection,
  hasExpectationEntries,
  parseExpectations,
  renumberExpectations,
  volumeHookBriefs,
} from "./expectations.ts";

const HEADER =
  "| # | 期待 | 类型 | 开于 | 承诺 | 强度 | 最迟还 | 状态 | 还于 |\n|---|:---:|---|---|---|---|---|---|---|";

function entry(no: number, fields: Partial<ExpectationEntry> = {}): ExpectationEntry {
  const numbers = { no, openedAt: null, strength: 2, dueAt: null, resolvedAt: null };
  return { ...numbers, title: `期待${no}`, kind: "", promise: "", status: "开", ...fields };
}

function check(entries: ExpectationEntry[], chapter: number) {
  return checkExpectations({ entries, present: true }, chapter);
}

test("reads a table as authors and models fill it in", () => {
  const text = `# 期待线台账

| 甲 | 乙 |
${HEADER}
| | 父亲为何被定罪 | 悬念 | 第3章 | 真相 | 高 | 15 | 开 | |
| 7 | 谁动了族谱 | 悬念 | 2 | 真相 | 5 | 15-20 | 还 | 9 |
| 8 | | 悬念 |
| | 苏瑶的身世 | 身份 | 4 |
| 9 | 旧债 | 承诺 | 4 | 还清 | 0 | 第2卷第45章 | | -- |
| # | 期待 | 类型 |
散行`;
  expect(parseExpectations(text)).toEqual({
    present: true,
    entries: [
      entry(1, { title: "父亲为何被定罪", kind: "悬念", openedAt: 3, promise: "真相", dueAt: 15 }),
      entry(7, {
        title: "谁动了族谱",
        kind: "悬念",
        openedAt: 2,
        promise: "真相",
        strength: 3,
        status: "还",
        resolvedAt: 9,
      }),
      entry(3, { title: "苏瑶的身世", kind: "身份", openedAt: 4 }),
      entry(9, { title: "旧债", kind: "承诺", openedAt: 4, promise: "还清", status: "" }),
    ],
  });
});

test.each([
  ["", false, false],
  ["| 期待感 |", false, false],
  ["# 期待线台账\n\n还没有", true, false],
  [HEADER, true, false],
  [`${HEADER}\n| 1 | 真相 |`, true, true],
])("the text %j is a ledger: %j, with entries: %j", (text, present, hasEntries) => {
  expect(parseExpectations(text).present).toBe(present);
  expect(hasExpectationEntries(text)).toBe(hasEntries);
});

test("opened, due and paid where their chapters are now; every other number and blank stays", () => {
  const row = (opened: string, due: string, paid: string) =>
    ` | 3 | 第3把刀 |悬念|${opened}| 3 天内 | 3 | ${due}| 还 |${paid}|\r\n`;
  const text = (...cells: Parameters<typeof row>) => `| 3 | 3 | 3 | 3 |\r\n${HEADER}\r\n${row(...cells)}`;
  const numbers = new Map([
    [3, 43],
    [4, null],
    [5, 45],
  ]);
  expect(renumberExpectations(text(" 第3章 ", "5", " 4 "), numbers)).toBe(text(" 第43章 ", "45", " 4 "));
  expect(renumberExpectations(text("3-5", "500", ""), numbers)).toBe(text("3-5", "500", ""));
});

test("lists the three longest overdue, counts the rest, and notices that nothing was paid", () => {
  const result = check(
    [15, 10, 28, 25, 20].map((dueAt, i) => entry(i + 1, { dueAt })),
    30,
  );
  expect(result).toMatchObject({ total: 5, open: 5, resolved: 0, shelved: 0, overdue: 5 });
  expect(result.issues.map(({ severity, where, message }) => [severity, where, message])).toEqual([
    ["warn", "#2 期待2", "最迟第 10 章要还，现在已写到第 30 章（超 20 章）——读者等太久了。"],
    ["warn", "#1 期待1", "最迟第 15 章要还，现在已写到第 30 章（超 15 章）——读者等太久了。"],
    ["warn", "#5 期待5", "最迟第 20 章要还，现在已写到第 30 章（超 10 章）——读者等太久了。"],
    ["info", "另", "还有 2 条也逾期了（见台账「最迟还」列）。"],
    ["info", "第 1~30 章", "已经连续 30 章没有还任何一笔期待——一直在开新坑，读者会觉得没着落。"],
  ]);
});

test.each([
  ["nothing paid for 8 chapters", [entry(1)], 8, ["空转"]],
  ["nothing paid for 7 chapters", [entry(1)], 7, []],
  ["due this very chapter", [entry(1, { dueAt: 5 })], 5, []],
  ["nothing to check", [], 50, []],
])("%s", (_, entries, chapter, rules) => {
  expect(check(entries, chapter).issues.map(({ rule }) => rule)).toEqual(rules);
});

test("many open for one paid, and one paid at once", () => {
  const open = [1, 2, 3, 4].map((no) => entry(no));
  const paid = (openedAt: number) => entry(5, { status: "还", openedAt, resolvedAt: 11 });
  expect(check([...open, paid(9)], 12).issues.map(({ message }) => message)).toEqual([
    "开着 4 条、还了 1 条（4:1），欠的比还的多太多。",
  ]);
  expect(check([...open.slice(1), paid(9)], 12).issues).toEqual([]);
  expect(formatExpectationCheckSection(check([...open.slice(1), paid(10)], 12)).split("\n")).toEqual([
    "## 期待线体检（本地规则，0 token，只提示）",
    "- 总览：共 4 条，开着 3 条、已还 1 条、搁置 0 条。",
    "- ℹ #5：1 条期待在 2 章内就还掉了，读者还没开始等——等于白开。建议：这类小悬念更适合当章内解决；要留到后文的，把开与还拉开到 3 章以上。",
  ]);
  expect(formatExpectationCheckSection(check(open, 1))).toContain("- 未发现明显问题：欠账节奏在建议范围内。");
});

test("a chapter hears first of what is due, a volume of what is strong", () => {
  const entries = [
    entry(2, { kind: "悬念", strength: 3, dueAt: 40, promise: "真相" }),
    entry(1, { title: "谁动了族谱", kind: "悬念", strength: 1, dueAt: 20, promise: "真相" }),
    entry(3, { strength: 3 }),
    entry(4, { status: "悬" }),
    entry(5, { resolvedAt: 3 }),
  ];
  expect(expectationChapterLines(entries, { chapterIndex: 20 }).slice(2, -1)).toEqual([
    "- #1 谁动了族谱｜类型：悬念｜强度：1｜最迟第 20 章｜读者在等：真相",
    "- #2 期待2｜类型：悬念｜强度：3｜最迟第 40 章｜读者在等：真相",
    "- #3 期待3｜强度：3",
  ]);
  expect(expectationChapterLines(entries, { chapterIndex: 21, max: 1 })[2]).toBe(
    "- #1 谁动了族谱｜类型：悬念｜强度：1｜最迟第 20 章｜（已逾期，本章能还就还）｜读者在等：真相",
  );
  expect(expectationVolumeLines(entries, { currentChapter: 21 }).slice(2, -1)).toEqual([
    "- #2 期待2｜类型：悬念｜强度：3｜最迟第 40 章还｜读者在等：真相",
    "- #3 期待3｜强度：3",
    "- #1 谁动了族谱｜类型：悬念｜强度：1｜最迟第 20 章还｜（已逾期）｜读者在等：真相",
  ]);
  expect(expectationVolumeLines(Array.from({ length: 15 }, (_, i) => entry(i)))).toHaveLength(3 + 12);
  expect(expectationChapterLines(entries.slice(3))).toEqual([]);
});

test("a volume's last hook comes from its field, else from its summary", () => {
  const chapter = (fields: Partial<OutlineChapter>) => ({ index: 1, title: "", summary: "", ...fields });
  expect(chapterHookText(chapter({ hook: " 反转｜他没死 ", summary: "钩子：别的" }))).toBe("反转｜他没死");
  expect(chapterHookText(chapter({ hook: " ", summary: "进城\n- 钩子：\n  - 钩子 : 门外有人\n" }))).toBe("门外有人");
  const volumes = [
    { title: "第一卷 起", note: { free: [], brief: "入局", inspiration: "" }, chapters: [chapter({ hook: "甲" })] },
    { title: "第二卷 承", chapters: [] },
  ];
  expect(volumeHookBriefs({ outline: { title: "", volumes } })).toEqual([
    { no: 1, title: "第一卷 起", brief: "入局", lastHook: "甲" },
    { no: 2, title: "第二卷 承", brief: "", lastHook: "" },
  ]);
});
