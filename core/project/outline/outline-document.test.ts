import { expect, test } from "vitest";
import { cpuTime } from "../../../testing/cpu-time.ts";
import { parseOutline, serializeOutline } from "./outline-document.ts";
import { isPlaceholderOutline, type Outline, outlineChapters, PLACEHOLDER_CHAPTER_SUMMARY } from "./outline-model.ts";

const titles = (text: string) =>
  parseOutline(text).volumes.map((volume) => [volume.title, ...volume.chapters.map((chapter) => chapter.title)]);

test.each([
  ["headings of one level are chapters", "# 书\n## 甲\n## 乙", [["正文", "甲", "乙"]]],
  [
    "chapters may come before the first volume",
    "### 甲\n## 卷\n### 乙",
    [
      ["正文", "甲"],
      ["卷", "乙"],
    ],
  ],
  ["a heading needs text", "## 卷\n### \n### 甲\n###  \n## \n### 乙", [["卷", "甲", "乙"]]],
  ["four marks are no heading", "## 卷\n### 甲\n#### 乙\n###丙", [["卷", "甲"]]],
  [
    "the number is no part of the title",
    "## 第一卷 起\n### 第9章 夜雨\n### 第十二章　归\n### 第 2 章 风起\n### 第三章：归来\n### 第4章.5 号楼",
    [["第一卷 起", "夜雨", "归", "风起", "归来", "5 号楼"]],
  ],
  ["a bare number is the title", "## 卷\n### 第3章 <!-- cid:aaaaaaaa -->", [["卷", "第3章"]]],
  ["零 stands in no chapter number", "## 卷\n### 第一百零三章 归来", [["卷", "第一百零三章 归来"]]],
  ["a byte-order mark hides no heading", "\uFEFF### 甲\r\n### 乙\r\n", [["正文", "甲", "乙"]]],
])("outline structure: %s", (_, text, expected) => expect(titles(text)).toEqual(expected));

test("a chapter keeps its id and its planning header apart from its summary", () => {
  const text = [
    "## 卷",
    "散句",
    "　卷走向：北上",
    "- 卷灵感：写成列表的不是标签",
    "### 雨夜叛逃 <!--cid:old_id-1  -->",
    "细度：目的｜把他推出城",
    "- 钩子：",
    "- **钩子**：决定将做｜他走了",
    "- 钩子：第二个",
    "林舟进城。",
    "### 旧式",
    "- 目的：没有细度行",
  ].join("\n");
  const [volume] = parseOutline(text).volumes;
  expect(volume?.note).toEqual({ free: [], brief: "北上\n- 卷灵感：写成列表的不是标签", inspiration: "" });
  expect(volume?.chapters).toEqual([
    {
      index: 1,
      title: "雨夜叛逃",
      id: "old_id-1",
      fidelity: "purpose",
      purpose: "把他推出城",
      hook: "决定将做｜他走了",
      summary: "林舟进城。",
    },
    { index: 2, title: "旧式", summary: "- 目的：没有细度行" },
  ]);
});

test("a copied heading is a chapter of its own", () => {
  const [volume] = parseOutline("### 甲 <!-- cid:aaaaaaaa -->\n### 甲 <!-- cid:aaaaaaaa -->\n### 乙").volumes;
  expect(volume?.chapters.map(({ id }) => id)).toEqual(["aaaaaaaa", undefined, undefined]);
});

const OUTLINE: Outline = {
  title: "雨夜",
  volumes: [
    {
      title: "第一卷 起",
      note: { free: [], brief: "- 进城\n- 出城", phase: "蓄势", inspiration: "黄金三章" },
      chapters: [
        {
          index: 1,
          title: "开端",
          summary: "林舟进城。",
          id: "aaaaaaaa",
          fidelity: "detail",
          hook: "悬念未解｜门开了",
        },
        { index: 2, title: "追兵", summary: "" },
      ],
    },
    { title: "第二卷", chapters: [] },
  ],
};

test("what is written reads back, and writing it again changes nothing", () => {
  const text = serializeOutline(OUTLINE);
  expect(text).toBe(
    [
      "# 雨夜",
      "",
      "## 第一卷 起",
      "",
      "卷走向：",
      "- 进城",
      "- 出城",
      "",
      "节奏相位：蓄势",
      "",
      "卷灵感：黄金三章",
      "",
      "### 第1章 开端 <!-- cid:aaaaaaaa -->",
      "",
      "细度：细纲",
      "- 钩子：悬念未解｜门开了",
      "",
      "林舟进城。",
      "",
      "### 第2章 追兵",
      "",
      "## 第二卷",
      "",
    ].join("\n"),
  );
  expect(parseOutline(text)).toEqual(OUTLINE);
  expect(serializeOutline(parseOutline(text))).toBe(text);
  expect(serializeOutline(parseOutline(""))).toBe("");
});

test("free text opens no volume and no chapter", () => {
  const [volume] = structuredClone(OUTLINE.volumes);
  const [chapter] = volume?.chapters ?? [];
  if (!volume?.note || !chapter) throw new Error("fixture");
  volume.note.inspiration = "黄金三章\n## 反派线\n# ### 伏线";
  chapter.summary = "林舟进城。\r\n### 第5章 雨夜";
  chapter.title = "开端\n## 第三卷";
  const written = parseOutline(serializeOutline({ title: "雨夜", volumes: [volume] }));
  expect(written.title).toBe("雨夜");
  expect(written.volumes.map(({ title }) => title)).toEqual(["第一卷 起"]);
  expect(outlineChapters(written).map(({ title }) => title)).toEqual(["开端 ## 第三卷", "追兵"]);
  expect(written.volumes[0]?.note?.inspiration).toBe("黄金三章\n反派线\n伏线");
});

test.each([
  ["nothing", "", true],
  ["the new book's only chapter", `## 第一卷\n### 待生成\n${PLACEHOLDER_CHAPTER_SUMMARY}`, true],
  ["a chapter of the author's own", "## 第一卷\n### 待生成\n林舟进城。", false],
  ["a second chapter", `## 第一卷\n### 待生成\n${PLACEHOLDER_CHAPTER_SUMMARY}\n### 二`, false],
])("a book without a plan of its own: %s", (_, text, expected) =>
  expect(isPlaceholderOutline(parseOutline(text))).toBe(expected),
);

test.each(["\n\n", ""])("what stands beside the words that ask for a plan is the plan: %j", (between) => {
  const text = `## 第一卷\n### 守楼\n${PLACEHOLDER_CHAPTER_SUMMARY}${between}林舟守在楼顶。`;
  expect(outlineChapters(parseOutline(text))[0]?.summary).toBe("林舟守在楼顶。");
});

test("a long outline reads in no time, however its lines are made", async () => {
  const body = `${" ".repeat(50_000)}x\n### 甲${" ".repeat(50_000)}<!-- cid:aaaaaaaa\n细度${"__".repeat(20_000)}：\n`;
  expect(await cpuTime(() => parseOutline(`## 卷\n${body.repeat(5)}`))).toBeLessThan(500);
});
