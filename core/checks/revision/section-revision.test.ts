import { expect, test } from "vitest";
import { mergeSectionPatchDraft } from "./section-revision.ts";

const CARD =
  "# 人物设定\n\n## 林青\n\n- 目标：报仇\n- 性格：冷\n  外冷内热\n\n### 外貌\n\n左颊有疤。\n\n## 沈舟\n\n船夫。\n";
const revised = (text: string) => mergeSectionPatchDraft(CARD, { text, truncated: false }, "characters");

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
    CARD.replace("左颊有疤。", "左颊有疤。\n右眼失明。"),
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
  [
    "other sections, behind a new line",
    "## 更新：沈舟\n老船夫。\n（其余内容保持不变）",
    CARD.replace("船夫", "老船夫"),
  ],
  [
    "other sections, behind a shorter version",
    "## 更新：林青\n要报仇，性格冷，外冷内热，左颊有疤。\n（其余内容保持不变）",
    "# 人物设定\n\n## 林青\n\n要报仇，性格冷，外冷内热，左颊有疤。\n\n## 沈舟\n\n船夫。\n",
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

test("a section of which only old lines are left has been cut down", () => {
  const world = "# 世界观设定\n\n## 地理\n\n北边有山。\n南边有海。\n西边有沙。\n中间是城。\n";
  const text = "## 更新：地理\n南边有海。\n\n其余小节保持不变。";
  expect(mergeSectionPatchDraft(world, { text, truncated: false }, "world")).toBe(
    "# 世界观设定\n\n## 地理\n\n南边有海。\n",
  );
});

test("a volume that goes on behind what it calls unchanged has both", () => {
  const story = "# 故事主线\n\n## 主线梗概\n\n**【第一卷：灯】**\n\n点灯。\n\n**【第二卷：潮】**\n\n涨潮。\n";
  const text = "## 更新：主线梗概\n**【第一卷：灯】**\n（前文不变）\n灯灭了。";
  expect(mergeSectionPatchDraft(story, { text, truncated: false }, "synopsis")).toBe(
    story.replace("点灯。", "点灯。\n灯灭了。"),
  );
});

test("a document's last line stays, however much it sounds like a model", () => {
  const card = `${CARD.trimEnd()}\n全书共三卷，合计九十章。\n`;
  const text = "## 更新：沈舟\n\n船夫，会水。\n全书共三卷，合计九十章。";
  expect(mergeSectionPatchDraft(card, { text, truncated: false }, "characters")).toBe(
    card.replace("夫。", "夫，会水。"),
  );
});

test("each person's change is his own, on whatever level it stands", () => {
  expect(revised("### 更新：林青\n- 目标：回家\n\n## 更新：沈舟\n水鬼。")).toMatch(
    /## 林青\n\n- 目标：回家\n\n## 沈舟\n\n水鬼。/,
  );
  expect(revised("## 更新：林青\n- 目标：回家\n\n### 更新：沈舟\n水鬼。")).toMatch(
    /## 林青\n\n- 目标：回家\n\n## 沈舟\n\n水鬼。/,
  );
});
