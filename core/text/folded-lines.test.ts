import { expect, test } from "vitest";
import { leastCpuTime } from "../../testing/cpu-time.ts";
import { type Folding, foldedLines } from "./folded-lines.ts";

const ENTRIES: Folding = { between: "；" };
const BOOKS: Folding = { between: "｜", standsAlone: (line) => line.startsWith("《"), isGroup: () => true };

test.each<[string, Folding, string, string]>([
  ["short values", {}, "- 别名：\n  - 阿瑶\n  - 瑶儿\n- 类型：人物", "- 别名：阿瑶、瑶儿\n- 类型：人物"],
  [
    "sentences, below a label in bold",
    {},
    "- **规矩**\n  夜里不过桥。\n  桥上不回头。",
    "- 规矩：夜里不过桥；桥上不回头。",
  ],
  ["a value that has a colon", {}, "- 来源：\n  - https://x.test/a", "- 来源：https://x.test/a"],
  ["a group stays apart from its entries", {}, "- 主角：\n  - 林舟：学徒", "- 主角：\n  - 林舟：学徒"],
  ["its name can be left out", { isGroup: () => true }, "- 主角：\n  - 林舟：学徒", "  - 林舟：学徒"],
  ["who knows what", {}, "- 已知：\n  - 林舟｜族谱\n  - 苏瑶｜玉佩", "  - 已知：林舟｜族谱\n  - 已知：苏瑶｜玉佩"],
  [
    "a field, though its values have labels",
    { isField: (name) => name === "关系" },
    "- 关系：\n  - 苏瑶：师姐\n  - 老周：债主",
    "- 关系：苏瑶：师姐；老周：债主",
  ],
  ["a line with a value takes none by itself", {}, "- 林舟：学徒\n  - 性格：倔", "- 林舟：学徒\n  - 性格：倔"],
  [
    "but where entries have parts",
    ENTRIES,
    "- 林舟：学徒\n  - 性格：倔\n    - 对二伯更倔\n- 苏瑶：船家女",
    "- 林舟：学徒；性格：倔；对二伯更倔\n- 苏瑶：船家女",
  ],
  ["a title takes none", ENTRIES, "1. 案子雷同\n   - 对手：太闲", "1. 案子雷同\n   - 对手：太闲"],
  [
    "of a list that is indented as a whole the first line was trimmed",
    ENTRIES,
    "- 林舟：学徒\n  - 苏瑶：船家女\n    - 会水\n  - 老周：船夫",
    "- 林舟：学徒\n  - 苏瑶：船家女；会水\n  - 老周：船夫",
  ],
  [
    "books",
    BOOKS,
    "- 番茄：\n  - 《甲书》\n    - 作者：阿丙\n  - 《乙书》｜题材：古言",
    "  - 《甲书》｜作者：阿丙\n  - 《乙书》｜题材：古言",
  ],
  [
    "a paragraph behind a blank line is no value",
    {},
    "- 目的：\n\n  林舟夜里翻进祠堂。",
    "- 目的：\n\n  林舟夜里翻进祠堂。",
  ],
  [
    "a list within the fourth level",
    {},
    "- 甲：\n  - 乙：\n    - 丙：\n      - 丁：\n        - 戊",
    "- 甲：\n  - 乙：\n    - 丙：\n      - 丁：\n        - 戊",
  ],
])("%s", (_, folding, written, folded) => {
  expect(foldedLines(written.split("\n"), folding).join("\n")).toBe(folded);
});

test("endless blanks and endless levels cost no time", async () => {
  const levels = Array.from({ length: 2000 }, (_, at) => `${" ".repeat(at)}- 甲：乙`);
  const blanks = ["- 别名：", "- 别名：阿瑶"].flatMap((line) => [line + " ".repeat(40_000), "  - 瑶儿"]);
  expect(await leastCpuTime(() => foldedLines([...levels, ...blanks], ENTRIES))).toBeLessThan(100);
});
