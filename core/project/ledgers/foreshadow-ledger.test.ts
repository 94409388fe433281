import { expect, test } from "vitest";
import { type ForeshadowEntry, parseForeshadowLedger, validateForeshadowLedger } from "./foreshadow-ledger.ts";
import {
  describeLedgerEntries,
  foreshadowNamedInPlan,
  foreshadowPlanLines,
  formatForeshadowForOutline,
  formatForeshadowForReview,
  formatForeshadowForWriting,
  orderForeshadowForWriting,
  pickForeshadowForOutline,
  pickForeshadowForReview,
  pickForeshadowForWriting,
} from "./foreshadow-lines.ts";

function clue(title: string, fields: Partial<ForeshadowEntry> = {}): ForeshadowEntry {
  const unknown = { plantedAt: null, lastMentionAt: null, resolvedAt: null };
  return { kind: "伏笔", title, status: "埋设", ...unknown, related: "", content: "", extra: [], ...fields };
}

function titles(entries: readonly ForeshadowEntry[]): string {
  return entries.map(({ title }) => title).join("、");
}

test("reads what authors and models write", () => {
  const text = `# 伏笔与悬念台账

## 悬念：谁是内鬼
- 状态：
* 埋设章: 3
- 最近提及：第9章
- 关联人物：苏瑶
- 内容：有人报信
信纸是朝中用的
- 线索：墨香

## 神秘玉佩
- 状态：回收
- 回收章：30`;
  expect(parseForeshadowLedger(text)).toEqual([
    clue("谁是内鬼", {
      kind: "悬念",
      plantedAt: 3,
      related: "苏瑶",
      content: "有人报信\n信纸是朝中用的",
      extra: [{ label: "线索", value: "墨香" }],
    }),
    clue("神秘玉佩", { status: "回收", resolvedAt: 30 }),
  ]);
});

test("names an illegal status and a repeated entry; a clue and a question may share a title", () => {
  const text = "## 伏笔：玉佩\n- 状态：进行中\n## 悬念：玉佩\n## 伏笔：玉佩\n## \n- 状态：忘了";
  expect(validateForeshadowLedger(text)).toEqual([
    "「玉佩」的状态「进行中」非法，只允许：埋设 / 铺垫 / 回收 / 废弃",
    "条目「玉佩」重复出现",
    "「（未命名）」的状态「忘了」非法，只允许：埋设 / 铺垫 / 回收 / 废弃",
  ]);
});

test("a chapter's plan brings up what it plants and what it names", () => {
  const planned = clue("玉佩", { plantedAt: 5, content: "母亲\n留下的" });
  const named = clue("内鬼", { kind: "悬念", plantedAt: 2, status: "铺垫" });
  const unplanted = clue("密信");
  const entries = [planned, named, unplanted, clue("剑", { plantedAt: 1 }), clue("旧账", { status: "回收" })];
  const found = foreshadowNamedInPlan(entries, 5, "他拔剑，内鬼露出密信，旧账重提");
  expect(found).toEqual([planned, named, unplanted]);
  expect(foreshadowPlanLines(found, 5).split("\n")).toEqual([
    "- 本章计划埋设伏笔「玉佩」：母亲 留下的",
    "- 本章大纲点名了悬念「内鬼」（第2章铺垫），如有恰当时机请推进或回收",
    "- 本章大纲点名了伏笔「密信」（尚未埋设），如有恰当时机请铺垫、推进或回收",
  ]);
  // What the outline has decided is no matter of a good moment.
  expect(foreshadowPlanLines(found.slice(1), 5, "对质。\n- 伏笔：埋密信 ｜ 收内鬼").split("\n")).toEqual([
    "- 本章计划回收悬念「内鬼」（第2章铺垫）",
    "- 本章计划埋设伏笔「密信」",
  ]);
});

test("before its chapter a clue that is yet to be planted is none", () => {
  const thread = clue("红绳", { plantedAt: 5 });
  const found = [2, 5, 6].map((chapter) => foreshadowNamedInPlan([thread], chapter, "她腕上系着红绳").length);
  expect(found).toEqual([0, 1, 1]);
});

