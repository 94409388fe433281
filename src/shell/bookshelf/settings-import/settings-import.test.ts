/*
 * Runs notes held in memory through the settings import and compares the outcome as text, with no
 * file store involved. Single lines go to the heading detector first. Then whole files go through
 * the planner, whose documents and leftovers are flattened into strings, so that a case shows at
 * once where a section went and at which heading level. The last tests take a plan's summary and
 * the leftover files, the two things that an author reads. Expected texts are exact, blank lines
 * included, so a change to the spacing of the output shows up here as well.
 */
import { expect, test } from "vitest";
import type { ImportTextFile } from "../picked-texts.ts";
import { planTxtSettingsImport, renderTxtImportSummary } from "./import-plan.ts";
import { detectSectionHeading } from "./text-sections.ts";
import { renderStashFiles } from "./write-book.ts";

// The rejected rows fail for different reasons. "3. 2024年" has a digit right behind its number,
// which the pattern refuses; "3．Level one" fits the pattern but holds no ideograph. The row of 41
// characters makes a line of 43, within the 46 allowed for a line, so it is the limit of 40 for
// the heading itself that turns it down. Chapter lines come back whole because their patterns
// capture nothing.
test.each([
  ["## 世界观 ##", "世界观"],
  ["#人物", "人物"],
  ["###", null],
  ["【势力】 ", "势力"],
  ["第十二章 雨夜来客", "第十二章 雨夜来客"],
  ["楔子", "楔子"],
  ["1、世界观", "世界观"],
  ["3. 2024年", null],
  ["3．Level one", null],
  ["（二）人物小传", "人物小传"],
  ["(3)势力", "势力"],
  [`一、${"长".repeat(41)}`, null],
  ["他推门进来。", null],
])("the line %s is the heading %s", (line, heading) => {
  // A line that is no heading gives undefined behind `?.`, and `toBe` tells that from the null in
  // the table. Only the text is compared, not the form that was recognised.
  expect(detectSectionHeading(line)?.text ?? null).toBe(heading);
});

/** Where every piece went: "world: # …" and "stash: …（reason）". */
function sorted(...files: ImportTextFile[]): string[] {
  const plan = planTxtSettingsImport(files);
  // Documents come first, in the plan's own order, and leftovers after them; `toEqual` compares
  // arrays by position, so that order is part of each expectation. A reason is cut to four
  // characters, enough to tell 未识别出 from 章节/卷 without repeating its full wording.
  return [
    ...plan.docs.map(({ doc, text }) => `${doc}: ${text}`),
    ...plan.stashes.map(({ text, reason }) => `stash: ${text}（${reason.slice(0, 4)}）`),
  ];
}

