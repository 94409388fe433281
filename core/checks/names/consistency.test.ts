import { expect, test } from "vitest";
import { parseEntities } from "../../project/bible/entities.ts";
import { consistencyContext, consistencyIssues, scanChapterConsistency } from "./consistency.ts";

const check = (entities: string, chapters: readonly string[], ignored: readonly string[] = []) => {
  const context = consistencyContext(parseEntities(entities));
  const scans = chapters.map((content, i) => scanChapterConsistency(context, { index: i + 1, content }));
  return consistencyIssues(context, scans, ignored);
};
const titles = (...args: Parameters<typeof check>) => check(...args).map(({ title }) => title);

test("a misspelt name is one finding, whatever shorter names it resembles", () => {
  const [issue, ...others] = check("## 林晚\n\n## 林晚晴", ["林晓晴来了。", "林晓晴走了。"]);
  expect(others).toEqual([]);
  expect(issue).toMatchObject({
    id: "drift:林晓晴",
    severity: "warning",
    entity: "林晚晴",
    message: "「林晓晴」与实体「林晚晴」写法相近（编辑距离 1），全书出现 2 次，疑似写法漂移或错别字",
  });
  expect(titles("## 林晚\n\n## 林晚晴", ["林晓晴来了。", "林晓走了。"])).toContain("林晓");
});

test.each([
  ["one wrong character", "## 林晚\n- 别名：小晚", "林晓和小晚、林晚都在。", ["林晓"]],
  ["a wrong surname", "## 诸葛长明", "朱葛长明来了。", ["朱葛长明"]],
  ["two that sound like the right ones", "## 林晚晴", "林婉清来了。", ["林婉清"]],
  ["two that changed places", "## 林晚晴", "林晴晚也在。", ["林晴晚"]],
  ["somebody else of the family", "## 林晚晴\n\n## 周安", "林小青来了，周明也来了。", []],
  ["a form of address", "## 林小雨\n\n## 慕容雪", "林小姐请坐，林小少爷也请。慕容家来了人。", []],
  ["ordinary words that begin like names", "## 听雨楼\n\n## 周安\n\n## 方源", "周围听的人多，方圆十里，时间不早。", []],
  ["a word that begins within", "## 人族\n- 类型：势力", "别让人注意。", []],
  [
    "a word that begins with the name's last character",
    "## 方鸿渐\n\n## 顾长明",
    "跟方家渐渐隔离了。顾家明日请客。",
    [],
  ],
  ["the same behind a common slip", "## 沈清秋", "沈青秋天天来。", ["沈青秋"]],
  ["a mountain with the beginning of a school's name", "## 青云门\n- 类型：势力", "青云峰上，青芸门里。", ["青芸门"]],
  ["a name of five characters", "## 北境大营主", "北境小营主来了。", []],
  ["letters within", "## 林晚晴", "林A晴来了。", []],
  ["a dismissed word", "## 林晚晴", "林晓晴来了。", []],
])("spelling: %s", (_, entities, text, found) => {
  expect(titles(entities, [text], ["drift:林晓晴"])).toEqual(found);
});

test.each([
  ["a dead man draws his sword", "## 陈平\n- 状态：已死亡\n- 死亡章：1", "陈平挥剑砍来。", ["陈平"]],
  ["somebody remembers him", "## 陈平\n- 状态：已死亡\n- 死亡章：1", "他想起陈平挥剑的样子。", []],
  ["his death is spoken of", "## 陈平\n- 状态：已死亡\n- 死亡章：1", "陈平死后，谁也没有笑过。", []],
  ["others act for him", "## 陈平\n- 状态：死亡\n- 死亡章：1", "他替陈平打赢了这一仗。", []],
  ["he kills somebody", "## 陈平\n- 状态：死亡\n- 死亡章：1", "陈平一剑刺死了守卫。", ["陈平"]],
  ["somebody killed him", "## 陈平\n- 状态：死亡\n- 死亡章：1", "他砍死陈平就跑，说陈平被打死了也活该。", []],
  ["he glares like one alive", "## 陈平\n- 状态：死亡\n- 死亡章：1", "陈平死死盯着他，拔出剑来。", ["陈平"]],
  [
    "his name holds what others do",
    "## 令狐冲\n- 状态：死亡\n- 死亡章：1",
    "江湖上再没有令狐冲这样的人。令狐冲，令狐冲。",
    [],
  ],
  ["another man with a longer name acts", "## 陈平\n- 状态：死亡\n- 死亡章：1\n\n## 陈平安", "陈平安挥剑砍来。", []],
  ["he dies in this chapter", "## 陈平\n- 状态：死亡\n- 死亡章：2", "陈平挥剑砍来。", []],
  ["nobody knows when he died", "## 陈平\n- 状态：死亡", "陈平挥剑砍来。", []],
  ["an entry without a name", "## \n- 状态：死亡\n- 死亡章：1", "他挥剑砍来。", []],
])("the dead: %s", (_, entities, text, found) => {
  expect(titles(entities, ["", text])).toEqual(found);
});

test("a dead character's chapters are named once each", () => {
  const [issue] = check("## 陈平\n- 状态：死亡\n- 死亡章：1", ["", "陈平笑了。陈平走了。", "陈平说话。"]);
  expect(issue?.message).toBe(
    "「陈平」据词表死于第 1 章，但在之后的 第2章、第3章 出现疑似主动行为，可能是已死人物登场，请核对",
  );
  expect(issue?.occurrences.length).toBe(3);
});
