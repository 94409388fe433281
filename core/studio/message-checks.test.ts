import { expect, test } from "vitest";
import { isMaterialFileName, validateCastList, validateDraftPayload, validateStructureOp } from "./message-checks.ts";

const id = "ab12cd34";

test.each([
  [
    { kind: "insert", volumeIndex: 0, beforeId: null, title: " 雨夜 ", summary: "字".repeat(900), extra: 1 },
    { kind: "insert", volumeIndex: 0, beforeId: null, title: " 雨夜 ", summary: "字".repeat(800) },
  ],
  [
    { kind: "move", id, volumeIndex: 2, beforeId: id },
    { kind: "move", id, volumeIndex: 2, beforeId: id },
  ],
  [
    { kind: "rename", id, title: "字".repeat(80) },
    { kind: "rename", id, title: "字".repeat(80) },
  ],
])("the change of structure %o is taken without what doesn't belong to it", (op, clean) => {
  expect(validateStructureOp(op)).toEqual(clean);
});

test.each([
  [{ kind: "insert", volumeIndex: 0, title: "甲" }],
  [{ kind: "insert", volumeIndex: -1, beforeId: null, title: "甲" }],
  [{ kind: "move", id, volumeIndex: 0, beforeId: "" }],
  [{ kind: "rename", id, title: "字".repeat(81) }],
  [{ kind: "split", id, title: "　" }],
  [{ kind: "remove", id: "../x" }],
  [{ kind: "constructor" }],
  [null],
])("the change of structure %o is refused", (op) => {
  expect(() => validateStructureOp(op)).toThrow("结构操作参数不合法，已拒绝。");
});

test.each<[string, unknown, unknown]>([
  [
    "rows without a name are skipped, the first of a name counts",
    [{ name: " 林青 ", blurb: "医女" }, { name: "" }, { name: "林青", tier: "主角" }],
    [{ name: "林青", blurb: "医女", tier: "" }],
  ],
  ["an emptied list", [], []],
  ["one bad name refuses all", [{ name: "林青" }, { name: "沈：清" }], undefined],
  ["a number is no text", [{ name: "林青", blurb: 7 }], undefined],
  ["too long a blurb", [{ name: "林青", blurb: "字".repeat(121) }], undefined],
  ["301 rows", Array.from({ length: 301 }, (_, i) => ({ name: `甲${i}` })), undefined],
])("the cast: %s", (_, entries, cast) => {
  expect(validateCastList(entries)).toEqual(cast);
});

test("people whom a model described at length don't keep the author from adding one", () => {
  const long = { name: "沈舟", blurb: "字".repeat(121), tier: "明面上是盟友，暗地里替旧王城守着那盏灯的人" };
  const other = { name: "林青", blurb: "", tier: "" };
  expect(validateCastList([long, other], [long])).toEqual([long, other]);
  expect(validateCastList([{ ...long, blurb: `${long.blurb}字` }, other], [long])).toBeUndefined();
});

test("of the drafts, what is sound is kept", () => {
  const text = { current: "新", baseline: "旧" };
  const chapters = Array.from({ length: 600 }, (_, i) => ({ id: "", index: i + 1, ...text }));
  const drafts = validateDraftPayload({
    docs: { world: text, novel: text, __proto__: text, style: { current: "新" } },
    chapters: [{ id: "../..", index: 3, ...text }, { id, index: 0, ...text }, ...chapters],
    materials: [
      { name: "甲.md", scope: "global", ...text },
      { name: "../novel.md", ...text },
      { name: "乙.md", current: "字".repeat(2_000_001), baseline: "" },
    ],
  });
  expect(drafts?.docs).toEqual({ world: text });
  expect([drafts?.chapters.length, drafts?.chapters[0]]).toEqual([498, { id: "", index: 1, ...text }]);
  expect(drafts?.materials).toEqual([{ name: "甲.md", scope: "global", ...text }]);
  expect(validateDraftPayload({})).toEqual({ docs: {}, chapters: [], materials: [] });
  expect(validateDraftPayload("x")).toBeUndefined();
});

test.each([
  ["甲.md", true],
  [`${"字".repeat(100)}.md`, true],
  ["甲：乙?.md", true],
  [".md", false],
  ["..md", false],
  ["甲/乙.md", false],
  ["..\\乙.md", false],
  ["甲.txt", false],
])("%s names a material's file: %s", (name, isName) => {
  expect(isMaterialFileName(name)).toBe(isName);
});