// Many cases turn on whether a numbered line is a heading or an entry of a list. In 【力量体系】, 1、炼气
// and 2、筑基 have nothing behind them and return to the text above. 3、金丹 has a line behind it but
// carries on the same list, so both go back too, while 4、主角 is kept as a heading because its words
// are those of a title. In the row of people, 2、林舟 follows 1、沈青 by number and not the last rule,
// 2、不收钱, so it starts the next person.
test.each<[string, ImportTextFile, string[]]>([
  [
    "a file without headings goes by its name",
    { name: "人物设定.txt", text: "李雷，主角。" },
    ["characters: # 人物设定\n\n李雷，主角。\n"],
  ],
  [
    "a numbered list is text, not a row of empty headings",
    { name: "a.txt", text: "【世界观】\n1、天地分九州\n2、灵气每百年枯竭一次\n\n【人物】\n1、李雷\n主角。" },
    [
      "world: # 世界观设定\n\n## 世界观\n\n1、天地分九州\n2、灵气每百年枯竭一次\n",
      "characters: # 人物设定\n\n## 李雷\n\n主角。\n",
    ],
  ],
  [
    "what is said of a list's last entry belongs to the list",
    { name: "a.txt", text: "【力量体系】\n1、炼气\n2、筑基\n3、金丹\n突破时有雷劫。\n4、主角\n李雷，废柴。" },
    [
      "world: # 世界观设定\n\n## 力量体系\n\n1、炼气\n2、筑基\n3、金丹\n突破时有雷劫。\n",
      "characters: # 人物设定\n\n## 主角\n\n李雷，废柴。\n",
    ],
  ],
  [
    "a list has its title in the numbered line above it",
    { name: "a.txt", text: "一、世界观\n1、天地分九州\n2、灵气枯竭\n\n二、人物\n（1）李雷\n三、势力\n1、朝廷\n昏聩。" },
    [
      "world: # 世界观设定\n\n## 世界观\n\n1、天地分九州\n2、灵气枯竭\n\n## 势力\n\n### 朝廷\n\n昏聩。\n",
      "characters: # 人物设定\n\n## 人物\n\n（1）李雷\n",
    ],
  ],
  [
    "people go where their title says, and no further",
    { name: "全书设定.md", text: "# 人物\n## 林舟\n剑客。\n### 佩剑\n断过。\n# 杂记\n## 灯\n买灯油。" },
    ["characters: # 人物设定\n\n## 林舟\n\n剑客。\n\n### 佩剑\n\n断过。\n", "stash: ## 灯\n\n买灯油。（未识别出）"],
  ],
  [
    "people and places of whom only the name is noted stay",
    {
      name: "a.md",
      text: "# 人物\n## 林家\n### 林舟\n剑客。\n## 沈清\n# 势力\n## 东洲\n### 天城\n在云上。\n## 西洲\n",
    },
    [
      "world: # 世界观设定\n\n## 东洲\n\n### 天城\n\n在云上。\n\n## 西洲\n",
      "characters: # 人物设定\n\n## 林舟\n\n剑客。\n\n## 沈清\n",
    ],
  ],
  [
    "a group is no person, and neither is a book",
    {
      name: "人物.md",
      text: "# 长灯\n## 简介\n守夜人。\n## 配角\n### 林家\n#### 林舟\n剑客。\n#### 林月\n医女。\n### 沈青\n#### 口癖\n罢了。\n### 骆平\n#### 口癖\n得嘞。",
    },
    [
      "characters: # 人物设定\n\n## 林舟\n\n剑客。\n\n## 林月\n\n医女。\n\n## 沈青\n\n### 口癖\n\n罢了。\n\n## 骆平\n\n### 口癖\n\n得嘞。\n",
      "synopsis: # 故事主线\n\n## 简介\n\n守夜人。\n",
    ],
  ],
  [
    "all that stands below a person is his",
    { name: "a.md", text: "# 主角沈青\n## 性格\n## 功法\n### 断水诀\n三式。\n# 势力\n## 青云宗\n### 简介\n在云上。" },
    [
      "world: # 世界观设定\n\n## 青云宗\n\n### 简介\n\n在云上。\n",
      "characters: # 人物设定\n\n## 主角沈青\n\n### 性格\n\n### 功法\n\n#### 断水诀\n\n三式。\n",
    ],
  ],
  [
    "somebody may be called by the part that he plays, and have points that nobody foresaw",
    {
      name: "a.md",
      text: "# 主要角色\n## 女主：沈青\n### 弧光\n信一个人。\n### 与林舟\n先敌后友。\n## 男主：林舟\n### 弧光\n放下刀。\n## 反派魏公公",
    },
    [
      "characters: # 人物设定\n\n## 女主：沈青\n\n### 弧光\n\n信一个人。\n\n### 与林舟\n\n先敌后友。\n\n## 男主：林舟\n\n### 弧光\n\n放下刀。\n\n## 反派魏公公\n",
    ],
  ],
  [
    "what a sect or a person has stays below the name",
    {
      name: "a.md",
      text: "# 全书\n## 势力\n### 药谷\n#### 简介\n在南。\n#### 人物\n##### 沈青\n医女。\n###### 功法\n青囊经。\n### 北军\n#### 规则\n不退。",
    },
    [
      "world: # 世界观设定\n\n## 势力\n\n### 药谷\n\n#### 简介\n\n在南。\n\n### 北军\n\n#### 规则\n\n不退。\n",
      "characters: # 人物设定\n\n## 沈青\n\n医女。\n\n### 功法\n\n青囊经。\n",
    ],
  ],
  [
    "a form that nobody filled in takes no name with it",
    {
      name: "a.md",
      text: "# 人物\n## 沈青\n### 简介\n## 林舟\n船家。\n# 全书\n## 世界观\n### 地理\n### 历史\n三百年。",
    },
    [
      "world: # 世界观设定\n\n## 世界观\n\n### 历史\n\n三百年。\n",
      "characters: # 人物设定\n\n## 沈青\n\n### 简介\n\n## 林舟\n\n船家。\n",
    ],
  ],
  [
    "names may have the same marks as the title above them",
    { name: "a.txt", text: "【人物】\n【沈青】\n医女。\n【林舟】\n船家。\n【势力】\n药谷在南。" },
    [
      "world: # 世界观设定\n\n## 势力\n\n药谷在南。\n",
      "characters: # 人物设定\n\n## 沈青\n\n医女。\n\n## 林舟\n\n船家。\n",
    ],
  ],
  [
    "the next person in a numbered row is no entry of the last one's list",
    { name: "a.txt", text: "一、人物\n1、沈青\n规矩：\n1、不救官\n2、不收钱\n2、林舟\n船家。\n3、林月" },
    ["characters: # 人物设定\n\n## 沈青\n\n规矩：\n1、不救官\n2、不收钱\n\n## 林舟\n\n船家。\n\n## 林月\n"],
  ],
  [
    "what can't be sorted keeps the title above it",
    { name: "a.md", text: "# 杂\n## 林家\n### 林舟\n船家。\n### 林月" },
    ["stash: ## 林家\n\n### 林舟\n\n船家。（未识别出）", "stash: ### 林月（未识别出）"],
  ],
  [
    "or as the name of the file says",
    { name: "人物.txt", text: "【林舟】\n剑客。" },
    ["characters: # 人物设定\n\n## 林舟\n\n剑客。\n"],
  ],
  [
    "chapters are stashed, whatever they speak of",
    { name: "a.txt", text: "第一章 世界观\n正文" },
    ["stash: ## 第一章 世界观\n\n正文（章节/卷）"],
  ],
  [
    "so are chapter titles without a text",
    { name: "a.txt", text: "第一章 入门\n第二章 下山" },
    ["stash: ## 第一章 入门（章节/卷）", "stash: ## 第二章 下山（章节/卷）"],
  ],
  ["headings alone have nothing to say", { name: "a.md", text: "# 世界观\n## 地理\n" }, []],
])("%s", (_, file, expected) => expect(sorted(file)).toEqual(expected));

