import { expect, test } from "vitest";
import { personaDocs } from "../../../testing/persona-docs.ts";
import { readOmissions } from "../../project/outline/omitted-chapters.ts";
import { parseOutline } from "../../project/outline/outline-document.ts";
import { outlineChapters } from "../../project/outline/outline-model.ts";
import {
  mergeOutlinePatch,
  outlineNamedIn,
  parseOutlinePatch,
  withNewTitles,
  withUnlistedChapters,
} from "./outline-patch.ts";
import { buildRevisionPrompt, type RevisionKind } from "./revision-prompt.ts";
import { assessRevisionRisk } from "./revision-risk.ts";
import { mergeSectionPatchDraft } from "./section-revision.ts";

const persona = personaDocs(
  { genre: "玄幻" },
  { world: "乱世", characters: "林舟", synopsis: "出城", style: "短句。" },
);
const mainline = (text: string) => `# 故事主线\n\n## 主线梗概\n\n${text}\n\n## 结局\n\n他走了。\n`;
const BLOCKS = "**【第1卷：起】**\n\n进城。\n\n**【第2卷：落】**\n\n出城。";

test.each<[RevisionKind, string, string[], string[]]>([
  ["world", "", ["「## 更新：小节名」", "## 人物设定\n林舟"], ["## 世界观设定\n乱世", "## 故事主线"]],
  [
    "fandom",
    "",
    ["「原著名称、原作人物名单、原作关键设定、原作关键事件、原作红线、改编说明」六个小节"],
    ["## 移除：小节名"],
  ],
  ["synopsis", mainline(BLOCKS), ["只写要改的卷块", "绝不能整节重写"], ["## 人物设定\n林舟"]],
  ["synopsis", mainline("进城，被追，出城。"), ["整节覆盖写"], ["卷块", "## 移除：小节名"]],
  ["outline", "", ["只输出需要修改或新增的卷"], []],
  ["chapter", "", ["输出修改后的完整内容", "## 文风样例（请模仿其叙事节奏、句式与语言风格）\n短句。"], ["补丁"]],
])("a request to revise the %s of %j says what is to come back", (kind, currentText, said, unsaid) => {
  const { system, user } = buildRevisionPrompt({ kind, persona, currentText, instruction: "紧一点" });
  const text = `${system}\n${user}`;
  expect(said.filter((words) => !text.includes(words))).toEqual([]);
  expect(unsaid.filter((words) => text.includes(words))).toEqual([]);
});

test("a chapter's request tells where it stands", () => {
  const chapter = { index: 3, title: "翻墙", summary: "- 节拍：甲" };
  const input = { kind: "chapter", persona, currentText: "正文三\n", instruction: " 紧一点 ", chapter } as const;
  expect(buildRevisionPrompt(input).user).toBe(`请按作者的修改要求，改写出本章正文的完整新版本。

## 本章定位
- 第3章 翻墙
- 大纲梗概：（无）

## 现有本章正文全文
正文三

## 作者的修改要求
紧一点

请直接输出修改后的完整本章正文，不要输出片段或任何解释。`);
  const planned = { ...chapter, purpose: "丢了玉佩" };
  expect(buildRevisionPrompt({ ...input, chapter: planned }).user).toContain("- 大纲梗概：目的：丢了玉佩\n");
});

const world = "# 世界观\n\n## 时代背景\n\n乱世。\n\n## 地理\n\n一座城。\n";

test.each([
  ["with the verb in brackets", "## 【更新】地理\n两座城。", false, world.replace("一座城。", "两座城。")],
  ["in a fence", "```markdown\n## 更新：地理\n两座城。\n```", false, world.replace("一座城。", "两座城。")],
  [
    "with a word on them behind",
    "## 更新：地理\n两座城。\n\n---\n**修改说明：**\n- 多了一座城。",
    false,
    world.replace("一座城。", "两座城。"),
  ],
  [
    "a section that broke off",
    "## 更新：地理\n两座城。\n## 更新：时代背景\n盛",
    true,
    world.replace("一座城。", "两座城。"),
  ],
  ["one that broke off and is all there is", "## 更新：地理\n两座", true, world.replace("一座城。", "两座")],
  ["nothing of the kind", "好的，已按要求修改。", false, world],
])("changed sections go into the world: %s", (_, text, truncated, merged) => {
  expect(mergeSectionPatchDraft(world, { text, truncated }, "world")).toBe(merged);
});

