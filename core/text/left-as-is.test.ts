import { expect, test } from "vitest";
import {
  areOthersLeftAsIs,
  findsNothingToChange,
  isExplainedAsLeft,
  isLeftAsIs,
  isRestLeftAsIs,
  isStoryLeftOut,
  isTextLeftAsIs,
  speaksOfOld,
  tellsChange,
} from "./left-as-is.ts";

const VALUES = [
  "不变",
  "（与原文一致）",
  "仍保持原样。",
  "暂无变化",
  "与之前没有不同",
  "同上一章",
  "沿用原设定",
  "（略，同原文）",
  "**未作任何改动**",
  "（本章未涉及，保持不变）",
  "一如既往",
  "—",
  "与原角色卡一致",
  "第4~5章：略",
  "（此处省略，与原文相同）",
  "（正文已定）",
  "沿用您原来的填写",
  "（正文已写，情节照旧）",
  "（内容不变，位置前移至「喜酒」之前）",
];
const REST = [
  "（其余内容保持不变）",
  "原内容保留，补充：",
  "注：其他部分同原文",
  "其他设定沿用原版，此处不再重复列出。",
  "以下为新增内容，原有设定不作改动：",
  "（除上述修改外，其他内容均保持原样）",
  "……（此处从略）……",
  "为节省篇幅，未修改的段落不再重复。",
];
const CHAPTERS = ["其他章同原文", "（其余章节保持不变）", "后续各章照旧，不再列出。", "（第6章以后与原大纲一致）"];
const STORY = ["（其余段落保持不变）", "（以下内容与原文相同）", "其他段落未作修改", "[中间段落同原文，略]"];

const ASIDES = ["行情和抽成的说法照旧", "老魏借时间那句，接原文", "草鞋那句保留", "折寿的规则沿用原文", "中略"];
const CHANGES = ["删去以下两条：", "第4条删除，其余三条保留。", "将改为，其余不变。"];

/** What authors write: in a card, in a document, in a chapter. */
const OWN = [
  "不变，新增擦伤",
  "不变，换了策略",
  "未改变策略",
  "照旧住在城西",
  "婚期已定",
  "已定",
  "略有好转",
  "略有变化",
  "无",
  "不见了",
  "与之前不同",
  "改变现状",
  "原有设定不再沿用",
  "原有内容不保留",
  "全部保留",
  "维持表面婚约",
  "同前任掌门有旧怨",
  "其余各卷由守阁人保管",
  "原有的三座城门只剩一座",
  "官制：同前朝，唯废丞相",
  "律法：沿用旧制",
  "主线铁路只通到雾港，其余路段被炸毁",
  "其他人没动",
  "（其余的人都没动。）",
  "【其余属性不变】",
  "「其他的都不变，只把新娘换了。」",
  "编辑回信说：其余部分不变，结局重写。",
  "其他内容，法医没有写进报告。",
  "（死者其余随身物品见附表二。）",
  "一切照旧，只是没有人说话。",
  "与原作一致",
  "能力：沿用原作设定",
  "其余剧情与原作保持一致",
];

test("what models say of a text that stays, and authors of something else", () => {
  const missed = (lines: readonly string[], says: (line: string) => boolean) => lines.filter((line) => !says(line));
  expect(missed(VALUES, isLeftAsIs)).toEqual([]);
  expect(missed(REST, isRestLeftAsIs)).toEqual([]);
  expect(missed(CHAPTERS, areOthersLeftAsIs)).toEqual([]);
  expect(missed(STORY, isStoryLeftOut)).toEqual([]);
  expect(missed(ASIDES, isTextLeftAsIs)).toEqual([]);
  expect(missed(CHANGES, tellsChange)).toEqual([]);
  expect(OWN.filter((line) => isLeftAsIs(line) || tellsChange(line))).toEqual([]);
  const ownAsides = [
    "那句话他照旧没说完",
    "石碑上的文字保留至今",
    "除了策略",
    "现存抄本与原文相同的不到一半",
    "利息不变",
  ];
  expect(ownAsides.filter(isTextLeftAsIs)).toEqual([]);
});

test.each([
  ["其余内容不变，仅修改了年龄。", true],
  ["其他条目保留，新增一条：", true],
  ["（朝廷、灯司两处不变）", true],
  ["（原作人物名单其余不变）", true],
  ["（外貌、武艺沿用原作）", false],
  ["其他势力按兵不动。", false],
  ["原有的城墙保留，外面又加了一圈。", false],
])("%s speaks of what a document has already: %j", (line, speaks) => expect(speaksOfOld(line)).toBe(speaks));

test("chapters are no part of a text, and a game's words none of a story", () => {
  expect(CHAPTERS.filter(isRestLeftAsIs)).toEqual([]);
  expect(["（其余不变）", "【其余内容不变】", "照旧。"].filter(isStoryLeftOut)).toEqual([]);
});

test.each([
  ["修改要求只涉及具体章节，不影响卷走向，保持原样。", true],
  ["他改了走向，进城查账。", false],
  ["他进城查账，其余不变。", false],
  ["- 身份：守夜人\n（其他条目照旧，未作改动）", false],
  ["他改叫守夜人（其他条目照旧，未作改动）", false],
])("%s says why there is no new text: %j", (reply, says) => expect(isExplainedAsLeft(reply)).toBe(says));

test.each([
  ["经核对，现有词表已完整，无需新增。", true],
  ["主线逻辑完整，没有发现漏洞，建议保持现状。", true],
  ["时间线无需更新。", true],
  ["周九的武器改为骨牌，其余不变。", false],
  ["建议新增角色设定，其余不变。", false],
  ["抱歉，信息太少了。", false],
])("%s finds nothing to change: %j", (said, finds) => expect(findsNothingToChange(said)).toBe(finds));
