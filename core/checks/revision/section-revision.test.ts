import { expect, test } from "vitest";
import { mergeSectionPatchDraft } from "./section-revision.ts";

const CARD =
  "# 人物设定\n\n## 林青\n\n- 目标：报仇\n- 性格：冷\n  外冷内热\n\n### 外貌\n\n左颊有疤。\n\n## 沈舟\n\n船夫。\n";
/** For an author who wants to keep what a reply leaves out. */
const merged = (doc: string, text: string, kind: "characters" | "world") =>
  mergeSectionPatchDraft(doc, { text, truncated: false }, kind, undefined, () => true);
const revised = (text: string) => merged(CARD, text, "characters");

test.each([
  ["all of it", "## 更新：林青\n（不变）", CARD],
  ["the rest", "## 更新：林青\n- 目标：回家\n（其余内容保持不变）", CARD.replace("报仇", "回家")],
  [
    "a value and a part",
    "## 更新：林青\n- 目标：回家\n- **性格**：不变\n\n### 外貌\n\n（同原文）",
    CARD.replace("报仇", "回家"),
  ],
  ["a value in a counted list", "## 更新：林青\n1. **目标**：回家\n2. **性格**：不变", CARD.replace("报仇", "回家")],
  ["what it calls 其他", "## 更新：林青\n- 目标：回家\n- 其他：不变", CARD.replace("报仇", "回家")],
  ["what it names", "## 更新：林青\n- 目标：回家\n（性格、外貌部分保持不变）", CARD.replace("报仇", "回家")],
  [
    "what stands before the words",
    "## 更新：林青\n- 目标：回家\n- 性格：冷（不变）\n\n（外貌同原文）",
    CARD.replace("报仇", "回家"),
  ],
  [
    "all but a part that is given",
    "## 更新：林青\n（其余内容不变）\n\n### 外貌\n左颊有疤，右眼失明。",
    CARD.replace("有疤", "有疤，右眼失明"),
  ],
  [
    "a part, with a line more",
    "## 更新：林青\n（其余内容不变）\n\n### 外貌\n原文保留，补充：右眼失明。",
    CARD.replace("左颊有疤。", "左颊有疤。\n\n右眼失明。"),
  ],
  [
    "other sections, behind a whole one",
    `## 更新：林青\n${CARD.slice(CARD.indexOf("- 目标"), CARD.indexOf("## 沈舟")).replace("报仇", "回家")}（其余内容保持不变）`,
    CARD.replace("报仇", "回家"),
  ],
  [
    "its only line",
    "## 更新：沈舟\n- 新伤：左臂\n（其余内容保持不变）",
    CARD.replace("船夫。", "船夫。\n- 新伤：左臂"),
  ],
])("a section keeps what the reply calls unchanged: %s", (_, reply, expected) => {
  expect(revised(reply)).toBe(expected);
});

test("a volume's new block takes the old one's place, though the reply calls the rest unchanged", () => {
  const story = "# 故事主线\n\n## 主线梗概\n\n**【第一卷：灯】**\n\n点灯。\n\n**【第二卷：潮】**\n\n涨潮。\n";
  const text = "## 更新：主线梗概\n**【第一卷：灯】**\n\n灭灯。\n\n（其余内容保持不变）";
  expect(mergeSectionPatchDraft(story, { text, truncated: false }, "synopsis")).toBe(story.replace("点灯", "灭灯"));
});

test.each(["### 第一卷：灯", "**第一卷：灯**"])("a volume's new block may stand below %s", (label) => {
  const story = "# 故事主线\n\n## 主线梗概\n\n**【第一卷：灯】**\n\n点灯。\n\n**【第二卷：潮】**\n\n涨潮。\n";
  const text = `## 更新：主线梗概\n${label}\n灭灯。`;
  expect(mergeSectionPatchDraft(story, { text, truncated: false }, "synopsis")).toBe(story.replace("点灯", "灭灯"));
});

const STORY = `# 故事主线

## 主线梗概

**【第1卷：灯】**

他点起了灯。

**【第2卷：潮】**

潮水淹了码头。

**【第3卷：岸】**

他上了岸。

## 结局

灯灭。
`;

test.each([
  ["another name", "第3卷改名叫归", "**【第3卷：归】**\n\n他上了岸。", STORY.replace("3卷：岸", "3卷：归")],
  [
    "another name and text",
    "第3卷改成回家",
    "**【第3卷：归】**\n\n回家。",
    STORY.replace("岸】**\n\n他上了岸", "归】**\n\n回家"),
  ],
  ["a blank for the colon", "第2卷写成退潮", "**【第2卷 潮】**\n\n退潮了。", STORY.replace("潮水淹了码头", "退潮了")],
  [
    "a numeral, and a note",
    "第2卷写成退潮",
    "【第二卷：潮】（已修改）\n\n退潮了。",
    STORY.replace("潮水淹了码头", "退潮了"),
  ],
  [
    "one more, with a number that is taken",
    "第1卷后面加一卷",
    "**【第2卷：雾】**\n\n起雾了。",
    STORY.replace("**【第2卷", "**【第2卷：雾】**\n\n起雾了。\n\n**【第2卷"),
  ],
  [
    "one more, and new numbers for those behind it",
    "第1卷后面加一卷",
    "**【第2卷：雾】**\n\n起雾了。\n\n**【第3卷：潮】**\n\n（不变）\n\n**【第4卷：岸】**\n\n（不变）",
    STORY.replace("3卷：岸", "4卷：岸").replace("**【第2卷", "**【第2卷：雾】**\n\n起雾了。\n\n**【第3卷"),
  ],
])("a volume is known by its number or its name: %s", (_, wish, blocks, expected) => {
  const text = `## 更新：主线梗概\n\n${blocks}`;
  expect(mergeSectionPatchDraft(STORY, { text, truncated: false, wish }, "synopsis")).toBe(expected);
});

