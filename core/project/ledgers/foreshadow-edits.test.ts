import { expect, test } from "vitest";
import {
  appendLedgerEntries,
  applyForeshadowUpdates,
  closedWithoutEntry,
  collectOutlineForeshadow,
  movePlannedEntries,
  parseForeshadowUpdates,
  reconcileLedgerWithOutline,
} from "./foreshadow-edits.ts";
import { parseForeshadowLedger } from "./foreshadow-ledger.ts";

function afterChapter(ledger: string, reply: string, chapter: number): string {
  return applyForeshadowUpdates(ledger, parseForeshadowUpdates(reply), chapter);
}

test("reads one update per line and ignores the rest", () => {
  const reply =
    "- **回收**：「玉佩」\n* 提及 : 密信 \n铺垫：少了短横\n- 铺垫：``\n- 废弃：悬念：『旧案』\n无\n- 提及：「怀表」（伏笔，第3章埋设，当前状态：埋设）：停在三点";
  expect(parseForeshadowUpdates(reply)).toEqual([
    { title: "玉佩", mentioned: true, status: "回收" },
    { title: "密信", mentioned: true, status: null },
    { title: "旧案", mentioned: true, status: "废弃" },
    { title: "怀表", mentioned: true, status: null },
  ]);
});

test.each(["\n", "\r\n"])("a chapter changes only the lines it is about (line ending %j)", (lineEnding) => {
  const ledger = [
    "写给自己：别忘了看第一卷",
    "",
    "## 伏笔：玉佩",
    "- 状态：埋设",
    "- 埋设章：3",
    "- 最近提及：12（第一次呼应）",
    "- 内容：母亲留下的玉佩",
    "",
    "## 悬念：谁是内鬼",
    "*  状态 : 埋设",
    "",
  ];
  const changed = [...ledger];
  changed.splice(3, 1, "- 状态：回收");
  changed.splice(5, 1, "- 最近提及：30（第一次呼应）");
  changed.splice(7, 0, "- 回收章：30");
  expect(afterChapter(ledger.join(lineEnding), "- 回收：「玉佩」", 30)).toBe(changed.join(lineEnding));

  changed.splice(11, 1, "*  状态 : 铺垫", "- 埋设章：31", "- 最近提及：31");
  expect(afterChapter(changed.toSpliced(11, 3, "*  状态 : 埋设").join(lineEnding), "- 铺垫：谁是内鬼", 31)).toBe(
    changed.join(lineEnding),
  );
});

test.each([
  ["埋设", "铺垫", "铺垫"],
  ["埋设", "回收", "回收"],
  ["铺垫", "铺垫", "铺垫"],
  ["铺垫", "废弃", "废弃"],
  ["回收", "铺垫", "回收"],
  ["回收", "废弃", "回收"],
  ["废弃", "回收", "废弃"],
  ["进行中", "回收", "进行中"],
  ["进行中", "废弃", "废弃"],
  ["", "回收", "回收"],
])("status %j and the verb %s give %s", (before, verb, after) => {
  const [entry] = parseForeshadowLedger(afterChapter(`## 玉佩\n- 状态：${before}`, `- ${verb}：玉佩`, 30));
  expect(entry).toMatchObject({ status: after, lastMentionAt: 30 });
  expect(entry?.resolvedAt).toBe(after === "回收" && before !== "回收" ? 30 : null);
});

test("revising an old chapter doesn't make a clue look forgotten", () => {
  const ledger = "## 伏笔：玉佩\n- 状态：铺垫\n- 埋设章：3\n- 最近提及：48（祠堂）";
  expect(afterChapter(ledger, "- 提及：玉佩", 5)).toBe(ledger);
});

test("a clue that had no chapter yet is planted by its first mention, or no later chapter would be reminded of it", () => {
  const [seeded, lost] = ["- 埋设章：\n- 最近提及：", "- 埋设章：\n- 最近提及：4"];
  const after = (fields: string, verb: string) =>
    afterChapter(`## 玉佩\n- 状态：埋设\n${fields}`, `- ${verb}：玉佩`, 9).split("\n")[2];
  expect([after(seeded, "提及"), after(lost, "铺垫"), after(seeded, "废弃")]).toEqual([
    "- 埋设章：9",
    "- 埋设章：4",
    "- 埋设章：",
  ]);
});

