import { expect, test } from "vitest";
import { defaultProjectMeta } from "../../../src/platform/book/project-meta.ts";
import { cpuTime } from "../../../testing/cpu-time.ts";
import { longBookChapterId, longBookChapterTitle } from "../../../testing/long-book.ts";
import type { ChapterFileInfo } from "./chapter-file-match.ts";
import { planRestructure, type RestructureInput } from "./restructure-plan.ts";

/** "甲 乙" becomes chapters 1 and 2 with ids made of their titles; a file stands as "3甲", without marker as "3甲?". */
const IDS: Record<string, string> = Object.fromEntries(
  Array.from("甲乙丙丁戊己庚辛壬癸子丑寅", (title, at) => [title, "abcdefghijklm".charAt(at).repeat(8)]),
);
const split = (text: string) => text.split(" ").filter(Boolean);
const before = (titles: string) => split(titles).map((title, at) => ({ index: at + 1, title, id: IDS[title] ?? "" }));
const outline = (titles: string) =>
  `## 卷\n${split(titles)
    .map((title, at) => `### 第${at + 1}章 ${title} <!-- cid:${IDS[title] ?? ""} -->\n`)
    .join("")}`;
const file = (name: string): ChapterFileInfo => {
  const [, number = "", title = "", plain] = /^(\d+)(.)(\??)$/.exec(name) ?? [];
  return {
    fileName: `${number.padStart(3, "0")}-${title}.md`,
    markerId: plain ? "" : (IDS[title] ?? "zzzzzzzz"),
    body: title,
  };
};

function plan(old: string, now: string, files: string, more: Partial<RestructureInput> = {}) {
  return planRestructure({
    before: before(old),
    afterOutlineRaw: outline(now),
    chapters: split(files).map(file),
    trashFiles: [],
    recapRaw: "",
    foreshadowRaw: "",
    entitiesRaw: "",
    meta: defaultProjectMeta("书"),
    ...more,
  });
}

const renamesOf = ({ renames }: ReturnType<typeof plan>) => renames.map(({ from, to }) => `${from} ${to}`);

test("files without a marker are known by their number and get one", () => {
  const result = plan("甲 乙", "丙 甲 乙", "1甲? 2乙 2丁? 7丁?");
  expect(renamesOf(result)).toEqual(["001-甲.md 002-甲.md", "002-乙.md 003-乙.md"]);
  expect(result.writes).toEqual([{ fileName: "002-甲.md", content: "<!-- cid:aaaaaaaa -->\n甲" }]);
  expect(result.orphanFiles).toEqual(["002-丁.md", "007-丁.md"]);
  expect(result.warnings[0]).toBe("未识别的旧章节文件「002-丁.md」（序号与大纲序位对不上或已有同名章文件），已跳过。");
});

test.each([
  [
    "two files with one id",
    "1甲 2甲",
    "章节文件「001-甲.md」与「002-甲.md」带有相同的 id 标记（aaaaaaaa），无法判断身份。",
  ],
  ["a name that an unknown file holds", "1甲 2甲?", "目标文件名「002-甲.md」被未纳管文件「002-甲.md」占用。"],
])("no plan for %s", (_, files, message) => {
  expect(() => plan("甲 丁", "丁 甲", `${files} 2丁`)).toThrow(message);
});

test("a file makes way for one whose chapter is gone, until the name is free", () => {
  const titles = { afterOutlineRaw: outline("甲 乙").replace("乙 <", "丙 <"), keepDroppedFiles: true };
  expect(renamesOf(plan("甲 丙 乙", "", "1甲 2丙 3乙", titles))).toEqual(["003-乙.md 002-丙-bbbbbbbb.md"]);
  const beside = { ...file("2乙"), fileName: "002-丙-bbbbbbbb.md" };
  const later = (...others: ChapterFileInfo[]) =>
    renamesOf(plan("甲 乙", "", "", { ...titles, chapters: [beside, ...others] }));
  expect(later(file("2丙"))).toEqual([]);
  expect(later()).toEqual(["002-丙-bbbbbbbb.md 002-丙.md"]);
  // Without an id the dropped one's file would pass for that of the next chapter with its number.
  const unmarked = plan("甲 丙 乙", "", "1甲 2丙? 3乙", titles);
  expect(renamesOf(unmarked)).toEqual(["003-乙.md 002-丙-bbbbbbbb.md"]);
  expect(unmarked.writes).toEqual([{ fileName: "002-丙.md", content: "<!-- cid:cccccccc -->\n丙" }]);
});

test("a new outline leaves the files of chapters that it drops, and their ledger entries", () => {
  const result = plan("甲 乙 丙", "甲 丙", "1甲 2乙 3丙", {
    keepDroppedFiles: true,
    foreshadowRaw: "## 伏笔：玉佩\n- 埋设章：2\n- 最近提及：3",
  });
  expect(renamesOf(result)).toEqual(["003-丙.md 002-丙.md"]);
  expect([result.trash, result.orphanFiles, result.droppedIds]).toEqual([[], ["002-乙.md"], ["bbbbbbbb"]]);
  expect(result.impact).toContain("新大纲未纳管的既有章节文件保留原位（不改名、不删除）：002-乙.md。");
  expect(result.foreshadowRaw).toBe("## 伏笔：玉佩\n- 埋设章：2\n- 最近提及：2");
  // Kept chapter by chapter, the dropped one's notes would pass for those of the chapter that took its number.
  expect([...result.renumbering]).toEqual([
    [1, 1],
    [2, null],
    [3, 2],
  ]);
});

test.each([
  ["the next one, which isn't written yet", "甲 丙"],
  ["a new one", "甲"],
])("what is noted of a chapter that was cut out of the outline's text isn't inherited by %s", (_, old) => {
  const { renumbering } = plan(old, "甲 丙", "1甲 2乙", { recapRaw: "## 第2章 乙\n二" });
  expect([...renumbering]).toEqual([
    [1, 1],
    [2, null],
  ]);
});

test("the recap of a dropped chapter never stands after the one of the chapter that took its number", () => {
  const recapRaw =
    "# 前情提要\r\n\r\n## 第1章 甲\r\n\r\n一\r\n\r\n## 第2章 乙\r\n\r\n二\r\n\r\n## 第3章 丙 ★★★\r\n\r\n三\r\n\r\n## 第9章 丁\r\n\r\n九";
  const result = plan("甲 乙 丙", "甲 丙", "", { keepDroppedFiles: true, recapRaw });
  expect(result.recapRaw?.split("\r\n").filter((line) => line.startsWith("##"))).toEqual([
    "## 第2章 乙",
    "## 第1章 甲",
    "## 第2章 丙 ★★★",
    "## 第9章 丁",
  ]);
  expect(result.recapRaw).toMatch(/九\r\n$/);
  expect(result.recapStray).toEqual([
    { heading: "第2章 乙", body: "二" },
    { heading: "第9章 丁", body: "九" },
  ]);
  expect(result.warnings).toEqual([
    "recap.md 有 2 个小节无法对应新结构（第2章 乙、第9章 丁），已原样保留在文件末尾，请人工核对。",
  ]);
  // The next change must not take it for that chapter's either.
  expect(plan("甲 丙", "甲 丙", "", { recapRaw: result.recapRaw ?? "" })).toMatchObject({
    recapRaw: result.recapRaw,
    impact: [],
    recapStray: [{ heading: "第9章 丁" }],
  });
  expect(plan("甲 丙", "丁 甲 丙", "", { recapRaw: result.recapRaw ?? "" }).recapRaw).toMatch(
    /## 第2章 乙\r\n\r\n二\r\n\r\n## 第2章 甲\r\n\r\n一\r\n\r\n## 第3章 丙 ★★★\r\n\r\n三/,
  );
  // What is in order stays as it is, to the letter.
  expect(plan("甲 丙", "甲 丙", "", { recapRaw: "## 第2章 丙\n三" }).recapRaw).toBe("## 第2章 丙\n三");
});

test("only plain numbers of the ledger's own fields follow", () => {
  const entitiesRaw =
    "## 林舟\n* 首现章: 2 起\n- 首现章：第2章\n - 首现章：2\n- 死亡章：3\n- 备注：2\r\n## 旧城\n- 死亡章：1";
  const result = plan("甲 乙 丙", "乙 丙", "1甲", { entitiesRaw });
  expect(result.entitiesRaw).toBe(
    "## 林舟\n* 首现章: 1 起\n- 首现章：第2章\n - 首现章：2\n- 死亡章：2\n- 备注：2\r\n## 旧城\n- 死亡章：",
  );
  expect(result.impact.at(-1)).toBe("实体词表：2 处章号重定向，1 处因章节删除置空。");
  expect(result.warnings).toEqual(["实体 「旧城」 的章号引用已置空，请人工确认词表。"]);
});

test("who died in the chapters that are cut out, and later on before that, dies there", () => {
  const entitiesRaw = "## 韩七\n- 状态：死亡\n- 死亡章：3\n- 死亡章：2\n- 死亡章：1\n";
  const remapped = plan("甲 乙 丙", "丙", "1甲 2乙", { entitiesRaw }).entitiesRaw;
  expect(remapped).toBe("## 韩七\n- 状态：死亡\n- 死亡章：1\n");
});

test("who came back from the dead has, wherever the chapter of his death stands; without it he never died", () => {
  const entitiesRaw = "## 韩七\n- 状态：存活\n- 死亡章：2，已归来\n";
  const remapped = (now: string) => plan("甲 乙 丙", now, "1甲 2乙", { entitiesRaw }).entitiesRaw;
  expect(remapped("丙 甲 乙")).toBe(entitiesRaw.replace("2", "3"));
  expect(remapped("甲 丙")).toBe(entitiesRaw.replace("2，已归来", ""));
  const inThird = entitiesRaw.replace("，", "，第3章");
  const moved = (now: string) => plan("甲 乙 丙", now, "1甲 2乙", { entitiesRaw: inThird }).entitiesRaw;
  expect(moved("丁 甲 乙 丙")).toBe(inThird.replace("2", "3").replace("第3章", "第4章"));
  expect(moved("甲 乙")).toBe(entitiesRaw);
  expect(moved("甲 丙")).toBe(entitiesRaw.replace("2，已归来", ""));
});

test("a number that the timeline reads moves along in whatever form it is written", () => {
  const timelineRaw =
    "## 进城\n- 章：第十二章\n- 章：第一〇章\n-\u00a0章：\u00a02\n* 章: 第 2 章：夜宴\n- 章：二章法\n";
  const titles = "甲 乙 丙 戊 己 庚 辛 壬 癸 子 丑 寅";
  expect(plan(titles, `丁 ${titles}`, "", { timelineRaw }).timelineRaw).toBe(
    "## 进城\n- 章：第13章\n- 章：第11章\n-\u00a0章：\u00a03\n* 章: 第 3 章：夜宴\n- 章：二章法\n",
  );
});

test.each([
  ["a new chapter ends the prefix", "甲 丁 乙 丙", "1甲 2乙 3丙", 3, 1],
  ["so does an unwritten one", "甲 乙 丙", "1甲 3丙", 3, 1],
  ["and one that was never done", "丙 甲 乙", "1甲 2乙 3丙", 2, 0],
  ["another order of done chapters does not", "乙 甲 丙", "1甲 2乙 3丙", 2, 2],
])("how far the book is read back: %s", (_, now, files, from, to) => {
  const meta = { ...defaultProjectMeta("书"), canonSyncedThrough: from };
  expect(plan("甲 乙 丙", now, files, { meta }).cursor).toEqual({ from, to });
});

test("a plan for 2,000 chapters takes a moment", async () => {
  const chapters = Array.from({ length: 2000 }, (_, at) => ({
    index: at + 1,
    title: longBookChapterTitle(at + 1),
    id: longBookChapterId(at + 1),
  }));
  const heading = ({ index, title, id }: (typeof chapters)[number]) => `### 第${index}章 ${title} <!-- cid:${id} -->\n`;
  const input: RestructureInput = {
    before: chapters,
    afterOutlineRaw: `## 卷\n### 第1章 楔子\n${chapters.map(heading).join("")}`,
    chapters: chapters.map(({ index, title, id }) => ({
      fileName: `${String(index).padStart(3, "0")}-${title}.md`,
      markerId: id,
      body: "正文",
    })),
    trashFiles: [],
    recapRaw: chapters.map(({ index, title }) => `## 第${index}章 ${title}\n\n提要\n`).join("\n"),
    foreshadowRaw: chapters.map(({ index }) => `## 伏笔：${index}\n- 埋设章：${index}\n`).join(""),
    entitiesRaw: "",
    meta: defaultProjectMeta("书"),
  };
  expect(await cpuTime(() => expect(planRestructure(input).renames).toHaveLength(2000))).toBeLessThan(1000);
});
