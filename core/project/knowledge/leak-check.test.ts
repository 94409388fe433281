import { expect, test } from "vitest";
import { computeUnknownFactSpans, findKnowledgeLeaks, gatherOpenFacts } from "./leak-check.ts";
import { type KnowledgeChapter, parseKnowledgeNote } from "./ledger.ts";

const noted = (chapter: number, note: string): KnowledgeChapter => ({ chapter, ...parseKnowledgeNote(note) });
const notes = [noted(3, "- 未知：林青｜密信"), noted(8, "- 已知：阿青｜密信、遗诏")];
const names = ["林青", "阿青", "青"];
const aliases = new Map(names.map((name) => [name, names]));
const people = new Set([...names, "苏瑶"]);

function leaks(content: string, chapters = [2, 3, 4, 5, 6, 7, 8, 9]) {
  const open = gatherOpenFacts(notes, aliases, people);
  return chapters.flatMap((index) => findKnowledgeLeaks({ index, content }, open));
}

test("a person leaks a fact from the chapter of its note to that in which he learns it", () => {
  const found = leaks("　　雨停了。\n林青把密信藏进袖中。");
  expect(found.map(({ chapter }) => chapter)).toEqual([3, 4, 5, 6, 7]);
  expect(found[2]).toEqual({
    id: "knowledge:5:林青:密信",
    chapter: 5,
    person: "林青",
    fact: "密信",
    keyword: "密信",
    message:
      "第5章这一句同时出现了「林青」与「密信」，但台账登记「林青」在第3章仍不知道「密信」。若是转述、假设或反讽可忽略；否则这是角色提前知情。",
    quote: "林青把密信藏进袖中。",
    occurrences: [{ chapter: 5, line: 1, character: 0, length: 10 }],
  });
});

test.each([
  ["林青听说密信丢了。", 0],
  ["“林青，密信呢？”", 0],
  ["林青走了。密信还在。", 0],
  ["青石板上放着密信。", 0],
  ["林青以为密信丢了。阿青收好密信。", 1],
  ["林青知道密信在哪。林青烧了密信。", 1],
  ["他们瞒着林青，密信已经换了手。", 0],
  ["谁也没告诉林青密信的事。", 0],
  ["没有人把密信说给林青听。", 0],
  ["林青不曾留意，自然未能察觉密信换了手。", 0],
  ["瞒不过林青，密信换了手，她早看出来了。", 1],
  ["林青没有说话，她看见密信换了手。", 1],
  ["未婚妻告诉林青，密信换了手。", 1],
])("in %s %i leaks are found", (content, count) => expect(leaks(content, [5])).toHaveLength(count));

test("a fact is learned under any name of the person and by any of its keywords", () => {
  const spans = (...list: KnowledgeChapter[]) =>
    computeUnknownFactSpans(list, aliases, people).map(({ from, until }) => [from, until]);
  expect(
    spans(noted(2, "- 已知：林青｜密信"), noted(3, "- 未知：林青｜密信、玉佩"), noted(5, "- 未知：林青｜密信、玉佩")),
  ).toEqual([[3, undefined]]);
  expect(spans(noted(3, "- 未知：林青｜密信、玉佩\n- 已知：阿青｜玉佩、剑谱"))).toEqual([[3, 3]]);
  expect(spans(noted(3, "- 未知：林青｜密信"), noted(4, "- 已知：苏瑶｜密信"))).toEqual([[3, undefined]]);
  // Who learns something of her doesn't learn everything.
  const secret = noted(3, "- 未知：林青｜苏瑶、假死");
  expect(spans(secret, noted(4, "- 已知：林青｜苏瑶、药铺"))).toEqual([[3, undefined]]);
  expect(spans(secret, noted(4, "- 已知：林青｜苏瑶、药铺"), noted(5, "- 已知：林青｜假死"))).toEqual([[3, 5]]);
  expect(spans(noted(3, "- 未知：林青｜苏瑶"), noted(4, "- 已知：林青｜苏瑶"))).toEqual([[3, 4]]);
});
