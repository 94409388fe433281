import { expect, test } from "vitest";
import { bookFiles, openTestBook } from "../../testing/written-book.ts";
import { premiseTemplate } from "../project/bible/premise.ts";
import { extractDevPackSections, markTopicReason, readTopicReason, usableDevPack } from "./development-pack.ts";

const PACK = `# 选题开发：《夜航》

## 1. 市场定位
- 能爆的原因（假设，待拆文验证）：双重身份反差

## 2. 故事引擎

### 2.1 人物圣经
- 主角：林青（医女）；欲望：查清死因；需求：学会信人
- 对手：赵无极（院判）；欲望：保住旧案

## 3. 主题与情绪

## 4. 世界规则
- 规则：见药知命；代价/压力：折寿

##  5.结构处方
- 故事形状：谜题

### 5.1 前 12 章节拍
第 2 章：目标：拿到药引；冲突：守卫盘查
**第 1 章：目标：进府**；章末钩子药是假的；转折（明线）：守卫是旧识
第 13 章：目标：太晚
`;

test("the pack's parts, each with its own heading, and the beats as records", () => {
  const sections = extractDevPackSections(PACK);
  expect(sections.bible).toMatch(/^### 2\.1 人物圣经\n- 主角：林青[^#]*保住旧案$/);
  expect(sections.world).toBe("## 4. 世界规则\n- 规则：见药知命；代价/压力：折寿");
  expect(sections.structure).toMatch(/^## {2}5\.结构处方\n.*第 13 章：目标：太晚$/s);
  expect(sections.first12Beats).toEqual([
    { chapter: 1, goal: "进府", conflict: "", turn: "守卫是旧识", hook: "药是假的" },
    { chapter: 2, goal: "拿到药引", conflict: "守卫盘查", turn: "", hook: "" },
  ]);
});

async function packFor(protagonist: string, pack = PACK) {
  const premise = premiseTemplate({ summary: "一桩旧案", protagonist });
  const book = await openTestBook(bookFiles({ "premise.md": premise, "materials/选题开发.md": pack }));
  const sections = await usableDevPack(book.context, book.project);
  return { sections, notices: book.notices.map(({ text }) => text) };
}

test.each([
  ["the same name", "林青，医女；欲望：报仇"],
  ["not chosen yet", ""],
  ["the antagonist, named in a sentence", "一个被赵无极害过的人"],
])("the pack is used for its own story: %s", async (_, protagonist) => {
  const { sections, notices } = await packFor(protagonist);
  expect(sections?.world).toContain("见药知命");
  expect(notices).toEqual([]);
});

test.each([
  ["a description with labels", "陈默，外卖员；欲望：还清家债；需求：学会信人", "陈默、外卖员"],
  ["a labelled name", "姓名：陈默；身份：外卖员", "陈默"],
  ["a list", "- 男主：陈默\n- 女主：白露", "陈默、白露"],
  ["a field of him to a line", "姓名：陈默\n规则：从不迟到\n旧案：欠债", "陈默"],
])("the pack of another story stays out, however the premise names its people: %s", async (_, protagonist, names) => {
  const { sections, notices } = await packFor(protagonist);
  expect(sections).toBeUndefined();
  expect(notices).toHaveLength(1);
  expect(notices[0]).toContain(`开发包里的人是「林青、赵无极」，创作要求的主角是「${names}」。`);
});

test("a pack without people can't be another story's", async () => {
  const { sections } = await packFor("陈默", PACK.replace(/- (主角|对手).*\n/g, ""));
  expect(sections?.first12Beats).toHaveLength(2);
});

test("a guess is marked once, in its own line, and can be read back", () => {
  const verdict = { verified: true, bookTitle: " 夜航 ", evidence: "判定「可借鉴（局部可取）」，$' 8/10" };
  const marked = markTopicReason(PACK, verdict);
  const line = "- 能爆的原因（已拆文验证：《夜航》拆书报告·判定「可借鉴（局部可取）」，$' 8/10）：双重身份反差";
  expect(marked?.markdown).toBe(PACK.replace(/- 能爆的原因.*/, () => line));
  expect(readTopicReason(marked?.markdown ?? "")).toMatchObject({ line, text: "双重身份反差", status: "verified" });
  expect(markTopicReason(marked?.markdown ?? "", verdict)).toBeUndefined();
});

test.each([
  ["no note", "- 能爆的原因：反差", "pending"],
  ["refuted, by hand", "  -  能爆的原因(拆文未证实) : 反差", "refuted"],
  ["another line", "- 能爆的原因分析：反差", undefined],
])("the state of the guess: %s", (_, line, status) => expect(readTopicReason(`甲\n${line}\n乙`)?.status).toBe(status));