// Five notations of the same two people must give one result. The marks alone don't settle it: in
// the last one 1、沈青 has depth 10 and 【简介】 depth 7, so the point would stand above the person.
// `withPointsBelowNames` moves such a point to 10.5, below the name it follows.
test.each([
  "## 沈青\n### 简介\n剑客。\n### 背景\n孤儿。\n## 林月\n### 简介\n医女。\n### 背景\n世家。",
  "# 人物\n## 沈青\n### 简介\n剑客。\n### 背景\n孤儿。\n## 林月\n### 简介\n医女。\n### 背景\n世家。",
  "【人物】\n【沈青】\n【简介】\n剑客。\n【背景】\n孤儿。\n【林月】\n【简介】\n医女。\n【背景】\n世家。",
  "一、沈青\n1、简介\n剑客。\n2、背景\n孤儿。\n二、林月\n1、简介\n医女。\n2、背景\n世家。",
  "1、沈青\n【简介】\n剑客。\n【背景】\n孤儿。\n2、林月\n【简介】\n医女。\n【背景】\n世家。",
])("people keep their names, and what is told of them: %j", (notes) => {
  // Each card begins and ends with a line break, so joining two of them, or one to the title line,
  // leaves exactly one blank line between.
  const card = (name: string, about: string, past: string) =>
    `\n## ${name}\n\n### 简介\n\n${about}\n\n### 背景\n\n${past}\n`;
  const cast = `characters: # 人物设定\n${card("沈青", "剑客。", "孤儿。")}${card("林月", "医女。", "世家。")}`;
  // The list of one string also demands that nothing was stashed and that no 简介 went to the
  // synopsis, where the one of a whole book goes.
  expect(sorted({ name: "笔记.txt", text: notes })).toEqual([cast]);
});

test("the summary counts sections and names each file once", () => {
  // The blank file adds neither to the file count nor to the sources. 地理, 宗门 and 势力 make the three
  // sections, with three characters of text each, hence 9. The total of 27 counts the full texts
  // without white space, headings and their marks included: 21 in the first file and 6 in the
  // last.
  const plan = planTxtSettingsImport([
    { name: "设定.txt", text: "【地理】\n九州。\n【宗门】\n三宗。\n【杂记】\n买纸。" },
    { name: "空.txt", text: "\n\n" },
    { name: "补充.md", text: "# 势力\n朝廷。" },
  ]);
  expect(renderTxtImportSummary(plan)).toBe(
    [
      "将导入到新项目的设定文档：",
      "· 世界观设定：3 处 / 9 字（来源：设定.txt、补充.md）",
      "· 未归类 1 处 → 原样存入素材箱「设定原稿」，可后续手动整理",
      "",
      "共 2 个文件 / 27 字。确认后输入书名即可创建项目。",
    ].join("\n"),
  );
  expect(plan.suggestedTitle).toBe("设定");
});

test("what is left over is kept in a file of its own for each imported file", () => {
  // The heading and the count of characters are fillers: rendering reads only the file, the text
  // and the reason.
  const stash = (file: string) => ({ file, heading: "", chars: 2, reason: "没有归类", text: `来自 ${file}` });
  const files = renderStashFiles([stash("设定.txt"), stash("设定.md"), stash("设定.txt"), stash('<"?">.txt')]);
  // Leftovers are grouped by the full name, so both from 设定.txt share a file. 设定.md has the same
  // stem and gets "-2", and a stem made of forbidden characters alone falls back to 未命名. The keys
  // follow the order in which each file first appears.
  expect([...files.keys()]).toEqual(["设定原稿-设定.md", "设定原稿-设定-2.md", "设定原稿-未命名.md"]);
  // The template's lines must stay at the left margin, since any indentation would become part of
  // the expected text.
  expect(files.get("设定原稿-设定.md")).toBe(
    `# 设定原稿 · 设定

> txt 导入时未自动归入设定文档的内容，原样保存在这里；可手动粘贴到对应文档后删除本条。
分类：设定原稿

来自 设定.txt

> 未归类原因：没有归类

来自 设定.txt

> 未归类原因：没有归类
`,
  );
});
