import { expect, test } from "vitest";
import { estimateTokens } from "../../text/token-budget.ts";
import { parseKnowledgeNote } from "./ledger.ts";
import { type KnowledgeBoundaryOptions, renderKnowledgeBoundary } from "./prompt-block.ts";

const records = Object.entries({
  3: "- 未知：林青｜密信\n- 已知：苏瑶｜剑谱",
  5: "- 已知：苏瑶｜剑谱、药方\n- 未知：苏瑶｜药方",
  8: "- 已知：阿青｜密信",
}).map(([chapter, note]) => ({ chapter: Number(chapter), ...parseKnowledgeNote(note) }));

function lines(options: Partial<KnowledgeBoundaryOptions>): string[] {
  const aliases = new Map(["林青", "阿青"].map((name) => [name, ["林青", "阿青"]]));
  const book = { records, aliases, people: new Set(["西门庆"]), protagonist: "" };
  const block = renderKnowledgeBoundary({ ...book, chapter: 5, scanText: "", ...options });
  if (block)
    expect(block.split("\n")[0]).toBe("写作时：仍不知情的人不得说出、点破或明显暗示这些事实；已知情的人可以自然使用。");
  return block.split("\n").slice(1);
}

test.each([
  ["what a chapter's people don't know yet", { scanText: "阿青夜探。" }, ["- 林青：还不知道「密信」"]],
  ["what they have learned since", { scanText: "林青夜探。", chapter: 9 }, ["- 林青：知道「密信」"]],
  [
    "in the order in which the plan names them",
    { scanText: "苏瑶与阿青" },
    ["- 苏瑶：知道「剑谱」", "- 林青：还不知道「密信」"],
  ],
  [
    "the protagonist when it names nobody",
    { scanText: "雨夜", protagonist: "阿青：医女" },
    ["- 林青：还不知道「密信」"],
  ],
  ["nobody when the ledger doesn't know him", { scanText: "雨夜", protagonist: "顾言" }, []],
  ["everybody without a plan", { chapter: 9 }, ["- 林青：知道「密信」", "- 苏瑶：知道「剑谱」；还不知道「药方」"]],
  ["nothing before the first note", { chapter: 3 }, []],
  ["fewer people when room is short", { scanText: "苏瑶与阿青", maxTokens: 52 }, ["- 苏瑶：知道「剑谱」"]],
  ["nothing when not even one fact fits", { scanText: "苏瑶与阿青", maxTokens: 45 }, []],
])("the prompt is told %s", (_, options, expected) => expect(lines(options)).toEqual(expected));

test("the secrets of one person are learned one by one", () => {
  const noted = ["- 未知：武松｜西门庆、假死", "- 已知：武松｜西门庆、生药铺", "- 已知：武松｜西门庆、假死"];
  const told = noted.map((note, at) => ({ chapter: at + 1, ...parseKnowledgeNote(note) }));
  expect(lines({ records: told, chapter: 3 })).toEqual(["- 武松：知道「西门庆、生药铺」；还不知道「西门庆、假死」"]);
  expect(lines({ records: told, chapter: 4 })).toEqual(["- 武松：知道「西门庆、生药铺」「西门庆、假死」"]);
});

test("a protagonist who learned hundreds of things still has his line, with the newest of them", () => {
  const long = Array.from({ length: 2000 }, (_, i) => ({
    chapter: i + 1,
    ...parseKnowledgeNote(`- 已知：林青｜秘密${i}甲、证物${i}乙\n- 未知：林青｜遗诏${i}甲`),
  }));
  const [line = "", ...others] = lines({ records: long, chapter: 2001, scanText: "林青与苏瑶" });
  expect(others).toEqual([]);
  expect(line.match(/秘密\d+/g)?.at(-1)).toBe("秘密1999");
  expect(line.match(/秘密\d+/g)).toHaveLength(12);
  const [short = ""] = lines({ records: long, chapter: 2001, scanText: "林青", maxTokens: 60 });
  expect(short).toContain("遗诏1999甲");
  expect(short).not.toContain("知道「秘密");
  expect(estimateTokens(short)).toBeLessThan(60);
});
