import { expect, test } from "vitest";
import { isTransmigrationPremise, parseFandomArchive } from "./fandom-archive.ts";
import {
  dedupeRosterBlocks,
  detailedRosterNames,
  fandomRosterBlock,
  fandomRosterNames,
  splitRosterBlocks,
} from "./fandom-roster.ts";

const archive = `# 原作档案
## 原著名称
- 名称：
《北斗》
## 原作人物名单
散
- 姓名：
- 诸葛青：军师
  - 性格：沉稳
他的剑叫寒。
  - 苏瑶：师姐
- 身份：剑客
【注意】所知有限
- 性格：不详
- 葛青：又一次
## 原作人物名单（共 3 人）
- 别人：x
## 改编说明
- 偏离：改结局
`;

test("the archive is read by its exact headings", () => {
  expect(parseFandomArchive(archive)).toMatchObject({ source: "《北斗》", settings: "", deviation: "- 偏离：改结局" });
  expect(parseFandomArchive("## 原著名称\n散\n- 名称：北斗").source).toBe("北斗");
});

test("a roster falls into one block for each person", () => {
  const blocks = splitRosterBlocks(parseFandomArchive(archive).roster);
  expect(blocks.map(({ name, block }) => [name, block.split("\n").length])).toEqual([
    ["", 1],
    ["姓名", 1],
    ["诸葛青", 3],
    ["苏瑶", 2],
    ["", 2],
    ["葛青", 1],
  ]);
  expect(fandomRosterNames(archive)).toEqual(["诸葛青", "葛青"]);
  expect(detailedRosterNames(archive)).toEqual(["诸葛青", "苏瑶"]);
  expect(fandomRosterBlock(archive, "葛青")).toBe("- 葛青：又一次");
  expect(fandomRosterBlock(archive, "青")).toBeNull();
  expect(fandomRosterBlock(archive, "诸葛青（军师）")).toContain("沉稳");
});

test("of two blocks about one person the first stays, and lines about nobody all do", () => {
  expect(dedupeRosterBlocks(["散", "- 诸葛青：军师", "- 葛青：x", "【注意】甲", "【注意】乙"])).toEqual([
    "散",
    "- 诸葛青：军师",
    "【注意】甲",
    "【注意】乙",
  ]);
});

test("a premise that says nothing may still become one of transmigration", () => {
  const premise = { summary: "", genre: " ", protagonist: "" };
  expect(isTransmigrationPremise(premise)).toBe(true);
  expect(isTransmigrationPremise({ ...premise, genre: "仙侠" })).toBe(false);
  expect(isTransmigrationPremise({ ...premise, genre: "Isekai" })).toBe(true);
});
