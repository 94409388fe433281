/** Models like tables. What stands in one has to arrive as if it had come in the list that was asked for. */
import { expect, test } from "vitest";
import { splitBeatsReply } from "../core/chapters/beats/beats-reply.ts";
import { rosterLines } from "../core/planning/bible/generate-characters.ts";
import { generatedEntities } from "../core/planning/bible/generated-ledgers.ts";
import { parseVolumeSequence } from "../core/planning/outline/volume-sequence.ts";
import {
  hasForeshadowChanges,
  mergeForeshadowPatch,
  mergeTimelinePatch,
} from "../core/project/canon/ledger-patches.ts";
import { parseCanonPatch } from "../core/project/canon/staged-patches.ts";
import { parseKnowledgeNote } from "../core/project/knowledge/ledger.ts";
import { parseStateChanges } from "../core/project/ledgers/character-state.ts";
import { parseForeshadowUpdates } from "../core/project/ledgers/foreshadow-edits.ts";
import { parseVolumeChapterList, parseVolumePlan } from "../core/project/outline/volume-plan.ts";

/** "人物 位置 / 林舟 祠堂": a row after the other. "·" is an empty cell. */
function table(rows: string): string {
  // Cells are split at blanks and rows at "/", so neither can stand inside a cell. "人物 位置 / 林舟 祠堂"
  // becomes "| 人物 | 位置 |", then "| :--- | :--- |", then "| 林舟 | 祠堂 |".
  const [head = [], ...others] = rows.split("/").map((row) => row.trim().split(/\s+/));
  const line = (cells: readonly string[]) => `| ${cells.map((cell) => (cell === "·" ? "" : cell)).join(" | ")} |`;
  // The row of dashes is made from the head, so it has as many cells as there are columns.
  return [line(head), line(head.map(() => ":---")), ...others.map(line)].join("\n");
}

/**
 * Each entry fills two cells of the table, stage and title, and in the list stands as it is in the
 * heading, so both sides come from the same words.
 */
const UNITS = ["入卷 空页", "试错 撬锁", "决战 议事"];