test.each([
  ["blocks alone", BLOCKS, "**【第2卷: 落】**\n他没走。", false, BLOCKS.replace("出城。", "他没走。")],
  [
    "a block that broke off",
    BLOCKS,
    "**【第1卷：起】**\n入城。\n**【第2卷：落】**\n他",
    true,
    BLOCKS.replace("进城", "入城"),
  ],
  ["a short text in the place of blocks", BLOCKS, "## 更新：主线梗概\n短。", false, BLOCKS],
  ["a whole section where there are no blocks", "进城，被追。", "## 更新：主线梗概\n他来了。", false, "他来了。"],
  [
    "one block in the place of everything",
    "进城，被追，翻墙，出城，再没有回头，也没有人记得他来过。",
    "**【第1卷：起】**\n进城。",
    false,
    "进城，被追，翻墙，出城，再没有回头，也没有人记得他来过。\n\n**【第1卷：起】**\n进城。",
  ],
])("a story line keeps what a revision doesn't name: %s", (_, old, text, truncated, expected) => {
  const merged = mergeSectionPatchDraft(mainline(old), { text, truncated }, "synopsis", undefined, () => true);
  expect(merged).toBe(mainline(expected));
});

const PARTS = "### 身份\n船夫\n### 性格\n贪财\n### 外貌\n驼背\n### 目标\n还债";
const CARDS = `# 人物设定\n\n## 林舟\n${PARTS}\n\n## 骆平\n${PARTS}\n`.replace("贪财", "倔").replace("船夫", "守祠人");
const LOST_PARTS = "缺少原文的 3 个小节：骆平·身份、骆平·外貌、骆平·目标";

test.each([
  ["two sections gone", "world", "## 甲\n\n### 乙 ##\n", "# 世界", false, ["缺少原文的 2 个小节：甲、乙"]],
  ["much shorter", "world", "字".repeat(7000), "字".repeat(4000), false, ["修改稿比原文少了约 3000 字"]],
  ["a story line may get shorter", "synopsis", "字".repeat(7000), "字", false, []],
  ["cut off", "synopsis", "甲", "乙", true, ["生成达到输出上限，自动续写补全后仍可能不完整"]],
  ["a little shorter", "world", "字".repeat(7000), "字".repeat(5000), false, []],
  [
    "a card of which one part is left",
    "characters",
    CARDS,
    CARDS.replace(PARTS, "### 性格\n胆小"),
    false,
    [LOST_PARTS],
  ],
  ["a card that came whole", "characters", CARDS, CARDS.replace("贪财", "胆小"), false, []],
  [
    "a card that is gone",
    "characters",
    CARDS,
    CARDS.replace(`## 骆平\n${PARTS}`, ""),
    false,
    ["缺少原文的 1 个小节：骆平"],
  ],
] as const)("a draft looks incomplete: %s", (_, kind, current, draft, truncated, warnings) => {
  expect(assessRevisionRisk(kind, current, draft, truncated)).toEqual(warnings);
});

const outline = `# 雨夜

## 第一卷 起

### 第1章 开端 <!-- cid:aaaaaaaa -->

细度：细纲
- 目的：进城
- 钩子：悬念未解｜门开了

进城。

### 第2章 追兵 <!-- cid:bbbbbbbb -->

### 第3章 翻墙 <!-- cid:cccccccc -->

## 第二卷 落

### 第4章 出城 <!-- cid:dddddddd -->
`;

function merged(reply: string): string[] {
  const patch = parseOutlinePatch(reply, outline);
  if (!patch) return [];
  const current = withNewTitles(parseOutline(outline), patch);
  const { outline: result, settleIds } = mergeOutlinePatch(current, patch);
  settleIds(outlineChapters(current).map(({ index, title, id = "" }) => ({ index, title, id })));
  return outlineChapters(result).map(({ title, id = "" }) => `${title} ${/^([a-d])\1+$/.test(id) ? id[0] : "new"}`);
}

