import { describe, expect, test } from "vitest";
import { cpuTime } from "../../../testing/cpu-time.ts";
import {
  mergeCanonSections,
  namesChanges,
  parseCanonSectionPatches,
  updatesWithoutSection,
} from "./section-patches.ts";

const WORLD = "# 世界观设定\r\n\r\n## 时代背景\r\n\r\n乱世。\r\n\r\n\r\n## 「地理」\r\n\r\n旧都在南。\r\n";

test("reads the change lists that models write", () => {
  const reply = [
    "好的，以下是补丁：",
    "## 修改：「地理」",
    "旧都在北。",
    "## **新增: 风俗**",
    "夜禁。",
    "## 更新：“地理”",
    "说了两遍，第一遍算数。",
    "## 退场：老周",
    "不该有字。",
    "## 备注：林青",
    "没有这个动词。",
    "## 更新：空节",
    "## 时代背景",
    "盛世。",
  ].join("\n");
  expect(parseCanonSectionPatches(reply)).toEqual([
    { op: "update", name: "地理", body: "旧都在北。" },
    { op: "add", name: "风俗", body: "夜禁。" },
    { op: "remove", name: "老周", body: "" },
    { op: "upsert", name: "时代背景", body: "盛世。" },
  ]);
});

test.each([
  [
    "a section below another level of changes",
    "### 更新：沈青\n- 身份：剑客\n\n## 陆沉\n- 身份：将军",
    ["沈青", "陆沉"],
  ],
  [
    "a heading above the next changes",
    "### 更新：沈青\n- 身份：剑客\n\n# 新增的人物\n\n### 新增：陆沉\n- 身份：将军",
    ["沈青", "陆沉"],
  ],
  ["the verb behind the name", "## 沈青（更新）\n- 身份：剑客\n## 陆沉（新增）\n- 身份：将军", ["沈青", "陆沉"]],
  ["no marks but brackets", "【更新】沈青\n- 身份：剑客\n【新增】陆沉\n- 身份：将军", ["沈青", "陆沉"]],
  ["names without a colon", "## 更新 沈青\n- 身份：剑客\n## 更新——陆沉\n- 身份：将军", ["沈青", "陆沉"]],
])("each has his own text: %s", (_, reply, names) => {
  const ops = parseCanonSectionPatches(reply);
  expect(ops.map(({ name }) => name)).toEqual(names);
  expect(ops.map(({ body }) => body)).toEqual(["- 身份：剑客", "- 身份：将军"]);
});

test.each(["-", "*", "•"])("what stands below somebody in a new cast list is no person: %s", (mark) => {
  const list = "- 林舟：学徒（主角）\n  - 性格：倔\n- 苏瑶：船家女（配角）";
  const reply = `## 更新：人物总览\n${list.replaceAll("-", mark)}`;
  expect(parseCanonSectionPatches(reply)[0]?.body).toBe("- 林舟：学徒；性格：倔（主角）\n- 苏瑶：船家女（配角）");
});

