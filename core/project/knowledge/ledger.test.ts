import { expect, test } from "vitest";
import { listKnowledgeChapters, parseKnowledgeLedger, parseKnowledgeNote, renumberKnowledge } from "./ledger.ts";

const record = (person: string, ...keywords: string[]) => ({ person, fact: keywords.join("、"), keywords });

test("a note is read line by line, and what has another form is left out", () => {
  const note = `好的：
- **已知**：林青｜密信、玉佩
 --知道 : 林青|密信/玉佩
* 不知道：苏瑶｜x、玉佩；北境,剑谱，药方、密信、遗诏
- 未知：｜密信
- 未知：顾言
- 未知：顾言｜x
- 未知：沈晚：玉佩、出城
- 未知：魏无—忌：玉佩、出城
- 未知：陆沉——玉佩、出城
- 已知：顾言、沈晚｜遗诏
- 知情：林青｜密信`;
  expect(parseKnowledgeNote(note)).toEqual({
    known: [record("林青", "密信", "玉佩"), record("顾言", "遗诏"), record("沈晚", "遗诏")],
    unknown: [
      record("苏瑶", "玉佩", "北境", "剑谱", "药方"),
      record("沈晚", "玉佩", "出城"),
      record("魏无—忌", "玉佩", "出城"),
      record("陆沉", "玉佩", "出城"),
    ],
  });
  for (const nothing of ["", "无", "（无）"]) expect(parseKnowledgeNote(nothing)).toEqual({ known: [], unknown: [] });
});

test.each([
  ["below what they have in common", "**已知**\n- 林青｜密信、玉佩\n**未知**\n- 苏瑶：密信、北境"],
  ["below the person", "- 林青（医女）\n  - 已知：密信、玉佩\n- **苏瑶**：\n  - 未知：密信、北境"],
  ["behind the person", "- 林青已经知道：密信、玉佩\n- 苏瑶（不知道）：密信、北境"],
  ["with a label for the keywords", "1. 已知：林青\n   - 关键词：密信、玉佩\n2. 未知：苏瑶（配角）｜密信、北境"],
])("who knows what is read %s", (_, note) =>
  expect(parseKnowledgeNote(note)).toEqual({
    known: [record("林青", "密信", "玉佩")],
    unknown: [record("苏瑶", "密信", "北境")],
  }),
);

const ledger = (chapters: object) => JSON.stringify({ v: 1, chapters });
const note = { known: [record("林青", "密信")], unknown: [] };

test("one bad entry makes a ledger unreadable", () => {
  const sound = parseKnowledgeLedger(ledger({ 10: note, 2: note }));
  expect(listKnowledgeChapters(sound).map(({ chapter }) => chapter)).toEqual([2, 10]);
  const damaged = [
    "",
    "null",
    "{",
    '{"v":2,"chapters":{}}',
    '{"v":1,"chapters":[]}',
    ledger({ 0: note }),
    ledger({ "03": note }),
    // Written back as "1e+22", which nobody reads any more.
    ledger({ "10000000000000000000000": note }),
    ledger({ 3: { known: [] } }),
    ledger({ 3: { known: [{ person: "林青", fact: "密信", keywords: [1] }], unknown: [] } }),
  ];
  for (const text of damaged) expect(parseKnowledgeLedger(text)).toBeNull();
  expect(listKnowledgeChapters(null)).toEqual([]);
});

test("notes follow their chapters when the outline moves them", () => {
  const unknown = { known: [], unknown: [record("林青", "密信")] };
  const before = { v: 1 as const, chapters: { 1: unknown, 2: note, 3: note, 4: note, 9: note } };
  const numbers = new Map([
    [1, 2],
    [2, null],
    [3, 2],
    [4, 3],
  ]);
  expect(renumberKnowledge(before, numbers)).toEqual({
    v: 1,
    chapters: { 2: { known: note.known, unknown: unknown.unknown }, 3: note, 9: note },
  });
});