test.each([
  [
    "a chapter in between",
    "## 第一卷 起\n### 开端\n### 夜宿\n### 追兵\n### 翻墙",
    ["开端 a", "夜宿 new", "追兵 b", "翻墙 c", "出城 d"],
  ],
  ["a volume by its number alone", "## 第2卷\n### 归途", ["开端 a", "追兵 b", "翻墙 c", "归途 d"]],
  [
    "a chapter under another name",
    "## 第一卷 起\n### 开端\n### 搜城\n### 翻墙",
    ["开端 a", "搜城 b", "翻墙 c", "出城 d"],
  ],
  [
    "a chapter in another volume",
    "## 第一卷 起\n### 开端\n### 追兵\n## 第二卷 落\n### 翻墙\n### 出城",
    ["开端 a", "追兵 b", "翻墙 c", "出城 d"],
  ],
  ["a new volume", "## 第三卷 归\n### 回城", ["开端 a", "追兵 b", "翻墙 c", "出城 d", "回城 new"]],
  ["a new volume in between", "## 第二卷 逃\n### 渡河", ["开端 a", "追兵 b", "翻墙 c", "渡河 new", "出城 d"]],
  [
    "a new volume behind one that changes",
    "## 第一卷 起\n### 开端\n### 追兵\n### 翻墙\n## 第三卷 归\n### 回城",
    ["开端 a", "追兵 b", "翻墙 c", "出城 d", "回城 new"],
  ],
  [
    "a volume under another name",
    "## 第二卷 归\n### 出城\n### 回城",
    ["开端 a", "追兵 b", "翻墙 c", "出城 d", "回城 new"],
  ],
  ["a number written otherwise", "## 第2卷 落\n### 第4章：出城", ["开端 a", "追兵 b", "翻墙 c", "出城 d"]],
  ["titles in bold", "## **第二卷 落**\n### **第4章 出城**", ["开端 a", "追兵 b", "翻墙 c", "出城 d"]],
  ["chapters without their volume", "### 开端\n### 翻墙\n### 追兵", ["开端 a", "翻墙 c", "追兵 b", "出城 d"]],
  ["volumes without chapters", "## 第一卷 起\n本卷走向：乱", []],
  ["chapters outside any volume", "### 开端\n### 追兵\n## 第二卷 落\n### 出城", []],
])("every text stays with its chapter: %s", (_, reply, chapters) => expect(merged(reply)).toEqual(chapters));

test.each([
  [
    "a third volume",
    "## 第三卷\n### 未命名\n北上。\n### 未命名\n遇雪。\n### 未命名\n入关。",
    [
      "a 进城。 目的a",
      "b 遇敌。 目的b",
      "c 翻墙。 目的c",
      "d 渡河。",
      "e 上岸。",
      "new 北上。",
      "new 遇雪。",
      "new 入关。",
    ],
  ],
  [
    "without the second chapter",
    "## 第一卷\n### 未命名\n进城。\n### 未命名\n翻墙。",
    ["a 进城。 目的a", "c 翻墙。 目的c", "d 渡河。", "e 上岸。"],
  ],
])("chapters that are all called the same keep their texts and aims: %s", (_, reply, chapters) => {
  const chapter = (id: string, plan: string) => `### 未命名 <!-- cid:${id.repeat(8)} -->\n${plan}\n`;
  const planned = (id: string, plan: string) => chapter(id, `细度：细纲\n- 目的：目的${id}\n\n${plan}`);
  const first = planned("a", "进城。") + planned("b", "遇敌。") + planned("c", "翻墙。");
  const text = `## 第一卷\n${first}## 第二卷\n${chapter("d", "渡河。")}${chapter("e", "上岸。")}`;
  const current = parseOutline(text);
  const { outline: result, settleIds } = mergeOutlinePatch(current, parseOutlinePatch(reply, text) ?? expect.fail());
  settleIds(outlineChapters(current).map(({ index, title, id = "" }) => ({ index, title, id })));
  const known = (id = "") => (/^([a-e])\1+$/.test(id) ? id[0] : "new");
  const found = outlineChapters(result).map(({ id, summary, purpose = "" }) => `${known(id)} ${summary} ${purpose}`);
  expect(found.map((line) => line.trim())).toEqual(chapters);
});

test("the lines that a reply leaves out stay with their chapter", () => {
  const current = parseOutline(outline);
  const patch = parseOutlinePatch("## 第一卷 起\n### 开端\n夜里进城。", outline) ?? expect.fail();
  const { outline: result, settleIds } = mergeOutlinePatch(current, patch);
  settleIds(outlineChapters(current).map(({ index, title, id = "" }) => ({ index, title, id })));
  expect(outlineChapters(result)[0]).toMatchObject({
    summary: "夜里进城。",
    fidelity: "detail",
    purpose: "进城",
    hook: "悬念未解｜门开了",
  });
});