test("of chapters that were read together the one counts that noted the clue itself", () => {
  const together = (lastMention: string, verb: string, planted = "") => {
    const ledger = `## 玉佩\n- 状态：埋设\n- 埋设章：${planted}\n- 最近提及：${lastMention}`;
    const text = applyForeshadowUpdates(ledger, parseForeshadowUpdates(`- ${verb}：玉佩`), 30, 11);
    const [entry] = parseForeshadowLedger(text);
    return [entry?.plantedAt, entry?.lastMentionAt, entry?.resolvedAt];
  };
  expect(together("16", "铺垫")).toEqual([16, 16, null]);
  expect(together("16", "回收")).toEqual([null, 16, 16]);
  expect(together("", "铺垫")).toEqual([null, 30, null]);
  // Unless it is the one that planted it: the payoff came later.
  expect(together("16", "回收", "16")).toEqual([16, 30, 30]);
  expect(together("25", "回收", "16")).toEqual([16, 25, 25]);
  expect(together("16", "提及", "16")).toEqual([16, 16, null]);
});

test("a title is matched loosely only where one entry and one update can be meant", () => {
  const update = "- 提及：玉 佩";
  expect(afterChapter("## 伏笔：《玉佩》", update, 9)).toContain("最近提及：9");
  const two = "## 伏笔：玉佩\n## 伏笔：《玉佩》\n";
  expect(afterChapter(two, update, 9)).toBe(two);
  expect(afterChapter(two, "- 提及：玉佩", 9)).toBe("## 伏笔：玉佩\n- 埋设章：9\n- 最近提及：9\n## 伏笔：《玉佩》\n");
  const other = "## 伏笔：玉佩（母亲）\r\n- 状态：埋设\r\n";
  expect(afterChapter(other, update, 9)).toBe(other);
});

test.each([
  ["a remark in brackets", "- 提及：断香木匣（林舟、苏瑶打开了它）", ["断香木匣"]],
  ["a remark behind a dash", "- 提及：「断香木匣」——林舟打开了它。", ["断香木匣"]],
  ["several in one line", "- 提及：断香木匣、玉佩（残）、没有的", ["断香木匣", "玉佩（残）"]],
  ["a title that says it all", "- 提及：玉佩", ["玉佩"]],
  ["a title of many parts", "- 提及：刀、剑与书", ["刀、剑与书"]],
  ["another one's remark", "- 提及：灯（灭）", []],
])("a clue is found by %s", (_, reply, titles) => {
  const ledger = ["断香木匣", "玉佩", "玉佩（残）", "刀、剑与书", "灯（亮）"]
    .map((title) => `## 伏笔：${title}`)
    .join("\n");
  const mentioned = parseForeshadowLedger(afterChapter(ledger, reply, 9)).filter((entry) => entry.lastMentionAt === 9);
  expect(mentioned.map(({ title }) => title)).toEqual(titles);
});

test("a line that names the clue alone counts for more than one with a remark", () => {
  const reply = "- 提及：玉佩（碎了）\n- 回收：玉佩";
  expect(afterChapter("## 伏笔：玉佩", reply, 9)).toContain("- 状态：回收");
});

test("what was closed without an entry is named; a mention isn't", () => {
  const reply = "- 回收：断香木盒（打开了）\n- 废弃：玉佩、旧灯\n- 提及：别的\n- 回收：无";
  expect(closedWithoutEntry("## 伏笔：玉佩", parseForeshadowUpdates(reply))).toEqual(["断香木盒", "旧灯"]);
});

test("clues named in the outline count once, from the first chapter on", () => {
  const chapters = [
    { index: 9, summary: "- 伏笔：收玉佩 ｜ 埋《密信》" },
    { index: 2, summary: "林远进城。\n- 节拍：进城｜伏笔：埋玉佩、密信" },
  ];
  expect(collectOutlineForeshadow(chapters)).toEqual({
    plants: [
      { title: "玉佩", chapter: 2 },
      { title: "密信", chapter: 2 },
    ],
    resolves: [{ title: "玉佩", chapter: 9 }],
  });
});

