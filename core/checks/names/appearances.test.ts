import { expect, test } from "vitest";
import { parseEntities } from "../../project/bible/entities.ts";
import { appearanceCollector, appearanceWarnings, appearanceWordLists, mentionCounter } from "./appearances.ts";

const entities = parseEntities(
  "## 林晚\n- 别名：晚晚、阿晚\n\n## 旧王城\n- 类型：地点\n\n## 甲\n\n## 陈平\n- 类型：人物\n- 状态：死亡\n\n## 苏白",
);

test("people are followed by every name of theirs that is long enough to tell them", () => {
  expect(appearanceWordLists(entities)).toEqual([
    { name: "林晚", words: ["林晚", "晚晚", "阿晚"] },
    { name: "陈平", words: ["陈平"] },
    { name: "苏白", words: ["苏白"] },
  ]);
});

test("who is gone for ten chapters is missed, unless he is dead", async () => {
  const count = mentionCounter(appearanceWordLists(entities));
  const collect = appearanceCollector();
  const mentions = (texts: readonly string[]) =>
    texts.map((text, i) => ({ chapter: i + 1, counts: count(text) })).reverse();
  const texts = ["林晚晚晚来了，陈平也来了。", "旧王城空了。", "阿晚走了。"];
  const records = await collect(mentions(texts), entities);
  const lin = { name: "林晚", chapters: [1, 3], perChapter: { 1: 2, 3: 1 }, totalMentions: 3, lastChapter: 3 };
  expect(records).toEqual([
    { ...lin, status: "", deathChapter: null },
    expect.objectContaining({ name: "陈平", lastChapter: 1, status: "死亡" }),
  ]);
  expect(appearanceWarnings(records, 12)).toEqual([]);
  expect(appearanceWarnings(records, 13).map(({ name }) => name)).toEqual(["林晚"]);

  const changed = ["林晚晚晚来了。", "林晚也在。苏白到了。"];
  const later = await collect(mentions(changed), entities);
  expect(later).toEqual(await appearanceCollector()(mentions(changed), entities));
  expect(later.map(({ name, chapters }) => [name, chapters])).toEqual([
    ["林晚", [1, 2]],
    ["苏白", [2]],
  ]);
  expect(records[0]).toMatchObject(lin);
});
