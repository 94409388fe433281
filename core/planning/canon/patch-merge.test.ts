import { describe, expect, test } from "vitest";
import { leastCpuTime } from "../../../testing/cpu-time.ts";
import { parseEntities } from "../../project/bible/entities.ts";
import { CANON_PATCH_DOC_ORDER, type MergedBlocks, mergePatchState } from "./patch-merge.ts";

const NOTHING = { people: [], entities: [], timeline: [], foreshadow: [] };
const [state, entities, timeline, foreshadowing] = CANON_PATCH_DOC_ORDER;

const blocks: MergedBlocks = [
  {
    chapter: 12,
    sections: {
      people: ["苏瑶：位置 雁门关；状态 左臂负伤", "没有名字的一句话", "林青：位置 渡口"],
      entities: ["寒铁令：物品，别名：铁令、令牌", "无名岛"],
      timeline: ["故事日 12：苏瑶夜出雁门关", `只有一句很长的话${"，还在说".repeat(10)}`],
      foreshadow: ["玉佩：埋设，刻着前朝年号", "收到的信：收到一封没有署名的信", "旧案：提及", "没有名字"],
    },
  },
  { chapter: 14, sections: { ...NOTHING, people: ["苏瑶：位置 京城"], foreshadow: ["玉佩：铺垫", "旧案：已回收"] } },
];

describe("ledgers take what is new, and nothing else changes", () => {
  test.each([
    [
      "people as they stand after the last chapter",
      state,
      "# 人物当前状态\n\n## 林青\n还没想好\n",
      "## 苏瑶\n- 位置：京城\n- 状态：左臂负伤\n",
    ],
    [
      "entities",
      entities,
      "",
      "# 实体词表\n\n## 寒铁令\n- 类型：物品\n- 别名：铁令、令牌\n- 首现章：12\n\n## 无名岛\n- 类型：未分类\n- 首现章：12\n",
    ],
    [
      "events",
      timeline,
      "## 进城\n- 章：第3~4章\n",
      `## 苏瑶夜出雁门关\n- 章：12\n- 时间：故事日 12\n- 事件：苏瑶夜出雁门关\n\n## 只有一句很长的话，还在说，还在说，还在说，还在说…\n- 章：12\n- 时间：\n- 事件：只有一句很长的话${"，还在说".repeat(10)}\n`,
    ],
  ])("%s", (_, document, before, added) => {
    const merged = document?.merge(before, blocks, []);
    expect(merged).toBe(before ? `${before}\n${added}` : added);
    expect(document?.merge(merged ?? "", blocks, [])).toBe(merged);
  });

  test("events that are called alike, but happen in other chapters", () => {
    const talks = [1, 2, 3].map((chapter) => ({ chapter, sections: { ...NOTHING, timeline: ["入夜：夜谈"] } }));
    const merged = timeline?.merge("## 夜谈\n- 章：1\n", talks, []) ?? "";
    expect(merged.match(/^(?:## |- 章).*/gm)).toEqual([
      "## 夜谈",
      "- 章：1",
      "## 夜谈（第2章）",
      "- 章：2",
      "## 夜谈（第3章）",
      "- 章：3",
    ]);
    expect(timeline?.merge(merged, talks, [])).toBe(merged);
  });

  test("clues, with what became of them since", () => {
    const before = "## 悬念：旧案\n- 状态：铺垫\n旁注\n";
    expect(foreshadowing?.merge(before, blocks, [])).toBe(
      [
        "## 悬念：旧案\n- 状态：回收\n旁注\n- 埋设章：12\n- 最近提及：14\n- 回收章：14\n",
        "## 伏笔：玉佩\n- 状态：铺垫\n- 埋设章：12\n- 内容：刻着前朝年号\n- 最近提及：14\n",
        "## 伏笔：收到的信\n- 状态：埋设\n- 埋设章：12\n- 内容：收到一封没有署名的信\n",
      ].join("\n"),
    );
  });
});

test.each([
  ["- 状态：死亡", ""],
  ["- 死亡章：15", ""],
  ["- 状态：死亡（假死脱身）\n- 死亡章：13", "# 人物当前状态\n\n## 苏瑶\n- 位置：京城\n"],
])("nobody comes back from the dead but who only seemed to be one (%j)", (lines, added) => {
  const people = parseEntities(`## 苏瑶姑娘\n- 别名：苏瑶\n${lines}\n`);
  expect(mergePatchState("", blocks.slice(1), people)).toBe(added);
});

test("a hundred chapters cost little more than one", async () => {
  const people = Array.from({ length: 1000 }, (_, i) => `## 伏笔：线索${i}\n- 状态：埋设\n- 埋设章：1\n`).join("\n");
  const many = Array.from({ length: 100 }, (_, i) => ({
    chapter: i + 2,
    sections: { ...NOTHING, foreshadow: Array.from({ length: 10 }, (_, j) => `线索${i * 10 + j}：提及`) },
  }));
  const time = (count: number) => leastCpuTime(() => foreshadowing?.merge(people, many.slice(0, count), []));
  const one = await time(1);
  expect(await time(100)).toBeLessThan(Math.max(100, one * 20));
});