test("new entries go to the end, in the ledger's own line ending, unless it has them", () => {
  const jade = { kind: "伏笔" as const, title: "玉佩", lines: ["- 状态：埋设"] };
  expect(appendLedgerEntries("", [jade, { ...jade, title: "《玉佩》" }, { ...jade, title: " " }])).toBe(
    "# 伏笔与悬念台账\n\n## 伏笔：玉佩\n- 状态：埋设\n",
  );
  const ledger = "## 悬念：玉佩\r\n\r\n";
  expect(appendLedgerEntries(ledger, [jade])).toBe("## 悬念：玉佩\r\n\r\n## 伏笔：玉佩\r\n- 状态：埋设\r\n");
  expect(appendLedgerEntries(ledger, [{ ...jade, kind: "悬念" }])).toBe(ledger);
  expect(appendLedgerEntries(ledger, [jade], ({ title }) => title)).toBe(ledger);
});

test("the outline's clues are entered, and those it resolves in written chapters are closed", () => {
  const ledger = "## 悬念：密信\n- 埋设章：8\n\n## 伏笔：旧案\n- 状态：回收\n- 回收章：4\n";
  const plants = [
    { title: "玉佩", chapter: 3 },
    { title: "密信", chapter: 8 },
  ];
  const resolves = [
    { title: "《玉佩》", chapter: 6 },
    { title: "密信", chapter: 5 },
    { title: "旧案", chapter: 6 },
    { title: "没有的", chapter: 6 },
  ];
  const result = reconcileLedgerWithOutline(ledger, { plants, resolves });
  expect(result).toEqual({
    text: `${ledger}\n## 伏笔：玉佩\n- 状态：回收\n- 埋设章：3\n- 最近提及：6\n- 回收章：6\n- 关联人物：\n- 内容：\n`,
    planted: ["玉佩"],
    resolved: ["玉佩"],
    missedResolves: ["没有的"],
    invalidResolves: ["密信"],
  });
});

test("a payoff in a chapter that isn't written yet is only planned", () => {
  const clues = { plants: [{ title: "玉佩", chapter: 3 }], resolves: [{ title: "玉佩", chapter: 60 }] };
  const { text, resolved } = reconcileLedgerWithOutline("", clues, () => false);
  expect(resolved).toEqual([]);
  expect(parseForeshadowLedger(text)).toMatchObject([
    { status: "埋设", plantedAt: 3, lastMentionAt: null, resolvedAt: 60 },
  ]);
});

test("a clue that no chapter has told of yet moves with the outline, one that is in a text stays", () => {
  const entry = (title: string, ...lines: string[]) => `## 伏笔：${title}\n${lines.join("\n")}\n`;
  const ledger = [
    entry("已写", "- 状态：埋设", "- 埋设章：2"),
    entry("计划", "- 状态：埋设", "- 埋设章：5（雨夜）"),
    entry("未定", "- 埋设章："),
    entry("提过", "- 状态：埋设", "- 埋设章：5", "- 最近提及：3"),
    entry("手写", "- 埋设章：第一卷末"),
  ].join("\n");
  const plants = ["已写", "计划", "未定", "提过", "手写"].map((title) => ({ title, chapter: 7 }));
  expect(movePlannedEntries(ledger, plants, (chapter) => chapter < 4)).toBe(
    ledger.replace("5（雨夜）", "7（雨夜）").replace("- 埋设章：\n", "- 埋设章：7\n"),
  );
});

test("what became of a clue may stand behind its title", () => {
  expect(
    parseForeshadowUpdates("- 铜铃：铺垫（响了一声）\n- 「地契」：已回收\n- 回收：玉佩\n- 铜铃：回收站着人"),
  ).toEqual([
    { title: "铜铃", mentioned: true, status: "铺垫" },
    { title: "地契", mentioned: true, status: "回收" },
    { title: "玉佩", mentioned: true, status: "回收" },
  ]);
});
