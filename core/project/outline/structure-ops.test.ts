import { expect, test } from "vitest";
import { parseOutlineBlocks, serializeOutlineBlocks } from "./outline-blocks.ts";
import {
  applyOutlineOp,
  normalizeStructureOpTitles,
  reuseChapterIds,
  type StructureOp,
  settleChapterIds,
  setVolumeNote,
} from "./structure-ops.ts";

const OUTLINE = [
  "# 雨夜",
  "> 作者按",
  "",
  "## 第一卷 起",
  "",
  "### 第1章 甲 <!-- cid:aaaaaaaa -->",
  "",
  "细度：细纲",
  "甲的梗概",
  "",
  "### 第2章 乙 <!-- cid:bbbbbbbb -->",
  "",
  "## 第二卷 落",
  "散句",
  "",
  "### 第3章 丙 <!-- cid:cccccccc -->",
  "",
  "细度：细纲｜把他推出城",
  "丙的梗概",
].join("\n");

/** The volumes with their chapters as they stand in the file after the operation. */
function after(op: StructureOp): string {
  const blocks = parseOutlineBlocks(OUTLINE);
  applyOutlineOp(blocks, op, () => "nnnnnnnn");
  const headings = serializeOutlineBlocks(blocks).matchAll(/^##+ (?:第\d+章 )?(.*?)(?: <!-- cid:(.).*)?$/gm);
  return [...headings].map(([, title, id]) => (id ? `${id}${title}` : `|${title}`)).join(" ");
}

test.each<[StructureOp, string]>([
  [{ kind: "insert", volumeIndex: 0, beforeId: "bbbbbbbb", title: "新" }, "|第一卷 起 a甲 n新 b乙 |第二卷 落 c丙"],
  [{ kind: "insert", volumeIndex: 0, beforeId: null, title: "新" }, "|第一卷 起 a甲 b乙 n新 |第二卷 落 c丙"],
  [{ kind: "move", id: "aaaaaaaa", volumeIndex: 1, beforeId: "cccccccc" }, "|第一卷 起 b乙 |第二卷 落 a甲 c丙"],
  [{ kind: "move", id: "aaaaaaaa", volumeIndex: 0, beforeId: null }, "|第一卷 起 b乙 a甲 |第二卷 落 c丙"],
  [{ kind: "remove", id: "bbbbbbbb" }, "|第一卷 起 a甲 |第二卷 落 c丙"],
  [{ kind: "rename", id: "bbbbbbbb", title: "夜探" }, "|第一卷 起 a甲 b夜探 |第二卷 落 c丙"],
  [{ kind: "split", id: "aaaaaaaa", title: "下" }, "|第一卷 起 a甲 n下 b乙 |第二卷 落 c丙"],
  [{ kind: "merge", id: "bbbbbbbb" }, "|第一卷 起 a甲 b乙 |第二卷 落"],
  [{ kind: "addVolume", title: "尾卷" }, "|第一卷 起 a甲 b乙 |第二卷 落 c丙 |尾卷"],
  [{ kind: "renameVolume", volumeIndex: 1, title: "归" }, "|第一卷 起 a甲 b乙 |归 c丙"],
])("%j", (op, expected) => expect(after(op)).toBe(expected));

test.each<[StructureOp, string]>([
  [{ kind: "insert", volumeIndex: 2, beforeId: null, title: "新" }, "目标卷不存在，请刷新后重试"],
  [{ kind: "insert", volumeIndex: 0, beforeId: "cccccccc", title: "新" }, "目标位置不存在，请刷新后重试"],
  [{ kind: "move", id: "aaaaaaaa", volumeIndex: 0, beforeId: "aaaaaaaa" }, "目标位置不存在，请刷新后重试"],
  [{ kind: "remove", id: "zzzzzzzz" }, "大纲里找不到章节 zzzzzzzz，请刷新后重试"],
  [{ kind: "merge", id: "cccccccc" }, "这已经是最后一章，没有下一章可合并。"],
  [{ kind: "removeVolume", volumeIndex: 0 }, "卷里还有章节，不能删除；请先把章节移走或删除。"],
])("%j is refused and changes nothing", (op, message) => {
  const blocks = parseOutlineBlocks(OUTLINE);
  expect(() => applyOutlineOp(blocks, op)).toThrow(message);
  expect(serializeOutlineBlocks(blocks)).toBe(OUTLINE);
});

test("a rename changes one line of the file, byte for byte", () => {
  const text = `\uFEFF${OUTLINE.replaceAll("\n", "\r\n")}`;
  const blocks = parseOutlineBlocks(text);
  applyOutlineOp(blocks, { kind: "rename", id: "bbbbbbbb", title: "夜探" });
  expect(serializeOutlineBlocks(blocks)).toBe(text.replace("乙", "夜探"));
});

test.each([
  [
    "both aims, and the end of the second",
    "细度：目的\n- 目的：逃出城\n- 钩子：决定将做｜他要上船",
    "细度：目的\n- 目的：上船\n- 钩子：代价逼近｜船在漏水",
    "细度：目的\n- 目的：逃出城；上船\n- 钩子：代价逼近｜船在漏水\n\n决定将做｜他要上船",
  ],
  [
    "an aim that stands beside the depth",
    "细度：细纲\n甲的梗概",
    "细度：细纲｜把他推出城\n丙的梗概",
    "细度：细纲\n- 目的：把他推出城\n\n甲的梗概\n\n丙的梗概",
  ],
  [
    "the depth of the only one with a summary, and the only hook",
    "细度：目的\n- 钩子：他走了",
    "细度：成稿\n- 节拍：上船",
    "细度：成稿\n- 钩子：他走了\n\n- 节拍：上船",
  ],
  [
    "what the author noted down besides",
    "细度：目的｜逃\n- 目的：逃出城\n- 钩子：甲\n- 钩子：乙",
    "细度：目的\n- 目的：上船\n- 目的：买船票\n- 目的：",
    "细度：目的\n- 目的：逃出城；上船\n- 钩子：甲\n- 钩子：乙\n- 目的：逃\n- 目的：买船票",
  ],
  ["a card without a plan as it is", "甲的梗概", "细度：目的\n- 目的：上船", "甲的梗概\n\n细度：目的\n- 目的：上船"],
])("two merged cards have %s", (_, first, second, merged) => {
  const blocks = parseOutlineBlocks(
    `### 甲 <!-- cid:aaaaaaaa -->\n\n${first}\n\n### 乙 <!-- cid:bbbbbbbb -->\n\n${second}`,
  );
  applyOutlineOp(blocks, { kind: "merge", id: "aaaaaaaa" });
  expect(blocks.volumes[0]?.chapters[0]?.body.join("\n")).toBe(`\n${merged}\n`);
});

test("the only chapter stays: without one the volumes would be read as chapters", () => {
  const blocks = parseOutlineBlocks("# 书\n## 第一卷\n### 甲 <!-- cid:aaaaaaaa -->");
  expect(() => applyOutlineOp(blocks, { kind: "remove", id: "aaaaaaaa" })).toThrow("这是全书唯一的一章");
});

test("a flat outline is refused", () => {
  const blocks = parseOutlineBlocks("# 书\n## 甲\n## 乙");
  expect(() => applyOutlineOp(blocks, { kind: "addVolume", title: "尾卷" })).toThrow("大纲缺少三级章节结构");
  expect(() => setVolumeNote(blocks, 0, { inspiration: "甲" })).toThrow("大纲缺少三级章节结构");
});

test("a volume's note takes a pasted inspiration and keeps the author's free lines", () => {
  const blocks = parseOutlineBlocks(OUTLINE);
  setVolumeNote(blocks, 1, { inspiration: "黄金三章\r\n## 反派线" });
  expect(blocks.volumes[1]?.intro).toEqual(["", "散句", "", "卷灵感：黄金三章", "反派线"]);
  setVolumeNote(blocks, 1, { inspiration: "" });
  expect(blocks.volumes[1]?.intro).toEqual(["", "散句"]);
  const untitled = parseOutlineBlocks("# 书\n### 甲");
  expect(() => setVolumeNote(untitled, 0, {})).toThrow("这个卷没有卷标题");
});

test.each([
  [" 夜\r\n\n探 ", "夜 探"],
  [`${"夜".repeat(79)}𠮷探`, "夜".repeat(79)],
  ["第四章 夜宴", "夜宴"],
  ["第四章", "第四章"],
])("title %j", (title, expected) => {
  const op: StructureOp = { kind: "rename", id: "aaaaaaaa", title };
  normalizeStructureOpTitles(op);
  expect(op.title).toBe(expected);
  const volume: StructureOp = { kind: "addVolume", title: "第四章 夜宴" };
  normalizeStructureOpTitles(volume);
  expect(volume.title).toBe("第四章 夜宴");
});

test("a title says something", () => {
  expect(() => normalizeStructureOpTitles({ kind: "addVolume", title: " " })).toThrow("卷名不能为空。");
  expect(() => normalizeStructureOpTitles({ kind: "split", id: "a", title: "\n" })).toThrow("章节标题不能为空。");
});

test("of two chapters with one id the first keeps it", () => {
  const blocks = parseOutlineBlocks("### 甲 <!-- cid:aaaaaaaa -->\n### 乙\n### 甲 <!-- cid:aaaaaaaa -->");
  const ids = ["bbbbbbbb", "cccccccc"];
  settleChapterIds(blocks, () => ids.shift() ?? "");
  expect(blocks.volumes[0]?.chapters.map(({ id }) => id)).toEqual(["aaaaaaaa", "bbbbbbbb", "cccccccc"]);
});

test.each([
  ["equal titles first, the rest in order", "第1章 开端 新章", "开端a 旧章b", "a b"],
  ["a new chapter in front takes nobody's text", "新 甲 乙 丙", "甲a 乙b 丙c", "n1 a b c"],
  ["in another order", "丙 甲", "甲a 乙b 丙c", "c a"],
  ["equal titles one by one", "甲 甲 甲", "甲a 甲b", "a b n1"],
  ["an old chapter without an id", "甲 新", "甲 乙b", "n1 b"],
])("ids of a rebuilt outline: %s", (_, titles, old, expected) => {
  const entries = old.split(" ").map((entry) => ({ title: entry.replace(/\w/, ""), id: /\w/.exec(entry)?.[0] ?? "" }));
  const list = titles.replace("第1章 ", "第1章").split(" ");
  let drawn = 0;
  expect(reuseChapterIds(list, entries, [], () => `n${++drawn}`).join(" ")).toBe(expected);
});
