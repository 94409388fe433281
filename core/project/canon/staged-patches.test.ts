import { describe, expect, test } from "vitest";
import {
  CANON_PATCH_SEPARATOR,
  dropMergedBlocks,
  parseCanonPatch,
  readStagedBlocks,
  renumberStagedBlocks,
  STAGE_HEADER,
  type StagedPatchBlock,
  splitCanonPatch,
  stageBlock,
} from "./staged-patches.ts";

const NOTHING = { people: [], entities: [], timeline: [], foreshadow: [] };

function block(chapter: number, changes: Partial<StagedPatchBlock> = {}): StagedPatchBlock {
  const sections = { ...NOTHING, people: [`苏瑶：位置 第${chapter}关`] };
  return { chapter, title: "夜宴", at: "2026-05-01 08:30", sections, auto: true, manualText: "", ...changes };
}

test.each([
  ["its exact line", CANON_PATCH_SEPARATOR.text],
  ["other dashes and another comma", "【––正文结束,以下为设定补丁––】"],
])("a patch is cut off the prose at %s", (_, line) => {
  expect(splitCanonPatch(`她走了。\n\n${line}\n\n### 伏笔\n- 玉佩：埋设\n`)).toEqual({
    prose: "她走了。\n\n",
    patch: "### 伏笔\n- 玉佩：埋设",
  });
  expect(splitCanonPatch(`她走了。\n${line}\n`)).toEqual({ prose: "她走了。\n" });
  expect(splitCanonPatch("她走了。")).toEqual({ prose: "她走了。" });
});

test("reads a patch as models write it", () => {
  const patch = [
    "- 早了一步：哪一节都不是",
    "## **人物状态**（本章）：",
    "- 苏瑶：位置 雁门关；状态 左臂负伤",
    "1、林青：状态 昏迷",
    "-老周：位置 渡口",
    "旁白",
    "#### 新词条",
    "* 寒铁令",
    "### 伏笔线索",
    "- 无",
    "### 备注",
    "- 不认得的小节",
  ].join("\n");
  const people = ["苏瑶：位置 雁门关；状态 左臂负伤", "林青：状态 昏迷", "老周：位置 渡口"];
  expect(parseCanonPatch(patch)).toEqual({
    sections: { ...NOTHING, people, entities: ["寒铁令"] },
    raw: patch,
    count: 4,
  });
});

test.each([
  ["无", true],
  ["（无）", true],
  ["## 设定补丁\n### 人物状态\n无\n### 伏笔\n- 本章无新增伏笔。", true],
  ["人物状态：无\n新实体：无", true],
  ["苏瑶受了伤", false],
  ["### 人物变化\n- 苏瑶：无", false],
])("a patch that says 无 has nothing for the author to look at: %j", (patch, isEmpty) => {
  expect(parseCanonPatch(patch)).toMatchObject({ count: 0, raw: isEmpty ? "" : patch });
});

test("what a chapter brought along is one item, however it is spread", () => {
  const patch = [
    "### 人物状态",
    "- 主角：",
    "  - 苏瑶：位置 雁门关",
    "    - 状态 左臂负伤",
    "- **林青**",
    "  - 位置：渡口",
    "  - 状态：昏迷",
    "### 新实体",
    "- 寒铁令：物品",
    "  - 别名：",
    "    - 铁令",
    "    - 令牌",
  ].join("\n");
  const { people, entities } = parseCanonPatch(patch).sections;
  expect(people).toEqual(["苏瑶：位置 雁门关；状态 左臂负伤", "林青：位置：渡口；状态：昏迷"]);
  expect(entities).toEqual(["寒铁令：物品；别名：铁令、令牌"]);
});

describe("the staging file", () => {
  const full = [3, 12, 13].reduce((stage, chapter) => stageBlock(stage, block(chapter)), "");

  test("begins with its header and gives every block back", () => {
    expect(full.startsWith(`${STAGE_HEADER}\n## 第3章 夜宴\n- 采集：2026-05-01 08:30\n### 人物状态\n- 苏瑶`)).toBe(
      true,
    );
    expect(readStagedBlocks(full)).toEqual([block(3), block(12), block(13)]);
  });

  test("keeps the order and the author's own words when a chapter is staged again", () => {
    const edited = full.replace("## 第13章", "## 我的备注\n\n问编辑。\n\n## 第13章");
    const again = stageBlock(edited, block(12, { title: "改名" }));
    expect(again).toBe(edited.replace("第12章 夜宴", "第12章 改名"));
    expect(dropMergedBlocks(again, (chapter) => chapter <= 12)).toBe(
      `${STAGE_HEADER}\n## 我的备注\n\n问编辑。\n\n${full.slice(full.indexOf("## 第13章"))}`,
    );
  });

  test("keeps a patch that nobody can read, out of reach of headings and of trigger words", () => {
    const manualText = "触发词：雨夜\n\n## 第4章\n### 人物状态\n- 苏瑶：走了";
    const stage = stageBlock(full, block(5, { sections: NOTHING, auto: false, manualText }));
    expect(stage.split("\n").filter((line) => /^\s*触发词/.test(line))).toEqual([]);
    const read = readStagedBlocks(stage);
    expect(read.map(({ chapter, auto }) => [chapter, auto])).toEqual([
      [3, true],
      [12, true],
      [13, true],
      [5, false],
    ]);
    expect(dropMergedBlocks(stage, () => true)).toContain("- 触发词：雨夜");
  });

  test("follows the outline when chapters move or go", () => {
    const after = new Map([
      [3, 3],
      [13, 11],
    ]);
    const moved = renumberStagedBlocks(full, (chapter) => after.get(chapter));
    expect(moved).toBe(full.replace("第12章 夜宴", "未识别章块").replace("第13章", "第11章"));
    expect(readStagedBlocks(moved).map(({ chapter, auto }) => [chapter, auto])).toEqual([
      [3, true],
      [0, false],
      [11, true],
    ]);
  });
});
