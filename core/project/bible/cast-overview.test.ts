import { expect, test } from "vitest";
import { untidyDocuments } from "../../../testing/untidy-documents.ts";
import { splitLines } from "../../text/lines.ts";
import {
  type CastEntry,
  formatCastEntry,
  mergeRosters,
  parseCastEntry,
  parseCastOverview,
  removeCastOverview,
  replaceCastOverview,
  setCastOverview,
} from "./cast-overview.ts";
import { characterCardTitles } from "./character-cards.ts";

test.each([
  ["- 林青（阿青）：女主，医女（主角）", { name: "林青（阿青）", blurb: "女主，医女", tier: "主角" }],
  ["　* 苏瑶 : 师姐 (配角） ", { name: "苏瑶", blurb: "师姐", tier: "配角" }],
  ["•甲：乙（丙）丁", { name: "甲", blurb: "乙（丙）丁", tier: "" }],
  ["- 林青（化名：阿青）：医女", { name: "林青（化名：阿青）", blurb: "医女", tier: "" }],
  ["- 林青（化名：阿青）", null],
  ["- 甲：", { name: "甲", blurb: "", tier: "" }],
  ["- 甲：乙（丙", { name: "甲", blurb: "乙（丙", tier: "" }],
  ["- ：乙", null],
  ["- 苏瑶", null],
  ["### 主角团", null],
])("overview line %s", (line, entry) => expect(parseCastEntry(line)).toEqual(entry));

test("an entry is written in one line", () => {
  expect(formatCastEntry({ name: " 林青", blurb: "医女\r\n## 新", tier: "" })).toBe("- 林青：医女 ## 新");
});

const document = [
  "# 人物设定",
  "",
  "##　人物总览",
  "### 主角团",
  "- 林青（阿青）：女主，医女（主角）",
  "- 阿福",
  "### 师门",
  "* 苏瑶 : 师姐",
  "- 顾言：师父",
  "",
  "",
  "## 林青",
  "- 身份：医女",
].join("\r\n");

function edit(change: (entries: CastEntry[]) => CastEntry[]): string[] {
  return splitLines(setCastOverview(document, change(parseCastOverview(document)))).slice(3, -4);
}

test("saving the roster changes the lines of those who changed, and no other", () => {
  const lines = splitLines(document).slice(3, -4);
  const replaced = (at: number, ...by: string[]) => lines.toSpliced(at, 1, ...by);
  expect(
    edit((entries) => entries.map((entry) => (entry.name === "苏瑶" ? { ...entry, tier: "配角" } : entry))),
  ).toEqual(replaced(4, "- 苏瑶：师姐（配角）"));
  expect(edit(([first, ...others]) => [{ ...first, name: "林清" } as CastEntry, ...others])).toEqual(
    replaced(1, "- 林清：女主，医女（主角）"),
  );
  expect(edit(([, ...others]) => others)).toEqual(replaced(1));
  expect(edit((entries) => [...entries, { name: "新人", blurb: "", tier: "" }])).toEqual([...lines, "- 新人："]);
});

test("an empty roster takes the overview away, and a new one stands before the cards", () => {
  const without = setCastOverview(document, []);
  expect(without).toBe("# 人物设定\r\n\r\n## 林青\r\n- 身份：医女");
  expect(removeCastOverview(without)).toBe(without);
  expect(replaceCastOverview(without, "## 人物总览\n\n- 林青：医女\n")).toBe(
    "# 人物设定\r\n\r\n## 人物总览\r\n\r\n- 林青：医女\r\n\r\n## 林青\r\n- 身份：医女",
  );
});

test("untidy documents: saving an unchanged roster changes nothing, and an edit loses no line and no card", () => {
  const lines = ["- 林青：女主（主角）", "* 苏瑶 : 师姐", "- 顾言：师父", "- 阿福", "•甲：\t乙\t丙"];
  for (const text of untidyDocuments({ titles: ["人物总览", "林青", "苏瑶"], lines })) {
    const roster = parseCastOverview(text);
    if (roster.length === 0) continue;
    expect(setCastOverview(text, roster)).toBe(text);
    const edited = setCastOverview(
      text,
      roster.map((entry, i) => (i === 0 ? { ...entry, blurb: "改过" } : entry)),
    );
    expect(parseCastOverview(edited)[0]?.blurb).toBe("改过");
    expect(characterCardTitles(edited)).toEqual(characterCardTitles(text));
    const kept = new Set(splitLines(edited).map((line) => line.trimEnd()));
    const lost = splitLines(text).filter((line) => parseCastEntry(line) === null && !kept.has(line.trimEnd()));
    expect(lost).toEqual([]);
  }
});

test("people who came into the list while it was edited stay, and the author's own changes hold", () => {
  const person = (name: string, blurb = "") => ({ name, blurb, tier: "" });
  const before = [person("林舟"), person("苏瑶"), person("三叔")];
  const edited = [person("林舟", "守夜人"), person("苏瑶"), person("二伯")];
  const now = [person("林舟"), person("苏瑶", "医女"), person("三叔"), person("路明")];
  expect(mergeRosters(before, edited, now)).toEqual([
    person("林舟", "守夜人"),
    person("苏瑶", "医女"),
    person("二伯"),
    person("路明"),
  ]);
});