test("a clue whose payoff is planned for later waits for it, and isn't asleep", () => {
  const locket = clue("铜锁", { plantedAt: 17, lastMentionAt: 24, resolvedAt: 78 });
  const entries = [locket, clue("沉睡", { plantedAt: 20 }), clue("刚提过", { plantedAt: 1, lastMentionAt: 40 })];
  expect(titles(orderForeshadowForWriting(entries, 41))).toBe("沉睡、刚提过、铜锁");
  expect(titles(orderForeshadowForWriting(entries, 78))).toBe("沉睡、铜锁、刚提过");
  expect(formatForeshadowForWriting([locket], 41)).toBe("- 第17章埋设伏笔「铜锁」（计划第78章回收）");
  expect(formatForeshadowForWriting([locket], 80)).toBe("- 第17章埋设伏笔「铜锁」（已沉睡 56 章，请优先考虑回收）");
  expect(describeLedgerEntries([locket], 41)).toBe(
    "- 「铜锁」（伏笔，埋设）：第17章埋设，最近提及第24章，尚未回收，计划第78章回收",
  );
  // Whoever takes notes of a chapter has nothing to pay off.
  expect(formatForeshadowForReview([locket], 41)).toContain("（已沉睡 17 章）");
});

test("writing order: the longest sleepers, then from the latest touched on", () => {
  const entries = [
    clue("刚提过", { plantedAt: 1, lastMentionAt: 39 }),
    clue("睡了15章", { plantedAt: 25 }),
    clue("睡了14章", { plantedAt: 26 }),
    clue("睡了39章", { plantedAt: 1 }),
    clue("还没埋", { plantedAt: 40 }),
    clue("章号未定"),
    clue("已回收", { plantedAt: 1, status: "回收" }),
    clue("状态有误", { plantedAt: 1, status: "进行中" }),
  ];
  expect(titles(orderForeshadowForWriting(entries, 40))).toBe("睡了39章、睡了15章、刚提过、睡了14章");
  expect(titles(orderForeshadowForWriting(entries, 40, entries.slice(0, 2)))).toBe("睡了39章、睡了14章");
});

test("an entry that doesn't fit the budget leaves its room to the next", () => {
  const long = "长".repeat(40);
  const entries = [
    clue("近", { plantedAt: 38 }),
    clue("沉睡", { plantedAt: 1, content: long }),
    clue("远", { plantedAt: 30 }),
  ];
  expect(titles(pickForeshadowForWriting(entries, 40, 40))).toBe("远、近");
  expect(titles(pickForeshadowForOutline(entries, 40))).toBe("近、远");
  expect(titles(pickForeshadowForReview(entries, 40, 60))).toBe("近、远");
});

test("the bookkeeping's checklist takes the longest sleepers and lists them in ledger order", () => {
  const entries = [
    clue("新", { plantedAt: 39 }),
    clue("旧", { plantedAt: 2 }),
    clue("以后", { plantedAt: 41 }),
    clue("未定"),
    clue("老", { plantedAt: 1 }),
  ];
  expect(titles(pickForeshadowForReview(entries, 40, 1000))).toBe("新、旧、未定、老");
  expect(titles(pickForeshadowForReview(entries, 40, 70))).toBe("旧、老");
});

test("each reader gets the entry in its own words", () => {
  const jade = clue("玉佩", { plantedAt: 3, resolvedAt: 60, related: "林远", content: "母亲留下" });
  expect(formatForeshadowForWriting([{ ...jade, resolvedAt: null }], 18)).toBe(
    "- 第3章埋设伏笔「玉佩」：母亲留下（关联：林远）（已沉睡 15 章，请优先考虑回收）",
  );
  expect(formatForeshadowForReview([jade], 18)).toBe(
    "- 「玉佩」（伏笔，第3章埋设，当前状态：埋设）（已沉睡 15 章）：母亲留下",
  );
  expect(formatForeshadowForReview([jade], 17)).toBe("- 「玉佩」（伏笔，第3章埋设，当前状态：埋设）：母亲留下");
  expect(formatForeshadowForOutline([jade, clue("信")]).split("\n")).toEqual([
    "- 「玉佩」（伏笔，第3章埋设，计划第60章回收）：母亲留下",
    "- 「信」（伏笔，埋设章未定）",
  ]);
  const fates = [
    clue("甲", { plantedAt: 3, lastMentionAt: 5 }),
    clue("乙", { plantedAt: 3, lastMentionAt: 3 }),
    clue("丙", { status: "回收", plantedAt: 3, resolvedAt: 9 }),
    clue("丁", { status: "回收" }),
    clue("戊", { status: "废弃", plantedAt: 3 }),
  ];
  expect(describeLedgerEntries(fates, 20).split("\n")).toEqual([
    "- 「甲」（伏笔，埋设）：第3章埋设，最近提及第5章，尚未回收，已沉睡15章",
    "- 「乙」（伏笔，埋设）：第3章埋设，尚未回收，已沉睡17章",
    "- 「丙」（伏笔，回收）：第3章埋设，第9章回收",
    "- 「丁」（伏笔，回收）：埋设章未定，已回收（回收章未填）",
    "- 「戊」（伏笔，废弃）：第3章埋设，已废弃",
  ]);
});