test.each([
  ["（已删除第3、4章，其余章节保持不变）", [3, 4]],
  ["（第二章～第四章《渡口》已按要求删除；其他章同原文）", [2, 3, 4]],
  ["（第3章删去了打斗，其余章节保持不变）", []],
  ["（第2~4章已删除，其余章节保持不变）", [2, 3, 4]],
  ["（已删除「渡口」一章，其余章节保持不变）", ["渡口"]],
  ["（已删去一章，其余章节保持不变）", []],
  ["（第3、4两章已合并成一章，其余章节保持不变）", [3, 4]],
  ["（已删除第3章「渡口」一章，其余章节保持不变）", [3]],
  ["（原第3章《老艄公》已并入第4章，其余章节保持不变）", [3]],
  ["### 第3章 老艄公（已删除）", ["第3章 老艄公"]],
  ["### 老艄公\n（已删除）", ["老艄公"]],
  ["注：已删除原第3章《老艄公》，后续章节序号顺延。", [3]],
  ["根据您的要求删掉了第3章「老艄公」，后面的章节依次前移，内容不变。", [3]],
])("chapters that a reply calls gone: %s", (remark, removed) => {
  expect(readOmissions(remark)).toMatchObject({ text: expect.stringMatching(/^\s*$/), removed });
});

test.each([
  ["（其余章节保持不变）", ["all"]],
  ["（第1~2章同原文）\n### 翻墙\n他没有翻墙。", [1, 2]],
  ["### 翻墙\n他没有翻墙。\n……（后续章节略）", ["all"]],
  ["（前三章已写成，保持不变）\n### 渡口\n船没来。", ["written"]],
  ["### 开端\n同原文\n### 追兵（不变）", []],
  ["### 夜渡\n细度：细纲\n（本章内容不变）", []],
  ["### 第6~8章\n细度：细纲\n（保持不变）\n### 渡口\n船没来。", [6, 7, 8]],
  ["### 翻墙\n他没有翻墙。\n\n**修改说明**\n- 改了翻墙；\n- 其余章节未动。", ["noted"]],
  ["（现有章节保持不变）\n### 渡口\n船没来。", ["all"]],
])("which of the chapters that it lacks a reply says stay: %j", (reply, kept) => {
  expect(readOmissions(reply).kept).toEqual(kept);
});

test.each([
  ["### 《夜渡》（修改版）", "### 《夜渡》", []],
  ["### 新增：沉船", "### 沉船", []],
  ["### 第8章（新增）：沉船", "### 第8章沉船", []],
  ["### 凿船（原第7章 夜渡）", "### 凿船", [{ title: "凿船", number: 7, name: "夜渡" }]],
  ["### 凿船（修改，原“夜渡”）", "### 凿船", [{ title: "凿船", number: 0, name: "夜渡" }]],
  ["### 第7章 夜渡 → 凿船", "### 凿船", [{ title: "凿船", number: 7, name: "夜渡" }]],
  ["### 水下（原第7章后半）", "### 水下（原第7章后半）", []],
  ["### 第3章 灯（重写）", "### 第3章 灯（重写）", []],
])("what a model notes in a heading is no part of the title, unless it is the author's: %s", (line, text, renamed) => {
  expect(readOmissions(line, ["夜渡", "灯（重写）"])).toMatchObject({ text, renamed });
});

test.each([
  ["细度：细纲（不变）\n- 目的：不变\n- **伏笔**：不变", ""],
  ["细度：细纲\n（梗概、钩子均不变）", ""],
  ["船没来。\n- 伏笔：埋玉佩（不变）", "\n船没来。\n- 伏笔：埋玉佩"],
])("what is said to stay in a chapter is none of its lines: %j", (lines, left) => {
  expect(readOmissions(`### 夜渡\n${lines}`)).toMatchObject({ text: `### 夜渡${left}`, kept: [] });
});

test("only whole chapters are called new, and not those that have an old title", () => {
  const headings = [
    "渡口（新增）",
    "新增：沉船",
    "第8章（新增）：水下",
    "夜渡（略有新增）",
    "凿船（新增，原“夜渡”）",
    "新增的坟",
    "盐车（新增）",
    "第3章（新增）",
  ];
  const reply = headings.map((heading) => `### ${heading}`).join("\n");
  // 盐车 may come from another volume, and bring its text along.
  expect(readOmissions(reply, ["盐车", "第3章"]).added).toEqual(["渡口", "沉船", "水下", "第3章"]);
});