describe("merging into a document", () => {
  const merge = (patch: string, doc = WORLD) => mergeCanonSections(doc, parseCanonSectionPatches(patch));

  test.each([
    ["changes the named section alone, under its own heading", "## 更新：地理\n旧都在北。", WORLD.replace("南", "北")],
    ["appends a new section", "## 新增：风俗\n夜禁。", `${WORLD}\r\n## 风俗\r\n\r\n夜禁。\r\n`],
    ["removes a section", "## 移除：时代背景", WORLD.replace(/## 时代.*?(?=## 「)/s, "")],
    ["never adds what is there", "## 新增：地理\n别的。", WORLD],
    ["never updates what isn't there", "## 更新：风俗\n夜禁。", WORLD],
    ["leaves the document alone without changes", "无", WORLD],
  ])("%s", (_, patch, merged) => expect(merge(patch)).toBe(merged));

  test("reaches two sections of nearly the same name by their exact headings only", () => {
    const doc = "## 林 青\n\n甲\n\n## 林青\n\n乙\n";
    expect(merge("## 更新：林青\n丙", doc)).toBe(doc.replace("乙", "丙"));
    expect(merge("## 更新：林　青\n丙", doc)).toBe(doc);
  });

  test("finds a section whose heading the author has in bold", () => {
    expect(merge("## 更新：地理\n北", "## **地理**\n\n南\n")).toBe("## **地理**\n\n北\n");
  });

  test("lets the caller decide on a section's new text", () => {
    const ops = parseCanonSectionPatches("## 更新：地理\n北\n## 更新：时代背景\n盛世。");
    const mergeBody = (old: string, next: string, heading: string) => (heading === "「地理」" ? old + next : undefined);
    const merged = mergeCanonSections(WORLD, ops, { mergeBody });
    expect(merged).toBe(WORLD.replace("旧都在南。", "旧都在南。北").replace("乱世", "盛世"));
  });
});

test("a note behind the name of somebody who is there costs no change; a new name is somebody new", () => {
  const doc = "## 苏瑶\n\n旧\n\n## 林青\n\n旧\n";
  const merge = (patch: string, isLedger = false) =>
    mergeCanonSections(doc, parseCanonSectionPatches(patch), { isLedger });
  expect(merge("## 更新：苏瑶（将军）\n新")).toBe(doc.replace("旧", "新"));
  expect(merge("## 移除：林青（医女）")).toBe("## 苏瑶\n\n旧\n");
  expect(merge("## 新增：苏瑶（将军）\n新")).toBe(`${doc}\n## 苏瑶（将军）\n\n新\n`);
  expect(merge("## 更新：林青（前世）\n新")).toBe(doc);
  expect(merge("## 更新：苏瑶（上）\n新", true)).toBe(doc);
});

test("who has a note behind his name may be called without it, unless there are two of them", () => {
  const doc = "## 长老（药堂）\n\n旧\n";
  const merge = (text: string) => mergeCanonSections(text, parseCanonSectionPatches("## 更新：长老\n新"));
  expect(merge(doc)).toBe(doc.replace("旧", "新"));
  const both = `${doc}\n## 长老（刑堂）\n\n旧\n`;
  expect(merge(both)).toBe(both);
});

test("updates that have no section are named, and nothing else", () => {
  const patch = "## 更新：苏瑶（将军）\n新\n## 更新：无名氏\n新\n## 移除：路人\n## 新增：周九\n新\n## 更新：无\n无";
  expect(updatesWithoutSection("## 苏瑶\n\n旧\n", parseCanonSectionPatches(patch))).toEqual(["无名氏"]);
});

test.each([
  ["## 人物情况有变：沈青", true],
  ["- 沈青：断了左臂\n- 其他人：无", true],
  ["- 沈青：\n  断了左臂", true],
  ["- 新增人物：\n  - 无", false],
  ["# 人物更新\n\n- 沈青断了左臂", true],
  ["# 人物设定\n\n（本章无新增人物）", false],
  ["## 新增人物\n- 无\n## 更新人物\n- 无", false],
  ["- 新增：无\n- 更新：暂无变化。", false],
  ["## 新增：无\n无", false],
  ["这几章里没有需要长期记住的事。", false],
  ["更新：沈青\n断了左臂", true],
  ["| 人物 | 变化 |\n|---|---|\n| 沈青 | 断了左臂 |", true],
  ["| 人物 | 变化 |\n|---|---|\n| 无 | 无 |", false],
])("what can't be read is a change that got lost, or none at all: %j", (patch, isLost) => {
  expect(parseCanonSectionPatches(patch).length > 0 || namesChanges(patch)).toBe(isLost);
});

test.each([
  ["一", "三", "三"],
  ["- 甲：一\n- 乙：二\n- 丙：三", "- 乙：四", "- 甲：一\n- 乙：四\n- 丙：三"],
])("the author's line between two sections stays, a model's own doesn't come in: %j", (old, next, text) => {
  const doc = `## 甲\n\n${old}\n\n---\n\n## 乙\n\n二\n`;
  const patch = `## 更新：甲\n${next}\n\n---\n\n## 更新：乙\n四\n\n---`;
  const merged = mergeCanonSections(doc, parseCanonSectionPatches(patch), { keepsRest: () => true });
  expect(merged).toBe(`## 甲\n\n${text}\n\n---\n\n## 乙\n\n四\n`);
});

test("only at the end of all changes a line speaks of the rest of the document", () => {
  const [first, last] = ["## 新增：刘备\n爱哭。\n其余剧情不变。", "## 新增：孙权\n年轻。\n\n（其余人物不变）"];
  const merged = mergeCanonSections("", parseCanonSectionPatches(`${first}\n\n${last}`));
  expect(merged).toContain("## 刘备\n\n爱哭。\n其余剧情不变。\n\n## 孙权\n\n年轻。");
  expect(merged).not.toContain("其余人物");
});

test("the last section can go while another one comes", () => {
  const doc = "## 甲\n\n一\n\n## 乙\n\n二\n";
  const ops = parseCanonSectionPatches("## 移除：乙\n## 新增：丙\n三\n## 移除：丁");
  expect(mergeCanonSections(doc, ops)).toBe("## 甲\n\n一\n\n## 丙\n\n三\n");
});

test.each([
  ["（原有内容不变）\n- 关系：师徒\n- 外号：药渍", "- 身份：伙计\n- 关系：师徒\n- 外号：药渍"],
  ["原内容保留，补充：\n他怕火——从小就怕。", "- 身份：伙计\n- 关系：无\n\n他怕火——从小就怕。"],
  ["他说原有的规矩不变。", "他说原有的规矩不变。"],
  [
    "（其余不变）\n- 关系：阿芷（师徒）\n- 关系：老秤（债主）",
    "- 身份：伙计\n- 关系：无\n- 关系：阿芷（师徒）\n- 关系：老秤（债主）",
  ],
])("an update that refers to what is there leaves it there: %s", (patch, body) => {
  const doc = (text: string) => `## 周满\n\n${text}\n`;
  const ops = parseCanonSectionPatches(`## 更新：周满\n${patch}`);
  expect(mergeCanonSections(doc("- 身份：伙计\n- 关系：无"), ops)).toBe(doc(body));
});

test.each(["3. 雨天不开笔。", "1. 夜里不研墨。"])(
  "a section's own name may stand for its text: 原有规则保留，新增：%s",
  (rule) => {
    const old = "## 规则与禁忌\n1. 写错一字，人死一天。\n2. 墨不能借。\n";
    const ops = parseCanonSectionPatches(`## 更新：规则与禁忌\n原有规则保留，新增：\n${rule}`);
    expect(mergeCanonSections(old, ops)).toBe(`${old}${rule.replace("1", "3")}\n`);
  },
);

test("endless blank lines cost no time", async () => {
  const ops = parseCanonSectionPatches(`## 更新：林青\n- 目标：不变${"\n".repeat(40_000)}- 伤势：左臂`);
  expect(await cpuTime(() => mergeCanonSections("## 林青\n\n- 目标：报仇\n", ops))).toBeLessThan(2000);
});

test("a line of the author's own doesn't refer to what is there", () => {
  const doc = (rule: string) => `## 门规\n\n- 其他不变\n- ${rule}\n`;
  const ops = parseCanonSectionPatches("## 更新：门规\n- 其他不变\n- 夜里可以出门");
  expect(mergeCanonSections(doc("夜里不出门"), ops)).toBe(doc("夜里可以出门"));
});