// Each case has a name, a reader, a reply with tables and the same reply as a list. The cases also
// fix how columns are understood: an empty cell leaves its field out, two rows about 林舟 end up
// under one heading, "已回收" counts as "回收", and both "800" and "约600字" are read as lengths. A
// column may also count for nothing: the remark "他看了一眼" has no counterpart in its list.
test.each<[string, (reply: string) => unknown, string, string]>([
  [
    "where people stand",
    parseStateChanges,
    table("操作 姓名 位置 伤势 / 更新 林舟 祠堂 左臂 / 新增 守夜人 城里 ·"),
    "## 更新：林舟\n- 位置：祠堂\n- 伤势：左臂\n## 新增：守夜人\n- 位置：城里",
  ],
  [
    "a field of somebody in each row",
    parseStateChanges,
    table("人物 字段 新值 / 林舟 位置 祠堂 / 林舟 持有 族谱 / 二伯 位置 城里"),
    "## 林舟\n- 位置：祠堂\n- 持有：族谱\n## 二伯\n- 位置：城里",
  ],
  [
    "fields below a heading",
    parseStateChanges,
    `## 更新：林舟\n${table("标签 值 / 位置 祠堂")}`,
    "## 更新：林舟\n- 位置：祠堂",
  ],
  [
    "what became of clues",
    parseForeshadowUpdates,
    table("伏笔 动作 说明 / 「缺角灵牌」 提及 他看了一眼 / 半张地契 已回收 ·"),
    "- 提及：缺角灵牌\n- 回收：半张地契",
  ],
  [
    "who knows what",
    parseKnowledgeNote,
    `${table("类型 姓名 关键词 / 已知 林舟 族谱、撕页")}\n\n${table("姓名 已知 未知 / 二伯 地契 祠堂")}`,
    "- 已知：林舟｜族谱、撕页\n- 已知：二伯｜地契\n- 未知：二伯｜祠堂",
  ],
  [
    "what a chapter brings for the ledgers",
    (reply) => parseCanonPatch(reply).sections,
    `### 人物状态\n${table("姓名 位置 状态 / 苏瑶 雁门关 负伤")}\n### 新实体\n${table("名称 类型 别名 / 寒铁令 物品 铁令")}\n### 伏笔\n${table("标题 状态 说明 / 玉佩 埋设 前朝年号")}`,
    "### 人物状态\n- 苏瑶：位置 雁门关；状态 负伤\n### 新实体\n- 寒铁令：物品；别名：铁令\n### 伏笔\n- 玉佩：埋设；前朝年号",
  ],
  [
    "changes of the clues",
    (reply) => [
      hasForeshadowChanges(reply),
      mergeForeshadowPatch("## 伏笔：灵牌\n- 状态：埋设\n- 埋设章：1", reply, 3),
    ],
    `${table("伏笔 动作 / 灵牌 回收")}\n\n${table("操作 标题 状态 埋设章 / 新增悬念 谁撕了族谱 埋设 2")}`,
    "- 回收：灵牌\n\n## 新增悬念：谁撕了族谱\n- 状态：埋设\n- 埋设章：2",
  ],
  [
    "new events",
    (reply) => mergeTimelinePatch("", reply),
    table("操作 事件标题 章 时间 事件 / 新增 翻族谱 2 次日 少了一页"),
    "## 新增：翻族谱\n- 章：2\n- 时间：次日\n- 事件：少了一页",
  ],
  [
    "names of the book",
    generatedEntities,
    table("实体名 类型 别名 状态 / 林远山 人物 老账房、二伯 死亡 / 祠堂 地点 · ·"),
    "## 林远山\n- 类型：人物\n- 别名：老账房、二伯\n- 状态：死亡\n## 祠堂\n- 类型：地点",
  ],
  ["people", rosterLines, table("姓名 简介 定位 / 林舟 守祠人的儿子 主角"), "- 林舟：守祠人的儿子（主角）"],
  [
    "beats",
    splitBeatsReply,
    table("序号 节拍 目标 冲突 字数 标记 / 1 翻墙 找族谱 守夜人来了 800 爽点 / 2 开口 脱身 门锁着 约600字 ·"),
    "- 节拍：翻墙｜目标：找族谱｜冲突：守夜人来了｜约800字｜爽点\n- 节拍：开口｜目标：脱身｜冲突：门锁着｜约600字",
  ],
  [
    "chapters",
    (reply) => parseVolumeChapterList("第一卷", reply),
    table(
      "章 章名 梗概 钩子 / 第1章 空页 林舟翻进祠堂。 悬念未解｜谁撕的 / 第2章 认罪书 他找到一封信。 代价逼近｜报官",
    ),
    "### 空页\n林舟翻进祠堂。\n- 钩子：悬念未解｜谁撕的\n### 认罪书\n他找到一封信。\n- 钩子：代价逼近｜报官",
  ],
  [
    "volumes",
    parseVolumePlan,
    table("卷 卷名 走向 建议章数 节奏相位 / 第一卷 旧祠 林舟回乡。 18 蓄势 / 第二卷 河灯 信是假的。 22 高潮"),
    "## 第一卷 旧祠\n林舟回乡。\n建议章数：18\n节奏相位：蓄势\n## 第二卷 河灯\n信是假的。\n建议章数：22\n节奏相位：高潮",
  ],
  [
    "units of a volume",
    parseVolumeSequence,
    table(
      `单元 段位 标题 章数 目标 冲突 ${UNITS.map((unit, at) => `/ 第${at + 1}单元 ${unit} 3 看族谱 锁门`).join(" ")}`,
    ),
    UNITS.map((unit, at) => `### 第${at + 1}单元 ${unit}\n- 章数：3\n- 目标：看族谱\n- 冲突：锁门`).join("\n"),
  ],
])("a table tells as much as a list: %s", (_, read, tabled, listed) => {
  // Both replies go through the same reader and only the results are compared, so a case need not
  // spell out the reader's own format and stays valid when that format changes.
  expect(read(tabled)).toEqual(read(listed));
  // Without this, a reader that understood neither reply would pass, since two empty results are
  // equal too.
  expect(read(listed)).not.toEqual(read(""));
});

// The counterpart to the cases above: a table in the text of a chapter must not be taken for a
// plan only because it looks like one.
test("the panel of a game in the story is no table of beats", () => {
  // Shares the column "目标" with a real table of beats but has none for the beat itself, so that
  // one common heading must not be enough.
  const panel = table("任务 目标 奖励 / 寻灯 找到灯芯 十枚灵石");
  // The real beat comes first as a list, then the story with the panel inside it. The panel has to
  // stay in the prose character for character, with its head and its row of dashes.
  expect(splitBeatsReply(`- 节拍：翻墙｜目标：出城\n\n他打开面板。\n${panel}`).prose).toContain(panel);
});