test("a bare heading above one that stays is no remark on it", () => {
  expect(readOmissions("### 第1章\n### 第2章（不变）").text).toBe("### 第1章\n### 第2章");
});

test("a hook below the summary takes the place of the old one, and what a volume's note leaves out stays", () => {
  const current = parseOutline(
    outline.replace("## 第一卷 起\n", "## 第一卷 起\n\n卷走向：他要出城。\n\n节奏相位：蓄势\n\n"),
  );
  const { text } = readOmissions(
    "## 第一卷 起\n卷走向：（不变）\n节奏相位：攀升\n### 开端\n夜里进城。\n- 钩子：局面失控｜火起了",
  );
  const { outline: result, settleIds } = mergeOutlinePatch(current, parseOutlinePatch(text, outline) ?? expect.fail());
  settleIds(outlineChapters(current).map(({ index, title, id = "" }) => ({ index, title, id })));
  expect(result.volumes[0]?.note).toMatchObject({ brief: "他要出城。", phase: "攀升" });
  expect(outlineChapters(result)[0]).toMatchObject({ summary: "夜里进城。", hook: "局面失控｜火起了" });
});

test.each([
  ["最后加一章", "他要进城。\n\n> 不写京城。"],
  ["第一卷的备注删掉", "他要进城。"],
])("the author's note on a volume goes only where he wants it gone: %s", (wish, brief) => {
  const text = outline.replace("## 第一卷 起\n", "## 第一卷 起\n\n卷走向：他要出城。\n\n> 不写京城。\n\n");
  const patch = parseOutlinePatch("## 第一卷 起\n卷走向：他要进城。\n### 开端\n进城。", text) ?? expect.fail();
  const [volume] = mergeOutlinePatch(parseOutline(text), patch, { wish }).outline.volumes;
  expect(volume?.note?.brief).toBe(brief);
});

test("a reply with no more than where a volume goes changes that alone", () => {
  const { text, ...omissions } = readOmissions("## 第一卷 起\n卷走向：他要出城。\n（各章不变）");
  const current = parseOutline(outline);
  const listed = parseOutlinePatch(text, outline, { mayLackChapters: true }) ?? expect.fail();
  const patch = withUnlistedChapters(listed, current, { ...omissions, instruction: "补上卷走向", written: new Set() });
  const [volume] = mergeOutlinePatch(current, patch).outline.volumes;
  expect(volume?.note?.brief).toBe("他要出城。");
  expect(volume?.chapters).toEqual(current.volumes[0]?.chapters);
});

test.each([
  ["copied without its scenes", "进城。", "加一章，埋个伏笔", "进城。\n- 节拍：验身 ｜ 约800字"],
  ["copied with a clue alone", "进城。\n- 伏笔：埋铜钥", "加一章", "进城。\n- 伏笔：埋铜钥\n- 节拍：验身 ｜ 约800字"],
  ["told in other words", "夜里，他进城！", "改成夜里", "夜里，他进城！\n- 节拍：验身 ｜ 约800字"],
  ["given another plot", "他渡河。", "改成水路", "他渡河。"],
  ["to lose its scenes", "进城。", "节拍太碎，都去掉", "进城。"],
])("the scenes of a chapter %s", (_, summary, wish, expected) => {
  const current = parseOutline(outline.replace("进城。\n", "进城。\n- 节拍：验身 ｜ 约800字\n"));
  const patch = parseOutlinePatch(`## 第一卷 起\n### 开端\n${summary}`, outline) ?? expect.fail();
  const { outline: result, settleIds } = mergeOutlinePatch(current, patch, { wish });
  settleIds(outlineChapters(current).map(({ index, title, id = "" }) => ({ index, title, id })));
  expect(outlineChapters(result)[0]?.summary).toBe(expected);
});

test.each([
  ["改第3章的梗概", ["### 第3章 翻墙", "## 第二卷 落\n（第4~4章，略）"]],
  ["第二卷太平", ["（第1~3章，略）", "### 第4章 出城"]],
  ["第 3~4 章都要改", ["### 第3章 翻墙", "### 第4章 出城"]],
])("of a long outline the model gets what is to be changed: %s", (instruction, parts) => {
  const text = outlineNamedIn(instruction, parseOutline(outline)) ?? "";
  expect(parts.filter((part) => !text.includes(part))).toEqual([]);
  expect(outlineNamedIn("写好一点", parseOutline(outline))).toBeUndefined();
});