test("a volume that goes on behind what it calls unchanged has both", () => {
  const story = "# 故事主线\n\n## 主线梗概\n\n**【第一卷：灯】**\n\n点灯。\n\n**【第二卷：潮】**\n\n涨潮。\n";
  const text = "## 更新：主线梗概\n**【第一卷：灯】**\n（前文不变）\n灯灭了。";
  expect(mergeSectionPatchDraft(story, { text, truncated: false }, "synopsis")).toBe(
    story.replace("点灯。", "点灯。\n\n灯灭了。"),
  );
});

test("a document's last line stays, however much it sounds like a model", () => {
  const card = `${CARD.trimEnd()}\n全书共三卷，合计九十章。\n`;
  const text = "## 更新：沈舟\n\n船夫，会水。\n全书共三卷，合计九十章。";
  expect(mergeSectionPatchDraft(card, { text, truncated: false }, "characters")).toBe(
    card.replace("夫。", "夫，会水。"),
  );
});

test.each([
  ["### 更新：林青\n- 目标：回家\n\n## 更新：沈舟\n水鬼。"],
  ["## 更新：林青\n- 目标：回家\n\n### 更新：沈舟\n水鬼。"],
])("each person's change is his own, on whatever level it stands: %j", (reply) => {
  expect(revised(reply)).toBe(CARD.replace("报仇", "回家").replace("船夫", "水鬼"));
});

const WORLD = `# 世界观设定

## 势力

### 朝廷

- 首领：太后
- 立场：压住边军

### 灯司

- 首领：司正
- 据点：灯楼

## 规矩

官府每年抄一遍，贴在城门上。

- 夜里不点红灯
- 灯契两人同烧
- 命灯不可示人
- 吹灯要谢

## 货币

| 名 | 价 |
|---|---|
| 铜 | 1 |
| 银 | 100 |

不得私铸。
`;
const RULES = WORLD.slice(WORLD.indexOf("官府"), WORLD.indexOf("\n\n## 货币"));

test.each([
  ["one field", "## 更新：势力\n### 灯司\n- 据点：永巷", WORLD.replace("灯楼", "永巷")],
  ["a new part", "## 更新：势力\n### 水帮\n崔三娘的。", WORLD.replace("灯楼\n", "灯楼\n\n### 水帮\n崔三娘的。\n")],
  ["a heading for a label", "## 更新：势力\n### 灯司\n#### 据点\n永巷", WORLD.replace("灯楼", "永巷")],
  ["a point in other words", "## 更新：规矩\n- 灯契三人同烧", WORLD.replace("两人", "三人")],
  ["another point", "## 更新：规矩\n- 鬼灯不可追", WORLD.replace("要谢\n", "要谢\n- 鬼灯不可追\n")],
  ["a point that is told to go", "## 更新：规矩\n- ~~吹灯要谢~~", WORLD.replace("- 吹灯要谢\n", "")],
  [
    "a part that is told to go",
    "## 更新：势力\n### 灯司\n（已删除）",
    WORLD.replace("\n### 灯司\n\n- 首领：司正\n- 据点：灯楼\n", ""),
  ],
  ["a field of one part", "## 更新：势力\n### 朝廷\n- 首领：幼主", WORLD.replace("太后", "幼主")],
  ["another row", "## 更新：货币\n| 金 | 1000 |", WORLD.replace("| 100 |\n", "| 100 |\n| 金 | 1000 |\n")],
  ["no need for a change", "## 更新：规矩\n经检查无矛盾，维持原文。", WORLD],
])("what a part of a section passes over stays: %s", (_, text, expected) => {
  expect(merged(WORLD, text, "world")).toBe(expected);
});

test.each([
  ["one point less", RULES.replace("- 命灯不可示人\n", "")],
  ["other marks", RULES.replaceAll("- ", "* ")],
  ["other points, and fewer", "- 渡口收两份钱\n- 三更以后不开门\n- 见了官差先蹲下"],
  ["an empty label", "- 规矩："],
  ["all in other words", "城门上贴着四条。\n\n- 红灯只报丧\n- 烧契须双方在场\n- 不看别人的灯\n- 灭灯前先道谢"],
  ["prose instead of a list", "夜里不点红灯，命灯也不可示人。"],
])("a whole new version takes the section's place: %s", (_, text) => {
  const draft = { text: `## 更新：规矩\n${text}`, truncated: false };
  expect(mergeSectionPatchDraft(WORLD, draft, "world")).toBe(WORLD.replace(RULES, text));
});

test.each(["（其余小节保持不变）", "其余内容未作改动。"])(
  "what was to go stays away, though the reply closes with %s",
  (closing) => {
    const text = `## 更新：规矩\n${RULES.replace("- 命灯不可示人\n", "")}\n\n${closing}`;
    const draft = { text, truncated: false, wish: "命灯那条不要了" };
    expect(mergeSectionPatchDraft(WORLD, draft, "world")).toBe(WORLD.replace("- 命灯不可示人\n", ""));
  },
);

test("a card that is written anew has nothing of its old lists", () => {
  const card = "# 人物设定\n\n## 林青\n\n- 目标：报仇\n\n### 口头禅\n\n- 不必谢\n- 拿钱来\n";
  const text = "## 更新：林青\n- 目标：回家\n\n### 口头禅\n\n- 天晴了\n- 走慢些";
  expect(mergeSectionPatchDraft(card, { text, truncated: false }, "characters")).toBe(
    card.replace("报仇", "回家").replace("不必谢", "天晴了").replace("拿钱来", "走慢些"),
  );
});
